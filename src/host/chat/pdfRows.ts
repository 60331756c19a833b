import { heightOf, measure, startOf, widthOf, type PdfTextItem } from './pdfGaps.ts'

/** Words with no wide gap between them. They may belong to several columns all the same: "苏州机械有限公司 88,000.00". */
export interface Cell {
  line: number
}

/** From the left to the right, or from the bottom up. */
export interface Span {
  start: number
  end: number
}

export interface Word extends Span {
  text: string
  base: number
  size: number
  cell: Cell
}
export type Row = readonly Word[]

/** In heights of the letters, like all below. */
const NARROWEST_GAP = 0.6
export const LEAST_OVERLAP = 0.2
const HIGHEST_LINE = 1.9
/** The fewest that a table has. */
export const LEAST_COLUMNS = 3
const LEAST_NAMES = 3

const CHINESE = /^[\u2E80-\uFFFF]/
export const FIGURE = /^[-+(]?[¥￥$€]?\d[\d.,:/%–‒-]*\)?$/
/** Two of them never stand in one cell, however near they are. */
const AMOUNT = /^[-+(]?[¥￥$€]?[\d,]+\.\d\d\)?$/

export const coverAll = (spans: readonly Span[]): Span => ({
  start: Math.min(...spans.map(({ start }) => start)),
  end: Math.max(...spans.map(({ end }) => end)),
})
export const meet = (one: Span, other: Span, size: number) =>
  Math.min(one.end, other.end) - Math.max(one.start, other.start) > LEAST_OVERLAP * size

function readRow(pieces: readonly PdfTextItem[], line: number): Row {
  const words: Word[] = []
  let isApart = true
  for (const piece of pieces) {
    const { str = '', transform } = piece
    if (str && transform?.[1] !== 0) return []
    const size = heightOf(piece)
    const scale = widthOf(piece) / measure(str)
    for (const { 0: text, index } of str.matchAll(/[^ \n]+/g)) {
      const start = startOf(piece) + scale * measure(str.slice(0, index))
      const end = start + scale * measure(text)
      const last = words.at(-1)
      const areAmounts = last && AMOUNT.test(last.text) && AMOUNT.test(text)
      // "（    ）" is to be filled in.
      const isNear =
        last && !areAmounts && (index > 0 || start - last.end < NARROWEST_GAP * size || /[（(]$/.test(last.text))
      if (isNear && index === 0 && !isApart) Object.assign(last, { text: last.text + text, end })
      else words.push({ text, start, end, base: transform![5]!, size, cell: isNear ? last.cell : { line } })
      isApart = false
    }
    if (str) isApart = str.endsWith(' ')
  }
  return words
}

/** The lines of a page. Where several names begin at exactly the same place, a column does, even if a long name before touches it. */
export function readRows(lines: readonly (readonly PdfTextItem[])[]): Row[] {
  const rows = lines.map(readRow)
  const placeOf = ({ start }: Word) => Math.round(start)
  const words = rows.flat()
  const first = new Set(rows.flatMap((row) => row.filter(({ cell }, at) => cell !== row[at - 1]?.cell).map(placeOf)))
  const names = Map.groupBy(
    words.filter(({ text }) => !FIGURE.test(text)),
    placeOf,
  )
  const starts = [...names].flatMap(([place, { length }]) => {
    const across = words.filter(({ start, end, size }) => start < place - 1 && end > place + size)
    return first.has(place) && length >= Math.max(LEAST_NAMES, across.length + 1) ? [place] : []
  })
  return rows.map((row) => {
    let cell: Cell | undefined
    return row.map((word, at) => {
      const isStart = starts.includes(placeOf(word))
      if (isStart || word.cell !== row[at - 1]?.cell) cell = { ...word.cell }
      const next = Math.min(...starts.filter((place) => place > word.start + word.size / 2))
      return { ...word, cell: cell!, end: isStart ? Math.min(word.end, next) : word.end }
    })
  })
}

/** A cell, with the words of each of its lines. */
interface Block extends Span {
  lines: readonly Row[]
}

interface Group {
  /** Of its lines among those of the page. */
  places: readonly number[]
  height: Span
  blocks: readonly Block[]
}

/** What stands side by side is a row, whenever it was drawn: some programs draw long cells after all others. */
export function joinLines(rows: readonly Row[], places: readonly number[]) {
  const drawn = places.map((at) =>
    [...Map.groupBy(rows[at]!, ({ cell }) => cell).values()].map((words): Block => ({
      ...coverAll(words),
      lines: [words],
    })),
  )
  /** Where the first word of a line had no room in the one above, by that line. */
  const above = new Map<Row, Row>()
  const cells = drawn.flat()
  for (const [at, [next]] of drawn.entries()) {
    const last = drawn[at - 1]?.at(-1)
    if (!last || !next) continue
    const [line, below] = [last.lines[0]!, next.lines[0]!]
    const { text, start, end, base, size } = below[0]!
    const drop = (line[0]!.base - base) / size
    if (drop <= 0 || drop > HIGHEST_LINE || !meet(last, next, size)) continue
    const widths = cells.flatMap((cell) => {
      const ways = [cell.start - last.start, cell.end - last.end, cell.start + cell.end - last.start - last.end]
      return ways.some((way) => Math.abs(way) < 1) ? [cell.end - cell.start] : []
    })
    const room = Math.max(...widths) - (last.end - last.start)
    if ((CHINESE.test(text) ? size : end - start) > room - LEAST_OVERLAP * size) above.set(below, line)
  }
  const isUnder = (one: Block, other: Block) => other.lines.some((line) => one.lines.includes(above.get(line)!))
  const goesOn = (one: Block, other: Block) => isUnder(one, other) || isUnder(other, one)

  /** Undefined where they are rows of their own: several cells stand under others, or one under several. */
  function join(one: Group, other: Group): Group | undefined {
    const blocks = [...one.blocks]
    let others = 0
    for (const block of other.blocks) {
      const [own, further] = blocks.filter((cell) => meet(cell, block, block.lines[0]![0]!.size))
      if (own && !goesOn(own, block)) others += 1
      if (further || others > 1) return undefined
      if (own) blocks[blocks.indexOf(own)] = { ...coverAll([own, block]), lines: [...own.lines, ...block.lines] }
      else blocks.push(block)
    }
    return { places: [...one.places, ...other.places], height: coverAll([one.height, other.height]), blocks }
  }

  let groups: Group[] = []
  for (const [at, blocks] of drawn.entries()) {
    const words = rows[places[at]!]!
    const height = coverAll(words.map(({ base, size }) => ({ start: base, end: base + size })))
    let own: Group = { places: [places[at]!], height, blocks }
    const isBeside = (other: Group) => meet(other.height, own.height, 0)
    // A title stands above the first cell, too.
    const isPart = (other: Group) =>
      groups.some((group) => group.blocks.length > 1) &&
      other.blocks.some((cell) => own.blocks.some((block) => goesOn(cell, block)))
    for (const belongs of [isBeside, isPart]) {
      for (const other of groups.toReversed()) {
        const joined = belongs(other) ? join(other, own) : undefined
        // On a page of names alone, nobody knows which of them go on.
        if (!joined || (belongs === isPart && joined.blocks.length < LEAST_COLUMNS)) continue
        own = joined
        groups = groups.filter((group) => group !== other)
      }
    }
    groups.push(own)
  }

  /** A cell of several lines becomes one word. */
  function joinWords({ lines, ...span }: Block, cell: Cell): Row {
    if (lines.length === 1) return lines[0]!.map((word) => ({ ...word, cell }))
    let text = ''
    for (const words of lines.toSorted(([one], [other]) => other!.base - one!.base)) {
      const next = words.map((word) => word.text).join(' ')
      const isWord = above.has(words) && (/[\u2E80-\uFFFF-]$/.test(text) || CHINESE.test(next))
      text += (text && !isWord ? ' ' : '') + next
    }
    return [{ ...lines[0]![0]!, ...span, text, cell }]
  }
  return groups
    .toSorted((one, other) => other.height.end - one.height.end)
    .map(({ blocks, ...group }, line) => ({
      ...group,
      row: blocks.toSorted((one, other) => one.start - other.start).flatMap((block) => joinWords(block, { line })),
    }))
}
