import { codePoint } from 'dingbat-to-unicode'
import { readTick } from '../core/wordXml.ts'
import type { PdfTextItem } from './pdfGaps.ts'

/** Fonts that draw pictures in place of letters have their signs here, whatever these mean. */
const OWN_SIGNS = /[\uf020-\uf0ff]/g
const PICTURE_FONT = /(?:wing|web)dings(?: ?[23])?|(?<!open|standard)symbol/i

/** The "µ" of a dose and the tick of a box, which else come as signs that nobody knows. */
export function writeOutSymbols(
  items: readonly PdfTextItem[],
  nameFont: (font: string) => string | undefined,
): PdfTextItem[] {
  return items.map((item) => {
    const { str = '', fontName = '' } = item
    if (str.search(OWN_SIGNS) < 0) return item
    const font = PICTURE_FONT.exec(nameFont(fontName) ?? '')?.[0].replace(/(?<=s)(?=\d)/, ' ')
    const write = (sign: string) => {
      const code = sign.charCodeAt(0) % 0x100
      // Another font may stand in for several of them: of the pictures, people use ticks and boxes.
      return readTick(font ?? 'Wingdings', code) ?? codePoint(font ?? 'Symbol', code)?.string ?? sign
    }
    return { ...item, str: str.replace(OWN_SIGNS, write) }
  })
}
