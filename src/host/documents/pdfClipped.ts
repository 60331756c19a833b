import { endOf, heightOf, startOf, type PdfTextItem } from './pdfGaps.ts'
import { joinLinesOfCell, MOST_SHIFT, NARROWEST_GAP, readRow } from './pdfRows.ts'
import type { Clip, Start } from './pdfRulings.ts'
import { coverAll } from './pdfSpans.ts'

interface Drawn {
  clip: Clip | undefined
  pieces: PdfTextItem[]
}

/** In heights of the letters: how far these reach up and down. */
const REACH = { up: 0.9, down: 0.2 }
/** What is higher than so many of them is a part of the page, and no cell. */
const HIGHEST = 20
const END: PdfTextItem = { str: '', hasEOL: true }

const isWord = ({ str, transform }: PdfTextItem) => Boolean(str?.trim()) && transform?.[1] === 0
const baseOf = ({ transform }: PdfTextItem) => transform![5]!
const write = (x: number, y: number) => `${x.toFixed(1)} ${y.toFixed(1)}`

const isWithin = ({ base, size }: { base: number; size: number }, { upright }: Clip) =>
  base - REACH.down * size > upright.start && base + REACH.up * size < upright.end

const isSame = (one: Clip | undefined, other: Clip | undefined) =>
  one === other ||
  (one?.across.start === other?.across.start &&
    one?.across.end === other?.across.end &&
    one?.upright.start === other?.upright.start &&
    one?.upright.end === other?.upright.end)

/** What was drawn in one cell, one after the other. */
function listDrawn(items: readonly PdfTextItem[], starts: readonly Start[]): Drawn[] {
  // Two texts may begin at the same place.
  const clips = Map.groupBy(starts, ([x, y]) => write(x, y))
  const drawn: Drawn[] = []
  for (const item of items) {
    const last = drawn.at(-1)
    const start = isWord(item) ? clips.get(write(startOf(item), baseOf(item)))?.shift() : undefined
    const clip = start ? start[2] : last?.clip
    if (last && isSame(last.clip, clip)) last.pieces.push(item)
    else drawn.push({ clip, pieces: [item] })
  }
  return drawn
}

function readLines(pieces: readonly PdfTextItem[]) {
  const lines: PdfTextItem[][] = []
  for (const word of pieces.filter(isWord)) {
    const last = lines.at(-1)
    if (last && Math.abs(baseOf(last[0]!) - baseOf(word)) < MOST_SHIFT * heightOf(word)) last.push(word)
    else lines.push([word])
  }
  return lines.map((line) => {
    const row = line.toSorted((one, other) => startOf(one) - startOf(other))
    const span = coverAll(row.map((word) => ({ start: startOf(word), end: endOf(word) })))
    return { words: readRow(row, 0), size: heightOf(row[0]!), base: baseOf(row[0]!), ...span }
  })
}

/**
 * Where somebody made the rows too low, a longer text begins in the row above, or ends in the one below: "…拟" and "不续签" would stand
 * beside two names. Spreadsheets let nothing of it show there, and so tell which cell it is in: it becomes one piece of that row.
 */
export function joinClipped(items: readonly PdfTextItem[], starts: readonly Start[]): PdfTextItem[] {
  const read = listDrawn(items, starts).map(({ clip, pieces }) => {
    const lines = clip ? readLines(pieces) : []
    const isLow = clip && lines.length > 1 && clip.upright.end - clip.upright.start < HIGHEST * lines[0]!.size
    return { clip, pieces, lines, isCut: isLow && !lines.every((line) => isWithin(line, clip)) }
  })
  const others = read.flatMap(({ pieces, isCut }) => (isCut ? [] : pieces))
  const behind = new Map<PdfTextItem, PdfTextItem[]>()
  const written = read.flatMap(({ clip, pieces, lines, isCut }) => {
    if (!clip || !isCut) return pieces
    const { start, end } = coverAll(lines)
    const padding = Math.max(0, Math.min(start - clip.across.start, clip.across.end - end))
    const str = joinLinesOfCell(lines, end - start, clip.across.end - clip.across.start - 2 * padding)
    const first = pieces.find(isWord)!
    const last = others.findLast((word) => isWord(word) && isWithin({ base: baseOf(word), size: heightOf(word) }, clip))
    const base = last ? baseOf(last) : clip.upright.start + REACH.down * heightOf(first)
    // Full columns may touch.
    const width = end - start - NARROWEST_GAP * heightOf(first)
    const joined = { ...first, str, width, transform: first.transform!.with(4, start).with(5, base), beginsCell: true }
    if (!last) return [END, { ...joined, hasEOL: true }]
    behind.set(last, [...(behind.get(last) ?? []), { ...joined, hasEOL: false }])
    return [END]
  })
  return written.flatMap((item) => {
    const more = behind.get(item)
    if (!more) return [item]
    return [item, ...more].flatMap((piece, at, row) => {
      const next = row[at + 1]
      if (!next) return [{ ...piece, hasEOL: item.hasEOL }]
      const from = endOf(piece)
      const width = Math.max(0, startOf(next) - from)
      const gap = { ...piece, str: ' ', width, transform: piece.transform!.with(4, from), hasEOL: false }
      return [{ ...piece, hasEOL: false }, gap]
    })
  })
}
