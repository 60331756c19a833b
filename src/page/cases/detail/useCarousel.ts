import { onScopeDispose, ref } from 'vue'

const AUTOPLAY_MS = 30_000
/** So far a finger moves while it only presses. */
const PRESS_PX = 8

/** Pictures side by side: turned by hand, by drag, and by themselves after half a minute. */
export function useCarousel(count: () => number, width: () => number) {
  const index = ref(0)
  const offset = ref(0)
  const isDragging = ref(false)
  const last = () => Math.max(0, count() - 1)

  let timer: ReturnType<typeof setInterval> | undefined
  const stop = () => clearInterval(timer)
  /** Whoever turns it has half a minute again. */
  function play(): void {
    stop()
    if (last() > 0)
      timer = setInterval(() => {
        index.value = index.value >= last() ? 0 : index.value + 1
      }, AUTOPLAY_MS)
  }
  onScopeDispose(stop)

  function show(at: number): void {
    index.value = Math.min(last(), Math.max(0, at))
    offset.value = 0
    play()
  }

  let drag: { pointer: number; startX: number; farthest: number } | undefined
  let isClickSwallowed = false
  function begin(event: PointerEvent): void {
    isClickSwallowed = false
    if (last() === 0 || event.button !== 0 || (event.target as Element).closest('button')) return
    drag = { pointer: event.pointerId, startX: event.clientX, farthest: 0 }
    stop()
  }
  function move(event: PointerEvent): void {
    if (event.pointerId !== drag?.pointer) return
    offset.value = event.clientX - drag.startX
    drag.farthest = Math.max(drag.farthest, Math.abs(offset.value))
    if (isDragging.value || drag.farthest <= PRESS_PX) return
    isDragging.value = true
    // Captured earlier, the press would belong to the frame and not to what lies under the pointer.
    ;(event.currentTarget as Element).setPointerCapture(event.pointerId)
  }
  function end(event: PointerEvent): void {
    if (event.pointerId !== drag?.pointer) return
    const pulled = offset.value
    // The click that ends a drag comes at once; none comes when the pointer was let go elsewhere.
    isClickSwallowed = drag.farthest > PRESS_PX
    setTimeout(() => {
      isClickSwallowed = false
    }, 220)
    drag = undefined
    isDragging.value = false
    show(index.value + (Math.abs(pulled) > Math.max(48, width() * 0.08) ? -Math.sign(pulled) : 0))
  }
  /** False for the click that only ended a drag. */
  function takeClick(): boolean {
    const isMeant = !isClickSwallowed
    isClickSwallowed = false
    return isMeant
  }

  return { index, offset, isDragging, show, begin, move, end, takeClick }
}
