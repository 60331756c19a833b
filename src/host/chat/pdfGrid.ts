import type { Ruling } from './pdfRulings.ts'
import { coverAll, meet, type Span } from './pdfSpans.ts'

/** A line of text in a cell. */
interface Line extends Span {
  base: number
  size: number
  columns: readonly number[]
}
interface Box {
  top: number
  bottom: number
}
export interface GridCell<Part> extends Box {
  lines: readonly Part[]
}
/** What stands in a row. A merged cell comes again in each row that it reaches into. */
export interface GridRow<Part> {
  own: readonly GridCell<Part>[]
  merged: readonly GridCell<Part>[]
}

/** Whether a line is no part of the cell that the one above it belongs to. */
type BeginsCell<Part> = (above: Part, line: Part) => boolean

/** Edges have two sides, which are no rows. */
const THICKEST = 3
/** Where more cells have no edges, the rows have none either. */
const LEAST_BOXED = 0.9
/** Beside the batches of a medicine, its name stands once. */
const MOST_LONG = 0.7
/** In heights of the letters. */
const HIGHEST_LINE = 1.9

const isSame = (one: number, other: number) => Math.abs(one - other) < THICKEST

function findBox({ start, end, base, size }: Line, rulings: readonly Ruling[]): Box | undefined {
  const [x, y] = [(start + end) / 2, base + size / 3]
  let [top, bottom] = [Infinity, -Infinity]
  for (const ruling of rulings) {
    // What is no longer than the words underlines or marks them.
    if (ruling.start > x || ruling.end < x || (ruling.start > start - 1 && ruling.end < end + 1)) continue
    if (ruling.height > y) top = Math.min(top, ruling.height)
    else bottom = Math.max(bottom, ruling.height)
  }
  return top < Infinity && bottom > -Infinity ? { top, bottom } : undefined
}

/** Lines that stand further below the one before than those of a cell. */
const findGaps = ({ lines }: GridCell<Line>) =>
  lines.filter((line, at) => at > 0 && lines[at - 1]!.base - line.base > HIGHEST_LINE * line.size)

/** The frame of a slide or page holds a whole table. */
function areParted(cells: readonly GridCell<Line>[]): boolean {
  const lower = cells.flatMap(findGaps)
  return lower.some((line, at) => lower.slice(at + 1).some(({ base }) => Math.abs(base - line.base) < line.size / 2))
}

/** Between a line under the head of a page and the first edge of a table, there may be all kinds of text. */
function overlap(cells: readonly GridCell<Line>[]): boolean {
  if (!cells.some((cell) => findGaps(cell).length > 0)) return false
  const spans = cells.map(({ lines }) => coverAll(lines))
  const { size } = cells[0]!.lines[0]!
  return spans.some((span, at) => spans.slice(at + 1).some((other) => meet(span, other, size)))
}

/** Papers have a line above, one below the names, and one at the end: between these, most lines begin a new cell. */
function holdsRows<Part extends Line>(cells: readonly GridCell<Part>[], beginsCell: BeginsCell<Part>): boolean {
  if (areParted(cells) || overlap(cells)) return true
  const long = cells.filter(({ lines }) => lines.length > 1)
  const seams = long.flatMap(({ lines }) => lines.slice(1).map((line, at) => beginsCell(lines[at]!, line)))
  return long.length > 1 && long.length > MOST_LONG * cells.length && seams.filter(Boolean).length > seams.length / 2
}

/** The rows of a table whose cells all have edges; undefined for others. */
export function findGrid<Part extends Line>(
  parts: readonly Part[],
  rulings: readonly Ruling[],
  beginsCell: BeginsCell<Part>,
): GridRow<Part>[] | undefined {
  const cells: (GridCell<Part> & { lines: Part[] })[] = []
  for (const part of parts.toSorted((one, other) => other.base - one.base)) {
    const box = findBox(part, rulings)
    if (!box) continue
    const cell = cells.find(
      ({ top, bottom, lines }) =>
        isSame(top, box.top) &&
        isSame(bottom, box.bottom) &&
        lines.some(({ columns }) => columns.some((column) => part.columns.includes(column))),
    )
    if (cell) cell.lines.push(part)
    else cells.push({ ...box, lines: [part] })
  }
  // Titles stand above it, and notes below.
  const highest = Math.max(...cells.map(({ top }) => top))
  const lowest = Math.min(...cells.map(({ bottom }) => bottom))
  const inside = parts.filter(({ base }) => base < highest && base > lowest)
  const boxed = cells.reduce((sum, { lines }) => sum + lines.length, 0)
  if (boxed < LEAST_BOXED * inside.length) return undefined
  const edges: number[] = []
  for (const { top } of cells.toSorted((one, other) => other.top - one.top))
    if (!edges.some((edge) => isSame(edge, top))) edges.push(top)
  const rows = edges.map((edge) => ({
    own: cells.filter(({ top }) => isSame(top, edge)),
    merged: cells.filter(({ top, bottom }) => top > edge + THICKEST && bottom < edge - THICKEST),
  }))
  if (rows.some(({ own }) => holdsRows(own, beginsCell))) return undefined
  // Between two tables stands text.
  return rows.filter(({ own }) => own.length > 1 || findGaps(own[0]!).length === 0)
}
