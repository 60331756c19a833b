// When a job runs next. Cron expressions have five fields, or six with the seconds first.
import { text } from './values.js'

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const DAYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat']
const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
const SEARCHED_DAYS = 366 * 5

function parseField(source, min, max, names = []) {
  const number = (word) => {
    const named = names.indexOf(word.toLowerCase())
    const value = named >= 0 ? named + min : Number(word)
    if (!/^\w+$/.test(word) || !Number.isInteger(value) || value < min || value > max) throw new Error(`"${source}" is not a valid field`)
    return value
  }
  const values = new Set()
  for (const part of source.split(',')) {
    const [range, step] = part.split('/')
    const [from, to] = range === '*' || range === '?' ? [min, max] : range.split('-').map(number)
    const width = step === undefined ? 1 : Number(step)
    if (!(Number.isInteger(width) && width > 0)) throw new Error(`"${source}" is not a valid field`)
    for (let value = from; value <= (to ?? (step === undefined ? from : max)); value += width) values.add(value)
  }
  return [...values].sort((left, right) => left - right)
}

function parseCron(expression) {
  const fields = text(expression).split(/\s+/)
  if (fields.length === 5) fields.unshift('0')
  if (fields.length !== 6) throw new Error(`"${expression}" is not a cron expression`)
  const [second, minute, hour, day, month, weekday] = fields
  return {
    seconds: parseField(second, 0, 59), minutes: parseField(minute, 0, 59), hours: parseField(hour, 0, 23),
    days: parseField(day, 1, 31), months: parseField(month, 1, 12, MONTHS), weekdays: parseField(weekday, 0, 7, DAYS).map((value) => value % 7),
    // When both are given, either may fit.
    anyDay: /^[*?]/.test(day), anyWeekday: /^[*?]/.test(weekday),
    anyHour: hour.startsWith('*'),
  }
}

/** How far a zone's clock is ahead of UTC at an instant. */
function offsetAt(instant, format) {
  const parts = Object.fromEntries(format.formatToParts(instant).map((part) => [part.type, Number(part.value)]))
  return Date.UTC(parts.year, parts.month - 1, parts.day, parts.hour, parts.minute, parts.second) - Math.floor(instant / 1000) * 1000
}

/**
 * Tells when a day's clock shows a time. In autumn an hour comes twice: what runs in every hour runs in both, a fixed time
 * the first time. In spring one is left out: a fixed time in it comes as much later as the clock was moved.
 */
function readClockOf(day, format, anyHour) {
  const [from, until] = [day - offsetAt(day, format) - 3 * HOUR_MS, day - offsetAt(day, format) + DAY_MS + 3 * HOUR_MS]
  const [before, after] = [offsetAt(from, format), offsetAt(until, format)]
  if (before === after) return (local) => [local - before]
  let [known, changed] = [from, until]
  while (changed - known > 1000) {
    const middle = Math.floor((known + changed) / 2)
    if (offsetAt(middle, format) === before) known = middle
    else changed = middle
  }
  return (local) => {
    const times = [local - before, local - after].filter((instant, index) => (index === 0 ? instant <= known : instant > known))
    return anyHour ? times : [times[0] ?? local - before]
  }
}

function nextCronTime(expression, timeZone, after) {
  const cron = parseCron(expression)
  const format = new Intl.DateTimeFormat('en-US', { timeZone: text(timeZone) || undefined, hourCycle: 'h23', year: 'numeric', month: 'numeric', day: 'numeric', hour: 'numeric', minute: 'numeric', second: 'numeric' })
  const today = Math.floor((after + offsetAt(after, format)) / DAY_MS) * DAY_MS
  for (let index = 0; index < SEARCHED_DAYS; index += 1) {
    const day = today + index * DAY_MS
    const date = new Date(day)
    const fitsDay = cron.days.includes(date.getUTCDate())
    const fitsWeekday = cron.weekdays.includes(date.getUTCDay())
    const fits = cron.anyDay || cron.anyWeekday ? fitsDay && fitsWeekday : fitsDay || fitsWeekday
    if (!fits || !cron.months.includes(date.getUTCMonth() + 1)) continue
    const instantsOf = readClockOf(day, format, cron.anyHour)
    let next
    for (const hour of cron.hours) for (const minute of cron.minutes) for (const second of cron.seconds) {
      for (const instant of instantsOf(day + ((hour * 60 + minute) * 60 + second) * 1000)) if (instant > after && !(instant >= next)) next = instant
    }
    if (next !== undefined) return next
  }
  return undefined
}

/** The next time of a schedule after an instant, or undefined when there is none. */
export function nextRunTime(schedule, after, lastRunAt = 0) {
  if (schedule.kind === 'cron') return nextCronTime(schedule.expr, schedule.tz, after)
  if (schedule.kind === 'at') {
    const at = Date.parse(schedule.at)
    return lastRunAt >= at ? undefined : at
  }
  const anchor = Number(schedule.anchorMs) || 0
  return anchor + (Math.floor((after - anchor) / schedule.everyMs) + 1) * schedule.everyMs
}

/** What is wrong with a schedule, or "". */
export function findScheduleFault(schedule) {
  if (schedule?.kind === 'every') return Number(schedule.everyMs) >= 1000 ? '' : 'schedule.everyMs must be at least 1000'
  if (schedule?.kind === 'at') return Number.isNaN(Date.parse(schedule.at)) ? 'schedule.at must be an ISO-8601 time' : ''
  if (schedule?.kind !== 'cron') return 'schedule.kind must be cron, every or at'
  try {
    return nextCronTime(schedule.expr, schedule.tz, Date.now()) === undefined ? 'the schedule never comes round' : ''
  } catch (error) {
    return error.message
  }
}
