/** The library that reads workbooks, and the parts of a file that it passes over. */
import path from 'node:path'
import type * as SheetReader from '@e965/xlsx'
import type { WorkBook } from '@e965/xlsx'
import { listElements, parseXml } from './wordXml.ts'

/** "&#127908;" is how many programs write 🎤, and the rare characters of names. Of such a number the reader keeps half. */
const FAR_SIGN = /&#(?:(\d{5,7})|x([\da-f]{5,6}));/gi
const writeFarSigns = (xml: string) =>
  xml.replace(FAR_SIGN, (written, decimal?: string, hex?: string) => {
    const code = decimal ? Number(decimal) : Number.parseInt(hex!, 16)
    return code > 0xffff && code <= 0x10ffff ? String.fromCodePoint(code) : written
  })

type Entry = { name: string; content?: unknown }
let keepsFarSigns = false
function keepFarSigns({ CFB }: typeof SheetReader): void {
  if (keepsFarSigns) return
  keepsFarSigns = true
  const archives = CFB as { read: (...asked: unknown[]) => { FileIndex: Entry[] } }
  const { read } = archives
  archives.read = (...asked) => {
    const archive = read(...asked)
    for (const entry of archive.FileIndex) {
      // Those of older workbooks are no bytes, and hold no numbers of signs.
      if (!entry.name.endsWith('.xml') || !(entry.content instanceof Uint8Array)) continue
      const { buffer, byteOffset, byteLength } = entry.content
      const xml = Buffer.from(buffer, byteOffset, byteLength)
      if (xml.includes('&#')) entry.content = Buffer.from(writeFarSigns(xml.toString()))
    }
    return archive
  }
}

/** Loading it takes longer than reading most sheets. */
export async function loadSheetReader(bytes: Uint8Array): Promise<typeof SheetReader> {
  const XLSX = await import('@e965/xlsx')
  keepFarSigns(XLSX)
  const isArchive = bytes[0] === 0x50 && bytes[1] === 0x4b
  // Workbooks of Excel 95 and before are in the old codes of Windows.
  if (!isArchive) XLSX.set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'))
  return XLSX
}

/**
 * So a workbook is read whose cells are to be written out: days in the order of a Chinese sheet, formats, empty cells and hidden
 * rows (all three by `cellStyles`), and the parts of its file.
 */
export const SHEET_READING = { cellDates: true, dateNF: 'yyyy/m/d', cellStyles: true, bookFiles: true } as const

/** What the reader tells of a file besides its sheets. */
export interface WorkbookParts {
  files?: Record<string, { content?: Uint8Array } | undefined>
  Styles?: { Fonts?: { name?: string; strike?: unknown }[]; CellXf?: { fontId?: number }[] }
  Workbook?: { Sheets?: { id?: string }[] }
  /** Of an older workbook. */
  cfb?: { FileIndex?: { name: string; content?: Uint8Array }[] }
}

/** The file's own part of a sheet, and the way to those that belong to it. */
export function openSheet(workbook: WorkBook, position: number) {
  const { files = {}, Workbook } = workbook as WorkbookParts
  const read = (name: string) => Buffer.from(files[name]?.content ?? [])
  const listParts = (owner: string) => {
    const { dir, base } = path.posix.parse(owner)
    const [relations] = listElements(parseXml(read(`${dir}/_rels/${base}.rels`).toString()), 'Relationships')
    return listElements(relations).map(({ attribs: { Id = '', Type = '', Target = '' } }) => ({
      id: Id,
      kind: path.posix.basename(Type),
      part: path.posix.resolve('/', dir, Target).slice(1),
    }))
  }
  const own = Workbook?.Sheets?.[position]?.id
  const name = listParts('xl/workbook.xml').find(({ id }) => id === own)?.part ?? ''
  return { read, name, listParts }
}
