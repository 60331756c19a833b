import { repeatMergedTexts } from '#shared/mergedCells.ts'
import { joinPieces } from './pdfCode.ts'
import { endOf, heightOf, startOf, type PdfTextItem } from './pdfGaps.ts'
import { hadRoom, HIGHEST_LINE, joinLinesOfCell, LEAST_COLUMNS, NARROWEST_GAP, readRow } from './pdfRows.ts'
import type { Ruling, Rulings } from './pdfRulings.ts'
import { coverAll, meet, type Span } from './pdfSpans.ts'
import { returnSpilled } from './pdfSpilled.ts'

// Nearly all tables of office programs have edges around their cells. There, each text belongs to the cell that it stands in.

type Line = readonly PdfTextItem[]

/** Lines that meet, such as the edges of all cells of a table. */
interface Frame {
  across: readonly Ruling[]
  upright: readonly Ruling[]
}

/** The edges of a frame, from the left to the right, and from the bottom up. */
interface Grid {
  columns: readonly number[]
  rows: readonly number[]
}

/** Its columns and rows, which count from the left and from the top; further ones are merged with the first. */
interface Box {
  left: number
  right: number
  top: number
  bottom: number
}

interface Cell extends Box {
  /** By the lines of the page. */
  lines: ReadonlyMap<number, Line>
}

export interface FramedTable {
  /** The first of its places among the lines of the page. */
  place: number
  text: string
  /** Where its columns begin and end. */
  edges: readonly number[]
}

/** How far lines that meet may be apart. */
const THICKEST = 3
/** Edges have two sides, which are no columns, and some programs draw a frame around each cell. */
const NARROWEST = 6
/** Boxes to tick are lower than rows. */
const SHORTEST = 12
/** Some programs leave room between cells. */
const NARROWEST_COLUMN = 18
/** Plans have more. */
const MOST_MEETINGS = 4_000_000
/** Where more words stand in no cell, there are none. */
const LEAST_BOXED = 0.9
/** Text begins so close to the edge of its cell, in heights of the letters; further away, it stands in the middle. */
const WIDEST_PADDING = 1
/** Closer together are the pieces of a word. */
const SEAM = 0.01
/** In points. */
const BLUR = 0.5
/** Between two coloured rows, in heights of one. */
const MOST_BETWEEN = 6
/** As many lines side by side are rows. */
const LEAST_ROWS = 3

const isWithin = (place: number, { start, end }: Span) => place > start - THICKEST && place < end + THICKEST
/** Turned letters belong to no line of a cell. */
export const isWord = ({ str, transform }: PdfTextItem) => Boolean(str?.trim()) && transform?.[1] === 0
const baseOf = (line: Line) => line.find(isWord)!.transform![5]!
const spanOf = (piece: PdfTextItem): Span => ({ start: startOf(piece), end: endOf(piece) })

export function findFrames({ across, upright }: Rulings): Set<Frame> {
  const frames = new Map<Ruling, Frame>()
  const sides = upright.filter(({ start, end }) => end - start > SHORTEST)
  if (across.length * sides.length > MOST_MEETINGS) return new Set()
  for (const ruling of across) {
    const met = sides.filter((side) => isWithin(side.height, ruling) && isWithin(ruling.height, side))
    // What begins or ends in a cell is none of its edges.
    if (met.length < 2) continue
    const joined = [...new Set(met.flatMap((side) => frames.get(side) ?? []))]
    const frame = {
      across: [ruling, ...joined.flatMap((one) => one.across)],
      upright: [...new Set([...met, ...joined.flatMap((one) => one.upright)])],
    }
    for (const side of frame.upright) frames.set(side, frame)
  }
  // Where a merged cell takes up the whole page, no edge leads to its outer side.
  const alone = sides.filter((side) => !frames.has(side))
  const withOuter = (frame: Frame) => {
    const { start, end } = coverAll(frame.upright)
    const outer = alone.filter((side) => isSameFrame([start, end], [side.start, side.end]))
    return outer.length > 0 ? { ...frame, upright: [...frame.upright, ...outer] } : frame
  }
  return new Set([...new Set(frames.values())].map(withOuter))
}

/** Colours behind some cells of a row mark these, and are no edges. Those behind whole rows are. */
export function dropMarks(rulings: Rulings, items: readonly PdfTextItem[]): Rulings {
  const words = items.filter(isWord)
  const marks = new Set<Ruling>()
  for (const { across, upright } of findFrames(rulings)) {
    if (!upright.every(({ isBare }) => isBare)) continue
    const height = coverAll(upright)
    const width = coverAll(upright.map((side) => ({ start: side.height, end: side.height })))
    const isBeside = (word: PdfTextItem) => {
      const [x, y] = [(startOf(word) + endOf(word)) / 2, word.transform![5]! + heightOf(word) / 3]
      return y > height.start && y < height.end && (x < width.start || x > width.end)
    }
    if (words.some(isBeside)) for (const side of [...across, ...upright]) if (side.isBare) marks.add(side)
  }
  const keep = (sides: readonly Ruling[]) => sides.filter((side) => !marks.has(side))
  return { across: keep(rulings.across), upright: keep(rulings.upright) }
}

export function listEdges(rulings: readonly Ruling[]): number[] {
  const edges: number[] = []
  for (const { height } of rulings.toSorted((one, other) => one.height - other.height))
    if (edges.length === 0 || height - edges.at(-1)! >= NARROWEST) edges.push(height)
  return edges
}

function findBox(frame: Frame, { columns, rows }: Grid, x: number, y: number): Box | undefined {
  const sides = frame.upright.filter(({ start, end }) => start <= y && end >= y).map(({ height }) => height)
  const levels = frame.across.filter(({ start, end }) => start <= x && end >= x).map(({ height }) => height)
  const left = Math.max(...sides.filter((side) => side <= x))
  const right = Math.min(...sides.filter((side) => side > x))
  const bottom = Math.max(...levels.filter((level) => level <= y))
  const top = Math.min(...levels.filter((level) => level > y))
  const find = (edges: readonly number[], place: number) => edges.findLastIndex((edge) => edge <= place)
  const box = {
    left: find(columns, left),
    right: find(columns, right) - 1,
    top: rows.length - 1 - find(rows, top),
    bottom: rows.length - 2 - find(rows, bottom),
  }
  return right - left < Infinity && top - bottom < Infinity && box.left <= box.right && box.top <= box.bottom
    ? box
    : undefined
}

/** A text that is longer than its cell goes over the next ones. */
function findOwnBox(frame: Frame, grid: Grid, piece: PdfTextItem): Box | undefined {
  const { start, end } = spanOf(piece)
  const y = piece.transform![5]! + heightOf(piece) / 3
  const box = findBox(frame, grid, start + 0.1, y)
  const isAtEdge = box && start - grid.columns[box.left]! < WIDEST_PADDING * heightOf(piece)
  return isAtEdge ? box : findBox(frame, grid, (start + end) / 2, y)
}

/** What stands in the cells of a frame; undefined where it is none of a table. */
function fillCells(frame: Frame, grid: Grid, lines: readonly Line[]): Cell[] | undefined {
  const { columns, rows } = grid
  const cells = new Map<string, Box & { lines: Map<number, PdfTextItem[]> }>()
  const isInside = (piece: PdfTextItem) => {
    const [x, y] = [(startOf(piece) + endOf(piece)) / 2, piece.transform![5]! + heightOf(piece) / 3]
    return x > columns[0]! && x < columns.at(-1)! && y > rows[0]! && y < rows.at(-1)!
  }
  let [inside, outside] = [0, 0]
  for (const [place, line] of lines.entries()) {
    let key: string | undefined
    let before: PdfTextItem | undefined
    for (const [at, piece] of line.entries()) {
      if (piece.str?.trim() && !isWord(piece)) key = undefined
      if (isWord(piece)) {
        const gap = before ? Math.abs(startOf(piece) - endOf(before)) / heightOf(piece) : Infinity
        const isSameWord = gap < SEAM && before === line[at - 1] && !before!.str!.endsWith(' ')
        const isOutOfTable = gap < NARROWEST_GAP && (startOf(piece) + endOf(piece)) / 2 > columns.at(-1)!
        if (!key || !(isSameWord || isOutOfTable)) {
          const box = isInside(piece) ? findOwnBox(frame, grid, piece) : undefined
          if (box) inside++
          else if (isInside(piece)) outside++
          key = box && JSON.stringify(box)
          if (box && !cells.has(key!)) cells.set(key!, { ...box, lines: new Map() })
        }
        before = piece
      }
      if (!key) continue
      const own = cells.get(key)!.lines
      own.set(place, [...(own.get(place) ?? []), piece])
    }
  }
  return inside > 0 && inside >= LEAST_BOXED * (inside + outside) ? [...cells.values()] : undefined
}

/** What stands apart from each other in a line. */
function listParts(line: Line): PdfTextItem[][] {
  const parts: PdfTextItem[][] = []
  let end = -Infinity
  for (const piece of line) {
    if (isWord(piece) && startOf(piece) - end > NARROWEST_GAP * heightOf(piece)) parts.push([])
    if (isWord(piece)) end = endOf(piece)
    parts.at(-1)?.push(piece)
  }
  return parts
}

/** The cells of a line whose edges were left out; undefined where something stands in several columns. */
function readColumns(line: Line, place: number, box: Box, { columns }: Grid): Cell[] | undefined {
  const cells: Cell[] = []
  for (const part of listParts(line)) {
    const span = coverAll(part.filter(isWord).map(spanOf))
    const touched = columns.flatMap((start, at) =>
      at >= box.left && at <= box.right && meet({ start, end: columns[at + 1]! }, span, heightOf(part[0]!)) ? [at] : [],
    )
    if (touched.length !== 1) return undefined
    const [column] = touched as [number]
    const last = cells.at(-1)
    if (last?.left === column)
      cells[cells.length - 1] = { ...last, lines: new Map([[place, [...last.lines.get(place)!, ...part]]]) }
    else cells.push({ ...box, left: column, right: column, lines: new Map([[place, part]]) })
  }
  return cells
}

/** What stands in columns of its own is a cell all the same. */
function partCell(cell: Cell, grid: Grid): Cell[] {
  const read = [...cell.lines].map(([place, line]) => readColumns(line, place, cell, grid))
  const columns = Map.groupBy(
    read.flatMap((cells) => cells ?? []),
    ({ left }) => left,
  )
  if (columns.size < 2 || read.includes(undefined)) return [cell]
  return [...columns.values()].map((cells) => ({
    ...cells[0]!,
    lines: new Map(cells.flatMap(({ lines }) => [...lines])),
  }))
}

/** The names of columns may stand above all edges. */
function findNames(lines: readonly Line[], grid: Grid): Cell[] {
  const { columns, rows } = grid
  const found: Cell[][] = []
  let edge = rows.at(-1)!
  const above = [...lines.entries()]
    .filter(([, line]) => line.some(isWord) && baseOf(line) > edge)
    .toSorted(([, one], [, other]) => baseOf(one) - baseOf(other))
  for (const [place, line] of above) {
    if (baseOf(line) - edge > HIGHEST_LINE * heightOf(line.find(isWord)!)) break
    const row = -1 - found.length
    const cells = readColumns(line, place, { left: 0, right: columns.length - 2, top: row, bottom: row }, grid)
    if (!cells) break
    found.push(cells)
    edge = baseOf(line)
  }
  const last = found.findLastIndex(({ length }) => length >= LEAST_COLUMNS && length > (columns.length - 1) / 2)
  return found.slice(0, last + 1).flat()
}

/** From the top down, also where their words were drawn at different times. */
export function readLines({ lines }: Pick<Cell, 'lines'>) {
  const rows: Line[] = []
  // What went over another row leaves its blanks behind.
  const written = [...lines.values()].filter((line) => line.some(isWord))
  for (const pieces of written.toSorted((one, other) => baseOf(other) - baseOf(one))) {
    const last = rows.at(-1)
    if (last && baseOf(last) - baseOf(pieces) < heightOf(pieces[0]!) / 3)
      rows[rows.length - 1] = [last, pieces]
        .toSorted(([one], [other]) => startOf(one!) - startOf(other!))
        .flatMap((part, at) => (at > 0 ? [{ ...part[0]!, str: ' ', width: 0 }, ...part] : part))
    else rows.push(pieces)
  }
  return rows.map((pieces) => {
    const words = readRow(pieces, 0)
    return { pieces, words, base: baseOf(pieces), size: heightOf(pieces[0]!), ...coverAll(words) }
  })
}

/** Some tables have edges around their columns alone, or around all that they hold, such as the goods on an invoice. */
function holdRows(cells: readonly Cell[], { columns }: Grid): boolean {
  const [only] = cells
  // Text that is framed.
  if (only!.left === 0 && only!.right === columns.length - 2) return only!.lines.size > 1
  if (cells.some(({ lines }) => [...lines.values()].filter((line) => listParts(line).length > 1).length > 1))
    return true
  const [first, ...others] = cells.toSorted((one, other) => one.left - other.left).map(readLines)
  const widest = Math.max(...first!.map(({ start, end }) => end - start))
  const isList = first!.length >= LEAST_ROWS && first!.slice(1).every((line, at) => hadRoom(first![at]!, line, widest))
  const beside = others.filter(
    (lines) => lines.filter(({ base }) => first!.some((line) => Math.abs(line.base - base) < 1)).length >= LEAST_ROWS,
  )
  return isList && beside.length > others.length / 2
}

function writeTable(cells: readonly Cell[], { columns }: Grid): string {
  const first = Math.min(...cells.map(({ top }) => top))
  const last = Math.max(...cells.map(({ bottom }) => bottom))
  const written = Array.from({ length: last - first + 1 }, () => columns.slice(1).map(() => ''))
  const read = cells.map((cell) => ({ ...cell, own: readLines(cell) }))
  const widths = Map.groupBy(read, ({ left, right }) => `${left} ${right}`)
  /** What each cell leaves free on both sides, as its longest lines show. */
  const padding = Math.min(
    ...read.flatMap(({ left, right, own }) =>
      own.flatMap(({ start, end }) => [start - columns[left]!, columns[right + 1]! - end]).filter((gap) => gap > 0),
    ),
  )
  for (const { left, right, top, own } of read) {
    const beside = widths.get(`${left} ${right}`)!.flatMap((cell) => cell.own)
    const widest = Math.max(...beside.map(({ start, end }) => end - start))
    written[top - first]![left] =
      own.length === 1
        ? joinPieces(own[0]!.pieces)
        : joinLinesOfCell(own, widest, columns[right + 1]! - columns[left]! - 2 * padding)
  }
  const merged = cells.filter(({ left, right, top, bottom }) => right > left || bottom > top)
  repeatMergedTexts(
    written,
    merged.map(({ left, right, top, bottom }) => ({ s: { c: left, r: top }, e: { c: right, r: bottom } })),
    { c: 0, r: first },
  )
  const used = columns.flatMap((start, at) =>
    columns[at + 1]! - start > NARROWEST_COLUMN || written.some((row) => row[at]) ? [at] : [],
  )
  return written
    .map((row) => used.map((at) => row[at]))
    .map((row) => row.join('\t').trimEnd())
    .filter(Boolean)
    .join('\n')
}

/** Where every other row is coloured, the others have their place between these, and one may follow the last. */
function joinStripes(frames: Iterable<Frame>, lines: readonly Line[]): Frame[] {
  const drawn = [...frames].map((frame) => ({
    ...frame,
    ...coverAll(frame.upright),
    columns: listEdges(frame.upright),
    isColour: frame.upright.every(({ isBare }) => isBare),
  }))
  const groups: (typeof drawn)[] = []
  for (const frame of drawn.toSorted((one, other) => other.end - one.end)) {
    const group = groups.findLast(
      ([above]) => above!.isColour && frame.isColour && isSameFrame(above!.columns, frame.columns),
    )
    if (group && group.at(-1)!.start - frame.end < MOST_BETWEEN * (frame.end - frame.start)) group.push(frame)
    else groups.push([frame])
  }
  const bases = lines.filter((line) => line.some(isWord)).map(baseOf)
  bases.sort((one, other) => other - one)
  return groups.flatMap((group): readonly Frame[] => {
    const [first, ...others] = group
    if (!first || others.length === 0) return group
    const rows = others.flatMap(({ start, end }) => {
      const own = bases.filter((base) => base > start && base < end)
      return own.length > 0 ? { above: end - own[0]!, below: own.at(-1)! - start, height: end - start } : []
    })
    const [above, below] = [Math.min(...rows.map((row) => row.above)), Math.min(...rows.map((row) => row.below))]
    const lowest = Math.min(...rows.map(({ height }) => height))
    // Where even the names of the columns have no colour, nobody knows where the rows above end.
    const isNamedAbove = bases.some((base) => base > first.end && base - first.end < below + 1)
    if (rows.length === 0 || isNamedAbove) return group
    const { start, across } = others.at(-1)!
    const next: number[] = []
    for (const base of bases.filter((one) => one < start)) {
      if (next.length > 0 ? next.at(-1)! - base > lowest - BLUR : start - base > above + 1) break
      next.push(base)
    }
    const bottom = next.length > 0 ? next.at(-1)! - below : start
    return [
      {
        across: [...group.flatMap((frame) => frame.across), ...across.map((side) => ({ ...side, height: bottom }))],
        upright: first.upright.map((side) => ({ ...side, start: bottom })),
      },
    ]
  })
}

/** The tables of a page whose cells have edges, and its lines without them. */
export function readFrames(lines: readonly Line[], rulings: Rulings): { tables: FramedTable[]; rest: readonly Line[] } {
  const tables: FramedTable[] = []
  let rest = lines
  const frames = joinStripes(findFrames(rulings), lines).map((frame) => ({
    frame,
    grid: { columns: listEdges(frame.upright), rows: listEdges(frame.across) },
  }))
  for (const { frame, grid } of frames) {
    // Some tables have edges in every other row alone. One row below a whole table begins the next one.
    const isAlone = !frames.some(
      (other) => other.frame !== frame && other.grid.rows.length < 3 && isSameFrame(other.grid.columns, grid.columns),
    )
    if (grid.columns.length < 3 || grid.rows.length < (isAlone ? 2 : 3)) continue
    const filled = fillCells(frame, grid, rest)?.flatMap((cell) => partCell(cell, grid)) ?? []
    const cells = returnSpilled(filled, grid.rows, (line) => (line.some(isWord) ? baseOf(line) : NaN))
    const parts: Cell[][] = [[]]
    for (const [, row] of [...Map.groupBy(cells, ({ top }) => top)].toSorted(([one], [other]) => one - other))
      if (holdRows(row, grid)) parts.push([])
      else parts.at(-1)!.push(...row)
    if (cells.length > 0) parts[0]!.push(...findNames(rest, grid))
    for (const part of parts) {
      if (!part.some((cell) => part.some((other) => other.top === cell.top && other !== cell))) continue
      const place = Math.min(...part.flatMap((cell) => [...cell.lines.keys()]))
      tables.push({ place, text: writeTable(part, grid), edges: grid.columns })
      const taken = new Set(part.flatMap((cell) => [...cell.lines.values()].flat()))
      rest = rest.map((line) =>
        line.some((piece) => taken.has(piece)) ? line.filter((piece) => !taken.has(piece)) : line,
      )
    }
  }
  return { tables: tables.toSorted((one, other) => one.place - other.place), rest }
}

export const isSameFrame = (before: readonly number[] | undefined, edges: readonly number[]) =>
  before?.length === edges.length && edges.every((edge, at) => Math.abs(edge - before[at]!) < THICKEST)
