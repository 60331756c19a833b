import { setTimeout as sleep } from 'node:timers/promises'

// Virus scanners hold a file for a moment, mostly one that has just been written, and Windows moves and reads none meanwhile.

const PAUSE_MS = 200
const MOST_PAUSES = 20
/** Nothing else runs during these. */
const SHORT_PAUSE_MS = 25

const isHeld = (error: unknown) => ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')

export async function patiently<Result>(step: () => Promise<Result>): Promise<Result> {
  for (let pauses = 0; ; pauses++) {
    try {
      return await step()
    } catch (error) {
      if (!isHeld(error) || pauses === MOST_PAUSES) throw error
      await sleep(PAUSE_MS)
    }
  }
}

export function patientlySync<Result>(step: () => Result): Result {
  for (let pauses = 0; ; pauses++) {
    try {
      return step()
    } catch (error) {
      if (!isHeld(error) || pauses === MOST_PAUSES) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, SHORT_PAUSE_MS)
    }
  }
}
