/** Two clocks: the service speaks Beijing time whatever the machine says; conversations are told in the machine's own time. */

const BEIJING_OFFSET_SUFFIX = '+08:00'
const ZONE = /(?:z|[+-]\d{2}:?\d{2})$/i
const DATE_TIME = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:z|[+-]\d{2}:?\d{2})$/i

/** Milliseconds since the epoch; NaN for what is no time of the service. */
export function parseBeijingTime(value: unknown): number {
  const text = String(value ?? '').trim()
  const dated = text.replace(' ', 'T')
  const whole = /^\d{4}-\d{2}-\d{2}$/.test(text)
    ? `${text}T00:00:00${BEIJING_OFFSET_SUFFIX}`
    : ZONE.test(dated.slice(10))
      ? dated
      : `${dated}${BEIJING_OFFSET_SUFFIX}`
  return DATE_TIME.test(whole) ? Date.parse(whole.replace(/([+-]\d{2})(\d{2})$/, '$1:$2')) : Number.NaN
}

const beijingFields = new Intl.DateTimeFormat('zh-CN', {
  timeZone: 'Asia/Shanghai',
  hourCycle: 'h23',
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
})

/** An instant as the calendar and the clock in Beijing show it; each with its leading zero. */
export function readBeijingFields(
  instant: number,
): Record<'year' | 'month' | 'day' | 'hour' | 'minute' | 'second', string> {
  return Object.fromEntries(beijingFields.formatToParts(instant).map(({ type, value }) => [type, value])) as ReturnType<
    typeof readBeijingFields
  >
}

/** "2026-01-05 09:07"; empty for what is no time of the service. */
export function formatBeijingDateTime(
  value: unknown,
  { withTime = true, withSeconds = false }: { withTime?: boolean; withSeconds?: boolean } = {},
): string {
  const instant = parseBeijingTime(value)
  if (Number.isNaN(instant)) return ''
  const { year, month, day, hour, minute, second } = readBeijingFields(instant)
  return `${year}-${month}-${day}${withTime ? ` ${hour}:${minute}${withSeconds ? `:${second}` : ''}` : ''}`
}

/** "2026/01/05 09:07"; "—" for what is no time of the service. */
export const walletTime = (value: unknown): string => formatBeijingDateTime(value).replaceAll('-', '/') || '—'

// Made once: a new one for each message costs more than drawing it.
const localTime = new Intl.DateTimeFormat('zh-CN', {
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
})

/** "03/07 09:05" on this machine's clock; empty for what is no time. */
export function formatLocalTime(time: unknown): string {
  const instant = Number(time)
  return Number.isFinite(instant) && instant > 0 ? localTime.format(instant) : ''
}
