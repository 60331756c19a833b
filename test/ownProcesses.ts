import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import type { Machine } from '#host/core/machine.ts'

/** All that descends from this test, however deep. */
function listDescendants(): Set<number> {
  const rows = spawnSync('ps', ['-ax', '-o', 'pid=', '-o', 'ppid='], { encoding: 'utf8' })
    .stdout.trim()
    .split('\n')
    .map((row) => row.trim().split(/\s+/).map(Number))
  const own = new Set([process.pid])
  for (let before = 0; before !== own.size;) {
    before = own.size
    for (const [pid, parent] of rows) if (own.has(parent!)) own.add(pid!)
  }
  return own
}

/** A process that left its parent still carries the test's folder in its environment. */
export function carriesFolder(pid: number, folder: string): boolean {
  try {
    return fs.readFileSync(`/proc/${pid}/environ`, 'utf8').includes(folder)
  } catch {
    return false
  }
}

/** Tells this test's own processes from those of others. */
export function findOwnProcesses(folder: string): (pid: number) => boolean {
  const own = listDescendants()
  return (pid) => own.has(pid) || carriesFolder(pid, folder)
}

/**
 * The machine's process list, cut down to what this test started. The client ends whatever looks like a gateway,
 * and gateways of other people and other tests run on the same machine.
 */
export function seeOwnProcessesOnly(folder: string): Machine['spawnSync'] {
  return ((command: string, args: string[] = [], options: object = {}) => {
    const result = spawnSync(command, args, options)
    if (!/(^|\/)ps$/.test(command) || !args.some((arg) => /^-\w*[ae]/i.test(arg))) return result
    const isOwn = findOwnProcesses(folder)
    return {
      ...result,
      stdout: String(result.stdout)
        .split('\n')
        .filter((row) => isOwn(Number.parseInt(row, 10)))
        .join('\n'),
    }
  }) as unknown as Machine['spawnSync']
}
