import fs from 'node:fs'

/**
 * Whether a process still runs; one that this user may not signal does. On Linux a process that has ended keeps its
 * number until its parent has noticed, which in a container without an init process is never.
 */
export function isProcessAlive(pid: number): boolean {
  if (!Number.isInteger(pid) || pid <= 0) return false
  try {
    process.kill(pid, 0)
  } catch (error) {
    return ['EPERM', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')
  }
  return !hasEnded(pid)
}

function hasEnded(pid: number): boolean {
  if (process.platform !== 'linux') return false
  try {
    // "pid (name) state …": the name may hold anything, brackets included.
    return /\) [ZX] [^)]*$/.test(fs.readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return true
  }
}
