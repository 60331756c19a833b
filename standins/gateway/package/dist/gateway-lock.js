import fs from 'node:fs'
import path from 'node:path'
import { resolveConfigPath, resolveLockPath } from './paths-state.js'
import { isProcessAlive, runsGateway } from './session-file-lock.js'

const LOCK_TIMEOUT_MS = 2000
const STOP_TIMEOUT_MS = 10_000
const STEP_MS = 100

const pause = () => new Promise((resolve) => { setTimeout(resolve, STEP_MS) })

/** The process that holds the lock, or 0. */
export function readLockOwner() {
  try {
    const pid = Number(JSON.parse(fs.readFileSync(resolveLockPath(), 'utf8')).pid)
    return isProcessAlive(pid) && runsGateway(pid) ? pid : 0
  } catch {
    return 0
  }
}

/** Ends the gateway that holds the lock. Answers its process id, or 0 when there was none. */
export async function stopLockOwner() {
  const pid = readLockOwner()
  if (!pid) return 0
  process.kill(pid, 'SIGTERM')
  const deadline = Date.now() + STOP_TIMEOUT_MS
  // A process that ended can stay listed until its parent looks.
  while (isProcessAlive(pid) && runsGateway(pid)) {
    if (Date.now() > deadline) {
      process.kill(pid, 'SIGKILL')
      break
    }
    await pause()
  }
  return pid
}

/** One running gateway for each configuration. Answers a function that gives the lock back. */
export async function acquireGatewayLock() {
  const file = resolveLockPath()
  fs.mkdirSync(path.dirname(file), { recursive: true })
  const content = JSON.stringify({ pid: process.pid, createdAt: new Date().toISOString(), configPath: resolveConfigPath() })
  const started = Date.now()
  for (;;) {
    try {
      fs.writeFileSync(file, content, { flag: 'wx', mode: 0o600 })
      return () => {
        // Only our own: someone may have judged it stale and taken over.
        try {
          if (fs.readFileSync(file, 'utf8') === content) fs.rmSync(file, { force: true })
        } catch { /* it is gone */ }
      }
    } catch (error) {
      if (error.code !== 'EEXIST') throw error
    }
    const owner = readLockOwner()
    if (!owner) fs.rmSync(file, { force: true })
    else if (Date.now() - started > LOCK_TIMEOUT_MS) throw new Error(`gateway already running (pid ${owner}); lock timeout after ${LOCK_TIMEOUT_MS}ms`)
    else await pause()
  }
}
