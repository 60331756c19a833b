import type { Ruling } from './pdfRulings.ts'
import { coverAll, type Span } from './pdfSpans.ts'

/** A line of text in a cell. */
interface Line extends Span {
  base: number
  size: number
  columns: readonly number[]
}

/** Whether a line is no part of the cell that the one above it belongs to. */
type BeginsCell<Part> = (above: Part, line: Part) => boolean

/** Papers have three lines: above and below the names of their columns, and at the end. */
const LEAST_LINES = 4
/** Where more cells have several lines, and these begin new cells, they are rows. */
const MOST_LONG = 0.7
/** In heights of the letters. */
const HIGHEST_LINE = 1.9

function holdsRows<Part extends Line>(row: readonly Part[], beginsCell: BeginsCell<Part>): boolean {
  const cells = [...Map.groupBy(row, ({ columns }) => columns[0]).values()]
  const long = cells.filter(({ length }) => length > 1)
  const seams = long.flatMap((lines) => lines.slice(1).map((line, at) => ({ above: lines[at]!, line })))
  if (seams.some(({ above, line }) => above.base - line.base > HIGHEST_LINE * line.size)) return true
  const begun = seams.filter(({ above, line }) => beginsCell(above, line))
  return long.length > 1 && long.length > MOST_LONG * cells.length && begun.length > seams.length / 2
}

/** Many tables have lines between their rows alone, all equally long. Where something stands beside them, they only mark some cells. */
export function findRuledRows<Part extends Line>(
  parts: readonly Part[],
  rulings: readonly Ruling[],
  beginsCell: BeginsCell<Part>,
): Part[][] {
  const alike = Map.groupBy(rulings, ({ start, end }) => `${Math.round(start / 2)} ${Math.round(end / 2)}`)
  const isBeside = (part: Part, [line]: readonly Ruling[]) => part.end <= line!.start || part.start >= line!.end
  const areWhole = (lines: readonly Ruling[]) => {
    const { start, end } = coverAll(lines.map(({ height }) => ({ start: height, end: height })))
    return !parts.some((part) => part.base > start && part.base < end && isBeside(part, lines))
  }
  const lines = [...alike.values()]
    .filter((some) => some.length >= LEAST_LINES && areWhole(some))
    .reduce((one, other) => (other.length > one.length ? other : one), [])
  if (lines.length === 0) return []
  const heights = lines.map(({ height }) => height).toSorted((one, other) => other - one)
  const rows = heights
    .slice(1)
    .map((height, at) =>
      parts
        .filter((part) => part.base > height && part.base < heights[at]! && !isBeside(part, lines))
        .toSorted((one, other) => other.base - one.base),
    )
  return rows.some((row) => holdsRows(row, beginsCell)) ? [] : rows.filter(({ length }) => length > 0)
}
