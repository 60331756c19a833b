import { writePlacedTexts, type PlacedText } from '#shared/raisedSigns.ts'
import { heightOf, type PdfTextItem } from './pdfGaps.ts'

/** Parts of the size of the words before it: an exponent is smaller, stands higher, and right behind them. */
const LARGEST = 0.9
const LOWEST = 0.15
const HIGHEST = 0.8
/** Brackets are as high as what they hold, such as a fraction. */
const HIGHEST_AT_BRACKET = 1.6
const WIDEST_GAP = 0.16
/** What stands under the line does so by less. */
const LOWERED = -0.05

/** Slanted letters keep away from their exponents, where the reader sees a blank. */
const isSlant = ({ str, hasEOL, width = 0 }: PdfTextItem, before?: PdfTextItem, next?: PdfTextItem) =>
  str === ' ' &&
  !hasEOL &&
  Boolean(before?.str?.trim() && next?.str?.trim()) &&
  width <= WIDEST_GAP * heightOf(before!) &&
  heightOf(next!) <= LARGEST * heightOf(before!) &&
  before!.transform?.[5] !== next!.transform?.[5]

/** Figures over the line and under it come as any others, and would make 3×108 of "3×10⁸". */
export function writeOutExponents(all: readonly PdfTextItem[]): PdfTextItem[] {
  const items = all.filter((item, at) => !isSlant(item, all[at - 1], all[at + 1]))
  let base: { size: number; highest: number; transform: readonly number[]; width: number; ownWidth: number } | undefined
  const findPlace = ({ str = '', transform, width = 0 }: PdfTextItem): PlacedText['place'] => {
    if (!transform || !str.trim()) {
      if (str) base = undefined
      return undefined
    }
    const [right = 1, up = 0, , , x = 0, y = 0] = transform
    const size = Math.hypot(right, up)
    const before = base
    if (before && size <= before.size * LARGEST) {
      const [baseRight = 1, baseUp = 0, , , baseX = 0, baseY = 0] = before.transform
      const along = ((x - baseX) * baseRight + (y - baseY) * baseUp) / before.size
      const rise = ((y - baseY) * baseRight - (x - baseX) * baseUp) / before.size
      const isBehind = (end: number) => Math.abs(along - end) <= before.size * WIDEST_GAP
      // Drawings have the lower limit of a size right under the upper one, whose foot may be the line itself.
      const isBeside = before.width > before.ownWidth && isBehind(before.ownWidth)
      const isOver = rise >= before.size * LOWEST
      const isUnder = isBeside ? !isOver : rise <= before.size * LOWERED
      const isNear = isBeside || isBehind(before.width)
      if (isNear && (isOver || isUnder) && Math.abs(rise) <= before.size * before.highest) {
        before.width = Math.max(before.width, along + width)
        return isOver ? 'over' : 'under'
      }
    }
    const highest = str.endsWith(')') ? HIGHEST_AT_BRACKET : HIGHEST
    base = { size, highest, transform, width, ownWidth: width }
    return undefined
  }
  const pieces = items.map((item) => ({ text: item.str ?? '', place: findPlace(item) }))
  const texts = writePlacedTexts(pieces, false)
  return items.map((item, at) => {
    const text = texts[at]!
    // From the upper one to the lower one or back, the reader sees a new line.
    const [own, next] = [pieces[at]!.place, pieces[at + 1]?.place]
    const isJoined = Boolean(own && next && own !== next)
    return text === (item.str ?? '') && !isJoined
      ? item
      : { ...item, str: text, hasEOL: item.hasEOL === true && !isJoined }
  })
}
