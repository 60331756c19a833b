/** A card that the user can drag inside the area it floats in. */
import { nextTick, ref, watch, type CSSProperties, type Ref } from 'vue'
import { listen } from '../look/listen.ts'

interface Size {
  width: number
  height: number
}
interface Point {
  x: number
  y: number
}

const EDGE = 8

/** Where a card may stand: off the edges, and below the area's top bar, as far as there is room for that. */
export function keepInside({ x, y }: Point, area: Size, card: Size, topInset: number): Point {
  const room = { x: Math.max(0, area.width - card.width), y: Math.max(0, area.height - card.height) }
  const side = room.x >= 2 * EDGE ? EDGE : 0
  const top = room.y >= topInset ? topInset : 0
  const bottom = room.y >= top + EDGE ? EDGE : 0
  return {
    x: Math.min(Math.max(x, side), Math.max(side, room.x - side)),
    y: Math.min(Math.max(y, top), Math.max(top, room.y - bottom)),
  }
}

/** `place` stays empty until the user has dragged the card: the style sheet places it then. */
export function useFloatingCard(card: Readonly<Ref<HTMLElement | null>>, isFloating: () => boolean, topInset: number) {
  const place = ref<Point>()
  /** Where the user has let it go. A window that was small for a while gives it back. */
  let chosen: Point | undefined
  const isDragged = ref(false)
  let drag: { pointerId: number; from: Point; start: Point } | undefined

  function moveTo(wanted: Point): void {
    const area = card.value?.offsetParent
    if (!card.value || !area) return
    place.value = keepInside(
      wanted,
      { width: area.clientWidth, height: area.clientHeight },
      { width: card.value.offsetWidth, height: card.value.offsetHeight },
      topInset,
    )
  }
  function stop(): void {
    if (drag) chosen = place.value
    drag = undefined
    isDragged.value = false
  }
  function start(event: PointerEvent): void {
    const area = card.value?.offsetParent
    if (!isFloating() || event.button !== 0 || !area || (event.target as Element).closest('button')) return
    event.preventDefault()
    // Frames on its way would swallow the pointer.
    ;(event.currentTarget as Element).setPointerCapture(event.pointerId)
    const [own, around] = [card.value!.getBoundingClientRect(), area.getBoundingClientRect()]
    moveTo({ x: own.left - around.left, y: own.top - around.top })
    drag = { pointerId: event.pointerId, from: { x: event.clientX, y: event.clientY }, start: place.value! }
    isDragged.value = true
  }
  listen(window, 'pointermove', ({ pointerId, clientX, clientY }) => {
    if (drag?.pointerId === pointerId)
      moveTo({ x: drag.start.x + clientX - drag.from.x, y: drag.start.y + clientY - drag.from.y })
  })
  for (const end of ['pointerup', 'pointercancel'] as const)
    listen(window, end, ({ pointerId }) => {
      if (drag?.pointerId === pointerId) stop()
    })
  listen(
    window,
    'resize',
    () =>
      void nextTick(() => {
        if (isFloating() && chosen) moveTo(chosen)
      }),
  )
  /** It always floats up in its own corner. */
  watch(isFloating, () => {
    stop()
    place.value = chosen = undefined
  })

  const style = (): CSSProperties =>
    isFloating() && place.value ? { left: `${place.value.x}px`, top: `${place.value.y}px`, right: 'auto' } : {}
  return { start, style, isDragged }
}
