import { execFileSync } from 'node:child_process'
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

/** Process ids are reused: a lock file that survived a crash can name a stranger, or this very process. */
export function runsGateway(pid) {
  if (pid === process.pid) return false
  try {
    const command = process.platform === 'linux'
      ? fs.readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
      : process.platform === 'win32' ? 'gateway' : execFileSync('ps', ['-p', String(pid), '-o', 'command='], { encoding: 'utf8' })
    return command.includes('gateway')
  } catch {
    return false
  }
}

/** The locks of this process. */
const held = new Set()
const isHeld = (lockPath) => {
  const pid = readOwner(lockPath)
  return held.has(lockPath) || (isProcessAlive(pid) && runsGateway(pid))
}

/** Takes the lock file beside a transcript; one that a dead process left behind is taken over. */
export async function acquireSessionFileLock(sessionFile) {
  const lockPath = `${sessionFile}.lock`
  const deadline = Date.now() + TIMEOUT_MS
  fs.mkdirSync(path.dirname(lockPath), { recursive: true })
  for (;;) {
    try {
      fs.writeFileSync(lockPath, JSON.stringify({ pid: process.pid, createdAt: new Date().toISOString() }), { flag: 'wx', mode: 0o600 })
      held.add(lockPath)
      return {
        release: async () => {
          held.delete(lockPath)
          fs.rmSync(lockPath, { force: true })
        },
      }
    } catch (error) {
      if (error.code !== 'EEXIST') throw error
    }
    if (!isHeld(lockPath)) fs.rmSync(lockPath, { force: true })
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
