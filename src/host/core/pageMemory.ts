import fs from 'node:fs'
import path from 'node:path'
import { isRecord } from '#shared/values.ts'
import { ignoreFailure } from './failures.ts'
import { patientlySync } from './heldFiles.ts'
import { shell } from './shellAccess.ts'
import { readJsonForUpdate, writeJsonFileWithTrailingNewline, writeStateFile } from './stateFiles.ts'

const LONGEST_TEXT = 5 * 1024 * 1024

const memoryFile = () => path.join(shell().app.paths.data, 'page-memory.json')

const readMemory = (): Record<string, string> =>
  Object.fromEntries(
    Object.entries(readJsonForUpdate(memoryFile())).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string',
    ),
  )

/** Texts by name, as a page left them for the one after it. Fails while the file is kept from us: it is not empty then. */
export function loadPageMemory(): Record<string, string> {
  const memory = readMemory()
  dropStrayTexts(Object.values(memory))
  return memory
}

/** An empty text is forgotten. */
export function keepPageMemory(given: unknown): void {
  const { name, text } = isRecord(given) ? given : {}
  if (typeof name !== 'string' || name === '' || typeof text !== 'string' || text.length > LONGEST_TEXT)
    throw new Error('页面记录无效')
  const { [name]: known = '', ...others } = readMemory()
  if (text !== known) writeJsonFileWithTrailingNewline(memoryFile(), text === '' ? others : { ...others, [name]: text })
}

// ---- long texts, each in a file of its own: the memory is written anew with every change, and only names them

const LONGEST_DOCUMENT = 64 * 1024 * 1024
const textFolder = () => path.join(shell().app.paths.data, 'page-texts')

function textFile(name: unknown): string {
  if (typeof name !== 'string' || !/^[\w-]{8,80}$/.test(name)) throw new Error('页面记录无效')
  return path.join(textFolder(), `${name}.txt`)
}

export const loadPageText = (name: unknown): string => patientlySync(() => fs.readFileSync(textFile(name), 'utf8'))

/** An empty text is forgotten. */
export function keepPageText(given: unknown): void {
  const { name, text } = isRecord(given) ? given : {}
  const file = textFile(name)
  if (typeof text !== 'string' || text.length > LONGEST_DOCUMENT) throw new Error('页面记录无效')
  if (text === '') return fs.rmSync(file, { force: true })
  fs.mkdirSync(textFolder(), { recursive: true, mode: 0o700 })
  writeStateFile(file, text)
}

/**
 * A page that was killed could not forget them any more. One that somebody holds goes another time: the memory is not kept back for it.
 * When the memory itself is gone or was damaged, the page's storage still names them.
 */
function dropStrayTexts(memory: readonly string[]): void {
  if (memory.length === 0 || !fs.existsSync(textFolder())) return
  for (const file of fs.readdirSync(textFolder())) {
    const name = path.parse(file).name
    if (!memory.some((text) => text.includes(name)))
      ignoreFailure(() => fs.rmSync(path.join(textFolder(), file), { force: true }))
  }
}
