import { tellFurtherDown } from '#shared/mergedCells.ts'
import type { SheetPage } from './pdfAside.ts'
import { findFrames, isSameFrame, isWord, listEdges, readLines } from './pdfCells.ts'
import { joinPieces } from './pdfCode.ts'
import { cutLines, endOf, heightOf, startOf, type PdfTextItem } from './pdfGaps.ts'
import { joinLinesOfCell } from './pdfRows.ts'
import type { Ruling } from './pdfRulings.ts'
import type { Span } from './pdfSpans.ts'

// A cell that is merged over many rows may go on overleaf. Its words are printed once, in the middle of all its rows or at their top.

/** The first or the last table of a page. */
interface Table {
  page: SheetPage
  columns: readonly number[]
  /** Some programs draw no edge where a page cuts the cells. */
  top: number
  foot: number
  across: readonly Ruling[]
}

/** What a page has of a cell. */
interface Part {
  table: Table
  top: number
  bottom: number
}

/** In heights of the page: where a table ends further up, it doesn't go on overleaf. */
const LEAST_LEFT = 0.2
/** Names of columns that come again overleaf, and titles above them. */
const MOST_HEAD_ROWS = 4
const LOWEST_ROW = 6
/** In heights of the letters. */
const CLOSEST_LINE = 2
const END: PdfTextItem = { str: '', hasEOL: true }

const isAt = (one: number, other: number) => isSameFrame([one], [other])
const baseOf = (piece: PdfTextItem) => piece.transform![5]!
const middleOf = (piece: PdfTextItem) => (startOf(piece) + endOf(piece)) / 2
const isBetween = (place: number, start: number, end: number) => place > start && place < end

function listTables(page: SheetPage): Table[] {
  return [...findFrames(page.rulings)]
    .map(({ across, upright }) => ({
      page,
      columns: listEdges(upright),
      top: Math.max(...across.map(({ height }) => height), ...upright.map(({ end }) => end)),
      foot: Math.min(...across.map(({ height }) => height), ...upright.map(({ start }) => start)),
      across,
    }))
    .filter(({ columns }) => columns.length > 2)
    .toSorted((one, other) => other.top - one.top)
}

/** Whether the last table of a page may go on overleaf. */
export const mayGoOn = (page: SheetPage): boolean =>
  listTables(page).some(({ foot }) => foot < LEAST_LEFT * page.height)

const spanAll = ({ columns }: Table): Span => ({ start: columns[0]!, end: columns.at(-1)! })
const spanOf = ({ columns }: Table, column: number): Span => ({ start: columns[column]!, end: columns[column + 1]! })

/** The heights at which a column has edges, from the top down. */
function listLevels(table: Table, column: number): number[] {
  const { start, end } = spanOf(table, column)
  const middle = (start + end) / 2
  return listEdges(table.across.filter((edge) => isBetween(middle, edge.start, edge.end))).toReversed()
}

/** What a column has of cells, from the top down. */
function listParts(table: Table, column: number): Part[] {
  const inner = listLevels(table, column).filter((level) => !isAt(level, table.top) && !isAt(level, table.foot))
  const levels = [table.top, ...inner, table.foot]
  return levels.slice(1).map((bottom, at) => ({ table, top: levels[at]!, bottom }))
}

const isInside = (piece: PdfTextItem, { top, bottom }: Pick<Part, 'top' | 'bottom'>) =>
  isBetween(baseOf(piece) + heightOf(piece) / 3, bottom, top)
const listWords = ({ items }: SheetPage) => items.filter(isWord)

function listPieces({ table, ...place }: Part, { start, end }: Span): PdfTextItem[][] {
  return cutLines(table.page.items)
    .map((line) =>
      line.filter((piece) => piece.transform && isInside(piece, place) && isBetween(middleOf(piece), start, end)),
    )
    .filter((line) => line.some(isWord))
}

/** Whether the names of columns come again here: a row that the table has on the page before, too. */
function isNamedAgain({ table, top, bottom }: Part, before: Table): boolean {
  const own = listPieces({ table, top, bottom }, spanAll(table)).flat().filter(isWord)
  const rows = listEdges(before.across).toReversed().slice(0, MOST_HEAD_ROWS)
  return rows.some((row) => {
    const known = listPieces({ table: before, top: row, bottom: row - top + bottom }, spanAll(before)).flat()
    const words = known.filter(isWord)
    return (
      words.length > 0 &&
      words.every((word) => own.some((other) => other.str === word.str && isAt(startOf(other), startOf(word))))
    )
  })
}

/** Between the two parts of a table stand only headers and footers, which both pages have at the same height. */
function isNextTo(before: Table, next: Table): boolean {
  const [words, others] = [listWords(before.page), listWords(next.page)]
  const isAmong = (known: readonly PdfTextItem[]) => (word: PdfTextItem) =>
    known.some((other) => isAt(baseOf(other), baseOf(word)))
  return (
    words.filter((word) => baseOf(word) < before.foot).every(isAmong(others)) &&
    others.filter((word) => baseOf(word) > next.top).every(isAmong(words))
  )
}

function remove(page: SheetPage, pieces: readonly PdfTextItem[]): void {
  const removed = new Set(pieces)
  page.items = page.items.map((item) => (removed.has(item) ? { ...item, str: '' } : item))
}

/** Spreadsheets write the words of a cell on both pages, and show of each what stands within its table. */
function removeUnseen(last: Part, first: Part, { start, end }: Span): void {
  const [words, others] = [last, first].map(({ table }) =>
    listWords(table.page).filter((word) => isBetween(middleOf(word), start, end)),
  )
  for (const word of words!) {
    const again = others!.find(
      (other) =>
        other.str === word.str &&
        isAt(startOf(other), startOf(word)) &&
        isAt(baseOf(other) - first.top, baseOf(word) - last.bottom),
    )
    if (again && isInside(word, { top: Infinity, bottom: last.bottom })) remove(first.table.page, [again])
    else if (again) remove(last.table.page, [word])
  }
}

/** Puts the words of a cell into each part of it, between edges of its own. */
function writeParts(parts: readonly Part[], column: number): void {
  const span = spanOf(parts[0]!.table, column)
  const found = parts.map((part) => listPieces(part, span))
  const lines = found.flatMap((own, at) =>
    readLines({ lines: new Map(own.entries()) }).map((line) => ({ ...line, at })),
  )
  const [first] = lines
  if (!first) return
  const widest = Math.max(...lines.map(({ start, end }) => end - start))
  const written = lines.length > 1 ? joinLinesOfCell(lines, widest) : joinPieces(first.pieces)
  const text = parts[first.at]!.table.page.writeOut(written)
  const word = first.pieces.find(isWord)!
  for (const [at, { table, top, bottom }] of parts.entries()) {
    const { page } = table
    remove(page, found[at]!.flat())
    const str = at > 0 ? tellFurtherDown(text, column) : text
    const transform = word.transform!.with(5, top - heightOf(word))
    // Of the width of lines, a page knows what it printed itself.
    const width = found[at]!.length > 0 ? word.width! : 1
    page.items = [...page.items, END, { ...word, str, width, transform }, END]
    const edges = [top, bottom].map((height) => ({ ...span, height, depth: 0 }))
    const isCut = !table.across.some(({ height }) => isAt(height, table.top))
    if (isCut) edges.push({ ...spanAll(table), height: table.top, depth: 0 })
    page.rulings = { ...page.rulings, across: [...page.rulings.across, ...edges] }
  }
}

const isOpen = ({ table, bottom }: Part, column: number) =>
  !listLevels(table, column).some((level) => isAt(level, bottom))
const isEmpty = (part: Part, span: Span) => listPieces(part, span).length === 0

/** Whether the last cell of a column on one page is the first one on the next. `others` are those above. */
function isSameCell(others: readonly Part[], last: Part, first: Part, column: number): boolean {
  const span = spanOf(last.table, column)
  if (isOpen(last, column)) {
    const [above, below] = [last, first].map((part) => listPieces(part, span).flat().filter(isWord))
    // Where both pages have words of it, the page has cut them in two.
    const isCut =
      above!.some((word) => baseOf(word) - last.bottom < CLOSEST_LINE * heightOf(word)) &&
      below!.some((word) => first.top - baseOf(word) < CLOSEST_LINE * heightOf(word))
    // Other columns have an edge there.
    const isClosed = last.table.across.some(({ height }) => isAt(height, last.bottom))
    return isClosed && (isCut || above!.length === 0 || below!.length === 0)
  }
  // Word processors close it on each page, and write its words on the first one. In other columns, cells may be empty.
  const isMerged = [last, first].some(({ table, top, bottom }) =>
    table.across.some(({ height }) => isBetween(height, bottom + LOWEST_ROW, top - LOWEST_ROW)),
  )
  return isMerged && !isOpen(first, column) && isEmpty(first, span) && !others.some((part) => isEmpty(part, span))
}

/** The cells of two pages that may be the same, by their columns. */
function pairCells(before: Table, next: Table): Map<number, { own: Part[]; first: Part }> {
  const pairs = new Map<number, { own: Part[]; first: Part }>()
  if (!isSameFrame(before.columns, next.columns)) return pairs
  for (const column of before.columns.slice(1).keys()) {
    const own = listParts(before, column)
    const first = listParts(next, column).find((part) => !isNamedAgain(part, before))
    if (!first) continue
    if (isOpen(own.at(-1)!, column)) removeUnseen(own.at(-1)!, first, spanOf(before, column))
    pairs.set(column, { own, first })
  }
  return isNextTo(before, next) ? pairs : new Map()
}

/** The pages of a document, with the words of each cell on all pages that have rows of it. */
export function joinOpenCells<Page extends SheetPage>(pages: readonly Page[]): Page[] {
  const joined = pages.map((page) => ({ ...page }))
  const tables = joined.filter(({ note }) => !note).map(listTables)
  /** By their columns: cells that have reached this page. */
  let reached = new Map<number, Part[]>()
  for (const [at, onPage] of tables.entries()) {
    const [before, next] = [onPage.at(-1), tables[at + 1]?.[0]]
    const pairs = before && next ? pairCells(before, next) : new Map<number, never>()
    const further = new Map<number, Part[]>()
    for (const [column, { own, first }] of pairs) {
      const last = own.at(-1)!
      const cell = reached.get(column) ?? []
      const isReached = ({ table, top }: Part) => cell.at(-1)?.table === table && cell.at(-1)!.top === top
      const others = own.slice(1).filter((part) => !isReached(part))
      if (isSameCell(others, last, first, column)) further.set(column, [...(isReached(last) ? cell : [last]), first])
    }
    for (const [column, cell] of reached) if (!further.get(column)?.includes(cell[0]!)) writeParts(cell, column)
    reached = further
  }
  return joined
}
