import path from 'node:path'
import type * as SheetReader from '@e965/xlsx'
import type { CellAddress, CellObject, SSF, WorkBook, WorkSheet } from '@e965/xlsx'
import { codePoint } from 'dingbat-to-unicode'
import { writeChineseAmount, writeChineseDigits, writeChineseNumber, writeFormally } from '#shared/chineseNumbers.ts'
import { writePlacedTexts, type PlacedText } from '#shared/raisedSigns.ts'
import type { WordUse } from './wordDocument.ts'
import {
  escapeHtml,
  findElement,
  listElements,
  listNearest,
  parseXml,
  readPlain,
  readTexts,
  readTick,
  STRUCK,
  type XmlElement,
} from './wordXml.ts'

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

/** A number without a format of its own is cut to a dozen signs: of an invoice's code "1.44032E+11" is left, of millions no cents. */
const LONG_NUMBER = 1e8
/** More figures no sheet keeps. */
const SHEET_DIGITS = 15

/** What a format writes as it stands, its conditions, and whatever the reader doesn't know or takes for something else. */
const PARTS = /"[^"]*"|[\\!].|[_*].|\[[^\]]*\]|G\/通用格式|上午\/下午|\.(?!0)|(?<=[0#?])[-+]|[^ -~]+/g
const asksForDay = (pattern: string) => /[ymd]/i.test(pattern.replace(PARTS, ''))

/** What Excel shows as 01:23.4 and 下午2时30分15秒. The reader tells others by the same numbers. */
const MISTAKEN: Partial<Record<string, string>> = {
  'mmss.0': 'mm:ss.0',
  '"上午/下午 "hh"時"mm"分"ss"秒 "': '上午/下午h"时"mm"分"ss"秒"',
}

/** Also where they are quoted, the reader takes these for signs of its own: of 0"***" or 0"@qq.com" it would leave the number. */
const MISREAD = /[*_\\;@]/g
const HIDDEN = /[\ue000-\ue07f]/g
const HIDING = 0xe000
const hideSign = (sign: string) => String.fromCharCode(sign.charCodeAt(0) + HIDING)
const showHidden = (text: string) => text.replace(HIDDEN, (sign) => String.fromCharCode(sign.charCodeAt(0) - HIDING))

/**
 * A format can name the language of its number ("[$-804]"), and the reader writes a dollar in its place. The Chinese word
 * for a plain number it doesn't know. Of "yyyy年MM月dd日 HH:mm", which web shops write without the quotation marks of Excel, it
 * leaves the day alone, and it takes the "." between days for the begin of a fraction. Of 20270101 in "0-00-00" it keeps
 * "7-01-01". In a Chinese Excel, "!" is typed before a sign that is to be written.
 */
const writeOutPattern = (pattern: string): string =>
  (MISTAKEN[pattern] ?? pattern).replace(PARTS, (part) => {
    if (part === 'G/通用格式') return 'General'
    if (part === '.') return asksForDay(pattern) ? '\\.' : part
    if (part === '-' || part === '+') return `\\${part}`
    if (part.startsWith('!')) return `"${part.slice(1).replace(MISREAD, hideSign)}"`
    if (part.startsWith('"')) return part.replace(MISREAD, hideSign)
    if (part.startsWith('[$-')) return ''
    return /^[ -~]|^上午/.test(part) ? part : `"${part}"`
  })

/** What is quoted or in brackets, and "AM/PM", is no weekday. */
const WEEKDAY = /"[^"]*"|\\.|\[[^\]]*\]|A\/P|AM\/PM|a{3,4}/gi
/** "aaaa" is 星期四 in a Chinese Excel, and the reader writes "aaaa". Behind whole weeks begins a Saturday. */
function writeOutWeekday({ z, v }: CellObject): string {
  const format = String(z)
  const day = v instanceof Date ? v.getUTCDay() : (Math.floor(Number(v)) + 6) % 7
  const isJapanese = format.includes('[$-411]')
  const name = (isJapanese ? '日月火水木金土' : '日一二三四五六').charAt(day)
  return format.replace(WEEKDAY, (part) => {
    if (!/^aaa/i.test(part)) return part
    const isLong = part.length > 3
    return isJapanese ? `"${name}${isLong ? '曜日' : ''}"` : `"${isLong ? '星期' : '周'}${name}"`
  })
}

/** "0\\.0," shows 133706 as 13.4: a written point stands between figures, and each comma behind them takes away three. */
const WRITTEN_POINT = /([0#?](?:\\.|"[^"]*")[0#?]+)(,+)/
const SECTIONS = /;(?=(?:[^"]*"[^"]*")*[^"]*$)/

/** Of 35.855 a machine keeps a little less, and the reader would make 35.85 of it. */
const roundAsSheet = (value: number) =>
  Number.isInteger(value) ? value : Number(value.toPrecision(SHEET_DIGITS)) * (1 + 2 * Number.EPSILON)

const writePlain = (value: number, format: typeof SSF.format) =>
  Math.abs(value) < LONG_NUMBER ? format('General', value) : String(Number(value.toPrecision(SHEET_DIGITS)))

const CONDITION = /\[[<>=][^\]]*\]/
/** Of the days in "0000\/00\/00" the reader makes fractions. */
const WRITTEN_SLASH = /\\\/|"\/"/g

/**
 * The reader miscounts with a written point and commas together, and tells a tenth. Behind a plain number it leaves out the unit,
 * and of a minus before words it takes a figure.
 */
function formatNumber(pattern: string, value: number, format: typeof SSF.format): string {
  // One can be for texts.
  const sections = pattern.split(SECTIONS).filter((section, at) => at === 0 || !section.includes('@'))
  const listed = sections.map((section, at) => `${CONDITION.exec(section)?.[0] ?? ''}"${at}"`).join(';')
  const section = sections[Number(format(listed, value).replace('-', ''))]!
  if (section.includes('@')) return writePlain(value, format)
  const [, figures = '', commas = ''] = WRITTEN_POINT.exec(section) ?? []
  const size = Math.abs(value)
  const text = format(
    section
      .replace(CONDITION, '')
      .replace(figures + commas, figures)
      .replace(WRITTEN_SLASH, `"${hideSign('/')}"`)
      .replace('General', () => `"${writePlain(size, format)}"`),
    roundAsSheet(size / 1000 ** commas.length),
  )
  // The second one writes the minus itself, or means to do without.
  const hasSign = (section === sections[1] && !CONDITION.test(pattern)) || /^\s*-/.test(text)
  return value >= 0 || hasSign || !/[1-9]/.test(text) ? text : `-${text.trimStart()}`
}

function writeAs(cell: CellObject, pattern: string, format: typeof SSF.format): void {
  try {
    cell.w = showHidden(typeof cell.v === 'number' ? formatNumber(pattern, cell.v, format) : format(pattern, cell.v))
  } catch {
    // Of a format that nobody knows, the number is left, or the time.
    cell.w = format(cell.v instanceof Date ? 'yyyy/m/d h:mm' : 'General', cell.v)
  }
}

function keepPattern(cell: CellObject, format: typeof SSF.format): void {
  if (typeof cell.z !== 'string' || !(cell.t === 'n' || cell.t === 'd')) return
  const pattern = writeOutPattern(writeOutWeekday(cell))
  if (cell.t === 'n' || pattern !== cell.z) writeAs(cell, pattern, format)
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
  // No day at all: 下午2时30分, whose format the reader doesn't know.
  [/^1\/0\/00$/, '[=0]yyyy/m/d;h:mm'],
  [/^\d{1,2}\/\d{1,2}\/\d\d(?=\s|$)/, 'yyyy/m/d'],
  [/^[A-Z][a-z]{2}-\d\d$/, 'yyyy/m'],
]

/** On an old Mac the first day was another one. */
const DAYS_TO_1904 = 1462

function writeOutDay(cell: CellObject, format: typeof SSF.format): void {
  const { t, v, w = '', z } = cell
  const found = (t === 'd' || (t === 'n' && !z)) && UNCLEAR_DAYS.find(([unclear]) => unclear.test(w))
  if (!found) return
  const [unclear, pattern] = found
  // Old workbooks leave the days of a Chinese Excel as numbers.
  const isFrom1904 = typeof v === 'number' && !w.startsWith(format('m/d/yy', v))
  cell.w = w.replace(unclear, format(pattern, isFrom1904 ? v + DAYS_TO_1904 : v))
}

const DAY = 24 * 60 * 60 * 1000
/** Programs write its last minute for what is valid forever, and the reader knows no more of it than its begin. */
const LAST_DAY = 2_958_465
const WRITTEN_OUT = /"[^"]*"|\\.|\[\$[^\]]*\]/g
const asksForTimeAlone = (pattern: string) => /^[^yd]*[hs][^yd]*$/i.test(pattern.replace(WRITTEN_OUT, ''))

/**
 * Excel has no days before 1900, but other programs write those of a grave, and less than no time where somebody left early. Of
 * 20270103, typed as a date, it shows "########"; of longer numbers the reader keeps nothing.
 */
function showNoDay(days: number, pattern: string, format: typeof SSF.format): string {
  if (Number.isNaN(days)) return '########'
  if (days >= LAST_DAY + 1) return writePlain(days, format)
  if (days < 0 && asksForTimeAlone(pattern)) {
    const time: CellObject = { t: 'n', v: -days }
    writeAs(time, writeOutPattern(pattern), format)
    return `-${time.w}`
  }
  const day = new Date(Date.UTC(1899, 11, 30) + days * DAY)
  return [day.getUTCFullYear(), day.getUTCMonth() + 1, day.getUTCDate()].join('/')
}

/** The library's types lack the second one. */
export type Formats = typeof SSF & { is_date: (pattern: string) => boolean }

/** The reader leaves such cells empty, and can't make a page of them. */
function writeOutNoDay(cell: CellObject, { format, is_date: isDate }: Formats): void {
  const { t, v, z = '' } = cell
  if (!(v instanceof Date || (t === 'n' && typeof v === 'number'))) return
  // With old days, the reader is a day late.
  const days = v instanceof Date ? (v.getTime() - Date.UTC(1899, 11, v.getUTCFullYear() > 1899 ? 30 : 31)) / DAY : v
  if ((days >= 0 && days <= LAST_DAY) || !(v instanceof Date || isDate(String(z)))) return
  const text = showNoDay(days, String(z), format)
  Object.assign(cell, { t: 's', v: text, w: text })
}

/** Of stock that is missing, "0;[Red]0" shows the minus by its colour alone. */
function keepMinus(cell: CellObject, format: typeof SSF.format): void {
  const { t, v, w = '', z } = cell
  if (t !== 'n' || typeof v !== 'number' || v >= 0 || !/[1-9]/.test(w) || typeof z !== 'string') return
  const surplus: CellObject = { t, v: -v, z, w }
  writeAs(surplus, writeOutPattern(z), format)
  if (surplus.w?.trim() === w.trim()) cell.w = `-${w.trim()}`
}

/** Elsewhere the characters are others. */
const CHINESE_FIGURES = /^(?!.*\[\$-(?!\w*804\]|zh-CN)).*\[DBNum([12])\]/i
const PLAIN_NUMBER = /General|G\/通用格式/

/**
 * "[DBNum2]General" shows 351748 as 叁拾伍万壹仟柒佰肆拾捌, and "[DBNum1]" a day as 二〇二七年一月十五日. The reader passes over both.
 */
function keepChineseFigures(cell: CellObject, format: typeof SSF.format): void {
  const { t, v, w = '', z } = cell
  const [, style] = CHINESE_FIGURES.exec(String(z)) ?? []
  if (!style) return
  const write = (number: string) => (style === '2' ? writeFormally(number) : number.replaceAll('零', '〇'))
  const isPlain = t === 'n' && PLAIN_NUMBER.test(String(z))
  const figures = isPlain && writePlain(Math.abs(Number(v)), format)
  cell.w = w.replace(/\d+(?:\.\d+)?/g, (part) => {
    // Beside it, the format can have figures of its own.
    if (part === figures) return write(writeChineseAmount(part))
    if (t !== 'd') return part
    return write(part.length > 2 ? writeChineseDigits(part) : writeChineseNumber(Number(part)))
  })
}

const RUN = /<(?:\w+:)?r>/
const RUN_TEXT = /<(?:\w+:)?t\b[^<>]*>([^<]*)/
const RUN_LOOKS = /<(?:\w+:)?rPr\b/
const RAISED = /<(?:\w+:)?vertAlign val="superscript"|<sup>/
const LOWERED = /<(?:\w+:)?vertAlign val="subscript"|<sub>/
const findPlace = (run: string): PlacedText['place'] =>
  RAISED.test(run) ? 'over' : LOWERED.test(run) ? 'under' : undefined
const CROSSED_OUT = /<(?:\w+:)?strike\b(?! val="(?:0|false)")/
const hasRuns = ({ r, h }: CellObject) => (typeof r === 'string' && RUN.test(r)) || !!h?.includes('<span ')
/** Some programs write such texts into the sheet itself, and of those the reader has only its own markup. */
const MARKED_RUN = /(<span .*?<\/span>)/s

const PICTURE_FONT = /^(?:symbol|webdings|wingdings)/i
const FONT_SIGN = /[!-~¡-ÿ\uf020-\uf0ff]/g
const readSigns = (text: string, font: string) =>
  text.replace(FONT_SIGN, (sign) => {
    const code = sign.charCodeAt(0) % 0x100
    return readTick(font, code) ?? codePoint(font, code)?.string ?? sign
  })

const RUN_FONT = /<(?:\w+:)?rFont val="([^"]*)"/
/** Fonts that draw pictures in place of letters make "☑有 □无" of "R有 £无". */
function keepSigns(cell: CellObject, cellFont = ''): void {
  const { t, v, r } = cell
  const runs: string[] = typeof r === 'string' && RUN.test(r) ? r.split(RUN).slice(1) : []
  if (t !== 's' || !(cellFont || runs.some((run) => RUN_FONT.test(run)))) return
  if (runs.length === 0) runs.push(`<t>${escapeHtml(String(v))}`)
  const written = runs.map((run) => {
    const font = RUN_LOOKS.test(run) ? RUN_FONT.exec(run)?.[1] : cellFont
    const text = readPlain(RUN_TEXT.exec(run)?.[1] ?? '')
    return { run, text, signs: readSigns(text, font ?? '') }
  })
  if (written.every(({ text, signs }) => signs === text)) return
  const signs = written.map((each) => each.signs).join('')
  const marked = written.map((each) => `<r>${each.run.replace(RUN_TEXT, () => `<t>${escapeHtml(each.signs)}`)}`)
  Object.assign(cell, { v: signs, w: signs, r: marked.join('') })
  delete cell.h
}

/** What a format writes beside a text. Colours and languages are none of it, nor are the gaps of "_" and "*". */
const BESIDE_TEXT = /"([^"]*)"|[\\!](.)|\[\$([^-\]]*)[^\]]*\]|\[[^\]]*\]|[_*].|@|General|G\/通用格式/g

/** Of a text in "[$-409]@" the reader makes "#NUM!". Its markup lacks the "元" of '@"元"', and shows what ";;;" hides. */
function keepText(cell: CellObject): void {
  const { t, v, z } = cell
  if (!(t === 's' || t === 'b') || v === undefined || typeof z !== 'string') return
  const text = t === 'b' ? String(v).toUpperCase() : String(v)
  const sections = z.split(SECTIONS)
  const last = sections.at(-1)!
  const section = sections.length > 3 || last.includes('@') ? last : '@'
  cell.w = hasRuns(cell)
    ? text
    : section.replace(BESIDE_TEXT, (part, quoted = '', sign = '', currency = '') =>
        /^[@G]/.test(part) ? text : `${quoted}${sign}${currency}`,
      )
  if (cell.w !== text) delete cell.h
}

interface Run extends PlacedText {
  isStruck: boolean
}

/** What says nothing of its looks has those of the cell. */
function readRuns({ v, r, h = '' }: CellObject, isStruck: boolean): Run[] {
  const runs =
    typeof r === 'string' && RUN.test(r)
      ? r.split(RUN).map((run) => ({
          text: readPlain(RUN_TEXT.exec(run)?.[1] ?? ''),
          place: findPlace(run),
          isStruck: RUN_LOOKS.test(run) ? CROSSED_OUT.test(run) : isStruck,
        }))
      : h.split(MARKED_RUN).map((run) => ({
          text: run.replaceAll('<br/>', '\n').replace(/<[^<>]*>/g, ''),
          place: findPlace(run),
          isStruck: run.startsWith('<span') ? run.includes('<s>') : isStruck,
        }))
  return runs.map(({ text }) => text).join('') === v ? runs : []
}

const tellRun = ({ text, isStruck }: Run) => (isStruck && text.trim() ? `[${STRUCK}：${text}]` : text)
const drawRun = ({ text, isStruck }: Run) => (isStruck ? `<s>${escapeHtml(text)}</s>` : escapeHtml(text))

/**
 * A cell that is written in several ways, such as 10⁵, whose text would be 105, or that is crossed out. The reader's markup takes
 * "<LOD" in it for a tag.
 */
function writeOutRuns(cell: CellObject, use: WordUse, isStruck: boolean): void {
  const { t, v, w = String(v) } = cell
  const isMixed = t === 's' && hasRuns(cell)
  if (t === 'z' || !(isMixed || isStruck)) return
  const found = isMixed ? readRuns(cell, isStruck) : []
  if (isMixed && String(v).includes('<')) delete cell.h
  // A figure that was crossed out makes no exponent and no tolerance with the new one: something stands between them.
  const pieces = found.flatMap((run, at): PlacedText[] => [
    run,
    { text: '', place: found[at + 1]?.isStruck === run.isStruck ? run.place : undefined },
  ])
  const texts = writePlacedTexts(pieces, false).filter((_text, at) => at % 2 === 0)
  const runs: Run[] =
    found.length > 0 ? found.map((run, at) => ({ ...run, text: texts[at]! })) : [{ text: w, isStruck }]
  const hasStruck = runs.some((run) => run.isStruck)
  if (!hasStruck && texts.join('') === v) return
  if (use === 'preview' && hasStruck) cell.h = runs.map(drawRun).join('')
  cell.w = runs
    .map(use === 'text' ? tellRun : ({ text }) => text)
    .join('')
    .replaceAll(`][${STRUCK}：`, '')
  if (t === 's') cell.v = cell.w
}

/** What the reader tells of a file besides its sheets. */
interface WorkbookParts {
  files?: Record<string, { content?: Uint8Array } | undefined>
  Styles?: { Fonts?: { name?: string; strike?: unknown }[]; CellXf?: { fontId?: number }[] }
  Workbook?: { Sheets?: { id?: string }[] }
  /** Of an older workbook. */
  cfb?: { FileIndex?: { name: string; content?: Uint8Array }[] }
}

/** The file's own part of a sheet, for which the workbook is read with `bookFiles`, and the way to those that belong to it. */
function openSheet(workbook: WorkBook, position: number) {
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
  const hasLooks = fonts.some((font) => font?.strike || PICTURE_FONT.test(font?.name ?? ''))
  if (!hasLooks && !files['xl/metadata.xml']) return looks
  const { read, name } = openSheet(workbook, position)
  for (const [, style = 0, more, address] of read(name).toString('latin1').matchAll(CELL)) {
    const { name: font = '', strike } = fonts[Number(style)] ?? {}
    if (strike) looks.struck.add(address!)
    if (PICTURE_FONT.test(font)) looks.fonts.set(address!, font)
    if (more) looks.pictured.add(address!)
  }
  return looks
}

const CONTROL = /<control\s(?=[^<>]*\bshapeId="(\d+)")[^<>]*\br:id="(\w+)"/g

/** The boxes for ticks that lie over a sheet, by the numbers of their shapes. Some have thousands. */
function readTicks(sheet: string, parts: ReadonlyMap<string, string>): ReadonlyMap<string, string> {
  const ticks = new Map<string, string>()
  for (const [, shape, id] of sheet.matchAll(CONTROL)) {
    const control = parts.get(id!) ?? ''
    if (/objectType="(?:CheckBox|Radio)"/.test(control))
      ticks.set(shape!, control.includes('checked="Checked"') ? '☑' : '☐')
  }
  return ticks
}

const PIXEL = 9525
/** From the left edge of a box to the middle of its tick. Words may stand behind it, over the next cells. */
const TO_TICK = 9
const USUAL_SIZE = { width: 72, height: 19 }

function readCorner(anchor: XmlElement, corner: 'from' | 'to') {
  const [place] = listNearest(anchor, `xdr:${corner}`)
  const read = (name: string) => Number(listElements(place, `xdr:${name}`).map(readTexts)[0] ?? 0)
  return { r: read('row'), c: read('col'), x: read('colOff') / PIXEL, y: read('rowOff') / PIXEL }
}

type Corner = ReturnType<typeof readCorner>

/** The cell that a tick stands in. People draw its box a little across the edges. Some programs write no place. */
function findCell(from: Corner, to: Corner, sheet: WorkSheet): CellAddress | undefined {
  if (from.r === to.r && from.y === to.y) return undefined
  const width = sheet['!cols']?.[from.c]?.wpx ?? USUAL_SIZE.width
  const height = sheet['!rows']?.[from.r]?.hpx ?? USUAL_SIZE.height
  const isLower = to.r - from.r === 1 && to.y > height - from.y
  return { r: isLower ? to.r : Math.floor((from.r + to.r) / 2), c: from.c + (from.x + TO_TICK > width ? 1 : 0) }
}

/** Where a program knows no slicer, it shows words about that. */
const FALLBACK = /<mc:Fallback(?:\s[^<>]*)?(?<!\/)>.*?<\/mc:Fallback>/gs

/** Over several cells that are merged, there may be more than one. */
function writeTick(sheet: WorkSheet, place: CellAddress, tick: string, utils: typeof SheetReader.utils): void {
  const merged = sheet['!merges']?.find(
    ({ s, e }) => s.r <= place.r && place.r <= e.r && s.c <= place.c && place.c <= e.c,
  )
  const origin = utils.encode_cell(merged?.s ?? place)
  const { w, v, c } = (sheet[origin] ?? {}) as CellObject
  const text = `${w ?? v ?? ''} ${tick}`.trim()
  utils.sheet_add_aoa(sheet, [[{ t: 's', v: text, w: text, ...(c && { c }) }]], { origin })
}

/**
 * What stands in boxes over the cells, from top to bottom: notes on a price list, the steps of a plan. What is ticked in one is
 * written into its cell. The sheet is read with `cellStyles`.
 */
export function readBoxes(
  workbook: WorkBook,
  position: number,
  sheet: WorkSheet,
  utils: typeof SheetReader.utils,
): string[] {
  const { read, name, listParts } = openSheet(workbook, position)
  const parts = name ? listParts(name) : []
  const drawing = parts.find(({ kind }) => kind === 'drawing')
  if (!drawing) return []
  const controls = parts.filter(({ kind }) => kind === 'ctrlProp')
  const ticks = readTicks(
    controls.length > 0 ? read(name).toString('latin1') : '',
    new Map(controls.map(({ id, part }) => [id, read(part).toString()])),
  )
  const [root] = listElements(parseXml(read(drawing.part).toString().replace(FALLBACK, '')))
  return listElements(root)
    .map((anchor) => ({ anchor, from: readCorner(anchor, 'from') }))
    .toSorted((one, other) => one.from.r - other.from.r)
    .flatMap(({ anchor, from }) =>
      listNearest(anchor, 'xdr:sp').map((box) => {
        const words = listNearest(box, 'a:p')
          .map((line) => readPlain(listNearest(line, 'a:t').map(readTexts).join('')).trim())
          .filter(Boolean)
          .join('\n')
        const tick = ticks.get(findElement(box, 'xdr:nvSpPr', 'xdr:cNvPr')?.attribs.id ?? '') ?? ''
        const place = tick && findCell(from, readCorner(anchor, 'to'), sheet)
        if (!place) return tick + words
        writeTick(sheet, place, tick + words, utils)
        return ''
      }),
    )
    .filter(Boolean)
}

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

const DRAWS_PICTURE = /^(?:DISPIMG|IMAGE)\(/i

/** In place of a picture in a cell, WPS shows older programs a formula, and Excel "#VALUE!". */
function keepPicture(cell: CellObject, holdsMore: boolean): void {
  const { t, f = '' } = cell
  if (DRAWS_PICTURE.test(f) || (t === 'e' && !f && holdsMore)) Object.assign(cell, { t: 's', v: '[图]', w: '[图]' })
}

/** Cells whose text would keep back what they hold, or say something else. The sheet is read with `sheetStubs` and `cellNF`. */
export function writeOutCells(
  sheet: WorkSheet,
  formats: Formats,
  use: WordUse,
  { struck, pictured, fonts }: CellLooks,
): void {
  const { format } = formats
  for (const [address, cell] of Object.entries(sheet) as [string, CellObject][]) {
    keepPicture(cell, pictured.has(address))
    keepSigns(cell, fonts.get(address))
    keepText(cell)
    writeOutNoDay(cell, formats)
    keepPattern(cell, format)
    keepEra(cell, format)
    writeOutDay(cell, format)
    keepMinus(cell, format)
    keepChineseFigures(cell, format)
    const { t, v, w, f } = cell
    // Programs write sums that only Excel reckons, when it opens the sheet.
    if (t === 'z' && f) Object.assign(cell, { t: 's', v: `=${f}`, w: `=${f}` })
    // The reader takes "#N/A" for an empty cell, and who compares two lists by VLOOKUP means those that the other one lacks.
    else if (t === 'e' && w) Object.assign(cell, { t: 's', v: w })
    else if (t === 'n' && typeof v === 'number' && Math.abs(v) >= LONG_NUMBER && w === format('General', v))
      cell.w = writePlain(v, format)
    writeOutRuns(cell, use, struck.has(address))
    // The reader would write it into its markup as it stands, and '[>=90]"优"' ends a tag.
    delete cell.z
  }
}
