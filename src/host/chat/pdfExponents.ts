import { writePlacedTexts, type PlacedText } from '#shared/raisedSigns.ts'
import type { PdfTextItem } from './pdfGaps.ts'

/** Parts of the size of the words before it: an exponent is smaller, stands higher, and right behind them. */
const LARGEST = 0.9
const LOWEST = 0.15
const HIGHEST = 0.8
const WIDEST_GAP = 0.12
/** What stands under the line does so by less. */
const LOWERED = -0.05

/** Figures over the line and under it come as any others, and would make 3×108 of "3×10⁸". */
export function writeOutExponents(items: readonly PdfTextItem[]): PdfTextItem[] {
  let base: { size: number; transform: readonly number[]; width: number; ownWidth: number } | undefined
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
      if (isNear && (isOver || isUnder) && Math.abs(rise) <= before.size * HIGHEST) {
        before.width = Math.max(before.width, along + width)
        return isOver ? 'over' : 'under'
      }
    }
    base = { size, transform, width, ownWidth: width }
    return undefined
  }
  const pieces = items.map((item) => ({ text: item.str ?? '', place: findPlace(item) }))
  const texts = writePlacedTexts(pieces, false)
  return items.map((item, at) => {
    const text = texts[at]!
    // Where the lower limit goes back under the upper one, the reader sees a new line.
    const isJoined = texts[at + 1] === '' && pieces[at + 1]!.place === 'under'
    return text === (item.str ?? '') ? item : { ...item, str: text, hasEOL: item.hasEOL === true && !isJoined }
  })
}
