import path from 'node:path'
import { isRecord } from '#shared/values.ts'
import { shell } from './shellAccess.ts'
import { readJsonForUpdate, writeJsonFileWithTrailingNewline } from './stateFiles.ts'

const LONGEST_TEXT = 5 * 1024 * 1024

const memoryFile = () => path.join(shell().app.paths.data, 'page-memory.json')

/** Texts by name, as a page left them for the one after it. Fails while the file is kept from us: it is not empty then. */
export const loadPageMemory = (): Record<string, string> =>
  Object.fromEntries(Object.entries(readJsonForUpdate(memoryFile())).filter((entry): entry is [string, string] => typeof entry[1] === 'string'))

/** An empty text is forgotten. */
export function keepPageMemory(given: unknown): void {
  const { name, text } = isRecord(given) ? given : {}
  if (typeof name !== 'string' || name === '' || typeof text !== 'string' || text.length > LONGEST_TEXT) throw new Error('页面记录无效')
  const { [name]: known = '', ...others } = loadPageMemory()
  if (text !== known) writeJsonFileWithTrailingNewline(memoryFile(), text === '' ? others : { ...others, [name]: text })
}
