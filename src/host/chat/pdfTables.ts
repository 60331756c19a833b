import { heightOf, measure, startOf, widthOf, type PdfTextItem } from './pdfGaps.ts'

/** Words with no wide gap between them. They may belong to several columns all the same: "苏州机械有限公司 88,000.00". */
interface Cell {
  line: number
}

interface Word {
  text: string
  start: number
  end: number
  base: number
  size: number
  cell: Cell
}
type Row = readonly Word[]

interface Column {
  start: number
  end: number
  cells: ReadonlySet<Cell>
}

interface Table {
  columns: readonly Column[]
  /** Its places among the lines of the page. */
  places: number[]
  isFromPageBefore?: boolean
}

/** Kept from page to page: overleaf, a table goes on without the names of its columns. */
export interface TableBefore {
  columns?: readonly Column[] | undefined
  names?: string | undefined
}

/** In heights of the letters, like all below. */
const NARROWEST_GAP = 0.6
/** Some cells of each table are further apart than the words of a justified line. */
const WIDE_GAP = 2.5
const LEAST_OVERLAP = 0.2
const HIGHEST_CELL = 12
const LEAST_COLUMNS = 3

const FIGURE = /^[-+(]?[¥￥$€]?\d[\d.,:/%–‒-]*\)?$/
/** Two of them never stand in one cell, however near they are. */
const AMOUNT = /^[-+(]?[¥￥$€]?[\d,]+\.\d\d\)?$/
/** "1-30 天" is a name, "苏州机械有限公司 88,000.00" none. */
const holdsFigures = (row: Row) => row.some(({ text, cell }, at) => FIGURE.test(text) && cell !== row[at + 1]?.cell)
const countCells = (row: Row) => new Set(row.map(({ cell }) => cell)).size
const hasWideGap = (row: Row) => row.some(({ start, size }, at) => at > 0 && start - row[at - 1]!.end > WIDE_GAP * size)
/** "姓名：张伟   性别：男" */
const isForm = (row: Row) => row.filter(({ text }) => /[^\d\s][:：]/.test(text)).length > 1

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
  return isForm(words) ? [] : words
}

const findColumns = (columns: readonly Column[], { start, end, size }: Pick<Word, 'start' | 'end' | 'size'>) =>
  columns.filter((column) => Math.min(end, column.end) - Math.max(start, column.start) > LEAST_OVERLAP * size)
const countColumns = (row: Row, columns: readonly Column[]) =>
  new Set(row.flatMap((word) => findColumns(columns, word))).size
/** And no line of a cell or paragraph. */
const isWhole = (row: Row, columns: readonly Column[]) =>
  countCells(row) > 1 || (holdsFigures(row) && countColumns(row, columns) > 1)

/** Undefined where a line has several cells in them. */
function joinColumns(columns: readonly Column[]): Column | undefined {
  const cells = new Set(columns.flatMap((column) => [...column.cells]))
  if (new Set([...cells].map(({ line }) => line)).size < cells.size) return undefined
  return {
    start: Math.min(...columns.map(({ start }) => start)),
    end: Math.max(...columns.map(({ end }) => end)),
    cells,
  }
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

function findTables(rows: readonly Row[], before: readonly Column[] | undefined): Table[] {
  const tables: Table[] = before ? [{ columns: before, places: [], isFromPageBefore: true }] : []
  /** Whether the line belongs to the table. */
  function take(table: Table, at: number): boolean {
    const row = rows[at]!
    const columns = addRow(table.columns, row)
    if (!columns || row.length === 0) return false
    if (isWhole(row, table.columns)) {
      const known = row.filter((word) => findColumns(table.columns, word).length > 0)
      const isNext = table.places.includes(at - 1) && isWhole(rows[at - 1]!, table.columns)
      const mayGrow = !table.isFromPageBefore && (holdsFigures(row) || isNext)
      if (countCells(known) < countCells(row) && !mayGrow) return false
      table.columns = columns
    } else if (countColumns(row, table.columns) > 1) return false
    table.places.push(at)
    return true
  }
  for (const [at, row] of rows.entries()) {
    const last = tables.at(-1)
    if ((last && take(last, at)) || countCells(row) < LEAST_COLUMNS) continue
    const table: Table = { columns: addRow([], row) ?? [], places: [at] }
    for (let above = at - 1; above >= 0 && !last?.places.includes(above) && take(table, above);) above -= 1
    table.places.reverse()
    tables.push(table)
  }
  return tables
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

/** The tables of a page, by their place among its lines: cells are parted by tabs, as empty ones would be lost otherwise. */
export function writeOutTables(lines: readonly (readonly PdfTextItem[])[], before: TableBefore): Map<number, string> {
  const rows = lines.map(readRow)
  const texts = new Map<number, string>()
  const tables = findTables(rows, before.columns)
  before.columns = undefined
  for (const { columns: found, places, isFromPageBefore } of tables) {
    const whole = places.filter((at) => isWhole(rows[at]!, found))
    const [fullest = []] = whole
      .map((at) => rows[at]!)
      .toSorted((one, other) => countColumns(other, found) - countColumns(one, found))
    const columns = tidyColumns(found, isFromPageBefore || holdsFigures(fullest) ? [] : fullest)
    // Between answers to choose from stand their questions.
    const isTogether = whole.some((at, index) => {
      const above = whole[index - 1] ?? NaN
      return at - above === places.indexOf(at) - places.indexOf(above)
    })
    if (columns.length < LEAST_COLUMNS || !isTogether || !whole.some((at) => hasWideGap(rows[at]!))) continue

    const written = new Map<number, string[]>()
    let first = isFromPageBefore ? places[0] : undefined
    for (const at of places.slice(0, places.indexOf(whole.at(-1)!) + 1)) {
      const row = rows[at]!
      const { base, size } = row[0]!
      // Behind a cell of several lines, the next one begins further up.
      const rise = base - (rows[at - 1]?.at(-1)?.base ?? Infinity)
      const isInRow = whole.includes(at) || (rise >= 0 && rise < HIGHEST_CELL * size)
      const cells = isInRow ? findCells(columns, row) : undefined
      if (cells) first ??= whole.includes(at) ? at : (places[places.indexOf(at) - 1] ?? at)
      // Spreadsheets draw names like "1-30 天" after all others.
      const start = whole.find(
        (place) =>
          Math.abs(rows[place]![0]!.base - base) < LEAST_OVERLAP * size &&
          written.get(place)?.every((text, column) => !text || !cells?.[column]),
      )
      if (cells && start !== undefined) {
        const others = written.get(start)!
        const joined = cells.map((text, column) => text || (others[column] ?? ''))
        written.set(start, joined).set(at, [])
      } else written.set(at, cells ?? [row.map(({ text }) => text).join(' ')])
    }
    const isNamed = !holdsFigures(rows[whole[0]!]!) && written.get(whole[0]!)!.every(Boolean)
    for (const [at, cells] of written) texts.set(at, cells.join('\t').trimEnd())

    const [last, own] = [whole.at(-1)!, texts.get(whole[0]!)!]
    if (!isFromPageBefore) before.names = isNamed ? own : undefined
    const names = isFromPageBefore && before.names && before.names !== own ? `${before.names}\n` : ''
    // Passages of the text around a table don't need the names of its columns.
    if (first !== undefined) texts.set(first, (first > 0 ? '\n' : '') + names + texts.get(first)!)
    texts.set(last, `${texts.get(last)!}\n`)
    before.columns = columns.map((column) => ({ ...column, cells: new Set([{ line: -1 }]) }))
  }
  return texts
}
