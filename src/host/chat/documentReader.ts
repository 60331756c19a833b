import { createRequire } from 'node:module'
import path from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import type { Range, WorkSheet } from '@e965/xlsx'
import type { ParsedDocument } from '#bridge/chat.ts'
import { repeatMergedTexts } from '#shared/mergedCells.ts'
import { describeWorkbook, isProtectedOffice, refuseArchiveBomb } from '../core/documentBytes.ts'
import { messageOf } from '../core/failures.ts'
import { listLinks, listNotes, prepareSheets } from '../core/sheetCells.ts'
import { loadSheetReader, SHEET_READING } from '../core/sheetReader.ts'
import { writeOutWord } from '../core/wordDocument.ts'
import { ASKS_FOR_LINES } from '../core/wordMarks.ts'
import {
  describeExcelDocument,
  describePdfDocument,
  describeWordDocument,
  normalizePdfTextItems,
  WORKSHEET_COLUMNS,
  WORKSHEET_ROWS,
} from './documentText.ts'
import type { DocumentJob, Worksheet } from './documentText.ts'
import { joinColumns, listSheetStarts, type SheetPage } from './pdfAside.ts'
import { drawGaps } from './pdfBlanks.ts'
import type { CodeBefore, PdfStyles } from './pdfCode.ts'
import { putDropCapsBack } from './pdfDropCaps.ts'
import { writeOutExponents } from './pdfExponents.ts'
import { writeOutForm } from './pdfForm.ts'
import { writeOutFractions } from './pdfFractions.ts'
import { orderLines, type PdfTextItem } from './pdfGaps.ts'
import { putLateCellsBack } from './pdfLateCells.ts'
import { signLinks } from './pdfLinks.ts'
import { findStrikes, findUnderlined } from './pdfMarks.ts'
import { writeOutNotes } from './pdfNotes.ts'
import type { PdfPage } from './pdfOverleaf.ts'
import { listRulings, listStarts } from './pdfRulings.ts'
import { writeOutSymbols } from './pdfSymbols.ts'
import type { TableBefore } from './pdfTables.ts'
import { partCells, placeLetters, readLetterWidths } from './pdfWidths.ts'

/** Runs in a thread of its own: a large document keeps its reader busy for seconds. Only the reader that is needed is loaded. */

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
const HIDDEN_ROW = '（隐藏行）'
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

/** Plans and maps have hundreds of thousands of lines on a page, which would fill the memory. Their words are found among them, which takes time. */
const MOST_DRAWN_MS = 400
/** For all pages together: a set of plans has many. */
const MOST_DRAWING_MS = 30_000
/** Questions may follow the text whose underlined words they ask about, but whole books are not read twice. */
const MOST_PAGES_AGAIN = 50
const NO_DRAWING = { fnArray: [], argsArray: [] }

async function parsePdfDocumentBuffer(bytes: Uint8Array): Promise<ParsedDocument> {
  // The reader's painting half asks for these while it loads. Text needs none of it, nor the drawing library that would bring them.
  const painting = function paint() {}
  Object.assign(globalThis, { DOMMatrix: painting, ImageData: painting, Path2D: painting })
  const { getDocument, OPS, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  // Without these tables, the text of many Chinese documents cannot be told.
  const characterMaps = `${path.join(path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json')), 'cmaps')}/`
  const document = await getDocument({
    data: new Uint8Array(bytes),
    cMapUrl: characterMaps,
    cMapPacked: true,
    useSystemFonts: true,
    useWorkerFetch: false,
    maxImageSize: 1, // Pictures are not read.
    fontExtraProperties: true,
    verbosity: VerbosityLevel.ERRORS,
  }).promise
  const about = await document.getMetadata().catch(() => undefined)
  const isSheet = (about?.info as { Creator?: unknown } | undefined)?.Creator === 'Calc'
  const sheetStarts = isSheet ? await listSheetStarts(document) : []
  let sheet: (SheetPage & { styles: PdfStyles })[] = []
  const pages: PdfPage[] = []
  let before: CodeBefore & TableBefore = {}
  let asksForLines = false
  let spent = 0
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number)
    const readWords = async () => {
      const begunAt = performance.now()
      const words = (await page.getTextContent()) as { items: PdfTextItem[]; styles: PdfStyles }
      return { ...words, takes: performance.now() - begunAt }
    }
    const { items: words, styles, takes } = await readWords()
    if (!asksForLines && ASKS_FOR_LINES.test(words.map(({ str }) => str).join(''))) {
      asksForLines = true
      if (number > 1 && number <= MOST_PAGES_AGAIN) {
        ;[number, before, pages.length, sheet] = [0, {}, 0, []]
        continue
      }
    }
    // The first time, fonts are loaded, too.
    const isCrowded = takes > MOST_DRAWN_MS && (await readWords()).takes > MOST_DRAWN_MS
    // A broken one takes no page away.
    const laidOver = await page.getAnnotations().catch(() => [])
    const begunAt = performance.now()
    const isLeftOut = isCrowded || spent > MOST_DRAWING_MS
    const drawing = isLeftOut ? NO_DRAWING : await page.getOperatorList().catch(() => NO_DRAWING)
    spent += performance.now() - begunAt
    const nameFont = (font: string): string | undefined =>
      page.commonObjs.has(font) ? (page.commonObjs.get(font) as { name?: string }).name : undefined
    const inPlace = putDropCapsBack(writeOutSymbols(words, nameFont))
    const { items, rulings } = writeOutFractions(inPlace, listRulings(drawing, OPS))
    const marks = [
      ...laidOver,
      ...(asksForLines ? findUnderlined(items, rulings.across, laidOver) : []),
      ...findStrikes(items, rulings.across),
    ]
    const widths = readLetterWidths(drawing, OPS)
    const ordered = orderLines(items, (item) => placeLetters(item, widths))
    const parted = partCells(ordered, rulings.upright, listStarts(drawing, OPS), widths, isSheet)
    const placed = isSheet ? putLateCellsBack(parted) : parted
    const written = writeOutExponents(drawGaps(placed, rulings.across, widths))
    const { signed, writeOut } = signLinks(written, laidOver, widths)
    const answered = writeOutNotes(writeOutForm(signed, laidOver), marks, widths)
    sheet.push({ items: answered, styles, rulings, writeOut, width: page.view[2]!, height: page.view[3]! })
    page.cleanup()
    if (sheetStarts.length > 0 && number < document.numPages && !sheetStarts.includes(number + 1)) continue
    for (const { note = '', ...joined } of joinColumns(sheet, pages.length + 1)) {
      const text = joined.writeOut(normalizePdfTextItems(joined.items, joined.styles, before, joined.rulings))
      pages.push({ text: [note, text].filter(Boolean).join('\n\n'), ...before.edges! })
    }
    sheet = []
  }
  return describePdfDocument(pages)
}

const READERS = { word: parseWordDocumentBuffer, excel: parseExcelDocumentBuffer, pdf: parsePdfDocumentBuffer }
const { type, bytes } = workerData as DocumentJob
try {
  if (type !== 'pdf') await refuseArchiveBomb(bytes)
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread has no origin
  parentPort?.postMessage(await READERS[type](bytes))
} catch (error) {
  // The readers' own kinds of error would arrive at the host without their text.
  throw new Error(messageOf(error), { cause: error })
}
