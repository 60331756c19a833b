import { waitForFrame } from './frames.ts'

const LONGEST_COVER_MS = 3_000

/** Something lies over it, or it is not drawn yet. */
function isCovered(field: HTMLElement): boolean {
  const { left, top, width, height } = field.getBoundingClientRect()
  return width === 0 || !field.contains(document.elementFromPoint(left + width / 2, top + height / 2))
}

/**
 * For whoever opens a place to write: it takes the focus as soon as nothing covers it any more. A dialog that closes still holds
 * the focus, and gives it back to what opened it. True when it was taken; not from somebody who writes elsewhere by then.
 */
export async function focusOnceFree(field: HTMLElement): Promise<boolean> {
  const until = performance.now() + LONGEST_COVER_MS
  while (isCovered(field)) {
    if (!field.isConnected || performance.now() > until) return false
    await waitForFrame()
  }
  const writesElsewhere = document.activeElement !== field && document.activeElement?.matches('input, textarea, [contenteditable="true"]')
  if (!writesElsewhere) field.focus()
  return !writesElsewhere
}
