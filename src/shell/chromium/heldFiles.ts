import { setTimeout as sleep } from 'node:timers/promises'

const PAUSE_MS = 200
const MOST_PAUSES = 20

/** Virus scanners hold a file for a moment, mostly one that has just been written, and Windows moves and reads none meanwhile. */
export async function patiently<Result>(step: () => Promise<Result>): Promise<Result> {
  for (let pauses = 0; ; pauses++) {
    try {
      return await step()
    } catch (error) {
      const isHeld = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
      if (!isHeld || pauses === MOST_PAUSES) throw error
      await sleep(PAUSE_MS)
    }
  }
}
