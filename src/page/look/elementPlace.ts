import { nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import { listen } from './listen.ts'

/** What the place of an element comes to, read anew at most once for each frame in which the window, or anything in it, moves. */
export function useElementPlace<Place>(selector: () => string | undefined, read: (element: Element) => Place) {
  const place = shallowRef<Place>()
  const observer = new ResizeObserver(() => measure())
  let observed: Element | null = null
  let frame = 0

  function measure(): void {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      const wanted = selector()
      const element = wanted ? document.querySelector(wanted) : null
      if (element !== observed) {
        observer.disconnect()
        if (element) observer.observe(element)
        observed = element
      }
      place.value = element ? read(element) : undefined
    })
  }
  watch(selector, () => void nextTick(measure), { immediate: true })
  listen(window, 'resize', measure)
  listen(window, 'scroll', measure, { capture: true })
  onScopeDispose(() => {
    cancelAnimationFrame(frame)
    observer.disconnect()
  })
  return { place, measure }
}
