/** Where the light falls, and where the words about it stand. All in pixels of the window. */

export interface Size {
  width: number
  height: number
}
export type Placement = 'right' | 'left' | 'bottom' | 'top'
export interface TargetBox extends Size {
  top: number
  left: number
  right: number
  bottom: number
  radius: number
}

/** How large the words are thought to be, and how far from the light they stand. */
const POPOVER = { width: 360, height: 310, gap: 18 }
const MARGIN = 16

export function readTargetBox(
  element: Element,
  { padding = 8, radius }: { padding?: number; radius?: number },
  view: Size,
): TargetBox {
  const box = element.getBoundingClientRect()
  const style = getComputedStyle(element)
  const corners = [
    style.borderTopLeftRadius,
    style.borderTopRightRadius,
    style.borderBottomRightRadius,
    style.borderBottomLeftRadius,
  ].map(Number.parseFloat)
  return {
    top: Math.max(0, box.top - padding),
    left: Math.max(0, box.left - padding),
    width: Math.max(40, box.width + 2 * padding),
    height: Math.max(40, box.height + 2 * padding),
    right: Math.min(view.width, box.right + padding),
    bottom: Math.min(view.height, box.bottom + padding),
    radius: radius ?? (Math.max(0, ...corners.filter(Number.isFinite)) || 20),
  }
}

/** Everything but the target: a click there is caught. */
export const buildMasks = (target: TargetBox | undefined) =>
  target
    ? [
        { inset: '0 0 auto', height: `${target.top}px` },
        { top: `${target.top}px`, left: 0, width: `${target.left}px`, height: `${target.height}px` },
        { top: `${target.top}px`, left: `${target.right}px`, right: 0, height: `${target.height}px` },
        { inset: `${target.bottom}px 0 0` },
      ]
    : [{ inset: 0 }]

/** The side that the step asks for, else the first one with room; undefined in the middle of the window. */
export function placePopover(
  target: TargetBox | undefined,
  placement: Placement | undefined,
  view: Size,
  popover = POPOVER,
): { top: number; left: number } | undefined {
  if (!target) return undefined
  const width = Math.min(popover.width, view.width - 2 * MARGIN)
  const height = Math.min(popover.height, view.height - 2 * MARGIN)
  const clamp = (value: number, size: number, room: number) =>
    Math.min(Math.max(value, MARGIN), Math.max(MARGIN, room - size - MARGIN))
  const top = clamp(target.top + target.height / 2 - height / 2, height, view.height)
  const left = clamp(target.left + target.width / 2 - width / 2, width, view.width)
  const hasRoom = (space: number, size: number) => space - MARGIN >= size + popover.gap
  const sides = {
    right: hasRoom(view.width - target.right, width) && { top, left: target.right + popover.gap },
    left: hasRoom(target.left, width) && { top, left: target.left - width - popover.gap },
    bottom: hasRoom(view.height - target.bottom, height) && { top: target.bottom + popover.gap, left },
    top: hasRoom(target.top, height) && { top: target.top - height - popover.gap, left },
  }
  // What stands at the left edge is told beside it.
  const wanted = placement ?? (target.left < 180 ? 'right' : undefined)
  return (
    (wanted && sides[wanted]) ||
    sides.right ||
    sides.left ||
    sides.bottom ||
    sides.top || { top: clamp(target.bottom + popover.gap, height, view.height), left }
  )
}
