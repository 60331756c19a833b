import { computed, onBeforeUnmount, onMounted, ref } from 'vue'
import type { Ref } from 'vue'

/** How the showing of a video ended. "missing": it has no address that may be played. */
export type VideoEnd = 'ended' | 'skipped' | 'error' | 'timeout' | 'missing'

export const CURTAIN_ARRIVAL_DURATION_MS = 1620
const CURTAIN_RELEASE_MS = 1560
const LOAD_TIMEOUT_MS = 15_000

export const prefersReducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches

/**
 * One showing: a curtain closes over the workbench while the video already runs silently behind it; once both are
 * ready the video starts anew, with sound, and the curtain opens.
 */
export function useShowing(media: Readonly<Ref<HTMLVideoElement | null>>, finished: (end: VideoEnd) => void) {
  const curtain = ref<'arriving' | 'closed' | 'opening' | 'gone'>('arriving')
  const isRevealed = computed(() => curtain.value === 'opening' || curtain.value === 'gone')
  const isBlocked = ref(false)
  const isPaused = ref(false)
  /** Whoever is asked something hears no film that begins behind the question. */
  const isHeld = ref(false)
  const progress = ref(0)
  let canPlay = false
  let isStarting = false
  let isOver = false
  const timers: Array<ReturnType<typeof setTimeout>> = []
  function after(milliseconds: number, run: () => void) {
    const timer = setTimeout(run, milliseconds)
    timers.push(timer)
    return timer
  }
  const afterMotion = (milliseconds: number, run: () => void) => after(prefersReducedMotion() ? 0 : milliseconds, run)
  let loadTimeout: ReturnType<typeof setTimeout> | undefined

  function finish(end: VideoEnd): void {
    if (isOver) return
    letGo()
    finished(end)
  }
  function letGo(): void {
    isOver = true
    isPaused.value = false
    timers.forEach(clearTimeout)
    media.value?.pause()
  }

  /** One request at a time; a refusal offers the user a button instead. */
  async function startPlayback(volume: number): Promise<boolean> {
    const video = media.value
    if (!video || isStarting || isOver) return false
    isStarting = true
    isBlocked.value = false
    video.volume = volume
    let isPlaying = true
    try {
      await video.play()
    } catch {
      isPlaying = false
    }
    isStarting = false
    if (isOver) return false
    isBlocked.value = !isPlaying
    if (isPlaying) clearTimeout(loadTimeout)
    canPlay ||= isPlaying
    return isPlaying
  }

  async function rehearse(): Promise<void> {
    if (await startPlayback(0)) await reveal()
  }

  async function reveal(): Promise<void> {
    const video = media.value
    if (!video || !canPlay || curtain.value !== 'closed' || isStarting || isHeld.value) return
    video.currentTime = 0
    if (!(await startPlayback(1))) return
    curtain.value = 'opening'
    afterMotion(CURTAIN_RELEASE_MS, () => {
      curtain.value = 'gone'
    })
  }

  /** Goes on after a pause; whatever refuses leaves the button where it is. */
  async function resume(): Promise<void> {
    isPaused.value = false
    await media.value?.play().catch(() => {
      isPaused.value = !isOver
    })
  }

  onMounted(() => {
    afterMotion(CURTAIN_ARRIVAL_DURATION_MS, () => {
      curtain.value = 'closed'
      void reveal()
    })
    loadTimeout = after(LOAD_TIMEOUT_MS, () => finish('timeout'))
    void rehearse()
  })
  onBeforeUnmount(letGo)

  return {
    curtain,
    isRevealed,
    isBlocked,
    isPaused,
    isHeld,
    progress,
    finish,
    resume,
    /** The user's own click, which no rule against sudden sound refuses. */
    playFromGesture: () => (canPlay ? reveal() : rehearse()),
    onPause() {
      isPaused.value = isRevealed.value && !isOver && media.value?.ended === false
    },
    onPlaying() {
      canPlay = true
      isPaused.value = isBlocked.value = false
      void reveal()
    },
    onTimeUpdate() {
      const { currentTime = 0, duration = 0 } = media.value ?? {}
      progress.value = Number.isFinite(duration) && duration > 0 ? Math.min(100, (currentTime / duration) * 100) : 0
    },
  }
}
