import { isSameFrame, type FramedTable } from './pdfCells.ts'
import { joinPieces } from './pdfCode.ts'
import type { PdfTextItem } from './pdfGaps.ts'
import { FIGURE, joinLines, LEAST_COLUMNS, readRows, type Cell, type Row, type Word } from './pdfRows.ts'
import { isPageNumber, type TableEdges } from './pdfOverleaf.ts'
import type { Ruling } from './pdfRulings.ts'
import { coverAll, LEAST_OVERLAP, meet, type Span } from './pdfSpans.ts'

interface Column extends Span {
  cells: ReadonlySet<Cell>
}

interface Table {
  columns: readonly Column[]
  /** Its places among the lines of the page. */
  places: number[]
  isFromPageBefore?: boolean | undefined
}

/** Kept from page to page: overleaf, a table goes on, and a column may be empty there. */
export interface TableBefore {
  columns?: readonly Column[] | undefined
  /** Where the columns of a table with edges begin and end. */
  frame?: readonly number[] | undefined
  edges?: TableEdges
  page?: number
}

/** Some cells of each table are further apart than the words of a justified line. */
const WIDE_GAP = 2.5
/** Cells of several lines reach further up or down than the others of their row. */
const MARGIN = 4
const HIGHEST_LINE = 6
/** In rows. */
const NEAR = 1.2
/** More are a paragraph. */
const MOST_NEAR = 3

/** "1-30 天" is a name, "苏州机械有限公司 88,000.00" none. */
const holdsFigures = (row: Row) => row.some(({ text, cell }, at) => FIGURE.test(text) && cell !== row[at + 1]?.cell)
const countCells = (row: Row) => new Set(row.map(({ cell }) => cell)).size
const hasWideGap = (row: Row) => row.some(({ start, size }, at) => at > 0 && start - row[at - 1]!.end > WIDE_GAP * size)
/** "姓名：张伟   性别：男" */
const isForm = (row: Row) => row.filter(({ text }) => /[^\d\s][:：]/.test(text)).length > 1

const isItem = (row: Row) => row[0]?.cell.isItem === true && countCells(row) === 1

const findColumns = (columns: readonly Column[], word: Span & { size: number }) =>
  columns.filter((column) => meet(column, word, word.size))
const countColumns = (row: Row, columns: readonly Column[]) =>
  new Set(row.flatMap((word) => findColumns(columns, word))).size
/** And no line of a cell or paragraph: "付款期限为 14 天，账号 6217 0012" lies below several columns, too. */
const isWhole = (row: Row, columns: readonly Column[]) =>
  countCells(row) > 1 ||
  (holdsFigures(row) &&
    countColumns(row, columns) > 1 &&
    countColumns(
      row.filter(({ text }) => !FIGURE.test(text)),
      columns,
    ) < 2)

/** Undefined where a line has several cells in them. */
function joinColumns(columns: readonly Column[]): Column | undefined {
  const cells = new Set(columns.flatMap((column) => [...column.cells]))
  if (new Set([...cells].map(({ line }) => line)).size < cells.size) return undefined
  return { ...coverAll(columns), cells }
}

function addRow(columns: readonly Column[], row: Row): readonly Column[] | undefined {
  let grown = columns
  for (const { start, end, size, cell } of row) {
    const touched = findColumns(grown, { start, end, size })
    const column = joinColumns([...touched, { start, end, cells: new Set([cell]) }])
    if (!column) return undefined
    grown = [...grown.filter((other) => !touched.includes(other)), column]
  }
  return grown
}

/**
 * Where all cells are long, a program draws one after the other: each begins higher than the one before has ended, and then comes
 * the next row, unlike in the columns of a newspaper.
 */
function isAboveCells(rows: readonly Row[], place: number, columns: readonly Column[]): boolean {
  let [reached, height] = [0, -Infinity]
  for (const row of rows.slice(place + 1)) {
    const [column, other] = columns.filter((one) => row.some((word) => meet(one, word, word.size)))
    if (!column || other) return false
    const at = columns.indexOf(column)
    if (at === 0 && reached === columns.length - 1) return true
    if (at !== reached && (at !== reached + 1 || row[0]!.base <= height)) return false
    ;[reached, height] = [at, row[0]!.base]
  }
  return false
}

function findTables(lines: readonly Row[], before: readonly Column[] | undefined): Table[] {
  const rows = lines.map((row) => (isForm(row) || isItem(row) ? [] : row))

  const tables: Table[] = before ? [{ columns: before, places: [], isFromPageBefore: true }] : []
  /** Whether the line belongs to the table. */
  function take(table: Table, at: number): boolean {
    const row = rows[at]!
    const columns = addRow(table.columns, row)
    if (!columns || row.length === 0) return false
    if (isWhole(row, table.columns)) {
      const known = row.filter((word) => findColumns(table.columns, word).length > 0)
      // A page in columns has other tables, and text, beside this one.
      const isBeside =
        table.places.length < 3 &&
        table.places.some((place) => Math.abs(rows[place]![0]!.base - row[0]!.base) < 3 * row[0]!.size)
      if (known.length === 0 && !isBeside) return false
      const isNext = table.places.includes(at - 1) && isWhole(rows[at - 1]!, table.columns)
      const mayGrow = !table.isFromPageBefore && (holdsFigures(row) || isNext)
      if (countCells(known) < countCells(row) && !mayGrow) return false
      table.columns = columns
    } else if (countColumns(row, table.columns) > 1) return false
    table.places.push(at)
    return true
  }
  let isOver = false
  for (const [at, row] of rows.entries()) {
    const last = tables.at(-1)
    // The answers to the next question are another table.
    isOver ||= isItem(lines[at]!)
    if ((last && !isOver && take(last, at)) || countCells(row) < LEAST_COLUMNS) continue
    const columns = addRow([], row)
    if (!columns) continue
    const table: Table = { columns, places: [at] }
    for (let above = at - 1; above >= 0 && !last?.places.includes(above) && take(table, above);) above -= 1
    table.places.reverse()
    tables.push(table)
    isOver = false
  }
  return tables.flatMap(({ columns: found, places, isFromPageBefore }) => {
    const whole = places.filter((at) => isWhole(rows[at]!, found))
    const [fullest = []] = whole
      .map((at) => rows[at]!)
      .toSorted((one, other) => countColumns(other, found) - countColumns(one, found))
    // Days are names, too: "姓名 1 2 3 合计".
    const names = holdsFigures(fullest) ? rows[whole[0]!]!.filter(({ text }) => !FIGURE.test(text)) : fullest
    const columns = tidyColumns(found, isFromPageBefore ? [] : names)
    // Between answers to choose from stand their questions.
    const isTogether = whole.some((at, index) => {
      const above = whole[index - 1] ?? NaN
      return at - above === places.indexOf(at) - places.indexOf(above)
    })
    const isTable =
      columns.length >= LEAST_COLUMNS &&
      (isTogether || (!isFromPageBefore && isAboveCells(rows, whole[0] ?? 0, columns))) &&
      whole.some((at) => hasWideGap(rows[at]!))
    return isTable ? [{ columns, places: whole, isFromPageBefore }] : []
  })
}

/** Joins the words of a cell, and then short amounts with the name that they stand beside rather than under. */
function tidyColumns(columns: readonly Column[], head: Row): readonly Column[] {
  const tidy = columns.toSorted((one, other) => one.start - other.start)
  const holds = (one: Column, other: Column) => [...other.cells].every((cell) => one.cells.has(cell))
  const isNamed = ({ cells }: Column) => head.some(({ cell }) => cells.has(cell))
  // Amounts keep to the right, while names stand at the left end of their columns, or in the middle.
  const isLeft = head[0] && head[0].start - tidy[0]!.start < LEAST_OVERLAP * head[0].size
  const measureWords = (one: Column, other: Column) =>
    holds(one, other) || holds(other, one) ? other.start - one.end : Infinity
  function measureName(one: Column, other: Column): number {
    const [name, amounts] = isNamed(one) ? [one, other] : [other, one]
    if (!isNamed(name) || isNamed(amounts) || name.cells.size > 1 || (isLeft && name === other)) return Infinity
    return other.start + other.end - one.start - one.end
  }
  for (const measureWay of [measureWords, measureName]) {
    for (;;) {
      const [closest] = tidy
        .slice(1)
        .map((other, at) => ({ at, way: measureWay(tidy[at]!, other), joined: joinColumns([tidy[at]!, other]) }))
        .filter(({ way, joined }) => way < Infinity && joined)
        .toSorted((one, other) => one.way - other.way)
      if (!closest) break
      tidy.splice(closest.at, 2, closest.joined!)
    }
  }
  return tidy
}

/** Undefined where a word stands between the columns, or in several. */
function findCells(columns: readonly Column[], row: Row): string[] | undefined {
  const cells = columns.map(() => '')
  for (const word of row) {
    const [column, other] = findColumns(columns, word)
    if (!column || other) return undefined
    const at = columns.indexOf(column)
    cells[at] = `${cells[at]} ${word.text}`.trim()
  }
  return cells
}

/** Lines of a paragraph reach over several columns. */
function areInColumns(columns: readonly Column[], row: Row): boolean {
  const cells = [...Map.groupBy(row, ({ cell }) => cell).values()].map((words) => ({
    ...words[0]!,
    ...coverAll(words),
  }))
  return cells.every((cell) => {
    const [column, other] = findColumns(columns, cell)
    return column !== undefined && !other && Math.abs(column.start - cell.start) < 1
  })
}

const MOST_PARTS = 3
/** "电话 0512-6000   1 / 6" is the foot of a page, and no row. */
function dropPageNumber(rows: readonly Row[], page: number): Row[] {
  const { start, end } = coverAll(rows.flatMap(([word]) => (word ? [{ start: word.base, end: word.base }] : [])))
  const ofAll = new RegExp(`^${page} ?/ ?\\d+$`)
  const write = (words: Row) => words.map(({ text }) => text).join(' ')
  return rows.map((row) => {
    const parts = [...Map.groupBy(row, ({ cell }) => cell).values()].map(write)
    const isAtEdge = parts.length <= MOST_PARTS && (row[0]?.base === start || row[0]?.base === end)
    return isPageNumber(write(row)) || (isAtEdge && parts.some((part) => isPageNumber(part) || ofAll.test(part)))
      ? []
      : row
  })
}

/** What stands alone in the lines right above and below a table, as close as its rows: its title, or the next brand. */
function findNear(drawn: readonly Row[], places: readonly number[], width: Span): { above: number[]; below: number[] } {
  const baseOf = (at: number) => drawn[at]![0]!.base
  const own = places.toSorted((one, other) => baseOf(other) - baseOf(one))
  if (own.length === 1) return { above: [], below: [] }
  const step = NEAR * Math.min(...own.slice(1).map((at, index) => baseOf(own[index]!) - baseOf(at)))
  const lines = [...drawn.keys()]
    .filter((at) => drawn[at]!.length > 0 && meet(width, coverAll(drawn[at]!), 0))
    .toSorted((one, other) => baseOf(other) - baseOf(one))
  /** In the first column, or in the middle of all. */
  function isTitle(row: Row): boolean {
    const { start, end } = coverAll(row)
    const aside = Math.min(Math.abs(start - width.start), Math.abs(start + end - width.start - width.end) / 2)
    return countCells(row) === 1 && aside < row[0]!.size
  }
  function takeNear(from: number, next: 1 | -1): number[] {
    const near: number[] = []
    for (let at = lines.indexOf(from) + next; lines[at] !== undefined; at += next) {
      if (Math.abs(baseOf(lines[at]!) - baseOf(lines[at - next]!)) > step) break
      if (!isTitle(drawn[lines[at]!]!)) return []
      near.push(lines[at]!)
    }
    return near.length > MOST_NEAR ? [] : near
  }
  return { above: takeNear(own[0]!, -1).toReversed(), below: takeNear(own.at(-1)!, 1) }
}

/** The tables of a page, by their place among its lines: cells are parted by tabs, as empty ones would be lost otherwise. */
export function writeOutTables(
  lines: readonly (readonly PdfTextItem[])[],
  before: TableBefore,
  rulings: readonly Ruling[],
  framed: readonly FramedTable[],
): Map<number, string> {
  before.page = (before.page ?? 0) + 1
  const drawn = dropPageNumber(readRows(lines), before.page)
  const items = drawn.flatMap((row, at) => (isItem(row) ? [at] : []))
  const texts = new Map<number, string>()
  const overleaf = before.columns
  before.columns = undefined
  const edges = { goesOn: false, above: 0, below: 0 }
  before.edges = edges
  for (const { columns: found, places, isFromPageBefore } of findTables(drawn, overleaf)) {
    const [first, last] = [places[0]!, places.at(-1)!]
    if (texts.has(first)) continue
    const words = drawn.slice(first, last + 1).flat()
    const width = coverAll(words)
    const height = coverAll(words.map(({ base, size }) => ({ start: base, end: base + size })))
    // Where nearly all cells are long, their lines go on below all that was drawn side by side, up to the text below the table.
    const below = drawn.filter(([word]) => word && word.base < height.start)
    for (const row of below.toSorted(([one], [other]) => other!.base - one!.base)) {
      const { base, size } = row[0]!
      const touched = findColumns(found, { ...coverAll(row), size })
      const isText = countCells(row) === 1 && touched.length > 1 && touched[0] === found[0]
      if (isText || height.start - base > HIGHEST_LINE * size) break
      if (areInColumns(found, row)) height.start = base
    }
    /** A long cell may reach further to the right than all that was drawn before it. */
    const isInside = ({ start, base, size, cell }: Word, at: number, row: Row) =>
      cell === row[at - 1]?.cell ||
      (start > width.start - MARGIN * size &&
        start < width.end &&
        base > height.start - MARGIN * size &&
        base < height.end + MARGIN * size)
    /** What goes on behind the next clause is none of the table. */
    const isBehindItem = (at: number) =>
      items.some((item) => item === at || (at < first ? item > at && item < first : item > last && item < at))
    const inside = drawn.flatMap((row, at) =>
      row.length > 0 && row.every(isInside) && !isBehindItem(at) && !texts.has(at) ? [at] : [],
    )
    const groups = joinLines(drawn, inside, found, rulings, height, places.length === 1 ? first : undefined).filter(
      (group) => meet(group.height, height, 0),
    )
    const rows = groups.map(({ row }) => row)
    const written = groups.map(({ places: own, row }) =>
      own.length === 1 && row.length === drawn[own[0]!]!.length
        ? joinPieces(lines[own[0]!]!)
        : row.map(({ text }) => text).join(' '),
    )
    if (isFromPageBefore) edges.goesOn = true
    const tables = findTables(rows, isFromPageBefore ? overleaf : undefined)
    for (const { columns, places: whole } of tables) {
      for (const at of whole) {
        // Passages of the text around a table don't need the names of its columns.
        const text = findCells(columns, rows[at]!)?.join('\t').trimEnd() ?? written[at]!
        written[at] = (at === whole[0] ? '\n' : '') + text + (at === whole.at(-1) ? '\n' : '')
      }
      before.columns = columns.map((column) => ({ ...column, cells: new Set([{ line: -1 }]) }))
    }
    const taken = new Set(groups.flatMap((group) => group.places))
    const near = findNear(drawn, places, coverAll(found))
    if (texts.size === 0) edges.above = near.above.length
    edges.below = near.below.length
    const [title, next] = [near.above, near.below].map((some) => some.filter((at) => !taken.has(at) && !texts.has(at)))
    for (const at of [...taken, ...title!, ...next!]) texts.set(at, '')
    const write = (some: readonly number[]) => some.map((at) => joinPieces(lines[at]!).trim())
    texts.set(first, [...write(title!), ...written, ...write(next!)].join('\n'))
  }
  const [first, last] = [framed[0], framed.at(-1)]
  const places = [...texts.keys()]
  if (first && places.every((place) => place > first.place)) {
    edges.goesOn = isSameFrame(before.frame, first.edges)
    edges.above = 0
  }
  before.frame = last && places.every((place) => place < last.place) ? last.edges : undefined
  if (before.frame) {
    edges.below = 0
    before.columns = undefined
  }
  return texts
}
