import { nextTick, onScopeDispose, watch } from 'vue'
import { isLeaving } from './beginWriting.ts'
import { listen } from './listen.ts'

/** Which of the things that cover the workbench by themselves comes first. */
export const OVERLAY_PRIORITY = {
  chosenVideo: 4,
  newUserVideo: 3,
  usageNotice: 2,
  notice: 1,
  update: 0,
  skillUpdates: -1,
} as const

type Waiting = {
  priority: number
  afterMs: number
  open: () => Promise<unknown>
  isStillWanted: () => boolean
  done: (wasShown: boolean) => void
}

export interface Overlays {
  /**
   * What covers the workbench by itself comes one after another: what matters most first, and only while nothing stands
   * in the way. Answers when it is over; false when it was not wanted any more once its turn came.
   */
  show(
    priority: number,
    open: () => Promise<unknown>,
    options?: { isStillWanted?: () => boolean; afterMs?: number },
  ): Promise<boolean>
}

export function useOverlays(isFree: () => boolean): Overlays {
  const waiting = new Set<Waiting>()
  let isShowing = false
  let pause: ReturnType<typeof setTimeout> | undefined
  let isDisposed = false

  /** The first of the highest priority; whoever is not wanted any more leaves on the way. */
  function findNext(): Waiting | undefined {
    for (const each of waiting) if (!each.isStillWanted()) forget(each).done(false)
    return [...waiting].reduce<Waiting | undefined>(
      (best, each) => (best && best.priority >= each.priority ? best : each),
      undefined,
    )
  }
  function forget(each: Waiting): Waiting {
    waiting.delete(each)
    return each
  }

  function plan(): void {
    clearTimeout(pause)
    if (isDisposed || isShowing || !isFree()) return
    const next = findNext()
    if (next) pause = setTimeout(() => void open(next), next.afterMs)
  }

  async function open(planned: Waiting): Promise<void> {
    // Something better may have come during the pause; that one keeps its own pause.
    if (isShowing || !isFree() || findNext() !== planned) return plan()
    isShowing = true
    forget(planned)
    try {
      await planned.open()
    } catch (error) {
      console.error('[quelvar] an overlay failed:', error)
    }
    await giveFocusBack()
    isShowing = false
    planned.done(true)
    plan()
  }

  /** Where the keys go in the workbench itself, also when that was decided while the first cover was on its way. */
  let place: HTMLElement | undefined
  listen(window, 'focusin', ({ target }) => {
    if (target instanceof HTMLElement && !target.closest('[role="dialog"]')) place = target
  })
  /** Whoever wrote there goes on writing, unless the cover has led them somewhere else. */
  async function giveFocusBack(): Promise<void> {
    await nextTick()
    const now = document.activeElement
    if (!now || now === document.body || isLeaving(now)) place?.focus({ preventScroll: true })
  }

  watch(isFree, plan, { flush: 'post' })
  onScopeDispose(() => {
    isDisposed = true
    clearTimeout(pause)
    for (const each of waiting) forget(each).done(false)
  })

  return {
    show: (priority, openIt, { isStillWanted = () => true, afterMs = 0 } = {}) =>
      new Promise((done) => {
        waiting.add({ priority, afterMs, open: openIt, isStillWanted, done })
        plan()
      }),
  }
}
