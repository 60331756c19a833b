import type { Ruling } from './pdfRulings.ts'
import type { Span } from './pdfSpans.ts'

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

/** Edges have two sides, which are no rows. */
const THICKEST = 3
/** Where more cells have no edges, the rows have none either. */
const LEAST_BOXED = 0.9
/** Beside the batches of a medicine, its name stands once. */
const MOST_LONG = 0.7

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

/** Papers have a line above, one below the names, and one at the end: between these, most cells seem to have the same lines. */
function holdsRows(cells: readonly GridCell<Line>[]): boolean {
  const long = cells.filter(({ lines }) => lines.length > 1)
  const levels: number[] = []
  for (const { base, size } of cells.flatMap(({ lines }) => lines))
    if (!levels.some((level) => Math.abs(level - base) < size / 2)) levels.push(base)
  return (
    long.length > 1 &&
    long.length > MOST_LONG * cells.length &&
    long.some(({ lines }) => lines.length === levels.length)
  )
}

/** The rows of a table whose cells all have edges; undefined for others. */
export function findGrid<Part extends Line>(
  parts: readonly Part[],
  rulings: readonly Ruling[],
): GridRow<Part>[] | undefined {
  const cells: (GridCell<Part> & { lines: Part[] })[] = []
  for (const part of parts.toSorted((one, other) => other.base - one.base)) {
    const box = findBox(part, rulings)
    if (!box) continue
    const cell = cells.find(
      ({ top, bottom, lines }) =>
        lines[0]!.columns[0] === part.columns[0] && isSame(top, box.top) && isSame(bottom, box.bottom),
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
  return rows.some(({ own }) => holdsRows(own)) ? undefined : rows
}
