import { endOf, heightOf, measure, startOf, widthOf, type PdfTextItem } from './pdfGaps.ts'
import type { Ruling, Start } from './pdfRulings.ts'

/** By the fonts of a page and their letters, in thousandths of their height. */
export type LetterWidths = ReadonlyMap<string, ReadonlyMap<string, number>>

/** Browsers cut a font into several, and a piece tells only the one that it begins with. */
const ALL = ''

interface Drawing {
  fnArray: readonly number[]
  argsArray: readonly unknown[]
}

/** The PDF reader tells only how wide whole pieces of text are. What it draws them with knows each letter. */
export function readLetterWidths(
  { fnArray, argsArray }: Drawing,
  kinds: Readonly<Record<'setFont' | 'showText', number>>,
): LetterWidths {
  const all = new Map<string, number>()
  const fonts = new Map([[ALL, all]])
  let font = new Map<string, number>()
  for (const [at, kind] of fnArray.entries()) {
    if (kind === kinds.setFont) {
      const [name] = argsArray[at] as [string]
      font = fonts.get(name) ?? new Map<string, number>()
      fonts.set(name, font)
    } else if (kind === kinds.showText) {
      const [signs] = argsArray[at] as [readonly (number | { unicode: string; width: number } | null)[]]
      for (const sign of signs)
        if (sign && typeof sign === 'object') for (const known of [font, all]) known.set(sign.unicode, sign.width)
    }
  }
  return fonts
}

const measureIn = (widths: LetterWidths, font: string | undefined, letter: string) =>
  widths.get(font ?? ALL)?.get(letter) ?? widths.get(ALL)?.get(letter) ?? 1000 * measure(letter)

/** How wide the letters of a piece are, without what parts them. */
export function measureLetters(item: PdfTextItem, widths: LetterWidths): number {
  const letters = Array.from(item.str!.replaceAll(' ', ''))
  return (letters.reduce((sum, letter) => sum + measureIn(widths, item.fontName, letter), 0) / 1000) * heightOf(item)
}

/** Each letter of the piece with its place in the text, and where on the line it begins and ends. */
export function placeLetters(item: PdfTextItem, widths: LetterWidths) {
  const { str = '', fontName } = item
  let [at, way] = [0, 0]
  const letters = Array.from(str, (letter) => {
    const [first, start] = [at, way]
    at += letter.length
    way += measureIn(widths, fontName, letter)
    return { first, last: at, start, end: way }
  })
  const scale = widthOf(item) / (way || 1)
  return letters.map(({ first, last, start, end }) => ({ first, last, start: start * scale, end: end * scale }))
}

/** Letters may stand closer together than they are wide. */
const MOST_BLUR = 1.5
/** In heights of the letters: such a gap comes as a blank in its piece. */
const NARROWEST_BLANK = 0.1
const WIDEST_BLANK = 0.6

/** Where the letters of a piece stand whose blanks may be gaps between cells, and so wider than those of its font. */
function placeWords(item: PdfTextItem, widths: LetterWidths) {
  const str = item.str!
  const letters = Array.from(str.matchAll(/[^ ]/gu), ({ 0: letter, index }) => ({ letter, first: index }))
  const blanks = str.length - str.replaceAll(' ', '').length
  const room = blanks * heightOf(item)
  const width = measureLetters(item, widths)
  const scale =
    Math.min(Math.max(width, widthOf(item) - WIDEST_BLANK * room), widthOf(item) - NARROWEST_BLANK * room) / width
  const blank = (widthOf(item) - scale * width) / (blanks || 1)
  let [way, last] = [startOf(item), 0]
  return letters.map(({ letter, first }) => {
    const start = way + (first - last) * blank
    way = start + (scale * measureIn(widths, item.fontName, letter) * heightOf(item)) / 1000
    last = first + letter.length
    return { first, start, end: way }
  })
}

/**
 * What stands in two cells side by side may come as one piece. There is an edge between them, or a sheet drew each by itself, as it
 * does with the Chinese and the other words of one cell, too.
 */
export function partCells(
  items: readonly PdfTextItem[],
  upright: readonly Ruling[],
  starts: readonly Start[],
  widths: LetterWidths,
  isSheet: boolean,
): PdfTextItem[] {
  const write = (x: number, y: number) => `${x.toFixed(1)} ${y.toFixed(1)}`
  const known = new Set(items.map((item) => write(startOf(item), item.transform?.[5] ?? 0)))
  const byHeight = Map.groupBy(
    starts.filter(([x, y]) => !known.has(write(x, y))).toSorted(([one], [other]) => one - other),
    ([, y]) => Math.round(y),
  )
  const isChinese = (letter: string) => letter >= '\u2E80'

  function part(item: PdfTextItem): PdfTextItem[] {
    const { str = '', transform } = item
    if (str.length < 2 || transform?.[1] !== 0) return [item]
    const [base, height] = [transform[5]!, heightOf(item)]
    const sides = upright.filter(
      (side) =>
        side.height > startOf(item) && side.height < endOf(item) && side.start < base + 1 && side.end > base + 1,
    )
    if (sides.length === 0 && !isSheet) return [item]
    const own = byHeight.get(Math.round(base)) ?? []
    const [firstLetter, ...letters] = placeWords(item, widths)
    let [shift, before] = [0, firstLetter!]
    for (const letter of letters) {
      const { first } = letter
      const start = letter.start + shift
      const isApart = str[first - 1] === ' '
      const wordEnd = before.end
      const put = own.find(([x]) =>
        isApart
          ? x > wordEnd + NARROWEST_BLANK * height && x < wordEnd + WIDEST_BLANK * height + 0.5
          : Math.abs(x - start) < MOST_BLUR,
      )
      const [x] = put ?? [start]
      const end = Math.min(wordEnd, x)
      const hasSide = sides.some((side) => side.height > end - MOST_BLUR && side.height < x + 0.5)
      const isCell = hasSide || (isSheet && isChinese(str[first]!) === isChinese(str[before.first]!))
      if (isApart) shift += x - start
      before = { ...letter, end: letter.end + shift }
      if (!put || !isCell) continue
      return [
        { ...item, str: str.slice(0, first).trimEnd(), width: end - startOf(item), hasEOL: false },
        { ...item, str: ' ', width: x - end, transform: transform.with(4, end), hasEOL: false },
        ...part({
          ...item,
          str: str.slice(first),
          width: endOf(item) - x,
          transform: transform.with(4, x),
          beginsCell: true,
        }),
      ]
    }
    return [item]
  }

  return items.flatMap(part)
}
