import { createRequire } from 'node:module'
import path from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import type { WorkSheet } from '@e965/xlsx'
import yauzl from 'yauzl'
import type { ParsedDocument } from '#bridge/chat.ts'
import { describeWorkbook, isProtectedOffice } from '../core/documentBytes.ts'
import { messageOf } from '../core/failures.ts'
import {
  describeExcelDocument, describePdfDocument, describeWordDocument, normalizePdfTextItems, WORKSHEET_COLUMNS, WORKSHEET_ROWS,
} from './documentText.ts'
import type { DocumentJob, PdfTextItem } from './documentText.ts'

/** Runs in a thread of its own: a large document keeps its reader busy for seconds. Only the reader that is needed is loaded. */

/** Far more than any document of 20 MB that people write holds. The thread shares its memory with the client. */
const MOST_UNPACKED_BYTES = 512 * 1024 * 1024

/** Some megabytes can unpack to more than the machine has. Older workbooks are no archives. */
async function refuseArchiveBomb(bytes: Buffer): Promise<void> {
  if (bytes.toString('latin1', 0, 2) !== 'PK') return
  const archive = await yauzl.fromBufferPromise(bytes, { decodeStrings: false })
  let size = 0
  for await (const { uncompressedSize } of archive.eachEntry()) size += uncompressedSize
  if (size > MOST_UNPACKED_BYTES) throw new Error('内容过大')
}

async function parseWordDocumentBuffer(bytes: Uint8Array): Promise<ParsedDocument> {
  if (isProtectedOffice(Buffer.from(bytes))) throw new Error('the document has a password')
  const { default: mammoth } = await import('mammoth')
  const { value } = await mammoth.extractRawText({ buffer: Buffer.from(bytes) })
  return describeWordDocument(value)
}

async function parseExcelDocumentBuffer(bytes: Uint8Array): Promise<ParsedDocument> {
  const XLSX = await import('@e965/xlsx')
  // Dates in the order of a Chinese spreadsheet; cells are wanted as their sheet shows them.
  const { data, ...kind } = describeWorkbook(bytes)
  const read = (sheetRows: number, sheets?: string) =>
    XLSX.read(data, { ...kind, cellDates: true, dateNF: 'yyyy/m/d', sheetRows, ...(sheets && { sheets }) })
  const usedRangeOf = (sheet: WorkSheet) => {
    const range = (sheet['!fullref'] as string | undefined) ?? sheet['!ref']
    return range ? XLSX.utils.decode_range(range) : undefined
  }
  const workbook = read(WORKSHEET_ROWS)

  function readRows(name: string): unknown[] {
    let sheet = workbook.Sheets[name]
    if (!sheet) return []
    const start = usedRangeOf(sheet)?.s.r
    // What begins further down was cut off, or not seen at all.
    if (start !== 0) sheet = read(start === undefined ? 0 : start + WORKSHEET_ROWS, name).Sheets[name]!
    const used = usedRangeOf(sheet)
    if (!used) return []
    const { r, c } = used.s
    const range = { s: used.s, e: { r: Math.min(used.e.r, r + WORKSHEET_ROWS - 1), c: Math.min(used.e.c, c + WORKSHEET_COLUMNS - 1) } }
    return XLSX.utils.sheet_to_json(sheet, { header: 1, raw: false, defval: '', blankrows: true, range })
  }
  return describeExcelDocument(workbook.SheetNames.map((name) => ({ name, rows: readRows(name) })))
}

async function parsePdfDocumentBuffer(bytes: Uint8Array): Promise<ParsedDocument> {
  // The reader's painting half asks for these while it loads. Text needs none of it, nor the drawing library that would bring them.
  const painting = function paint() {}
  Object.assign(globalThis, { DOMMatrix: painting, ImageData: painting, Path2D: painting })
  const { getDocument, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  // Without these tables, the text of many Chinese documents cannot be told.
  const characterMaps = `${path.join(path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json')), 'cmaps')}/`
  const document = await getDocument({
    data: new Uint8Array(bytes), cMapUrl: characterMaps, cMapPacked: true, useSystemFonts: true, useWorkerFetch: false,
    verbosity: VerbosityLevel.ERRORS,
  }).promise
  const pages: string[] = []
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number)
    pages.push(normalizePdfTextItems((await page.getTextContent()).items as PdfTextItem[]))
    page.cleanup()
  }
  return describePdfDocument(pages)
}

const READERS = { word: parseWordDocumentBuffer, excel: parseExcelDocumentBuffer, pdf: parsePdfDocumentBuffer }
const { type, bytes } = workerData as DocumentJob
try {
  if (type !== 'pdf') await refuseArchiveBomb(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength))
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a thread has no origin
  parentPort?.postMessage(await READERS[type](bytes))
} catch (error) {
  // The readers' own kinds of error would arrive at the host without their text.
  throw new Error(messageOf(error), { cause: error })
}
