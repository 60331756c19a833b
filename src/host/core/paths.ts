import fs from 'node:fs'
import path from 'node:path'
import { machine, pathRulesOf } from './machine.ts'

/** A leading "~", alone or before a separator, is the user's home; another user's home is never looked up. */
export function expandUserHomePath(rawPath: unknown): string {
  const text = typeof rawPath === 'string' ? rawPath.trim() : ''
  return text === '~' || /^~[\\/]/.test(text) ? path.join(machine().homeDir, text.slice(2)) : text
}

/** For two absolute paths: the text decides. */
export const isInside = (parent: string, target: string) => {
  const relative = path.relative(parent, target)
  return relative === '' || (relative !== '..' && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative))
}

/** Compares the texts of the paths, with "~" expanded; links are not followed. */
export function isPathInsideOrEqual(parentPath: unknown, targetPath: unknown): boolean {
  const parent = expandUserHomePath(parentPath)
  const target = expandUserHomePath(targetPath)
  return parent !== '' && target !== '' && isInside(path.resolve(parent), path.resolve(target))
}

/** For paths that came from outside: even a child whose name begins with two dots is refused. */
export function isSafeChildPath(parentPath: string, targetPath: string): boolean {
  // Names may begin or end with blanks.
  if (parentPath.trim() === '' || targetPath.trim() === '') return false
  const relative = path.relative(path.resolve(parentPath), path.resolve(targetPath))
  return !relative.startsWith('..') && !path.isAbsolute(relative)
}

/**
 * The same question for what is really on disk: every link is followed, so a link that leads out does not count.
 * Of a target that does not exist yet, its nearest existing folder decides.
 */
export function isRealPathInside(parentPath: string, targetPath: string): boolean {
  if (!isSafeChildPath(parentPath, targetPath)) return false
  try {
    const parent = fs.realpathSync(parentPath)
    let existing = path.resolve(targetPath)
    let rest = ''
    while (!isOnDisk(existing)) {
      rest = path.join(path.basename(existing), rest)
      const up = path.dirname(existing)
      if (up === existing) return false
      existing = up
    }
    return isInside(parent, path.join(fs.realpathSync(existing), rest))
  } catch {
    return false
  }
}

const isOnDisk = (file: string) => fs.lstatSync(file, { throwIfNoEntry: false }) !== undefined

/** Both paths exist and lead, every link followed, to the same place. */
export function sameRealPath(left: string, right: string): boolean {
  try {
    return left !== '' && right !== '' && fs.realpathSync(left) === fs.realpathSync(right)
  } catch {
    return false
  }
}

const comparablePath = (file: string) => file.trim().replaceAll('\\', '/').replace(/\/+$/, '')

/** The same text but for its slashes, or the same place on disk. */
export const pathsReferToSameLocation = (left: string, right: string): boolean =>
  (comparablePath(left) !== '' && comparablePath(left) === comparablePath(right)) ||
  sameRealPath(left.trim(), right.trim())

/** The lists of folders that variables such as PATH hold. */
export const pathDelimiter = () => pathRulesOf(machine().platform).delimiter
export const splitPathList = (list: string | undefined) =>
  (list ?? '').split(pathDelimiter()).filter((entry) => entry !== '')
