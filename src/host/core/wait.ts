import { machine } from './machine.ts'

export const sleep = (ms: number): Promise<void> =>
  new Promise((resolve) => {
    setTimeout(resolve, ms)
  })

/** A number above 0, else the default: time limits of 0 count as not given. */
export const positiveOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : fallback

export type Polling = { timeoutMs: number; intervalMs: number }
export type Polled<T> = { good: boolean; answer: T; elapsedMs: number }

/** Asks at once and then again after each interval, until the answer is good or the time is over. The last answer counts. */
export async function pollUntil<T>(
  ask: () => T | Promise<T>,
  isGood: (answer: T) => boolean,
  polling: Polling,
): Promise<Polled<T>> {
  const startedAt = machine().steadyNow()
  for (;;) {
    const answer = await ask()
    const elapsedMs = machine().steadyNow() - startedAt
    if (isGood(answer)) return { good: true, answer, elapsedMs }
    if (elapsedMs >= polling.timeoutMs) return { good: false, answer, elapsedMs }
    await sleep(polling.intervalMs)
  }
}
