const WRITTEN_IN = 'input:not([type="checkbox"], [type="radio"]), textarea'

/** For `@opened` of a dialog, and for what else comes after a wait: by then somebody quick may write in another field. */
export function beginIn(field: { focus?: () => void } | null): void {
  if (!document.activeElement?.matches(WRITTEN_IN)) field?.focus?.()
}
