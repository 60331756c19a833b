import type { Range, WorkSheet } from '@e965/xlsx'
import type { ParsedDocument } from '#bridge/chat.ts'
import { HIDDEN_ROW } from '#shared/chat/passages.ts'
import { repeatMergedTexts } from '#shared/mergedCells.ts'
import { workApart } from '../core/apart.ts'
import { describeWorkbook, isProtectedOffice, refuseArchiveBomb } from './documentBytes.ts'
import { listLinks, listNotes, prepareSheets } from './sheetCells.ts'
import { loadSheetReader, SHEET_READING } from './sheetReader.ts'
import { writeOutWord } from './wordDocument.ts'
import { describeExcelDocument, describeWordDocument, WORKSHEET_COLUMNS, WORKSHEET_ROWS } from './documentText.ts'
import type { DocumentJob, Worksheet } from './documentText.ts'
import { parsePdfDocumentBuffer } from './pdfReader.ts'

/** Runs apart: a large document keeps its reader busy for seconds, and a strange one may break it. Only the reader that is needed is loaded. */

async function parseWordDocumentBuffer(bytes: Uint8Array): Promise<ParsedDocument> {
  if (isProtectedOffice(Buffer.from(bytes))) throw new Error('the document has a password')
  const { default: mammoth } = await import('mammoth')
  const { bytes: buffer, ...written } = await writeOutWord(bytes, 'text')
  const { value } = await mammoth.extractRawText({ buffer })
  return describeWordDocument(value, written)
}

/** Some hundred megabytes of memory, and some million characters. */
const MOST_CELLS = 250_000
/** What is looked at first: most sheets have no more rows. */
const FIRST_ROWS = 200
/** Where the last of the rows that were read are empty, the sheet has ended, however far its colours go. */
const ROWS_AT_END = 20

/** Nobody who looks at the sheet sees it: it was crossed out so, or does not belong to what was searched for. */
const HIDDEN_COLUMN = '（隐藏列）'
const HIDDEN_SHEET = '（隐藏）'

/** Their names tell it. A title across several columns is none. */
function markHiddenColumns(rows: string[][], sheet: WorkSheet, start: Range['s']): void {
  const titles = (sheet['!merges'] ?? []).filter(({ s, e }) => e.c > s.c)
  const isTitle = (row: number, column: number) => titles.some(({ s }) => s.c === column && s.r === row)
  for (const column of rows[0]?.keys() ?? []) {
    if (!sheet['!cols']?.[start.c + column]?.hidden) continue
    const named = rows.find((row, at) => row[column] && !isTitle(start.r + at, start.c + column))
    if (named) named[column] = `${String(named[column])}${HIDDEN_COLUMN}`
  }
}

async function parseExcelDocumentBuffer(bytes: Uint8Array): Promise<ParsedDocument> {
  const XLSX = await loadSheetReader(bytes)
  const { data, ...kind } = describeWorkbook(bytes)
  const read = (sheetRows: number, sheets?: string) =>
    XLSX.read(data, {
      ...kind,
      ...SHEET_READING,
      sheetRows,
      ...(sheets && { sheets }),
    })
  const usedRangeOf = (sheet: WorkSheet | undefined) => {
    const range = (sheet?.['!fullref'] as string | undefined) ?? sheet?.['!ref']
    return range ? XLSX.utils.decode_range(range) : undefined
  }
  const countColumns = (sheet: WorkSheet | undefined) => {
    const used = usedRangeOf(sheet)
    return used ? Math.min(used.e.c - used.s.c + 1, WORKSHEET_COLUMNS) : 0
  }
  let workbook = read(FIRST_ROWS)
  const sheets = Object.values(workbook.Sheets)
  const columns = sheets.reduce((sum, sheet) => sum + countColumns(sheet), 0)
  const mostRows = Math.max(FIRST_ROWS, Math.min(WORKSHEET_ROWS, Math.floor(MOST_CELLS / Math.max(columns, 1))))
  // One row more tells that there are more: not every program writes down how many.
  if (sheets.some((sheet) => (usedRangeOf(sheet)?.e.r ?? 0) >= FIRST_ROWS - 1)) workbook = read(mostRows + 1)

  const writeOutSheet = prepareSheets(XLSX, bytes, workbook, 'text')
  function readSheet(key: string, position: number): Worksheet {
    // "库存" and "库存 " are two sheets.
    const written = key === key.trim() ? key : `“${key}”`
    const name = workbook.Workbook?.Sheets?.[position]?.Hidden ? written + HIDDEN_SHEET : written
    let sheet = workbook.Sheets[key]
    const start = usedRangeOf(sheet)?.s.r
    // What begins further down was cut off, or not seen at all.
    if (sheet && start !== 0) sheet = read(start === undefined ? 0 : start + mostRows + 1, key).Sheets[key]
    const boxes = sheet ? writeOutSheet(key, position, sheet) : []
    const used = usedRangeOf(sheet)
    if (!sheet || !used) return { name, rows: [], boxes }
    const {
      s: { r, c },
      e,
    } = used
    const end = { r: Math.min(e.r, r + mostRows - 1), c: Math.min(e.c, c + WORKSHEET_COLUMNS - 1) }
    const rows = XLSX.utils.sheet_to_json<string[]>(sheet, {
      header: 1,
      raw: false,
      defval: '',
      blankrows: true,
      range: { s: used.s, e: end },
    })
    markHiddenColumns(rows, sheet, used.s)
    repeatMergedTexts(rows, sheet['!merges'] ?? [], used.s)
    // Behind what was merged: both belong to one cell.
    const notes = [...listNotes(sheet)].map(([address, note]) => [address, `（批注：${note}）`] as const)
    for (const [address, text] of [...listLinks(sheet), ...notes]) {
      const cell = XLSX.utils.decode_cell(address)
      const row = rows[cell.r - r]
      if (row && cell.c - c in row) row[cell.c - c] = String(row[cell.c - c]) + text
    }
    const goesOnBelow = end.r < e.r && rows.slice(-ROWS_AT_END).some((row) => row.some((cell) => cell !== ''))
    const goesOnAside = end.c < e.c && rows.some((row) => row.at(-1) !== '')
    const wholeSize =
      (goesOnBelow ? (e.r - r + 1) / rows.length : 1) * (goesOnAside ? (e.c - c + 1) / WORKSHEET_COLUMNS : 1)
    for (const [index, row] of rows.entries())
      if (sheet['!rows']?.[r + index]?.hidden && row.some((cell) => cell !== '')) row.push(HIDDEN_ROW)
    return { name, rows, firstRow: r + 1, wholeSize, boxes }
  }
  return describeExcelDocument(workbook.SheetNames.map(readSheet))
}

const READERS = { word: parseWordDocumentBuffer, excel: parseExcelDocumentBuffer, pdf: parsePdfDocumentBuffer }
workApart(async ({ type, bytes }: DocumentJob) => {
  if (type !== 'pdf') await refuseArchiveBomb(bytes)
  return READERS[type](bytes)
})
