import fs from 'node:fs'
import path from 'node:path'
import { appendLauncherLogFile } from './launcherLog.ts'
import { machine } from './machine.ts'
import { messageOf } from './failures.ts'
import { removeTree } from './removeTree.ts'

/** A new folder for one piece of work. It goes with all that it holds, whatever became of the work. */
export async function withTemporaryFolder<Result>(prefix: string, work: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = await fs.promises.mkdtemp(path.join(machine().tmpDir, prefix))
  try {
    return await work(folder)
  } finally {
    await removeTree(folder).catch((error: unknown) => {
      appendLauncherLogFile('stderr', `[agents] a temporary folder stays: ${messageOf(error)}\n`)
    })
  }
}
