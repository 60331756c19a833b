/** Dates and times as people type them. What is none answers undefined: it must not become some other one. */
import { readChineseNumber } from '#shared/chineseNumbers.ts'
import { formatBeijingDateTime } from '../text/times.ts'
import { twoDigit } from './display.ts'

/**
 * The hour of a clock of twelve hours; NaN for what none shows, as "13 am". Who says "下午15点" means 15:00, and with "上午12点"
 * some mean noon and others midnight.
 */
function toFullDay(hour: number, part: string | undefined): number {
  if (!part) return hour
  if (/^[p下傍]/i.test(part)) return hour < 12 ? hour + 12 : hour
  if (part === '中午') return hour === 1 || hour === 2 ? hour + 12 : hour === 11 || hour === 12 ? hour : Number.NaN
  // At "晚上12点" the next day begins; "晚上2点" is an afternoon's hour to nobody, and a night's to some.
  if (part === '晚上') return hour < 5 ? Number.NaN : hour < 12 ? hour + 12 : hour === 12 ? 0 : hour
  return hour < 12 || (hour === 12 && /^[a凌]/i.test(part)) ? hour % 12 : Number.NaN
}

/** "9:30", "0930", "9点半", "九点半", "9:30 a.m.", "上午9:30", "早上9点半" → "09:30" */
export function readClock(text: string): string | undefined {
  const compact = text
    .normalize('NFKC')
    .replace(/\s/g, '')
    .replace(/[零〇一二两三四五六七八九十]+/g, (figures) => String(readChineseNumber(figures)))
  const part = /^(?:凌晨|清晨|早[上晨]|[上中下]午|傍晚|晚上)|[ap]\.?m\.?$/i.exec(compact)?.[0]
  const typed = compact.replace(part ?? '', '').replace(/[点时]半$/, ':30')
  const [, hour, minutes, more = '0'] = /^(\d{1,2})(?:[:.]?(\d\d)|[点时](?:(\d{1,2})分?)?)?$/.exec(typed) ?? []
  const minute = minutes ?? more
  const fullHour = toFullDay(Number(hour ?? Number.NaN), part)
  return fullHour < 24 && Number(minute) < 60 ? `${twoDigit(fullHour)}:${twoDigit(minute)}` : undefined
}

/** Without a year it is the next such day: "1/1" on New Year's Eve means tomorrow. */
function addYear(typed: string, now: number): string {
  const [, month, date, rest] = /^(\d{1,2})[-/月](\d{1,2})(?:日|(?=[T\s]|$))(.*)$/.exec(typed) ?? []
  if (month === undefined) return typed
  const today = formatBeijingDateTime(new Date(now).toISOString(), { withTime: false })
  const hasPassed = `${twoDigit(month)}-${twoDigit(date)}` < today.slice(5)
  return `${Number(today.slice(0, 4)) + Number(hasPassed)}年${month}月${date}日${rest}`
}

/** "2027/6/15", "20270615", "2027年6月15日", "6/15" → "2027-06-15". What stands behind it must be its time. */
export function readDay(text: string, now = Date.now()): { day: string; clock?: string } | undefined {
  const written = text
    .normalize('NFKC')
    .trim()
    .replace(/\s*([年月日])\s*/g, '$1')
  const typed = addYear(written, now)
  const [, year, month = '', date = '', rest = ''] =
    /^(\d{4})[-/.年]?(\d{1,2})[-/.月]?(\d{1,2})(?:日|(?=[T\s]|$))[T\s]*(.*)$/.exec(typed) ?? []
  const day = `${year}-${twoDigit(month)}-${twoDigit(date)}`
  const isThere = new Date(Date.UTC(Number(year), Number(month) - 1, Number(date))).toJSON()?.startsWith(day)
  const clock = readClock(rest)
  return isThere && (clock || !rest) ? { day, ...(clock && { clock }) } : undefined
}
