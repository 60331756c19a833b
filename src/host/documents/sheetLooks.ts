/** How the cells of a sheet look where that says something. The reader tells it of some files, and of no older ones. */
import type * as SheetReader from '@e965/xlsx'
import type { WorkBook } from '@e965/xlsx'
import { openSheet, type WorkbookParts } from './sheetReader.ts'
import { SIGN_FONT } from './wordXml.ts'

/** Its style, if it names one, its address, and whether it holds more than a value. */
const CELL = /<(?:\w+:)?c (?=[^<>]*\bs="(\d+)"|)(?=[^<>]*\b(vm)="|)[^<>]*\br="(\w+)"/g

export interface CellLooks {
  struck: ReadonlySet<string>
  pictured: ReadonlySet<string>
  /** The fonts of those that hold pictures in place of letters. */
  fonts: ReadonlyMap<string, string>
}

/** What older workbooks consist of. */
const RECORDS = { end: 0x0a, font: 0x31, sheet: 0x85, numbers: 0xbd, style: 0xe0, begin: 0x809 }
/** A formula, texts, numbers, and what is true. */
const CELL_RECORDS = new Set([0x06, 0xd6, 0xfd, 0x203, 0x204, 0x205, 0x27e])
const CROSSED_OUT_FONT = 0x08

/** Those of the workbook or of one sheet, up to the charts in it. */
function listRecords(book: Buffer, start: number): { kind: number; data: Buffer }[] {
  const records = []
  for (let at = start; at + 4 <= book.length;) {
    const kind = book.readUInt16LE(at)
    if (kind === RECORDS.end || (kind === RECORDS.begin && at > start)) break
    const end = at + 4 + book.readUInt16LE(at + 2)
    const data = book.subarray(at + 4, end)
    // All that are wanted are longer, unless the file breaks off.
    if (data.length >= 6) records.push({ kind, data })
    at = end
  }
  return records
}

/** The reader passes over the fonts of older workbooks. */
function listStruckInOld({ cfb }: WorkbookParts, position: number, utils: typeof SheetReader.utils): string[] {
  const entry = cfb?.FileIndex?.find(({ name }) => /^(?:work)?book$/i.test(name))
  if (!entry?.content) return []
  // The reader leaves it as a list of numbers, and each sheet asks for it.
  const book = Buffer.isBuffer(entry.content) ? entry.content : Buffer.from(entry.content)
  entry.content = book
  const records = listRecords(book, 0)
  const listOf = (wanted: number) => records.filter(({ kind }) => kind === wanted).map(({ data }) => data)
  const fonts = listOf(RECORDS.font).map((data) => (data.readUInt16LE(2) & CROSSED_OUT_FONT) > 0)
  if (!fonts.includes(true)) return []
  // No font has the number 4.
  fonts.splice(4, 0, false)
  const styles = listOf(RECORDS.style).map((data) => fonts[data.readUInt16LE(0)])
  const starts = listOf(RECORDS.sheet).map((data) => data.readUInt32LE(0))
  const start = starts.toSorted((one, other) => one - other)[position] ?? book.length
  const struck: string[] = []
  for (const { kind, data } of listRecords(book, start)) {
    if (kind !== RECORDS.numbers && !CELL_RECORDS.has(kind)) continue
    // Behind the row and the column stands the style. Numbers beside each other share a record, with six bytes for each.
    const end = kind === RECORDS.numbers ? data.length - 2 : 6
    for (let at = 4; at < end; at += 6)
      if (styles[data.readUInt16LE(at)])
        struck.push(utils.encode_cell({ r: data.readUInt16LE(0), c: data.readUInt16LE(2) + (at - 4) / 6 }))
  }
  return struck
}

/**
 * The cells that are crossed out whole, as a carton that was cancelled would be counted, and those that may hold a picture or are
 * ticked with one. Which they are stands in the sheet's own part alone.
 */
export function readCellLooks(workbook: WorkBook, position: number, utils: typeof SheetReader.utils): CellLooks {
  const struck = new Set(listStruckInOld(workbook as WorkbookParts, position, utils))
  const looks = { struck, pictured: new Set<string>(), fonts: new Map<string, string>() }
  const { files = {}, Styles: { Fonts = [], CellXf = [] } = {} } = workbook as WorkbookParts
  const fonts = CellXf.map(({ fontId = 0 }) => Fonts[fontId])
  const hasLooks = fonts.some((font) => font?.strike || SIGN_FONT.test(font?.name ?? ''))
  if (!hasLooks && !files['xl/metadata.xml']) return looks
  const { read, name } = openSheet(workbook, position)
  for (const [, style = 0, more, address] of read(name).toString('latin1').matchAll(CELL)) {
    const { name: font = '', strike } = fonts[Number(style)] ?? {}
    if (strike) looks.struck.add(address!)
    if (SIGN_FONT.test(font)) looks.fonts.set(address!, font)
    if (more) looks.pictured.add(address!)
  }
  return looks
}
