import fs from 'node:fs'
import path from 'node:path'

const WAIT_MS = 25
const TIMEOUT_MS = 15_000

export function isProcessAlive(pid) {
  if (!Number.isInteger(pid) || pid <= 0) return false
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return error.code === 'EPERM'
  }
}

/** Takes the lock file beside a transcript; one that a dead process left behind is taken over. */
export async function acquireSessionFileLock(sessionFile) {
  const lockPath = `${sessionFile}.lock`
  const deadline = Date.now() + TIMEOUT_MS
  fs.mkdirSync(path.dirname(lockPath), { recursive: true })
  for (;;) {
    try {
      fs.writeFileSync(lockPath, JSON.stringify({ pid: process.pid, createdAt: new Date().toISOString() }), { flag: 'wx', mode: 0o600 })
      return { release: async () => fs.rmSync(lockPath, { force: true }) }
    } catch (error) {
      if (error.code !== 'EEXIST') throw error
    }
    if (!isProcessAlive(readOwner(lockPath))) fs.rmSync(lockPath, { force: true })
    else if (Date.now() > deadline) throw new Error(`session file locked (timeout ${TIMEOUT_MS}ms): ${path.basename(sessionFile)}`)
    else await new Promise((resolve) => { setTimeout(resolve, WAIT_MS) })
  }
}

/** 0 for a lock whose owner cannot be read: its writer died before it could say who it was. */
function readOwner(lockPath) {
  try {
    return Number(JSON.parse(fs.readFileSync(lockPath, 'utf8')).pid) || 0
  } catch {
    return 0
  }
}
