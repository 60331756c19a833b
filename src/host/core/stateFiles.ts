import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { ignoreFailure } from './failures.ts'
import { isHeldFile, patientlySync } from './heldFiles.ts'
import { readAnyText } from './textFiles.ts'

/** State files hold tokens and keys more often than not, so all of them belong to their owner alone. */
const PRIVATE_MODE = 0o600

/** Where a file is written before it takes its place. What a killed client left under such a name is removed at the next start. */
export const partialPathOf = (filePath: string): string =>
  `${filePath}.part-${process.pid}-${randomBytes(4).toString('hex')}`
export const isPartialName = (name: string): boolean => /\.part-\d+-[\da-f]{8}$/.test(name)

export type Replacement = {
  mode?: number
  /** Asked when the new text lies ready: answers whether the file is still the one that it was made from. */
  isCurrent?: () => boolean
}

/**
 * The one way to replace a state file: a reader, or a crash, sees either the old text or the new one.
 * The folder must exist. Answers whether the file was replaced.
 */
export function replaceStateFile(
  filePath: string,
  content: string | Buffer,
  { mode = PRIVATE_MODE, isCurrent }: Replacement = {},
): boolean {
  const target = followLink(filePath)
  const fresh = partialPathOf(target)
  try {
    const file = fs.openSync(fresh, 'wx', mode)
    try {
      fs.writeFileSync(file, content)
      ignoreFailure(() => fs.fchmodSync(file, mode)) // Some foreign file systems know no modes.
      fs.fsyncSync(file)
    } finally {
      fs.closeSync(file)
    }
    if (isCurrent) {
      // A folder changes one file after the other: this waits for another program's replacement under way, and for one in line behind it.
      for (let turn = 0; turn < 2; turn++) patientlySync(() => fs.renameSync(fresh, fresh))
      if (!isCurrent()) return false
    }
    try {
      patientlySync(() => fs.renameSync(fresh, target))
    } catch (error) {
      throw isHeldFile(error, target)
        ? Object.assign(new Error(`${target} is in use`, { cause: error }), {
            code: 'EBUSY',
            syscall: 'rename',
            path: filePath,
          })
        : error
    }
    return true
  } finally {
    fs.rmSync(fresh, { force: true })
  }
}

/** A user's link to a file stays a link. */
function followLink(filePath: string): string {
  try {
    return fs.realpathSync(filePath)
  } catch {
    return filePath
  }
}

/** For the user's own texts: others may read them as before. */
export function replaceUserFile(filePath: string, content: string | Buffer): void {
  const mode = fs.statSync(filePath, { throwIfNoEntry: false })?.mode ?? 0o644
  replaceStateFile(filePath, content, { mode: mode & 0o777 })
}

/** Tells two versions of a file apart without reading them. */
export function stampOfFile(filePath: string): string {
  const about = fs.statSync(filePath, { bigint: true, throwIfNoEntry: false })
  return about ? [about.ino, about.size, about.mtimeNs].join(':') : ''
}

export const writeStateFile = (filePath: string, content: string | Buffer): void => {
  replaceStateFile(filePath, content)
}

/** The same, in the form that the client's own JSON files have. */
export function writeJsonFileWithTrailingNewline(filePath: string, payload: unknown = {}): void {
  writeStateFile(filePath, `${JSON.stringify(payload ?? {}, null, 2)}\n`)
}

export function readJsonFileSafe<T>(filePath: string, fallback: T): T | unknown {
  if (filePath === '') return fallback
  try {
    return JSON.parse(readAnyText(filePath))
  } catch {
    return fallback
  }
}

/**
 * Puts a byte copy of a damaged file beside it before something replaces it: "name.damaged-<time>".
 * The same damaged text is kept once. Answers the copy's path.
 */
export function keepDamagedCopy(filePath: string): string {
  const content = fs.readFileSync(filePath)
  const folder = path.dirname(filePath)
  const prefix = `${path.basename(filePath)}.damaged-`
  const kept = fs
    .readdirSync(folder)
    .filter((name) => name.startsWith(prefix))
    .sort()
  const same = kept.find((name) => fs.readFileSync(path.join(folder, name)).equals(content))
  if (same) return path.join(folder, same)
  const copy = path.join(folder, `${prefix}${new Date().toISOString().replace(/[:.]/g, '-')}`)
  writeStateFile(copy, content)
  return copy
}

export type JsonReaders = {
  parse?: (text: string) => unknown
  /** Finds what can still be used of a text that does not parse as a whole. */
  salvage?: (text: string) => unknown
}

/**
 * Reads one of the client's files for an update, which replaces the whole file: what does not parse is kept aside,
 * and a file that cannot be read right now fails the update instead of becoming an almost empty one.
 */
export function readJsonForUpdate(
  filePath: string,
  { parse = JSON.parse, salvage }: JsonReaders = {},
): Record<string, unknown> {
  let text: string
  try {
    text = readAnyText(filePath)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw error
  }
  try {
    const value: unknown = parse(text)
    if (isPlainObject(value)) return value
  } catch {
    // Falls through: a half-written or hand-edited file.
  }
  if (text.trim() !== '') keepDamagedCopy(filePath)
  const part = salvage?.(text)
  return isPlainObject(part) ? part : {}
}

export const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** A deep copy by way of JSON text: what JSON cannot hold disappears, and a value that cannot be written gives the fallback. */
export function cloneJsonObject<T>(value: T, fallback: unknown = {}): T {
  const copy = (source: unknown) => JSON.parse(JSON.stringify(source)) as T
  if (value == null) return copy(fallback)
  try {
    return copy(value)
  } catch {
    return copy(fallback)
  }
}

export function deleteEmptyObjectKey(target: unknown, key: string): void {
  if (!isPlainObject(target)) return
  const member = target[key]
  if (isPlainObject(member) && Object.keys(member).length === 0) delete target[key]
}
