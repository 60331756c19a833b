import { onActivated, onBeforeUnmount, onUpdated, watch } from 'vue'
import { useRoute } from 'vue-router'

/** Older browsers begin a frame anew wherever it is put. */
export const canKeepFrames = 'moveBefore' in Element.prototype

/**
 * A frame that leaves the window with its screen loses whatever was written, played or turned to in it. So it waits
 * unseen at the window's edge while another place is shown. Each frame needs an element of its own round it: that stays.
 */
export function useKeptFrame(find: () => HTMLIFrameElement | null | undefined): void {
  const route = useRoute()
  let away: { frame: HTMLIFrameElement; home: HTMLElement } | undefined

  function setAside(): void {
    const frame = find()
    if (away || !frame || !canKeepFrames) return
    const { width, height } = frame.getBoundingClientRect()
    away = { frame, home: frame.parentElement! }
    document.body.moveBefore(frame, null)
    frame.style.cssText = `position: fixed; visibility: hidden; width: ${width}px; height: ${height}px`
  }
  function drop(): void {
    away?.frame.remove()
    away = undefined
  }
  function bringBack(): void {
    // Its document may have been closed meanwhile.
    if (!away?.home.isConnected) return drop()
    away.frame.style.cssText = ''
    away.home.moveBefore(away.frame, null)
    away = undefined
  }
  // The screen is taken out right after its address has changed.
  watch(() => route.name, setAside, { flush: 'sync' })
  onActivated(bringBack)
  onUpdated(() => away?.home.parentElement || drop())
  onBeforeUnmount(drop)
}
