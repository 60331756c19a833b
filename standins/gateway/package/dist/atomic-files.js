import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'

/** Replaces a file so that a reader, or a crash at any moment, finds either the old or the new text. */
export function writeFileAtomic(file, data, { mode } = {}) {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  const temporary = `${file}.${process.pid}.${randomBytes(4).toString('hex')}.tmp`
  try {
    const handle = fs.openSync(temporary, 'wx', mode ?? 0o600)
    try {
      fs.writeFileSync(handle, data)
      fs.fsyncSync(handle)
    } finally {
      fs.closeSync(handle)
    }
    fs.renameSync(temporary, file)
  } catch (error) {
    fs.rmSync(temporary, { force: true })
    throw error
  }
}

export const writeJsonAtomic = (file, value, options) => writeFileAtomic(file, `${JSON.stringify(value, null, 2)}\n`, options)

/** The parsed file, or the fallback when it is missing. A damaged file is an error: overwriting it would lose data. */
export function readJsonFile(file, fallback) {
  let source
  try {
    source = fs.readFileSync(file, 'utf8')
  } catch (error) {
    if (error.code === 'ENOENT') return fallback
    throw error
  }
  try {
    return JSON.parse(source)
  } catch (error) {
    throw new Error(`${file} is not valid JSON: ${error.message}`, { cause: error })
  }
}
