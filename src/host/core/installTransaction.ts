import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { ensureDirSync } from './clientHome.ts'
import { appendLauncherLogFile } from './launcherLog.ts'
import { messageOf } from './failures.ts'
import { patiently } from './heldFiles.ts'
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
  setAside(folder: string, asidePath?: string): Promise<string>
  /** Puts a prepared folder where it belongs. Whatever stood there is set aside. Answers whether there was anything. */
  putInPlace(prepared: string, target: string): Promise<boolean>
  /** Moves something of the old folder into the new one, where it takes nobody's place. */
  move(from: string, to: string): Promise<void>
  /** Makes a folder that is not there yet; a failure removes it with all that it holds by then. */
  createFolder(folder: string): void
  /** What else a failure must take back: an entry in a configuration, say. */
  onFailure(undo: () => unknown): void
}

const hiddenBeside = (target: string, purpose: 'new' | 'old' | 'gone') =>
  path.join(path.dirname(target), `.${path.basename(target)}.${purpose}-${randomBytes(6).toString('hex')}`)
const HIDDEN_NAME = /^\.(.+)\.(?:new|gone|(old))-[\da-f]{12}$/

/** What this process is busy with. Everything else under such names was left by a client that was killed. */
const underWay = new Set<string>()
export const isUnderWay = (folder: string): boolean => underWay.has(folder)

const rename = (from: string, to: string) => patiently(() => fs.renameSync(from, to))

/** Puts a folder of installed things right after a kill: what was only set aside returns, half-made and replaced things go. */
export async function finishBrokenInstalls(folder: string): Promise<void> {
  for (const name of await fs.promises.readdir(folder).catch(() => [])) {
    const [, target, isOld] = HIDDEN_NAME.exec(name) ?? []
    const place = path.join(folder, name)
    if (target === undefined || isUnderWay(place)) continue
    if (isOld && !fs.existsSync(path.join(folder, target))) await rename(place, path.join(folder, target))
    else await removeLeftover(place)
  }
}

/** Nobody waits for these: what is held or forbidden goes another time. */
export const removeLeftover = (place: string): Promise<void> => tidyUp([() => removeTree(place)])

/** Removes a folder under a new name, so that nobody takes it for something that is there: a kill may come before all of it is deleted. */
export async function discard(folder: string, target = folder): Promise<void> {
  const gone = hiddenBeside(target, 'gone')
  const isMoved = await rename(folder, gone).then(
    () => true,
    () => false,
  ) // Windows moves no folder that somebody is in.
  await removeTree(isMoved ? gone : folder)
}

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
  const setAside: Array<{ folder: string; aside: string }> = []

  const steps: InstallSteps = {
    prepareBeside(target) {
      const folder = hiddenBeside(target, 'new')
      underWay.add(folder)
      prepared.push(folder)
      ensureDirSync(folder)
      return folder
    },
    async setAside(folder, asidePath = hiddenBeside(folder, 'old')) {
      if (!fs.existsSync(folder)) return ''
      underWay.add(asidePath)
      await rename(folder, asidePath)
      setAside.push({ folder, aside: asidePath })
      undos.push(async () => {
        await discard(folder)
        await rename(asidePath, folder)
      })
      return asidePath
    },
    async putInPlace(folder, target) {
      const aside = await steps.setAside(target)
      await rename(folder, target)
      undos.push(() => discard(target))
      return aside !== ''
    },
    async move(from, to) {
      await rename(from, to)
      undos.push(() => rename(to, from))
    },
    createFolder(folder) {
      if (fs.existsSync(folder)) return
      undos.push(() => discard(folder))
      ensureDirSync(folder)
    },
    onFailure(undo) {
      undos.push(undo)
    },
  }

  try {
    const result = await install(steps)
    await tidyUp(
      setAside.map(
        ({ folder, aside }) =>
          () =>
            discard(aside, folder),
      ),
    )
    return result
  } catch (error) {
    // A folder that cannot be moved back stays where it was set aside: it is the user's only copy.
    await tidyUp(undos.reverse())
    throw error
  } finally {
    await tidyUp(prepared.map((folder) => () => removeTree(folder)))
    for (const folder of [...prepared, ...setAside.map(({ aside }) => aside)]) underWay.delete(folder)
  }
}
