import type { UnknownRecord } from '../values.ts'

/** Numbers below this are seconds since the epoch, the others milliseconds. */
const FIRST_MILLISECONDS = 10 ** 12

/** Milliseconds since the epoch, or 0 when the value tells no time. */
export function normalizeChatTimestamp(value: unknown): number {
  if (typeof value === 'number') {
    if (!Number.isFinite(value) || value <= 0) return 0
    return Math.round(value < FIRST_MILLISECONDS ? value * 1000 : value)
  }
  if (typeof value !== 'string') return 0
  const text = value.trim()
  if (!text) return 0
  const number = Number(text)
  // The date parser would read "-5" and "0" as days of the year 2000.
  if (!Number.isNaN(number)) return normalizeChatTimestamp(number)
  const time = Date.parse(text)
  return time > 0 ? time : 0
}

const TIME_FIELDS = ['timestamp', 'createdAt', 'created_at', 'updatedAt', 'updated_at', 'time'] as const

/** The first time that a stored message tells, or 0. */
export function resolveChatMessageTimestamp(message: UnknownRecord): number {
  for (const field of TIME_FIELDS) {
    const time = normalizeChatTimestamp(message[field])
    if (time > 0) return time
  }
  return 0
}
