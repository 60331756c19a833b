import { endOf, heightOf, startOf, type PdfTextItem } from './pdfGaps.ts'
import type { Ruling } from './pdfRulings.ts'
import { coverAll } from './pdfSpans.ts'

/** In heights of the letters, like all below: between these, a line goes through the middle of words. */
const LOWEST = 0.18
const HIGHEST = 0.45
const THICKEST = 0.15
/** Beyond the words go the lines of tables and forms. */
const MOST_BEYOND = 0.3
/** Of the line: blanks are struck out with their words. */
const LEAST_COVERED = 0.7

/** Words that the page itself strikes out by a line through them, told as a reader's strokes are. */
export function findStrikes(items: readonly PdfTextItem[], rulings: readonly Ruling[]) {
  const words = items
    .filter((item) => item.str?.trim() && item.transform?.[1] === 0 && heightOf(item) > 0)
    .map((item) => ({ start: startOf(item), end: endOf(item), foot: item.transform![5]!, size: heightOf(item) }))
  return rulings.flatMap(({ start, end, height, depth }) => {
    const struck = words.filter(
      (word) =>
        height > word.foot + LOWEST * word.size &&
        height < word.foot + HIGHEST * word.size &&
        word.start < end &&
        word.end > start,
    )
    if (struck.length === 0) return []
    const { size } = struck[0]!
    const whole = coverAll(struck)
    const covered = struck.reduce((sum, word) => sum + Math.min(end, word.end) - Math.max(start, word.start), 0)
    const isBeyond = start < whole.start - MOST_BEYOND * size || end > whole.end + MOST_BEYOND * size
    if (isBeyond || depth > THICKEST * size || covered < LEAST_COVERED * (end - start)) return []
    const [top, bottom] = [height + size / 4, height - size / 4]
    return [{ subtype: 'StrikeOut', quadPoints: [start, top, end, top, start, bottom, end, bottom] }]
  })
}
