import { endOf, heightOf, startOf, type PdfTextItem } from './pdfGaps.ts'
import { FIGURE } from './pdfRows.ts'
import type { Ruling, Rulings } from './pdfRulings.ts'
import { coverAll, type Span } from './pdfSpans.ts'

// Most sheets have no edges. But each of their cells is drawn by itself, figures at the right end of its column, and words at the
// left. So its edges can be told, and are added here.

export interface Cell extends Span {
  text: string
  pieces: readonly PdfTextItem[]
  size: number
  /** When its first and last pieces were drawn. */
  first: number
  last: number
}

/** What stands at one height. */
export interface Line {
  base: number
  size: number
  cells: readonly Cell[]
}

/** Between two cells, in heights of the letters, like all below. */
const NARROWEST_GAP = 0.09
/** Between the parts of a header or footer: left, in the middle, right. */
const WIDE_GAP = 0.6
const MOST_PARTS = 3
/** Letters of different fonts stand on slightly different lines. */
const MOST_SHIFT = 0.3
/** How far up and down the letters of a row reach. */
const REACH = { up: 0.95, down: 0.3 }
/** In steps from one row to the next: headers and footers are further away. */
const WIDEST_STEP = 1.2
/** Overleaf, a few cells may stand in another way. */
const LEAST_IN_LINE = 0.9
/** In points. */
const BLUR = 1

const isWord = ({ str, transform }: PdfTextItem) => Boolean(str?.trim()) && transform?.[1] === 0

/** From the top down, also where some cells were drawn after all others. */
function readLines(items: readonly PdfTextItem[]): Line[] {
  const rows: PdfTextItem[][] = []
  const baseOf = (word: PdfTextItem) => word.transform![5]!
  const drawn = items.filter(isWord)
  const places = new Map(drawn.map((word, at) => [word, at]))
  for (const word of drawn.toSorted((one, other) => baseOf(other) - baseOf(one))) {
    const last = rows.at(-1)
    if (last && baseOf(last[0]!) - baseOf(word) < MOST_SHIFT * heightOf(word)) last.push(word)
    else rows.push([word])
  }
  return rows.map((words) => {
    const cells: Cell[] = []
    for (const word of words.toSorted((one, other) => startOf(one) - startOf(other))) {
      const [last, size] = [cells.at(-1), heightOf(word)]
      const place = places.get(word)!
      const span = { start: startOf(word), end: endOf(word) }
      const piece = { text: word.str!.trim(), pieces: [word], ...span, size, first: place, last: place }
      if (last && !word.beginsCell && piece.start - last.end < NARROWEST_GAP * size)
        cells[cells.length - 1] = {
          ...last,
          text: last.text + piece.text,
          pieces: [...last.pieces, word],
          end: Math.max(last.end, piece.end),
          first: Math.min(last.first, place),
          last: Math.max(last.last, place),
        }
      else cells.push(piece)
    }
    return { base: baseOf(words[0]!), size: heightOf(words[0]!), cells }
  })
}

const isAlike = (places: readonly number[]) => Math.max(...places) - Math.min(...places) < BLUR

/** Whether cells that stand between two columns are at the right end of the first one; undefined where that can't be told. */
function standRight(cells: readonly Cell[]): boolean | undefined {
  const [areLeft, areRight] = [isAlike(cells.map(({ start }) => start)), isAlike(cells.map(({ end }) => end))]
  if (areLeft && areRight) return cells.every(({ text }) => FIGURE.test(text))
  return areLeft || areRight ? areRight : undefined
}

export const touch = (one: Span, other: Span) => one.start < other.end && other.start < one.end

/** Between two columns: where words of any length begin, or end, or else in the middle. */
function findEdge(left: readonly Cell[], right: readonly Cell[]): number {
  const [{ end }, { start }] = [coverAll(left), coverAll(right)]
  const differ = (cells: readonly Cell[]) => !isAlike(cells.map((cell) => cell.end - cell.start))
  if (differ(right.filter((cell) => cell.start < start + BLUR / 2))) return start - BLUR
  return differ(left.filter((cell) => cell.end > end - BLUR / 2)) ? end + BLUR : (start + end) / 2
}

/** The edges of the columns: the fullest line has something in each of them. */
function findColumns(lines: readonly Line[]): number[] | undefined {
  const full = lines.reduce((one, other) => (other.cells.length > one.cells.length ? other : one)).cells
  // A long text goes over the empty cells beside it.
  const cells = lines
    .flatMap((line) => line.cells)
    .filter((cell) => full.filter((one) => touch(one, cell)).length < 2)
    .toSorted((one, other) => one.start - other.start)
  const groups: Cell[][] = []
  let end = -Infinity
  for (const cell of cells) {
    if (cell.start < end + NARROWEST_GAP * cell.size) groups.at(-1)!.push(cell)
    else groups.push([cell])
    end = Math.max(end, cell.end)
  }
  const columns: Cell[][] = full.map(() => [])
  let at = -1
  for (const group of groups) {
    const own = full.findIndex((cell) => group.includes(cell))
    if (own >= 0) at = own
    const isRight = own >= 0 || standRight(group)
    if (isRight === undefined) return undefined
    columns[isRight ? at : at + 1]?.push(...group)
  }
  if (columns.some(({ length }) => length === 0)) return undefined
  const edges = columns.slice(1).map((column, index) => findEdge(columns[index]!, column))
  return [coverAll(columns[0]!).start - BLUR, ...edges, coverAll(columns.at(-1)!).end + BLUR]
}

/** The column of each cell; undefined where one stands in several, or several in one. */
function placeCells({ cells }: Line, columns: readonly number[]): number[] | undefined {
  const places = cells.map(({ start }) => columns.findLastIndex((edge) => edge < start + BLUR / 2))
  const isSound = places.every((place, at) => {
    const next = places[at + 1] ?? columns.length
    return (
      place >= 0 &&
      place < columns.length - 1 &&
      next > place &&
      cells[at]!.end < (columns[next] ?? Infinity) + BLUR / 2
    )
  })
  return isSound ? places : undefined
}

const write = ({ cells }: Line) => cells.map(({ text }) => text).join('\t')

interface Table {
  lines: readonly Line[]
  columns: readonly number[]
  /** Whether its columns begin here, with their names. */
  isNamed: boolean
}

/** Whether a cell stands as one of these does: left, right, or in the middle. */
const isInLine = (cell: Cell, others: readonly Cell[]) =>
  others.some((other) => {
    const [start, end] = [cell.start - other.start, cell.end - other.end]
    return [start, end, (start + end) / 2].some((way) => Math.abs(way) < BLUR)
  })

const recur = (texts: readonly string[]) => new Set(texts).size <= texts.length / 2

/** Whether these lines have the columns of a table on a page before, and begin with its names again, or with what it holds. */
function goesOn(lines: readonly Line[], { lines: [names, ...rows], columns }: Table): boolean {
  const known = columns.map((): Cell[] => [])
  for (const line of rows)
    for (const [at, column] of placeCells(line, columns)!.entries()) known[column]!.push(line.cells[at]!)
  const isNamedAgain = write(lines[0]!) === write(names!)
  const own = isNamedAgain ? lines.slice(1) : lines
  const placed = own.map((line) =>
    placeCells(line, columns)?.map((column, at) => [line.cells[at]!, known[column]!] as const),
  )
  if (placed.includes(undefined)) return false
  const isHeld = ({ text }: Cell, others: readonly Cell[]) => {
    const texts = others.map((other) => other.text)
    const areFigures = texts.filter((other) => FIGURE.test(other)).length > texts.length / 2
    return FIGURE.test(text) === areFigures && (areFigures || !recur(texts) || texts.includes(text))
  }
  const first = placed[0] ?? []
  const cells = placed.flatMap((line) => line!)
  const isFilled = lines.some((line) => line.cells.length >= (columns.length - 1) / 2)
  return (
    isFilled &&
    (isNamedAgain || first.filter(([cell, others]) => isHeld(cell, others)).length >= first.length / 2) &&
    cells.filter(([cell, others]) => isInLine(cell, others)).length >= LEAST_IN_LINE * cells.length
  )
}

/** Names of columns are no figures where these hold figures, or the other way round, and what is below them comes again and again. */
function hasNames({ lines: [first, ...others], columns }: Table): boolean {
  const names = first!.cells.map(({ text }) => text)
  const below = placeCells(first!, columns)!.map((column) =>
    others.flatMap((line) => line.cells[placeCells(line, columns)!.indexOf(column)]?.text ?? []),
  )
  const isName = (name: string, texts: readonly string[]) => {
    const figures = texts.filter((text) => FIGURE.test(text)).length
    const isOther = FIGURE.test(name) ? figures === 0 : figures > texts.length / 2
    return isOther || (!texts.includes(name) && recur(texts))
  }
  const filled = names.filter((_, at) => below[at]!.length > 0)
  const sure = names.filter((name, at) => below[at]!.length > 0 && isName(name, below[at]!))
  return new Set(names).size === names.length && sure.length > 0 && sure.length >= filled.length / 2
}

/** Undefined where not all is sure. */
function readTable(all: readonly Line[], before: readonly Table[], isFirst: boolean): Table | undefined {
  // Titles stand alone.
  const from = Math.max(
    0,
    all.findIndex(({ cells }) => cells.length > 1),
  )
  const lines = all.slice(from)
  const [first] = lines
  if (!first) return undefined
  const columns = findColumns(lines)
  const own = columns && lines.every((line) => placeCells(line, columns)) && { lines, columns, isNamed: true }
  const named = before.filter(({ isNamed }) => isNamed)
  const [same] = named
    .filter((table) => goesOn(lines, table))
    .toSorted((one, other) => one.columns.length - other.columns.length)
  if (same) return { lines, columns: same.columns, isNamed: false }
  const isKnown = named.some((table) => write(table.lines[0]!) === write(first))
  // A column of remarks may hold a few words.
  const texts = new Set(lines.slice(1).flatMap(({ cells }) => cells.map(({ text }) => text)))
  const areNames = first.cells.every(({ text }) => !/\d/.test(text) && !texts.has(text))
  return own && (isFirst || (!isKnown && (areNames || hasNames(own)))) ? own : undefined
}

/** What stands in the cells of each page, without what all have above and below. */
export function readPages(drawn: readonly (readonly PdfTextItem[])[]): Line[][] {
  const pages = drawn.map(readLines)
  const read = (line: Line) => `${Math.round(line.base)} ${write(line).replaceAll(/\d+/g, '')}`
  const counts = Map.groupBy(pages.flat().map(read), (line) => line)
  return pages.map((lines) => {
    const steps = lines.slice(1).map(({ base }, at) => lines[at]!.base - base)
    const widest = WIDEST_STEP * Math.min(...steps)
    return lines.filter((line, at) => {
      const parts = line.cells.filter(
        ({ start }, index) => index === 0 || start - line.cells[index - 1]!.end > WIDE_GAP * line.size,
      )
      const isNear = Math.min(steps[at - 1] ?? Infinity, steps[at] ?? Infinity) < widest
      return isNear || parts.length > MOST_PARTS || pages.length < 2 || counts.get(read(line))!.length < pages.length
    })
  })
}

export interface BareTable {
  rulings: Rulings
  isNamed: boolean
  bases: readonly number[]
}

function drawTable({ lines, columns, isNamed }: Table): BareTable {
  const [start, end] = [columns[0]!, columns.at(-1)!]
  const heights = lines.flatMap(({ base, size }) => [base + REACH.up * size, base - REACH.down * size])
  const draw = (height: number, span: Span): Ruling => ({ height, ...span, depth: 0 })
  const reach = { start: Math.min(...heights), end: Math.max(...heights) }
  const across = heights.map((height) => draw(height, { start, end }))
  return {
    rulings: { across, upright: columns.map((column) => draw(column, reach)) },
    isNamed,
    bases: lines.map(({ base }) => base),
  }
}

/** The edges of the cells on each page of a sheet; undefined where they can't be told. */
export function findBareEdges(pages: readonly (readonly PdfTextItem[])[]): (BareTable | undefined)[] {
  const found: Table[] = []
  return readPages(pages).map((lines, at) => {
    const table = readTable(lines, found, at === 0)
    if (table) found.push(table)
    return table && drawTable(table)
  })
}
