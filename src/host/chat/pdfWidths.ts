import { endOf, heightOf, measure, startOf, widthOf, type PdfTextItem } from './pdfGaps.ts'
import type { Ruling } from './pdfRulings.ts'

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

const measureIn = (font: ReadonlyMap<string, number> | undefined, letter: string) =>
  font?.get(letter) ?? 1000 * measure(letter)

/** How wide the letters of a piece are, without what parts them. */
export function measureLetters(item: PdfTextItem, widths: LetterWidths): number {
  const font = widths.get(item.fontName ?? '')
  const letters = Array.from(item.str!.replaceAll(' ', ''))
  return (letters.reduce((sum, letter) => sum + measureIn(font, letter), 0) / 1000) * heightOf(item)
}

/** Each letter of the piece with its place in the text, and where on the line it begins and ends. */
export function placeLetters(item: PdfTextItem, widths: LetterWidths) {
  const { str = '', fontName = '' } = item
  const font = widths.get(fontName)
  let [at, way] = [0, 0]
  const letters = Array.from(str, (letter) => {
    const [first, start] = [at, way]
    at += letter.length
    way += measureIn(font, letter)
    return { first, last: at, start, end: way }
  })
  const scale = widthOf(item) / (way || 1)
  return letters.map(({ first, last, start, end }) => ({ first, last, start: start * scale, end: end * scale }))
}

/** Letters may stand closer together than they are wide. */
const MOST_BLUR = 1.5

/**
 * What stands in two cells side by side may come as one piece. There is an edge between them, or a sheet drew each by itself, as it
 * does with the Chinese and the other words of one cell, too.
 */
export function partCells(
  items: readonly PdfTextItem[],
  upright: readonly Ruling[],
  starts: readonly (readonly [x: number, y: number])[],
  widths: LetterWidths,
  isSheet: boolean,
): PdfTextItem[] {
  const write = (x: number, y: number) => `${x.toFixed(1)} ${y.toFixed(1)}`
  const known = new Set(items.map((item) => write(startOf(item), item.transform?.[5] ?? 0)))
  const byHeight = Map.groupBy(
    starts.filter(([x, y]) => !known.has(write(x, y))),
    ([, y]) => Math.round(y),
  )
  return items.flatMap((item) => {
    const { str = '', transform } = item
    if (str.length < 2 || transform?.[1] !== 0) return [item]
    const [start, base] = [startOf(item), transform[5]!]
    const sides = upright.filter(
      (side) => side.height > start && side.height < endOf(item) && side.start < base + 1 && side.end > base + 1,
    )
    if (sides.length === 0 && !isSheet) return [item]
    const letters = placeLetters(item, widths).filter(({ first }) => str[first] !== ' ')
    const isChinese = ({ first }: { first: number }) => str[first]! >= '\u2E80'
    const parts = [{ ...item, hasEOL: false }]
    for (const [x] of byHeight.get(Math.round(base))?.toSorted(([one], [other]) => one - other) ?? []) {
      const at = letters.findIndex((letter) => Math.abs(start + letter.start - x) < MOST_BLUR)
      if (at < 1) continue
      const end = Math.min(start + letters[at - 1]!.end, x)
      const hasSide = sides.some(({ height }) => height > end - MOST_BLUR && height < x + 0.5)
      if (!hasSide && !(isSheet && isChinese(letters[at]!) === isChinese(letters[at - 1]!))) continue
      const last = parts.at(-1)!
      const cut = last.str!.length - (str.length - letters[at]!.first)
      parts.push(
        { ...last, str: ' ', width: x - end, transform: transform.with(4, end) },
        {
          ...last,
          str: last.str!.slice(cut),
          width: endOf(item) - x,
          transform: transform.with(4, x),
          beginsCell: true,
        },
      )
      Object.assign(last, { str: last.str!.slice(0, cut).trimEnd(), width: end - startOf(last) })
    }
    parts.at(-1)!.hasEOL = item.hasEOL ?? false
    return parts
  })
}
