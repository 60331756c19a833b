import fs from 'node:fs'
import path from 'node:path'
import { appendLauncherLogFile } from './launcherLog.ts'
import { clientPaths } from './clientHome.ts'
import { machine, useMachine } from './machine.ts'
import { messageOf } from './failures.ts'
import { removeTree } from './removeTree.ts'

/**
 * The users of a Linux machine share its temporary folder, and the gateway's lock lies there under a fixed name: the folder
 * that one user's gateway made for it would keep every other user's from starting.
 */
export function useOwnTemporaryFolder(): void {
  if (machine().platform !== 'linux') return
  const { BRIMLET_TEMPORARY_DIR } = clientPaths()
  try {
    fs.mkdirSync(BRIMLET_TEMPORARY_DIR, { recursive: true, mode: 0o700 })
    fs.accessSync(BRIMLET_TEMPORARY_DIR, fs.constants.W_OK)
  } catch {
    // A home that takes nothing: what can still be said there goes to the shared one.
    return
  }
  useMachine({ tmpDir: BRIMLET_TEMPORARY_DIR })
}

/** A new folder for one piece of work. It goes with all that it holds, whatever became of the work. */
export async function withTemporaryFolder<Result>(
  prefix: string,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = await fs.promises.mkdtemp(path.join(machine().tmpDir, prefix))
  try {
    return await work(folder)
  } finally {
    await removeTree(folder).catch((error: unknown) => {
      appendLauncherLogFile('stderr', `[agents] a temporary folder stays: ${messageOf(error)}\n`)
    })
  }
}
