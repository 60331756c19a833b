import { cutLines, endOf, heightOf, startOf, type PdfTextItem } from './pdfGaps.ts'

const DROP_CAP = /^[\p{L}“”‘’"'「『《（]{1,3}$/u
const TWO_LETTERS = /\p{L}.*\p{L}/u
/** In heights of the letters beside it. */
const SMALLEST = 1.8
const WIDEST_GAP = 1.5
/** Parts of its own height: where the first line beside it may have its middle. */
const [LOWEST, HIGHEST] = [0.55, 1]
/** Part of the column that a full line may leave empty, for its next word. */
const MOST_RAGGED = 0.15

/** Of an article: plans and maps have thousands of large letters. */
const MOST_CAPS = 50

const isNear = (one: number, other: number, most: number) => Math.abs(one - other) <= most
const baseOf = ({ transform }: PdfTextItem) => transform?.[5] ?? 0

interface Line {
  /** What stands leftmost. */
  first: PdfTextItem
  start: number
  end: number
  base: number
  height: number
}

interface DropCap {
  whole: PdfTextItem
  /** A quotation mark may be one of its own. */
  pieces: readonly PdfTextItem[]
  /** The word that was drawn next. */
  next: PdfTextItem | undefined
}

/** The large character may be drawn right behind the line at its foot. */
function measureLines(pieces: readonly PdfTextItem[]): Line[] {
  const lines: Line[] = []
  for (const word of pieces) {
    if (!word.str?.trim()) continue
    const [start, end, height] = [startOf(word), endOf(word), heightOf(word)]
    const last = lines.at(-1)
    if (last && height < last.height * SMALLEST && last.height < height * SMALLEST) {
      last.end = Math.max(last.end, end)
      if (start < last.start) Object.assign(last, { first: word, start })
    } else lines.push({ first: word, start, end, base: baseOf(word), height })
  }
  return lines
}

/** The line that it begins: some stand to its right, and their paragraph goes on below it, or ends at its foot. */
function findLine({ whole, next }: DropCap, lines: readonly Line[]): Line | undefined {
  const [size, foot, left, right] = [heightOf(whole), baseOf(whole), startOf(whole), endOf(whole)]
  const column = lines
    .filter(
      ({ start, base, height }) =>
        height * SMALLEST <= size && base < foot + size && start > left - 1 && start < right + WIDEST_GAP * height,
    )
    .toSorted((one, other) => other.base - one.base)
  const isBeside = ({ start }: Line) => start > right - 1
  const from = column.findIndex(isBeside)
  const to = column.findIndex((line, at) => at > from && !isBeside(line))
  const beside = column.slice(Math.max(from, 0), to < 0 ? undefined : to)
  const [first, second] = beside
  if (!first || !second) return undefined
  const { height } = first
  const middle = (first.base + 0.7 * height - foot) / size
  if (middle < LOWEST || middle > HIGHEST) return undefined

  const [last, below] = [beside.at(-1)!, column[to]]
  const end = Math.max(...[...beside, ...(below ? [below] : [])].map((line) => line.end))
  const isFull = (line: Line) => end - line.end <= Math.max(MOST_RAGGED * (end - left), 2 * height)
  const isNext = (line: Line, before: Line) =>
    isNear(line.height, height, 0.5) && isNear(before.base - line.base, first.base - second.base, 0.2 * height)
  const isOneText = beside.every(
    (line, at) =>
      at === 0 ||
      (isNext(line, beside[at - 1]!) && isNear(line.start, first.start, 0.5 * height) && isFull(beside[at - 1]!)),
  )
  const goesOn = below && isNext(below, last) && isNear(below.start, left, 0.5 * height) && isFull(last)
  // Icons and names beside a text are drawn before it, and keep their distance.
  const widestGap = (next === first.first ? 0.15 : 0.6) * height
  const endsBeside =
    !TWO_LETTERS.test(whole.str!) && first.start - right < widestGap && isNear(last.base, foot, 0.8 * height)
  return isOneText && (goesOn || endsBeside) ? first : undefined
}

function listCaps(items: readonly PdfTextItem[]): DropCap[] {
  const words = items.filter(({ str }) => str?.trim())
  const usual = words.map(heightOf).toSorted((one, other) => one - other)[words.length >> 1] ?? 0
  const caps: DropCap[] = []
  for (const [at, word] of words.entries()) {
    const size = heightOf(word)
    if (size < usual * SMALLEST || word.transform?.[1] !== 0) continue
    const [last, next] = [caps.at(-1), words[at + 1]]
    const isNext =
      last?.next === word &&
      isNear(heightOf(last.whole), size, 0.5) &&
      isNear(baseOf(last.whole), baseOf(word), 0.5) &&
      isNear(endOf(last.whole), startOf(word), 0.1 * size)
    if (isNext) {
      const whole = { ...last.whole, str: last.whole.str! + word.str!, width: endOf(word) - startOf(last.whole) }
      caps[caps.length - 1] = { whole, pieces: [...last.pieces, word], next }
    } else caps.push({ whole: word, pieces: [word], next })
  }
  return caps.filter(({ whole }) => DROP_CAP.test(whole.str!.trim()))
}

/** The large first character of an article is drawn before or behind its paragraph, or even before the title. */
export function putDropCapsBack(items: readonly PdfTextItem[]): readonly PdfTextItem[] {
  const caps = listCaps(items)
  if (caps.length === 0 || caps.length > MOST_CAPS) return items
  const lines = cutLines(items).flatMap(measureLines)
  const moved = new Map<PdfTextItem, string>()
  const gone = new Set<PdfTextItem>()
  for (const cap of caps) {
    const line = findLine(cap, lines)
    if (!line) continue
    moved.set(line.first, cap.whole.str!.trim())
    for (const piece of cap.pieces) gone.add(piece)
  }
  return items.flatMap((item) => {
    if (gone.has(item)) return item.hasEOL ? [{ ...item, str: '' }] : []
    const str = moved.get(item)
    if (!str) return [item]
    // As if it were as large as the others.
    const width = str.length * heightOf(item)
    return [{ ...item, str, width, hasEOL: false, transform: item.transform!.with(4, startOf(item) - width) }, item]
  })
}
