import fs from 'node:fs'
import path from 'node:path'
import { forEachAtOnce } from '#shared/async.ts'
import { messageOf } from './failures.ts'
import { patiently } from './heldFiles.ts'
import { isInside } from './paths.ts'
import { isPartialName, partialPathOf } from './stateFiles.ts'

const FILES_AT_ONCE = 16

export type CopyFailure = { path: string; error: string; code?: string }

const CLUTTER_NAMES = ['.DS_Store', '__MACOSX', 'Thumbs.db', 'desktop.ini']
/** Of macOS, and what Office, WPS and LibreOffice put beside a document for as long as it is open: it holds its user's name. */
const CLUTTER = /^(?:\._|~\$|\.~)/

/** What systems and killed programs leave behind in folders. */
export const isClutterName = (name: string) => CLUTTER_NAMES.includes(name) || CLUTTER.test(name) || isPartialName(name)

export type CopyOptions = {
  overwrite?: boolean
  /** Decides by the path inside the source folder, with "/". Clutter and ".git" folders never come along. */
  keep?: (relativePath: string) => boolean
}

/**
 * Copies a folder into another one. A file that cannot be copied holds up no other and leaves the old one in place;
 * the answer names it. Fails only when a folder cannot be listed or made.
 */
export async function copyTree(
  sourceDir: string,
  targetDir: string,
  { overwrite = true, keep = () => true }: CopyOptions = {},
): Promise<CopyFailure[]> {
  const files: Array<{ relative: string; isLink: boolean }> = []
  const addFolder = async (folder: string): Promise<void> => {
    await fs.promises.mkdir(path.join(targetDir, folder), { recursive: true })
    for (const entry of await fs.promises.readdir(path.join(sourceDir, folder), { withFileTypes: true })) {
      const relative = path.join(folder, entry.name)
      if (
        isClutterName(entry.name) ||
        (entry.name === '.git' && entry.isDirectory()) ||
        !keep(relative.replaceAll('\\', '/'))
      )
        continue
      if (entry.isDirectory()) await addFolder(relative)
      else if (entry.isFile() || entry.isSymbolicLink()) files.push({ relative, isLink: entry.isSymbolicLink() })
    }
  }
  await addFolder('')

  const realSource = await fs.promises.realpath(sourceDir)
  const failures: CopyFailure[] = []
  await forEachAtOnce(files, FILES_AT_ONCE, async ({ relative, isLink }) => {
    const source = path.join(sourceDir, relative)
    const target = path.join(targetDir, relative)
    try {
      if (isLink) {
        // It is copied as the file that it leads to; one to a folder could lead back here, and a pipe never ends.
        if (!(await fs.promises.stat(source)).isFile()) return
        // What lies elsewhere belongs to somebody else: a key file, say.
        if (!isInside(realSource, await fs.promises.realpath(source)))
          throw new Error('link to a file outside the folder')
      }
      if (!overwrite && fs.existsSync(target)) return
      await replaceFile(source, target)
    } catch (error) {
      failures.push({ path: relative, error: messageOf(error), code: (error as NodeJS.ErrnoException).code })
    }
  })
  return failures
}

/** The target is the old file or the whole new one, never half of either. */
export async function replaceFile(source: string, target: string): Promise<void> {
  const fresh = partialPathOf(target)
  try {
    await patiently(() => fs.promises.copyFile(source, fresh, fs.constants.COPYFILE_FICLONE))
    await patiently(() => fs.promises.rename(fresh, target))
  } catch (error) {
    await fs.promises.rm(fresh, { force: true })
    throw error
  }
}

export const copyDirRecursive = (sourceDir: string, targetDir: string, overwrite = true): Promise<CopyFailure[]> =>
  copyTree(sourceDir, targetDir, { overwrite })
