import { codePoint } from 'dingbat-to-unicode'
import { readTick } from './wordXml.ts'
import { heightOf, widthOf, type PdfTextItem } from './pdfGaps.ts'

/** Fonts that draw pictures in place of letters have their signs here, whatever these mean. */
const OWN_SIGNS = /[\uf020-\uf0ff]/g
const PICTURE_FONT = /(?:wing|web)dings(?: ?[23])?|(?<!open|standard)symbol/i

const UNKNOWN = '\ufffd'
/** What people put before the items of a list. */
const POINTS = [0x6c, 0x6e, 0x75, 0x76, 0xd8]
/** In heights of the letters: so wide are no Greek letters, and no "≤". */
const PICTURE_WIDTH = 0.65
const BOX_WIDTH = 0.85
const PI = 0x50
/** "✗", "✓", "☒" and "☑", which share their codes with parts of brackets alone. */
const FIRST_MARK = 0xfb

/** Writer draws them all with one font, in which "☐" and "≤", or "●" and "λ", have one code and differ in their widths. */
function findFont(code: number, width: number): string {
  if (width < PICTURE_WIDTH) return 'Symbol'
  if (readTick('Wingdings', code) || POINTS.includes(code)) return 'Wingdings'
  // As wide as a tick, and much rarer.
  return readTick('Wingdings 2', code) && (width > BOX_WIDTH || code === PI) ? 'Wingdings 2' : 'Symbol'
}

/** The "µ" of a dose and the tick of a box, which else come as signs that nobody knows. */
export function writeOutSymbols(
  items: readonly PdfTextItem[],
  nameFont: (font: string) => string | undefined,
): PdfTextItem[] {
  const wordFonts = new Set(items.flatMap(({ str = '', fontName }) => (/\p{Script=Han}/u.test(str) ? [fontName] : [])))
  return items.map((item) => {
    const { str = '', fontName = '' } = item
    if (str.search(OWN_SIGNS) < 0) return item
    const named = PICTURE_FONT.exec(nameFont(fontName) ?? '')?.[0].replace(/(?<=s)(?=\d)/, ' ')
    const width = widthOf(item) / heightOf(item) / str.length
    const write = (sign: string) => {
      const code = sign.charCodeAt(0) % 0x100
      // A font of words draws one and the same mark for each sign that it lacks, ticked or not.
      const isNarrow = width < PICTURE_WIDTH && code >= FIRST_MARK
      const isTick = readTick('Wingdings', code) ?? readTick('Wingdings 2', code)
      if (!named && isTick && (wordFonts.has(fontName) || isNarrow)) return UNKNOWN
      const font = named ?? findFont(code, width)
      return readTick(font, code) ?? codePoint(font, code)?.string ?? sign
    }
    return { ...item, str: str.replace(OWN_SIGNS, write) }
  })
}
