/** What a file's bytes say. Not every program writes UTF-8: those of Windows often write its old code, in China GBK. */
import { isUtf8 } from 'node:buffer'

/** Empty when a text doesn't begin with one. */
export const markOf = ([first, second, third]: Uint8Array): string => {
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  if (first === 0xfe && second === 0xff) return 'utf-16be'
  return first === 0xef && second === 0xbb && third === 0xbf ? 'utf-8' : ''
}

/** Undefined when a character is broken, and for an encoding that nobody knows. */
export function decodeStrictly(bytes: Uint8Array, encoding: string): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes)
  } catch {
    return undefined
  }
}

/** By the byte-order mark, else as UTF-8. Undefined when not every character would come through: then nobody may write the text back. */
export const decodeExactly = (bytes: Uint8Array): string | undefined => decodeStrictly(bytes, markOf(bytes) || 'utf-8')

function countCharacters(text: string): { whole: number; broken: number } {
  const count = { whole: 0, broken: 0 }
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code === 0xfffd) count.broken++
    // Bytes of other encodings can pass for the shorter characters of UTF-8, hardly ever for the longer ones.
    else if (code >= 0x800) count.whole++
  }
  return count
}

const LOOKED_AT_BYTES = 64 * 1024
const JAPANESE_SIGN = /[\x81-\x9f\xe0-\xfc][\x40-\x7e\x80-\xfc]|[\xa1-\xdf]/g
const SYLLABLE = /^(?:\x82[\x9f-\xf1]|\x83[\x40-\x96])/
const CHINESE_SIGN = /[\x81-\xfe][\x40-\x7e\x80-\xfe]/g

/**
 * Which of Windows' old codes a text is in. Japanese has its syllables where GBK has rare characters, and no simplified
 * one has a second byte as low as every third of a text from Taiwan or Hong Kong.
 */
function guessOldCode(bytes: Uint8Array): string {
  const text = Buffer.from(bytes.subarray(0, LOOKED_AT_BYTES)).toString('latin1')
  const count = (pattern: RegExp) => text.match(pattern)?.length ?? 0
  const japanese = text.match(JAPANESE_SIGN) ?? []
  const syllables = japanese.filter((sign) => SYLLABLE.test(sign)).length
  if (syllables > japanese.length / 10 && syllables > japanese.filter(({ length }) => length === 1).length)
    return 'shift_jis'
  const chinese = text.match(CHINESE_SIGN) ?? []
  const low = chinese.filter((sign) => sign[1]! < '\x7f').length
  const common = chinese.filter((sign) => /^[\xa1-\xc6][^\x80-\xa0]/.test(sign)).length
  if (low > chinese.length / 7 && common > chinese.length * 0.9) return 'big5'
  // "Müller, Größe, 5 £": such letters seldom stand side by side.
  return count(/[\x80-\xff]{2}/g) < count(/[\x80-\xff]/g) / 4 ? 'windows-1252' : 'gb18030'
}

/**
 * For reading, where something has to be told in any case. What a text says of its own encoding counts unless it is UTF-8
 * all the same, as agents write it under any heading.
 */
export function decodeReadably(bytes: Uint8Array, declared = ''): string {
  const text = new TextDecoder(markOf(bytes) || 'utf-8').decode(bytes)
  const own = /^utf-?(?:8|16)/i.test(declared) ? '' : declared
  // A text may hold the sign for a broken character itself.
  if (markOf(bytes) || (own === '' && isUtf8(bytes))) return text
  const { whole, broken } = countCharacters(text)
  // A single broken character is no sign of another encoding: the file may be half written.
  if (whole > broken || (broken < 2 && own === '')) return text
  try {
    return new TextDecoder(own || guessOldCode(bytes)).decode(bytes)
  } catch {
    return text
  }
}

const DECLARATION = /(?:^@charset\s|<meta\s[^>]*?charset\s*=)\s*["']?([\w:.-]+)/i
/** Browsers look no further. */
const DECLARED_WITHIN_BYTES = 1024

/** A web page or a style sheet, which can name its encoding. */
export const decodeWebText = (bytes: Uint8Array): string =>
  decodeReadably(
    bytes,
    DECLARATION.exec(new TextDecoder('latin1').decode(bytes.subarray(0, DECLARED_WITHIN_BYTES)))?.[1],
  )
