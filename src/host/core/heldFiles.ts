import { accessSync, constants } from 'node:fs'
import { isWindows } from './machine.ts'
import { sleep } from './wait.ts'

// Virus scanners, indexers and the gateway hold a file for a moment. Windows refuses to move, replace or read it
// meanwhile, and a folder with such a file in it just the same.

/** Nothing else runs during these, so they are short. */
const SHORT_PAUSES_MS = [10, 20, 40, 80, 160]
const PAUSE_MS = 200
const MOST_PAUSES = 24

const isHeld = (error: unknown) =>
  isWindows() && ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')

/** Windows says "forbidden" of a file that another program holds open. One that really is may not be written at any time. */
export function isHeldFile(error: unknown, filePath: string): boolean {
  if (!isHeld(error)) return false
  try {
    accessSync(filePath, constants.W_OK)
    return true
  } catch {
    return false
  }
}

export const pauseSync = (ms: number): void => {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}

/** For state files, which are read, changed and replaced without a pause in which others could run. */
export function patientlySync<Result>(step: () => Result): Result {
  for (const pause of SHORT_PAUSES_MS) {
    try {
      return step()
    } catch (error) {
      if (!isHeld(error)) throw error
      pauseSync(pause)
    }
  }
  return step()
}

/** For folders and large files, whose scan takes longer. The first attempt is made at once. */
export async function patiently<Result>(step: () => Result | Promise<Result>): Promise<Result> {
  for (let pauses = 0; ; pauses++) {
    try {
      return await step()
    } catch (error) {
      if (!isHeld(error) || pauses === MOST_PAUSES) throw error
      await sleep(PAUSE_MS)
    }
  }
}
