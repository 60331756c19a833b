import { measure, widthOf, type PdfTextItem } from './pdfGaps.ts'

/** By the fonts of a page and their letters, in thousandths of their height. */
export type LetterWidths = ReadonlyMap<string, ReadonlyMap<string, number>>

interface Drawing {
  fnArray: readonly number[]
  argsArray: readonly unknown[]
}

/** The PDF reader tells only how wide whole pieces of text are. What it draws them with knows each letter. */
export function readLetterWidths(
  { fnArray, argsArray }: Drawing,
  kinds: Readonly<Record<'setFont' | 'showText', number>>,
): LetterWidths {
  const fonts = new Map<string, Map<string, number>>()
  let font = new Map<string, number>()
  for (const [at, kind] of fnArray.entries()) {
    if (kind === kinds.setFont) {
      const [name] = argsArray[at] as [string]
      font = fonts.get(name) ?? new Map<string, number>()
      fonts.set(name, font)
    } else if (kind === kinds.showText) {
      const [signs] = argsArray[at] as [readonly (number | { unicode: string; width: number } | null)[]]
      for (const sign of signs) if (sign && typeof sign === 'object') font.set(sign.unicode, sign.width)
    }
  }
  return fonts
}

/** Each letter of the piece with its place in the text, and where on the line it begins and ends. */
export function placeLetters(item: PdfTextItem, widths: LetterWidths) {
  const { str = '', fontName = '' } = item
  const font = widths.get(fontName)
  let [at, way] = [0, 0]
  const letters = Array.from(str, (letter) => {
    const [first, start] = [at, way]
    at += letter.length
    way += font?.get(letter) ?? 1000 * measure(letter)
    return { first, last: at, start, end: way }
  })
  const scale = widthOf(item) / (way || 1)
  return letters.map(({ first, last, start, end }) => ({ first, last, start: start * scale, end: end * scale }))
}
