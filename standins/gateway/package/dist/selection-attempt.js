import { acquireSessionFileLock } from './session-file-lock.js'

const NOOP_LOCK = { release: async () => {} }

/**
 * Guards the transcript for one attempt at a reply: the attempt holds the lock while it writes, and lets
 * others have it while the model thinks.
 */
export async function createEmbeddedAttemptSessionLockController({ sessionFile, acquireLock = acquireSessionFileLock }) {
  let heldLock = await acquireLock(sessionFile)
  let heldLockDrain = Promise.resolve()

  const releaseHeldLock = async () => {
    const lock = heldLock
    heldLock = undefined
    if (lock) heldLockDrain = lock.release()
    await heldLockDrain
  }

  const acquireWriteLock = async () => {
    await heldLockDrain
    return heldLock ? NOOP_LOCK : await acquireLock(sessionFile)
  }

  const withOwnedWriteLock = async (write) => {
    const ownedLock = await acquireWriteLock()
    try {
      return await write()
    } finally {
      await ownedLock.release()
    }
  }

  return {
    releaseForPrompt: releaseHeldLock,
    async reacquireAfterPrompt() {
      if (heldLock) return
      const lock = await acquireLock(sessionFile)
      heldLock = lock
    },
    async writeSession(write) {
      return await withOwnedWriteLock(write)
    },
    async acquireForCleanup() {
      return await acquireWriteLock()
    },
    async dispose() {
      await releaseHeldLock()
    },
  }
}
