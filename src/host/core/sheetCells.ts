import type * as SheetReader from '@e965/xlsx'
import type { CellObject, SSF, WorkSheet } from '@e965/xlsx'
import { raiseSigns } from '#shared/raisedSigns.ts'
import { readPlain } from './wordXml.ts'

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

/** What a format writes as it stands, its conditions, and whatever the reader doesn't know or takes for something else. */
const PARTS = /"[^"]*"|\\.|[_*].|\[[^\]]*\]|G\/通用格式|上午\/下午|\.(?!0)|[^ -~]+/g
const asksForDay = (pattern: string) => /[ymd]/i.test(pattern.replace(PARTS, ''))

/**
 * A format can name the language of its number ("[$-804]"), and the reader writes a dollar in its place. The Chinese word
 * for a plain number it doesn't know, and leaves out the unit behind it. Of "yyyy年MM月dd日 HH:mm", which web shops write without
 * the quotation marks of Excel, it leaves the day alone, and it takes the "." between days for the begin of a fraction.
 */
const writeOutPattern = (pattern: string): string =>
  pattern.replace(PARTS, (part) => {
    if (part === 'G/通用格式') return 'General'
    if (part === '.') return asksForDay(pattern) ? '\\.' : part
    if (part.startsWith('[$-')) return ''
    return /^[ -~]|^上午/.test(part) ? part : `"${part}"`
  })

function writeAs(cell: CellObject, pattern: string, format: typeof SSF.format): void {
  try {
    cell.w = format(pattern, cell.v)
  } catch {
    // Of a format that nobody knows, the number is left, or the time.
    if (cell.v instanceof Date) cell.w = format('yyyy/m/d h:mm', cell.v)
    else delete cell.w
  }
}

function keepPattern(cell: CellObject, format: typeof SSF.format): void {
  if (typeof cell.z !== 'string' || !(cell.t === 'n' || cell.t === 'd')) return
  const pattern = writeOutPattern(cell.z)
  if (pattern !== cell.z) writeAs(cell, pattern, format)
}

/** In these languages a format can count the years of an era: "民國37年". The reader writes "民國1948年". */
const ERA_CALENDARS: Record<string, string> = { 404: 'zh-TW-u-ca-roc', 411: 'ja-JP-u-ca-japanese' }
/** Where none is named, the year of our own calendar stays: "37/10/1" would be taken for another one. */
const NAMED_ERA = /\[\$-0*(404|411)\](?=.*(?:g|民[國国]))/i
/** What is quoted or in brackets is none of them. */
const ERA_SIGNS = /"[^"]*"|\\.|\[[^\]]*\]|g+|e+/gi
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
    if (!/^[ge]/i.test(sign)) return sign
    const { era = '', year = '' } = readEra(v, language, sign.length > 2 ? 'short' : 'narrow')
    return (/^g/i.test(sign) ? era : year.padStart(sign.length, '0')).replace(/./gu, '\\$&')
  })
  writeAs(cell, writeOutPattern(written), format)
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

const RUN = /<(?:\w+:)?r>/
const RUN_TEXT = /<(?:\w+:)?t\b[^<>]*>([^<]*)/
const RAISED = /<(?:\w+:)?vertAlign val="superscript"/

/** A cell that is written in several ways, such as 10⁵, whose text would be 105. The reader's markup takes "<LOD" in it for a tag. */
function writeOutRuns(cell: CellObject): void {
  if (cell.t !== 's' || typeof cell.v !== 'string' || typeof cell.r !== 'string' || !RUN.test(cell.r)) return
  if (cell.v.includes('<')) delete cell.h
  if (!RAISED.test(cell.r)) return
  const runs = cell.r
    .split(RUN)
    .map((run) => ({ text: readPlain(RUN_TEXT.exec(run)?.[1] ?? ''), isRaised: RAISED.test(run) }))
  if (runs.map(({ text }) => text).join('') !== cell.v) return
  cell.v = runs.map(({ text, isRaised }) => (isRaised ? raiseSigns(text) : text)).join('')
  cell.w = cell.v
}

/** Cells whose text would keep back what they hold, or say something else. The sheet is read with `sheetStubs` and `cellNF`. */
export function writeOutCells(sheet: WorkSheet, { format }: typeof SSF): void {
  for (const cell of Object.values(sheet) as CellObject[]) {
    keepPattern(cell, format)
    keepEra(cell, format)
    writeOutDay(cell, format)
    writeOutRuns(cell)
    const { t, v, w, f } = cell
    // Programs write sums that only Excel reckons, when it opens the sheet.
    if (t === 'z' && f) Object.assign(cell, { t: 's', v: `=${f}`, w: `=${f}` })
    // The reader takes "#N/A" for an empty cell, and who compares two lists by VLOOKUP means those that the other one lacks.
    else if (t === 'e' && w) Object.assign(cell, { t: 's', v: w })
    else if (t === 'n' && typeof v === 'number' && Math.abs(v) >= LONG_NUMBER && w === format('General', v))
      cell.w = String(Number(v.toPrecision(SHEET_DIGITS)))
  }
}
