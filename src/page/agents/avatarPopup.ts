/** The popup beside a picture that is being changed. */
import { nextTick, onScopeDispose, ref, type Ref } from 'vue'
import { listen } from '../look/listen.ts'

const MARGIN = 16
const GAP = 16
const MOST_WIDTH = 720

export interface PopupPlace {
  left: number
  top: number
  width: number
  columns: number
}

/** Beside the picture that is changed, and inside the window. A height of 0 is not known yet. */
export function placeAvatarPopup(
  preview: { right: number; top: number },
  height: number,
  viewport: { width: number; height: number },
): PopupPlace {
  const width = Math.min(MOST_WIDTH, Math.max(0, viewport.width - 2 * MARGIN))
  const left = Math.max(MARGIN, Math.min(preview.right + GAP, Math.max(MARGIN, viewport.width - MARGIN - width)))
  const lowest = height > 0 ? Math.max(MARGIN, viewport.height - MARGIN - height) : Infinity
  const top = Math.max(MARGIN, Math.min(preview.top - 8, lowest))
  return {
    left: Math.round(left),
    top: Math.round(top),
    width: Math.round(width),
    columns: width < 430 ? 4 : width < 560 ? 5 : 7,
  }
}

export function useAvatarPopup(preview: Readonly<Ref<HTMLElement | null>>, popup: Readonly<Ref<HTMLElement | null>>) {
  const place = ref<PopupPlace>({ left: 0, top: 0, width: 0, columns: 7 })
  const isOpen = ref(false)
  let releases: Array<() => void> = []

  function updatePopupPosition(): void {
    if (!isOpen.value || !preview.value) return
    const { clientWidth, clientHeight } = document.documentElement
    const viewport = { width: Math.max(clientWidth, innerWidth), height: Math.max(clientHeight, innerHeight) }
    place.value = placeAvatarPopup(preview.value.getBoundingClientRect(), popup.value?.offsetHeight ?? 0, viewport)
  }

  async function openPopup(): Promise<void> {
    isOpen.value = true
    releases = [
      listen(
        document,
        'pointerdown',
        ({ target }) => {
          // A press on the picture closes it by itself.
          if (!popup.value?.contains(target as Node) && !preview.value?.contains(target as Node)) closePopup()
        },
        { capture: true },
      ),
      // Otherwise it would close the dialog behind it, with all that was typed there.
      listen(
        document,
        'keydown',
        (event) => {
          if (event.key !== 'Escape') return
          event.stopPropagation()
          closePopup()
        },
        { capture: true },
      ),
      listen(window, 'resize', updatePopupPosition),
      listen(document, 'scroll', updatePopupPosition, { capture: true }),
    ]
    await nextTick()
    // Above every dialog, and still inside the one that it belongs to.
    popup.value?.showPopover?.()
    updatePopupPosition()
    // Its height depends on the number of columns.
    await nextTick()
    updatePopupPosition()
  }

  function closePopup(): void {
    if (popup.value?.contains(document.activeElement)) preview.value?.querySelector('button')?.focus()
    isOpen.value = false
    for (const release of releases.splice(0)) release()
  }
  onScopeDispose(closePopup)

  return { place, isOpen, openPopup, closePopup, updatePopupPosition }
}
