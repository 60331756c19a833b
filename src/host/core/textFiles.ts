import { isUtf8 } from 'node:buffer'
import fs from 'node:fs'
import path from 'node:path'
import { decodeExactly, decodeReadably } from './encodings.ts'
import { patientlySync } from './heldFiles.ts'

const NOT_UTF8 = 'NOT_UTF8'
export const isNotUtf8 = (error: unknown): boolean => (error as { code?: unknown } | undefined)?.code === NOT_UTF8

/**
 * A text that somebody means to change: whatever program wrote it, it comes whole or not at all. It is written back as
 * UTF-8; agents read nothing else (`isForeign`).
 */
export function readWholeText(file: string): { text: string; isForeign: boolean } {
  const bytes = patientlySync(() => fs.readFileSync(file))
  const text = decodeExactly(bytes)
  if (text === undefined)
    throw Object.assign(
      new Error(`${path.basename(file)} 不是 UTF-8 编码，智能体读不了。请用记事本等程序另存为 UTF-8`),
      { code: NOT_UTF8 },
    )
  return { text, isForeign: !isUtf8(bytes) }
}

/** For showing, and for settings that have to be changed in any case: what stands in another encoding is told as well as can be. */
export const readAnyText = (file: string): string => readTextOfAnyKind(file).text

/** The same, and whether a program that reads only plain UTF-8 finds something else there. */
export function readTextOfAnyKind(file: string): { text: string; isForeign: boolean } {
  const bytes = patientlySync(() => fs.readFileSync(file))
  const text = decodeReadably(bytes)
  return { text, isForeign: text !== bytes.toString('utf8') }
}
