import type { ProtocolSession } from './protocol.ts'

const RESPONSE_CHECK_MS = 10_000

export interface LifeSignsNeeds {
  page: ProtocolSession
  /** The page is gone, or the window. */
  isOver(): boolean
  /** The page stands still until the user has answered. */
  isDialogOpen(): boolean
  isVisible(): boolean
  notices: Record<'unresponsive' | 'responsive', { give(): void }>
}

/** Asks the page from time to time whether it still answers. */
export function watchLifeSigns({ page, isOver, isDialogOpen, isVisible, notices }: LifeSignsNeeds) {
  let isUnresponsive = false
  let isChecking = false
  const heartbeat = setInterval(() => {
    if (isChecking || isOver() || isDialogOpen() || !isVisible()) return
    isChecking = true
    const overdue = setTimeout(() => {
      if (isOver() || isDialogOpen()) return
      isUnresponsive = true
      notices.unresponsive.give()
    }, RESPONSE_CHECK_MS)
    page
      .send('Runtime.evaluate', { expression: '1' })
      .catch(() => undefined)
      .finally(() => {
        clearTimeout(overdue)
        isChecking = false
        if (isUnresponsive && !isOver()) notices.responsive.give()
        isUnresponsive = false
      })
  }, RESPONSE_CHECK_MS)
  heartbeat.unref()
  return { end: () => clearInterval(heartbeat) }
}
