import { endOf, heightOf, startOf, type PdfTextItem } from './pdfGaps.ts'
import type { Ruling } from './pdfRulings.ts'
import { coverAll, type Span } from './pdfSpans.ts'

/** In heights of the letters, like all below: how high over the foot of its words a line lies that marks them. */
const PLACES = { StrikeOut: [0.18, 0.45], Underlined: [-0.4, 0.05] } as const
const THICKEST = 0.15
/** Beyond the words go the lines of tables and forms. */
const MOST_BEYOND = 0.3
/** Of the line: blanks are marked with their words. */
const LEAST_COVERED = 0.7
/** Of a link's line below its place, in points. */
const MOST_SHIFT = 2
/** Nearer below a line stands only the lower half of a fraction. */
const NEXT_LINE = 0.95

export interface PlacedWord extends Span {
  item: PdfTextItem
  foot: number
  size: number
}

/** In points, and higher than most letters. */
const BAND = 40
/** Finds the words whose feet are near a height. Some pages have thousands of words and more lines. */
export function sortWords(items: readonly PdfTextItem[]): (height: number) => readonly PlacedWord[] {
  const bandOf = (height: number) => Math.floor(height / BAND)
  const bands = new Map<number, PlacedWord[]>()
  for (const item of items) {
    if (!item.str?.trim() || item.transform?.[1] !== 0 || heightOf(item) <= 0) continue
    const foot = item.transform[5]!
    const word = { item, start: startOf(item), end: endOf(item), foot, size: heightOf(item) }
    for (const band of [-1, 0, 1]) {
      const words = bands.get(bandOf(foot) + band)
      if (words) words.push(word)
      else bands.set(bandOf(foot) + band, [word])
    }
  }
  return (height) => bands.get(bandOf(height)) ?? []
}

/** Words that the page itself marks by a line through them or below, told as a reader's marks are. */
function findMarks(items: readonly PdfTextItem[], rulings: readonly Ruling[], subtype: keyof typeof PLACES) {
  const [lowest, highest] = PLACES[subtype]
  const findWords = sortWords(items)
  return rulings.flatMap(({ start, end, height, depth }) => {
    const near = findWords(height).filter(
      (word) =>
        height > word.foot + lowest * word.size &&
        height < word.foot + NEXT_LINE * word.size &&
        word.start < end &&
        word.end > start,
    )
    const lined = near.filter((word) => height < word.foot + highest * word.size)
    if (lined.length === 0) return []
    const { size, foot } = lined[0]!
    const whole = coverAll(lined)
    const covered = lined.reduce((sum, word) => sum + Math.min(end, word.end) - Math.max(start, word.start), 0)
    const isBeyond = start < whole.start - MOST_BEYOND * size || end > whole.end + MOST_BEYOND * size
    if (isBeyond || depth > THICKEST * size || covered < LEAST_COVERED * (end - start)) return []
    const isFraction = subtype === 'Underlined' && near.length > lined.length
    const [top, bottom] = [foot + 0.6 * size, foot + 0.1 * size]
    return isFraction ? [] : [{ subtype, quadPoints: [start, top, end, top, start, bottom, end, bottom] }]
  })
}

export const findStrikes = (items: readonly PdfTextItem[], rulings: readonly Ruling[]) =>
  findMarks(items, rulings, 'StrikeOut')

/** Links are underlined, too. */
export function findUnderlined(
  items: readonly PdfTextItem[],
  rulings: readonly Ruling[],
  laidOver: readonly { subtype?: string; rect?: readonly number[] | null }[],
) {
  const links = laidOver.flatMap(({ subtype, rect }) => (subtype === 'Link' && rect ? [rect] : []))
  const isLink = ({ start, end, height }: Ruling) =>
    links.some(
      ([left = 0, bottom = 0, right = 0, top = 0]) =>
        left < end && right > start && height > bottom - MOST_SHIFT && height < top,
    )
  return findMarks(
    items,
    rulings.filter((ruling) => !isLink(ruling)),
    'Underlined',
  )
}
