/** Where what floats around the composer stands in the window. All in whole pixels. */

interface Size {
  width: number
  height: number
}
interface Caret {
  left: number
  top: number
  bottom?: number
  height?: number
}

const MENU_GAP = 8
const CARET_PANEL_GAP = 8
const CARET_PANEL_HEIGHT = 360
const REFERENCE_PANEL_MARGIN = 12
const REFERENCE_PANEL_GAP = 10
const REFERENCE_PANEL_HEIGHT = 440
const REFERENCE_PANEL_LOWEST = 160
const LINE_HEIGHT = 20

const px = (value: number) => `${Math.round(value)}px`
const windowSize = (): Size => ({ width: window.innerWidth, height: window.innerHeight })

/** At the pointer, upwards where there is no room below it. */
export function placeMenu(
  { x, y }: { x: number; y: number },
  { width, height }: Size,
  space = windowSize(),
): { left: string; top: string } {
  const within = (value: number, size: number, room: number) =>
    Math.min(Math.max(MENU_GAP, value), Math.max(MENU_GAP, room - size - MENU_GAP))
  const top = y + height + MENU_GAP <= space.height ? y : y - height
  return { left: px(within(x, width, space.width)), top: px(within(top, height, space.height)) }
}

/** The "@" panel stands above the caret wherever it fits there. In a low window it gets lower, and leaves what is typed in sight. */
export function placeReferencePanel(
  caret: Caret,
  { width, height }: Size,
  space = windowSize(),
): { position: 'fixed'; left: string; top: string; maxHeight?: string } {
  const left = Math.min(
    Math.max(REFERENCE_PANEL_MARGIN, Math.round(caret.left)),
    space.width - width - REFERENCE_PANEL_MARGIN,
  )
  const above = caret.top - height - REFERENCE_PANEL_GAP
  const below = caret.top + (caret.height || LINE_HEIGHT) + REFERENCE_PANEL_GAP
  const isAbove = above >= REFERENCE_PANEL_MARGIN || below + height > space.height - REFERENCE_PANEL_MARGIN
  const room = Math.max(REFERENCE_PANEL_LOWEST, caret.top - REFERENCE_PANEL_GAP - REFERENCE_PANEL_MARGIN)
  return {
    position: 'fixed',
    left: px(left),
    top: px(Math.max(REFERENCE_PANEL_MARGIN, isAbove ? above : below)),
    ...(isAbove && room < REFERENCE_PANEL_HEIGHT && { maxHeight: px(room) }),
  }
}

export interface CaretPanelPlace {
  left: string
  top?: string
  bottom?: string
  maxHeight?: string
}

/** The "/" panel stands below the caret wherever it fits there; above, it keeps its lower edge while its list grows up to the window's. */
export function placeCaretPanel(caret: Caret | null, { width, height }: Size, space = windowSize()): CaretPanelPlace {
  const unknown: Caret = { left: CARET_PANEL_GAP, top: space.height - 320, bottom: space.height - 320 }
  const anchor = caret ?? unknown
  const left = px(Math.min(Math.max(CARET_PANEL_GAP, Math.round(anchor.left)), space.width - width - CARET_PANEL_GAP))
  const bottom = anchor.bottom ?? anchor.top + (anchor.height || LINE_HEIGHT)
  if (bottom + CARET_PANEL_GAP + height <= space.height - CARET_PANEL_GAP)
    return { left, top: px(bottom + CARET_PANEL_GAP) }
  const end = Math.max(CARET_PANEL_GAP, space.height - anchor.top + CARET_PANEL_GAP)
  return { left, bottom: px(end), maxHeight: px(Math.min(CARET_PANEL_HEIGHT, space.height - end - CARET_PANEL_GAP)) }
}
