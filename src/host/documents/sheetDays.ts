/** Days and hours: Excel counts them from 1900 on. */
import {
  apply,
  Fault,
  readArea,
  readNumber,
  readString,
  unknown,
  UNKNOWN,
  type Operand,
  type Reckon,
  type Value,
} from './sheetValues.ts'

/** The number that Excel has for it, from March 1900 on. */
export function readDay(reckon: Reckon | undefined): Date {
  const days = Math.floor(readNumber(reckon))
  if (days <= 60) throw UNKNOWN
  return new Date(Date.UTC(1899, 11, 30 + days))
}

function countDays(year: number, month: number, day: number): number {
  const days = Date.UTC(year, month, day) / 86_400_000 + 25_569
  if (days <= 60) throw UNKNOWN
  return days
}
/** The same day of another month, where it has one, else its last. */
function moveMonths(from: Date, months: number, day = from.getUTCDate()): number {
  const [year, month] = [from.getUTCFullYear(), from.getUTCMonth() + Math.trunc(months)]
  return Math.min(countDays(year, month, day), countDays(year, month + 1, 0))
}

const readToday = (now = new Date()) => countDays(now.getFullYear(), now.getMonth(), now.getDate())

/** Of several cells, one by one: `(MONTH(A2:A99)=1)*D2:D99`. Excel takes an empty one for a day in January 1900. */
const ofEach =
  (read: (day: Date) => number, ofNone: number) =>
  (days: Reckon | undefined): Operand =>
    apply((value = 0) => (value === 0 ? ofNone : read(readDay(() => value))), days!(), 0)

const SECONDS = 86_400
/** The second of its day. */
const readSecond = (reckon: Reckon | undefined) => Math.round(readNumber(reckon) * SECONDS) % SECONDS

const MOST_DAYS = 36_600
/** From Monday to Friday, without those that are named. */
function countWorkdays(from: number, to: number, free: ReadonlySet<Value>): number {
  if (from > to || to - from > MOST_DAYS) throw UNKNOWN
  return Array.from({ length: to - from + 1 }, (_, at) => from + at).filter((day) => day % 7 > 1 && !free.has(day))
    .length
}

/** Whole years, months or days from one day to another: an age, the time that somebody has worked here. */
function countSpan(from: Date, to: Date, unit: string): number {
  if (from > to) throw new Fault('#NUM!')
  const begun = (to.getUTCFullYear() - from.getUTCFullYear()) * 12 + to.getUTCMonth() - from.getUTCMonth()
  const months = begun - Number(to.getUTCDate() < from.getUTCDate())
  const spans: Record<string, number> = {
    Y: Math.floor(months / 12),
    M: months,
    D: (to.getTime() - from.getTime()) / 86_400_000,
    YM: months % 12,
  }
  return spans[unit.toUpperCase()] ?? unknown()
}

export const DAY_FUNCTIONS: Record<string, (...list: Reckon[]) => Operand> = {
  TODAY: () => readToday(),
  NOW: () => readToday() + (Date.now() - new Date().setHours(0, 0, 0, 0)) / 86_400_000,
  DAYS: (to, from) => Math.floor(readNumber(to)) - Math.floor(readNumber(from)),
  NETWORKDAYS: (from, to, free) =>
    countWorkdays(
      Math.floor(readNumber(from)),
      Math.floor(readNumber(to)),
      new Set(free ? readArea(free()).values : []),
    ),
  WEEKDAY(day, kind = () => 1) {
    const first = { 1: 0, 2: 1 }[readNumber(kind)] ?? unknown()
    return ((readDay(day).getUTCDay() + 7 - first) % 7) + 1
  },
  TIME: (hours, minutes, seconds) =>
    ((readNumber(hours) * 3600 + readNumber(minutes) * 60 + readNumber(seconds)) / SECONDS) % 1,
  HOUR: (time) => Math.floor(readSecond(time) / 3600),
  MINUTE: (time) => Math.floor(readSecond(time) / 60) % 60,
  DATEDIF: (from, to, unit) => countSpan(readDay(from), readDay(to), readString(unit)),
  YEAR: ofEach((day) => day.getUTCFullYear(), 1900),
  MONTH: ofEach((day) => day.getUTCMonth() + 1, 1),
  DAY: ofEach((day) => day.getUTCDate(), 0),
  DATE: (year, month, day) => countDays(readNumber(year), readNumber(month) - 1, readNumber(day)),
  EDATE: (day, months) => moveMonths(readDay(day), readNumber(months)),
  EOMONTH: (day, months) => moveMonths(readDay(day), readNumber(months), 31),
}
