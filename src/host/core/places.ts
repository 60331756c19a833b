import fs from 'node:fs'
import path from 'node:path'
import { isMac } from './machine.ts'
import { shell } from './shellAccess.ts'

/** Links are followed. */
export const isFolder = (place: string): boolean =>
  place !== '' && fs.statSync(place, { throwIfNoEntry: false })?.isDirectory() === true
export const isFile = (place: string): boolean =>
  place !== '' && fs.statSync(place, { throwIfNoEntry: false })?.isFile() === true

/** To macOS an application is a folder, and opening it starts it. Such bundles have an extension or hold "Contents". */
function isMacBundle(folder: string): boolean {
  const place = fs.realpathSync(folder)
  return /\.[a-z]\w*$/i.test(place) || fs.existsSync(path.join(place, 'Contents'))
}

/** Shows what is in a folder. Only for what is known to be one: the system's opener would start a program. */
export async function openFolder(folder: string): Promise<void> {
  if (isMac() && isMacBundle(folder)) return shell().opener.showItemInFolder(folder)
  const failure = await shell().opener.openPath(folder)
  if (failure) throw new Error(failure)
}
