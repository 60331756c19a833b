import type * as SheetReader from '@e965/xlsx'
import type { CellObject, SSF, WorkSheet } from '@e965/xlsx'

/** Loading it takes longer than reading most sheets. */
export async function loadSheetReader(bytes: Uint8Array): Promise<typeof SheetReader> {
  const XLSX = await import('@e965/xlsx')
  const isArchive = bytes[0] === 0x50 && bytes[1] === 0x4b
  // Workbooks of Excel 95 and before are in the old codes of Windows.
  if (!isArchive) XLSX.set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'))
  return XLSX
}

/** A number without a format of its own is cut to a dozen signs: of an invoice's code "1.44032E+11" is left, of millions no cents. */
const LONG_NUMBER = 1e8
/** More figures no sheet keeps. */
const SHEET_DIGITS = 15

const LANGUAGE = /\[\$-[^\]]*\]/g
const OWN_WORD = 'G/通用格式'

function writeAs(cell: CellObject, pattern: string, format: typeof SSF.format): void {
  try {
    cell.w = format(pattern.replace(LANGUAGE, ''), cell.v)
  } catch {
    // Of a format that nobody knows, the number is left.
    delete cell.w
  }
}

/**
 * A format can name the language of its number ("[$-804]"), and the reader writes a dollar in its place. The Chinese word
 * for a plain number it doesn't know, and leaves out the unit behind it.
 */
function keepCurrency(cell: CellObject, format: typeof SSF.format): void {
  if (cell.t !== 'n' || typeof cell.z !== 'string' || !(cell.z.includes('[$-') || cell.z.includes(OWN_WORD))) return
  writeAs(cell, cell.z.replaceAll(OWN_WORD, 'General'), format)
}

/** In these languages a format can count the years of an era: "民國37年". The reader writes "民國1948年". */
const ERA_CALENDARS: Record<string, string> = { 404: 'zh-TW-u-ca-roc', 411: 'ja-JP-u-ca-japanese' }
/** Where none is named, the year of our own calendar stays: "37/10/1" would be taken for another one. */
const NAMED_ERA = /\[\$-0*(404|411)\](?=.*(?:g|民[國国]))/i
/** What is quoted or in brackets is none of them. The reader takes "." for the begin of a fraction. */
const ERA_SIGNS = /"[^"]*"|\\.|\[[^\]]*\]|g+|e+|\./gi
const calendars = new Map<string, Intl.DateTimeFormat>()

function readEra(date: Date, language: string, era: 'short' | 'narrow') {
  const key = `${language} ${era}`
  const calendar = calendars.get(key) ?? new Intl.DateTimeFormat(ERA_CALENDARS[language], { era, year: 'numeric' })
  calendars.set(key, calendar)
  return Object.fromEntries(calendar.formatToParts(date).map(({ type, value }) => [type, value.replace('元', '1')]))
}

function keepEra(cell: CellObject, format: typeof SSF.format): void {
  const { v, z } = cell
  const language = typeof z === 'string' && v instanceof Date && NAMED_ERA.exec(z)?.[1]
  if (!language) return
  const written = z.replace(ERA_SIGNS, (sign) => {
    if (sign === '.') return '\\.'
    if (!/^[ge]/i.test(sign)) return sign
    const { era = '', year = '' } = readEra(v, language, sign.length > 2 ? 'short' : 'narrow')
    return (/^g/i.test(sign) ? era : year.padStart(sign.length, '0')).replace(/./gu, '\\$&')
  })
  writeAs(cell, written, format)
}

/**
 * The days of a Chinese Excel come in the order of America, and without their century: "1/3/27" would be taken for the first of
 * March. What is typed as "2027-4" it shows as "Apr-27", which reads like a day of April.
 */
const UNCLEAR_DAYS: ReadonlyArray<[RegExp, string]> = [
  [/^\d{1,2}\/\d{1,2}\/\d\d(?=\s|$)/, 'yyyy/m/d'],
  [/^[A-Z][a-z]{2}-\d\d$/, 'yyyy/m'],
]

/** On an old Mac the first day was another one. */
const DAYS_TO_1904 = 1462

function writeOutDay(cell: CellObject, format: typeof SSF.format): void {
  const { t, v, w = '' } = cell
  const found = (t === 'd' || t === 'n') && UNCLEAR_DAYS.find(([unclear]) => unclear.test(w))
  if (!found) return
  const [unclear, pattern] = found
  // Old workbooks leave the days of a Chinese Excel as numbers.
  const isFrom1904 = typeof v === 'number' && !w.startsWith(format('m/d/yy', v))
  cell.w = w.replace(unclear, format(pattern, isFrom1904 ? v + DAYS_TO_1904 : v))
}

/** Cells whose text would keep back what they hold, or say something else. The sheet is read with `sheetStubs` and `cellNF`. */
export function writeOutCells(sheet: WorkSheet, { format }: typeof SSF): void {
  for (const cell of Object.values(sheet) as CellObject[]) {
    keepCurrency(cell, format)
    keepEra(cell, format)
    writeOutDay(cell, format)
    const { t, v, w, f } = cell
    // Programs write sums that only Excel reckons, when it opens the sheet.
    if (t === 'z' && f) Object.assign(cell, { t: 's', v: `=${f}`, w: `=${f}` })
    // The reader takes "#N/A" for an empty cell, and who compares two lists by VLOOKUP means those that the other one lacks.
    else if (t === 'e' && w) Object.assign(cell, { t: 's', v: w })
    else if (t === 'n' && typeof v === 'number' && Math.abs(v) >= LONG_NUMBER && w === format('General', v))
      cell.w = String(Number(v.toPrecision(SHEET_DIGITS)))
  }
}
