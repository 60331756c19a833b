import { readPages, touch, type Cell, type Line } from './pdfBareSheets.ts'
import type { PdfTextItem } from './pdfGaps.ts'
import {
  ALIGNMENTS,
  CUT_CODE,
  FIGURE,
  HIGHEST_LINE,
  joinLinesOfCell,
  MOST_SHIFT,
  POINT,
  readRow,
  WIDEST_SHORT,
} from './pdfRows.ts'
import { coverAll } from './pdfSpans.ts'

// Without edges, the lines of a cell would pass for rows, or stand beside somebody else. So they all become one here: in the row that
// the first of them stands in, the last or their middle, as in all cells of a sheet.

interface Part extends Cell {
  base: number
}

interface Placed {
  cell: readonly Part[]
  row: number
}

/** In points. */
const BLUR = 0.25
/** On so many different pages, the rows of another one are looked for: each is compared with each. */
const MOST_COMPARED = 100
const END: PdfTextItem = { str: '', hasEOL: true }

const baseOf = ({ pieces }: Cell) => pieces[0]!.transform![5]!
const isFigure = ({ text }: Cell) => FIGURE.test(text)

/** Whether a cell may go on in this line: it is drawn next, and below. */
function mayGoOn(above: Part, part: Part): boolean {
  const drop = (above.base - part.base) / part.size
  const isNumber = CUT_CODE.test(above.text) && isFigure(part) && above.text.length !== part.text.length
  const isText = !isFigure(above) && !isFigure(part)
  return drop > MOST_SHIFT && drop < HIGHEST_LINE && touch(above, part) && (isText || isNumber)
}

/** What was drawn one below the other. */
function listColumns<Own extends Part>(parts: readonly Own[], goesOn: (above: Own, part: Own) => boolean): Own[][] {
  const columns: Own[][] = []
  for (const part of parts) {
    const last = columns.at(-1)
    if (last && goesOn(last.at(-1)!, part)) last.push(part)
    else columns.push([part])
  }
  return columns
}

function readPage(lines: readonly Line[]) {
  const parts = lines
    .flatMap((line) => line.cells.map((cell) => ({ ...cell, base: line.base, line })))
    .toSorted((one, other) => one.first - other.first)
  const head = lines.find(({ cells }) => cells.length > 1)
  // Titles stand alone, and are drawn first.
  const columns = listColumns(parts, mayGoOn).flatMap((column) => {
    const corner = column[0]!.first > 0 ? 0 : column.findIndex(({ first }) => first === head?.cells[0]!.first)
    return head && column.every(({ base }) => base > head.base) ? [] : [column.slice(Math.max(0, corner))]
  })
  // What has nothing above or below it has a row of its own.
  const sure = new Set(columns.flatMap(([first, next]) => (next ? [] : first!.line)))
  return { parts: columns.flat(), rows: lines.filter((line) => sure.has(line)) }
}

/** How far it is from one row to the next. */
const listSteps = (rows: readonly Line[]) =>
  rows
    .slice(1)
    .flatMap(({ cells }, at) =>
      cells.flatMap((cell) =>
        rows[at]!.cells.filter(
          (above) => cells.length > 1 && touch(above, cell) && isFigure(above) === isFigure(cell),
        ).map((above) => (baseOf(above) - baseOf(cell)).toFixed(1)),
      ),
    )

/** Parts what was drawn in a column so that each cell stands in one row. */
function placeCells(column: readonly Part[], rows: readonly number[], align: (typeof ALIGNMENTS)[number]): Placed[] {
  const placed: Placed[] = []
  for (let from = 0; from < column.length; from += placed.at(-1)!.cell.length) {
    const [{ base: top, size }] = [column[from]!]
    let found: Placed | undefined
    for (let end = from + 1; end <= column.length; end++) {
      const bottom = column[end - 1]!.base
      const [row, other] = rows.filter((base) => base < top + MOST_SHIFT * size && base > bottom - MOST_SHIFT * size)
      if (other !== undefined) break
      if (row !== undefined && Math.abs(align(top, bottom) - row) < MOST_SHIFT * size)
        found = { cell: column.slice(from, end), row }
    }
    if (!found) return []
    placed.push(found)
  }
  return placed
}

/** The pages of a sheet without edges, with each cell on one line; undefined where nobody knows which row a line belongs to. */
export function levelCells(pages: readonly (readonly PdfTextItem[])[]): (readonly PdfTextItem[] | undefined)[] {
  const found = readPages(pages).map(readPage)
  const steps = [...new Set(found.flatMap(({ rows }) => listSteps(rows)))].map(Number)
  /** Names are short, and stand in rows of their own. */
  const isNext = (above: Part, part: Part) =>
    steps.some((step) => Math.abs(baseOf(above) - baseOf(part) - step) < BLUR) ||
    (above.end - above.start < WIDEST_SHORT * above.size && !POINT.test(part.text))
  const read = found.map(({ parts, rows }) => ({
    columns: listColumns(parts, (above, part) => mayGoOn(above, part) && !isNext(above, part)),
    rows: rows.map(({ base }) => base),
  }))
  // Most pages of a long sheet have their rows at the same heights.
  const different = new Map(read.map(({ rows }) => [rows.map(Math.round).join(' '), rows] as const))
  const others = [...different.values()].slice(0, MOST_COMPARED)
  const [best] = ALIGNMENTS.map((align) =>
    read.map((page) => {
      // A column that prints on a page of its own has its rows on another one.
      for (const rows of [page.rows, ...others]) {
        const placed: Placed[][] = []
        for (const column of page.columns) {
          const cells = placeCells(column, rows, align)
          if (cells.length === 0) break
          placed.push(cells)
        }
        if (placed.length === page.columns.length) return placed.flat()
      }
      return undefined
    }),
  ).toSorted((one, other) => other.filter(Boolean).length - one.filter(Boolean).length)
  return best!.map((cells, at) => {
    const written = new Map<PdfTextItem, PdfTextItem[]>()
    for (const { cell, row } of cells ?? []) {
      if (cell.length === 1) continue
      const { start, end } = coverAll(cell)
      const [first, ...others] = cell.flatMap(({ pieces }) => pieces)
      const lines = cell.map((part) => ({ ...part, words: readRow(part.pieces, 0) }))
      const str = joinLinesOfCell(lines, Math.max(...cell.map((part) => part.end - part.start)))
      const transform = first!.transform!.with(4, start).with(5, row)
      written.set(first!, [END, { ...first, str, width: end - start, transform }, END])
      for (const piece of others) written.set(piece, [{ ...piece, str: '' }])
    }
    return cells && pages[at]!.flatMap((item) => written.get(item) ?? item)
  })
}
