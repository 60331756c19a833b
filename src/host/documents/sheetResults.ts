import type * as SheetReader from '@e965/xlsx'
import type { CellAddress, CellObject, ExcelDataType, WorkBook, WorkSheet } from '@e965/xlsx'
import { leadsOut } from '#shared/chat/documentLinks.ts'
import type { Formats } from './sheetFormats.ts'
import { LINK_TARGET } from './sheetFunctions.ts'
import { parseFormula, type Place, type Reference } from './sheetFormulas.ts'
import { Fault, UNKNOWN, Unknown, type Area, type Value } from './sheetValues.ts'

/** Programs write formulas without what they come to: Excel reckons them when it opens the sheet, and what is of today each time. */

/** Further down nobody writes sums by hand, and reading takes seconds. */
const MOST_ROWS = 10_000
/** About a second. Thousands of formulas that each look through thousands of rows would take minutes. */
const MOST_READ = 50_000_000

/** Some programs write 0 for each result, and that Excel shall reckon when it opens the file. */
const recalculates = ({ Workbook }: WorkBook): boolean =>
  /^(?:1|true)$/.test((Workbook as { CalcPr?: { fullCalcOnLoad?: string } } | undefined)?.CalcPr?.fullCalcOnLoad ?? '')

/** "还剩几天": what the file has is of the day when it was saved, and Excel reckons it again each time. */
const TODAY = /\b(?:TODAY|NOW)\(/i
const asksForToday = ({ Sheets }: WorkBook): boolean =>
  Object.values(Sheets).some((sheet) =>
    (Object.values(sheet) as CellObject[]).some((cell) => TODAY.test(cell?.f ?? '')),
  )

const listHiding = ({ Sheets }: WorkBook) =>
  new Set(
    Object.keys(Sheets)
      .filter((name) => Sheets[name]!['!rows']?.some((row) => row?.hidden))
      .map((name) => name.toLowerCase()),
  )

const SUBTOTAL = /\bSUBTOTAL\(/i

const readWhole = ({ read }: typeof SheetReader, file: Uint8Array): WorkBook =>
  read(file, {
    type: 'buffer',
    dense: true,
    sheetStubs: true,
    cellText: false,
    cellHTML: false,
    sheetRows: MOST_ROWS + 1,
  })

/** More at once would fill the memory, where each sum needs all those found it. */
const MOST_MISSING = 100
const MOST_AREAS = 16

/** An empty row has no cells. */
type Rows = (CellObject | undefined)[][]
type Result = Exclude<Value, undefined> | Unknown

interface Formula {
  text: string | undefined
  place: Place
  /** Whoever needs the result of one that was begun goes in a circle. */
  isBegun?: boolean
  result?: Result
}

/**
 * Knows the whole workbook: a sum in the first sheet can be that of rows in the last one which nobody is shown. `hiding` are sheets
 * with hidden rows.
 */
function createReckoner(workbook: WorkBook, isOfToday: boolean, hiding: ReadonlySet<string>) {
  const sheets = new Map(
    Object.entries(workbook.Sheets).map(([name, sheet]) => [name.toLowerCase(), (sheet['!data'] ?? []) as Rows]),
  )
  const depth = Math.max(...[...sheets.values()].map((rows) => rows.length))
  const isStale = recalculates(workbook)
  const isMissing = ({ t, v }: CellObject) => t === 'z' || (isStale && v === 0)
  const formulas = new Map<CellObject, Formula>()
  for (const [sheet, rows] of sheets)
    for (const [row, cells] of rows.entries())
      for (const [column, cell] of cells?.entries() ?? [])
        if (cell && (cell.f || cell.F) && (isOfToday || isMissing(cell)))
          formulas.set(cell, { text: cell.F ? undefined : cell.f, place: { sheet, row, column } })
  /** First these must be reckoned. */
  let missing: Formula[] = []
  /** "$A$1:$B$5000", where each row looks something up. */
  const lastAreas = new Map<string, Area>()
  let cellsRead = 0

  function readCell(cell: CellObject | undefined): Value {
    const formula = cell && formulas.get(cell)
    const value = formula ? formula.result : cell?.v
    if (formula && !formula.isBegun) missing.push(formula)
    else if (value instanceof Unknown || cell?.t === 'e' || (formula && value === undefined)) throw UNKNOWN
    return value as Value
  }

  function readCells({ sheet, top, bottom, left, right }: Reference): Area {
    const rows = sheets.get(sheet)
    const goesOn = bottom >= MOST_ROWS
    if (!rows || (goesOn && rows.length > MOST_ROWS)) throw UNKNOWN
    const end = goesOn ? depth - 1 : bottom
    const columns = right - left + 1
    const place = [sheet, top, bottom, left, right].join()
    const known = lastAreas.get(place)
    cellsRead += Math.max(end - top + 1, 0) * (known ? 1 : columns)
    if (cellsRead > MOST_READ) throw UNKNOWN
    if (known) return known
    const values: Value[] = []
    const subtotals = new Set<number>()
    for (let row = top; row <= end; row++)
      for (let column = left; column <= right; column++) {
        const cell = rows[row]?.[column]
        if (cell?.f && SUBTOTAL.test(cell.f)) subtotals.add(values.length)
        values.push(readCell(cell))
      }
    if (missing.length > 0) throw UNKNOWN
    const area = { values, rows: bottom - top + 1, columns, goesOn, subtotals, hidesRows: hiding.has(sheet) }
    if (lastAreas.size >= MOST_AREAS) lastAreas.clear()
    if (values.length > 1) lastAreas.set(place, area)
    return area
  }

  function reckonOne(formula: Formula): Result {
    formula.isBegun = true
    try {
      return parseFormula(formula.text ?? '', formula.place, readCells)() ?? 0
    } catch (error) {
      return error instanceof Fault ? error : UNKNOWN
    }
  }

  function reckonAll(wanted: Formula): Result | undefined {
    // Each balance of a year needs the one before, and no stack is that deep.
    const waiting = [wanted]
    for (let last = waiting.at(-1); last; last = waiting.at(-1)) {
      const result = last.result ?? reckonOne(last)
      if (missing.length === 0) {
        last.result = result
        waiting.pop()
      }
      waiting.push(...missing.slice(0, MOST_MISSING).reverse())
      missing = []
    }
    return wanted.result
  }

  return {
    /** Nothing for a cell whose result the file has. */
    reckon(sheet: string, { r, c }: CellAddress): Result | undefined {
      const cell = sheets.get(sheet.toLowerCase())?.[r]?.[c]
      const wanted = cell && formulas.get(cell)
      const result = wanted && reckonAll(wanted)
      return cell && !isMissing(cell) && isSame(cell, result) ? undefined : result
    },
    reckonText: (sheet: string, { r, c }: CellAddress, text: string): Result | undefined =>
      reckonAll({ text, place: { sheet: sheet.toLowerCase(), row: r, column: c } }),
  }
}

/** What the file has stays, unless another day makes something else of it. */
function isSame({ t, v }: CellObject, result: Result | undefined): boolean {
  if (typeof v === 'number' && typeof result === 'number')
    return Math.abs(v - result) <= Math.max(Math.abs(v), 1) * 1e-9
  return result instanceof Unknown || (t === 'e' && result instanceof Fault) || v === result
}

const LINK_FUNCTION = /\bHYPERLINK\(/gi

const DAY = 24 * 60 * 60 * 1000
const TYPES: Record<string, ExcelDataType> = { number: 'n', string: 's', boolean: 'b' }

function showResult(cell: CellObject, result: number | string | boolean, { utils, SSF }: typeof SheetReader): void {
  Object.assign(cell, { t: TYPES[typeof result], v: result, w: undefined })
  utils.format_cell(cell)
  const { is_date: isDate } = SSF as Formats
  if (typeof result !== 'number' || !cell.z || !isDate(String(cell.z))) return
  // As the reader has them. Excel counts a day in February 1900 that never was.
  Object.assign(cell, { t: 'd', v: new Date(Date.UTC(1899, 11, result > 60 ? 30 : 31) + Math.round(result * DAY)) })
}

/**
 * Gives formulas without a result the one that Excel would show, and those that make a link its address. Those that nobody can tell here become empty cells with a formula.
 * The sheets are read with `SHEET_READING`.
 */
export function prepareResults(reader: typeof SheetReader, file: Uint8Array, workbook: WorkBook) {
  let known: ReturnType<typeof createReckoner> | undefined
  const isOfToday = asksForToday(workbook)
  const open = () => (known ??= createReckoner(readWhole(reader, file), isOfToday, listHiding(workbook)))
  return function writeResults(name: string, sheet: WorkSheet): void {
    const cells = Object.entries(sheet) as [string, CellObject][]
    for (const [address, cell] of cells) {
      const text = cell.f?.replace(LINK_FUNCTION, `${LINK_TARGET}(`)
      const target = text && text !== cell.f ? open().reckonText(name, reader.utils.decode_cell(address), text) : ''
      if (typeof target === 'string' && leadsOut(target)) cell.l = { Target: target }
    }
    // There, the days have other numbers.
    if (workbook.Workbook?.WBProps?.date1904) return
    for (const [address, cell] of cells) {
      if (!cell.f || !(cell.t === 'z' || isOfToday || recalculates(workbook))) continue
      const result = open().reckon(name, reader.utils.decode_cell(address))
      if (result === undefined) continue
      if (result instanceof Unknown) cell.t = 'z'
      else if (result instanceof Fault) Object.assign(cell, { t: 'e', w: result.message })
      else showResult(cell, result, reader)
    }
  }
}
