import fs from 'node:fs'
import path from 'node:path'
import { expandHome, isInside } from './paths-state.js'
import { text } from './values.js'

/** The real place of a path, also when its last parts do not exist yet. */
function resolveReal(file) {
  try {
    return fs.realpathSync(file)
  } catch (error) {
    if (error.code !== 'ENOENT') throw error
    const parent = path.dirname(file)
    return parent === file ? file : path.join(resolveReal(parent), path.basename(file))
  }
}

/** A path that an agent named, refused unless it lies, links followed, in one of the folders. */
export function resolveWithin(folders, given) {
  const named = text(given)
  if (!named) throw new Error('path is missing')
  const file = resolveReal(path.resolve(folders[0], expandHome(named)))
  if (!folders.some((folder) => isInside(resolveReal(folder), file))) throw new Error(`${named} lies outside the workspace`)
  return file
}
