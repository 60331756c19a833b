import { onActivated, type Ref } from 'vue'
import { listen } from './listen.ts'

/** For an area that scrolls in a screen which is put aside and comes back: the browser brings it back at its top. */
export function keepScroll(area: Readonly<Ref<HTMLElement | null>>): void {
  let top = 0
  // Scrolling does not bubble, but it is heard on its way in.
  listen(
    document,
    'scroll',
    ({ target }) => {
      if (area.value && target === area.value) top = area.value.scrollTop
    },
    { capture: true, passive: true },
  )
  onActivated(() => area.value?.scrollTo({ top, behavior: 'instant' }))
}
