/** For `@opened` of a dialog, which comes when it has arrived: by then somebody quick may write in another field. */
export function beginIn(field: { focus?: () => void } | null): void {
  if (!document.activeElement?.matches('input, textarea')) field?.focus?.()
}
