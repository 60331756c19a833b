import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { ensureDirSync } from './clientHome.ts'
import { appendLauncherLogFile } from './launcherLog.ts'
import { messageOf } from './failures.ts'
import { removeTree } from './removeTree.ts'

/**
 * An install in steps that can all be taken back. What was there before is only moved aside, and deleted when the whole
 * install has succeeded: after a failure everything is where it was.
 */
export type InstallSteps = {
  /**
   * A new folder beside a target, to get ready what will stand there. A failure in it costs nothing,
   * and it goes with the install unless it was put in place.
   */
  prepareBeside(target: string): string
  /** Moves a folder out of the way, by default to a hidden name beside it. Answers where it is until the install ends; empty when there was none. */
  setAside(folder: string, asidePath?: string): string
  /** Puts a prepared folder where it belongs. Whatever stood there is set aside. Answers whether there was anything. */
  putInPlace(prepared: string, target: string): boolean
  /** Makes a folder that is not there yet; a failure removes it with all that it holds by then. */
  createFolder(folder: string): void
  /** What else a failure must take back: an entry in a configuration, say. */
  onFailure(undo: () => unknown): void
}

const hiddenBeside = (target: string, purpose: string) =>
  path.join(path.dirname(target), `.${path.basename(target)}.${purpose}-${randomBytes(6).toString('hex')}`)

/** The first failure is the one that counts; one of the clean-up is told in the log. */
async function tidyUp(steps: Array<() => unknown>): Promise<void> {
  for (const step of steps) {
    try {
      await step()
    } catch (error) {
      appendLauncherLogFile('stderr', `[install] clean-up failed: ${messageOf(error, 'unknown error')}\n`)
    }
  }
}

export async function runInstall<Result>(install: (steps: InstallSteps) => Result | Promise<Result>): Promise<Result> {
  const undos: Array<() => unknown> = []
  const prepared: string[] = []
  const setAside: string[] = []

  const steps: InstallSteps = {
    prepareBeside(target) {
      const folder = hiddenBeside(target, 'new')
      ensureDirSync(folder)
      prepared.push(folder)
      return folder
    },
    setAside(folder, asidePath = hiddenBeside(folder, 'old')) {
      if (!fs.existsSync(folder)) return ''
      fs.renameSync(folder, asidePath)
      setAside.push(asidePath)
      undos.push(async () => {
        await removeTree(folder)
        fs.renameSync(asidePath, folder)
      })
      return asidePath
    },
    putInPlace(folder, target) {
      const aside = steps.setAside(target)
      fs.renameSync(folder, target)
      undos.push(() => removeTree(target))
      return aside !== ''
    },
    createFolder(folder) {
      if (fs.existsSync(folder)) return
      undos.push(() => removeTree(folder))
      ensureDirSync(folder)
    },
    onFailure(undo) { undos.push(undo) },
  }

  const removeAll = (folders: string[]) => tidyUp(folders.map((folder) => () => removeTree(folder)))
  try {
    const result = await install(steps)
    await removeAll(setAside)
    return result
  } catch (error) {
    // A folder that cannot be moved back stays where it was set aside: it is the user's only copy.
    await tidyUp(undos.reverse())
    throw error
  } finally {
    await removeAll(prepared)
  }
}
