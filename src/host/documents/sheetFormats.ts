/** What the format of a cell makes of its value. The reader gets some wrong, and others it doesn't know. */
import type { CellObject, SSF } from '@e965/xlsx'
import { writeChineseAmount, writeChineseDigits, writeChineseNumber, writeFormally } from '#shared/chineseNumbers.ts'
import { hasRuns } from './sheetRuns.ts'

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
function writeOutWeekday(format: string, v: CellObject['v']): string {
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

/** "K"0+000.000 and 000.00: before a point the reader forgets the zeros that a number doesn't reach, and K0+050.250 would be K+50.250. */
const LEADING_ZEROS = /^([^.#?,%]*0[^.#?,%]*0)\.(0+)(?=[^.0#?,%]*$)/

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
  const [zeros = '', whole = '', decimals = ''] = LEADING_ZEROS.exec(section) ?? []
  const [before = '', behind = ''] = roundAsSheet(size).toFixed(decimals.length).split('.')
  const text = format(
    section
      .replace(zeros, () => (zeros ? `${whole}".${behind}"` : ''))
      .replace(CONDITION, '')
      .replace(figures + commas, figures)
      .replace(WRITTEN_SLASH, `"${hideSign('/')}"`)
      .replace('General', () => `"${writePlain(size, format)}"`),
    zeros ? Number(before) : roundAsSheet(size / 1000 ** commas.length),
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

function writeOutEra(format: string, v: CellObject['v']): string {
  const language = v instanceof Date && NAMED_ERA.exec(format)?.[1]
  if (!language) return format
  return format.replace(ERA_SIGNS, (sign) => {
    if (!/^[ge]/i.test(sign)) return sign
    const { era = '', year = '' } = readEra(v, language, sign.length > 2 ? 'short' : 'narrow')
    return (/^g/i.test(sign) ? era : year.padStart(sign.length, '0')).replace(/./gu, '\\$&')
  })
}

function keepPattern(cell: CellObject, format: typeof SSF.format): void {
  const { t, v, z } = cell
  if (typeof z !== 'string' || !(t === 'n' || t === 'd')) return
  const pattern = writeOutPattern(writeOutEra(writeOutWeekday(z, v), v))
  if (t === 'n' || pattern !== z) writeAs(cell, pattern, format)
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

function keepLongNumber(cell: CellObject, format: typeof SSF.format): void {
  const { t, v, w } = cell
  if (t === 'n' && typeof v === 'number' && Math.abs(v) >= LONG_NUMBER && w === format('General', v))
    cell.w = writePlain(v, format)
}

/** Gives a cell the text that Excel shows in it. */
export function writeAsShown(cell: CellObject, formats: Formats): void {
  const { format } = formats
  keepText(cell)
  writeOutNoDay(cell, formats)
  keepPattern(cell, format)
  writeOutDay(cell, format)
  keepMinus(cell, format)
  keepChineseFigures(cell, format)
  keepLongNumber(cell, format)
}
