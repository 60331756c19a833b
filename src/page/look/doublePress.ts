/**
 * Many people double-click everything, and the second press falls on whatever the first one has brought there: 购买 in
 * the place of a card, 停止 in the place of 发送. So a press that follows another one at the same place counts only for
 * the control that took the first, as what it was then. What is meant to be pressed quickly, and changes with each press,
 * says so: `data-quick` on it or around it.
 */
const DOUBLE_PRESS_MS = 500
/** Slow hands need longer, and systems let them. What costs points or breaks something off waits for them: `data-costly`. */
const SLOW_PRESS_MS = 1200
/** Of several things that are quickly taken away, a double click takes one. Whoever presses on as fast means the next ones. */
const HASTE_MS = 400
/** A hand is never quite still. */
const SAME_PLACE_PX = 8

const CONTROLS =
  'a, button, input, textarea, select, label, summary, [contenteditable="true"], .el-select, .el-switch, [role="button"], [role="option"], [role^="menuitem"], [role="tab"]'
/**
 * What has no control under the pointer belongs to the picture, dialog or menu that lies on top there. Days, months and
 * hours are no controls, but each is a choice of its own, and the chosen one makes room for another.
 */
const LAYERS =
  '.el-picker-panel td, .el-time-spinner__item, .el-overlay, .el-popper, .el-image-viewer__wrapper, [role="dialog"], body'
const STATES = ['aria-label', 'aria-expanded', 'aria-pressed', 'aria-checked', 'href'] as const

type Press = { control: Element | null; state: string; begunAt: number; at: number; x: number; y: number }
type FirstPress = Press & { inHaste: number; leadsOn?: boolean }

let first: FirstPress | undefined

/** Letters that were typed in a field in between are no change of the field. */
function readState(control: Element): string {
  if (!control.matches(CONTROLS) || control.matches('[contenteditable="true"]')) return ''
  const field = control instanceof HTMLLabelElement ? control.control : control.querySelector('input')
  const states = [control, field].flatMap(
    (part) => part && [(part as HTMLInputElement).checked, ...STATES.map((name) => part.getAttribute(name))],
  )
  // Popovers tell whether they are open by describing their button. Hints do so as well, and come by themselves.
  const popover = document.getElementById(control.getAttribute('aria-describedby') ?? '')?.matches('.el-popover')
  return JSON.stringify([...states, popover, control.textContent])
}

function readPress({ target, timeStamp, clientX, clientY }: MouseEvent): Press {
  const control = target instanceof Element ? (target.closest(CONTROLS) ?? target.closest(LAYERS)) : null
  return {
    control,
    state: control ? readState(control) : '',
    begunAt: timeStamp,
    at: timeStamp,
    x: clientX,
    y: clientY,
  }
}

/** Whoever presses 停止 again and again means it. */
const isSoon = ({ control, at }: Press, before: FirstPress): boolean =>
  at - before.at < DOUBLE_PRESS_MS ||
  ((before.leadsOn === true || Boolean(control?.closest('[data-costly]'))) && at - before.begunAt < SLOW_PRESS_MS)
const follows = (press: Press, before: FirstPress): boolean =>
  isSoon(press, before) && Math.hypot(press.x - before.x, press.y - before.y) <= SAME_PLACE_PX
const isQuick = (control: Element | null): boolean => Boolean(control?.closest('[data-quick]'))

/** The last press leads to another screen. Whoever waits for that presses again, and would hit what has just come there: 做图片 under 去对话. */
export function giveLastPressTime(): void {
  if (first) first.leadsOn = true
}

/** Before everybody else, so from the first moment of the page on. */
export function countDoublePressesOnce(): () => void {
  let isRefused = false

  function begin(event: MouseEvent): void {
    const press = readPress(event)
    const before = first && follows(press, first) ? first : undefined
    const isOther = press.control !== before?.control
    const inHaste = before && press.at - before.at < HASTE_MS ? before.inHaste + 1 : 1
    const isMeant = isQuick(press.control) && !(isOther && inHaste === 2)
    const isSecond = before !== undefined && !isMeant
    isRefused = isSecond && (isOther || press.state !== before.state)
    // However often somebody presses: until there is a pause, all of it was meant for what stood there at the beginning.
    const { at, x, y } = press
    first = isSecond ? { ...before, at, x, y, inHaste } : { ...press, inHaste }
  }

  function filter(event: Event): void {
    // A key that presses a button, and a label that presses its field, have no place of their own.
    if (event.type === 'click' && (event as MouseEvent).detail === 0) return
    if (event.type === 'pointerdown') begin(event as MouseEvent)
    // What is off does nothing, and the first press has often turned it off: whoever writes goes on writing.
    if (event.type === 'pointerdown' && (event.target as Element).closest?.('button:disabled')) event.preventDefault()
    if (!isRefused) return
    event.stopImmediatePropagation()
    // The focus stays where the first press has brought it, too. (Without a pointerdown there would be no mousedown to tell that to.)
    if (event.type !== 'pointerdown') event.preventDefault()
  }

  const events = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick']
  for (const name of events) window.addEventListener(name, filter, { capture: true })
  return () => {
    first = undefined
    for (const name of events) window.removeEventListener(name, filter, { capture: true })
  }
}
