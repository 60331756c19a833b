/** The texts of a sheet as people see them there. */
import type * as SheetReader from '@e965/xlsx'
import type { CellObject, WorkBook, WorkSheet } from '@e965/xlsx'
import { writeLink } from '#shared/chat/documentLinks.ts'
import { readBoxes } from './sheetBoxes.ts'
import { writeAsShown } from './sheetFormats.ts'
import { readCellLooks } from './sheetLooks.ts'
import { prepareResults } from './sheetResults.ts'
import { keepSigns, writeOutRuns } from './sheetRuns.ts'
import type { DocumentUse } from './wordDocument.ts'
import { readPlain } from './wordXml.ts'

/** What Excel writes for its older versions before what was said about a cell, in the language of whoever said it. */
const SAID_TO_OLDER_EXCEL = /^\[[^\]]*\].{0,500}linkid=870924\s*/s

/** Excel begins a note with a line for its author. Nobody needs it, and some notes have nothing else. */
function readNote({ a = '', t = '', T: isSaid = false }: { a?: string; t?: string; T?: boolean }): string {
  // The reader leaves names in the code of the file, and with them what several people say to each other.
  const read = (raw: string) => readPlain(Buffer.from(raw, 'latin1').toString()).trim()
  if (isSaid) return `${read(a)}：${read(t)}`
  // Old workbooks fill them up with empty signs.
  const text = t.replaceAll('\0', '').trim().replace(SAID_TO_OLDER_EXCEL, '')
  const [first = '', ...more] = text.split('\n')
  const authors = [readPlain(a).trim(), read(a)].map((name) => `${name}:`)
  return (authors.includes(first.trim().replace('：', ':')) ? more.join('\n') : text).trim()
}

/** What people noted beside the cells, by their addresses. */
export const listNotes = (sheet: WorkSheet): ReadonlyMap<string, string> =>
  new Map(
    (Object.entries(sheet) as [string, CellObject][]).flatMap(([address, { c: notes }]) => {
      const text = (notes ?? []).map(readNote).filter(Boolean).join('；')
      return text ? [[address, text] as const] : []
    }),
  )

/** Where their words lead. A link may be laid over empty cells, too. */
export const listLinks = (sheet: WorkSheet): ReadonlyMap<string, string> =>
  new Map(
    (Object.entries(sheet) as [string, CellObject][]).flatMap(([address, { l: link, v, w = v }]) => {
      const text = link && w ? writeLink(link.Target, String(w)) : ''
      return text ? [[address, text] as const] : []
    }),
  )

const DRAWS_PICTURE = /^(?:DISPIMG|IMAGE)\(/i

/** In place of a picture in a cell, WPS shows older programs a formula, and Excel "#VALUE!". */
function keepPicture(cell: CellObject, holdsMore: boolean): void {
  const { t, f = '' } = cell
  if (DRAWS_PICTURE.test(f) || (t === 'e' && !f && holdsMore)) Object.assign(cell, { t: 's', v: '[图]', w: '[图]' })
}

/** Cells whose text would keep back what they hold, or say something else. */
function writeOutCell(cell: CellObject): void {
  const { t, w, f } = cell
  // Programs write sums that only Excel reckons, when it opens the sheet.
  if (t === 'z' && f) Object.assign(cell, { t: 's', v: `=${f}`, w: `=${f}` })
  // The reader takes "#N/A" for an empty cell, and who compares two lists by VLOOKUP means those that the other one lacks.
  else if (t === 'e' && w) Object.assign(cell, { t: 's', v: w })
}

/**
 * For the sheets of a workbook that was read with `SHEET_READING`: writes into their cells what people see there, and gives what
 * stands in boxes over them.
 */
export function prepareSheets(reader: typeof SheetReader, file: Uint8Array, workbook: WorkBook, use: DocumentUse) {
  const { utils, SSF } = reader
  const writeResults = prepareResults(reader, file, workbook)
  return function writeOutSheet(name: string, position: number, sheet: WorkSheet): string[] {
    // What is ticked in them is text of the cells.
    const boxes = readBoxes(workbook, position, sheet, utils)
    writeResults(name, sheet)
    const { struck, pictured, fonts } = readCellLooks(workbook, position, utils)
    for (const [address, cell] of Object.entries(sheet) as [string, CellObject][]) {
      keepPicture(cell, pictured.has(address))
      keepSigns(cell, fonts.get(address))
      writeAsShown(cell, SSF)
      writeOutCell(cell)
      writeOutRuns(cell, use, struck.has(address))
      // The reader would write it into its markup as it stands, and '[>=90]"优"' ends a tag.
      delete cell.z
    }
    return boxes
  }
}
