import fs from 'node:fs'
import path from 'node:path'
import { forEachAtOnce } from '#shared/async.ts'

const FILES_AT_ONCE = 16

/**
 * Removes a folder with all that it holds, if it is there. Node's own removal asks for every file at once, and with
 * thousands of them nothing else is answered meanwhile: it gets only the empty folders, and what was stubborn.
 */
export async function removeTree(folder: string): Promise<void> {
  // A link goes alone: what it leads to belongs to somebody else.
  const isFolder = (await fs.promises.lstat(folder).catch(() => undefined))?.isDirectory() === true
  const entries = isFolder
    ? await fs.promises.readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
    : []
  const files = entries.filter((entry) => !entry.isDirectory()).map((entry) => path.join(entry.parentPath, entry.name))
  await forEachAtOnce(files, FILES_AT_ONCE, (file) => fs.promises.unlink(file).catch(() => undefined))
  await fs.promises.rm(folder, { recursive: true, force: true, maxRetries: 3 })
}
