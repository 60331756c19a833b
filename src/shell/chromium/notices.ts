import { randomBytes } from 'node:crypto'
import type { Notice, Refusable, Release } from '../index.ts'

/** A notice and the function that gives it. One listener's failure keeps nobody else from hearing. */
export function createNotice<T extends unknown[] = []>(): { on: Notice<T>; give(...details: T): void } {
  const listeners = new Set<{ run(...details: T): void }>()
  return {
    on: (run): Release => {
      const entry = { run }
      listeners.add(entry)
      return () => {
        listeners.delete(entry)
      }
    },
    give: (...details) => {
      for (const { run } of listeners) {
        try {
          run(...details)
        } catch (error) {
          setImmediate(() => {
            throw error
          })
        }
      }
    },
  }
}

/** Asks the listeners; true when none of them refused. */
export function askListeners({ give }: { give(request: Refusable): void }): boolean {
  let refused = false
  give({
    refuse: () => {
      refused = true
    },
  })
  return !refused
}

/** For names and addresses that nothing in a page, and no other program, may guess. */
export const createSecret = () => randomBytes(24).toString('hex')
