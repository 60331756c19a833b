/** Readers for values that came from outside: they never fail, and give the empty value for anything unexpected. */

export type UnknownRecord = Record<string, unknown>

export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function readRecord(value: unknown): UnknownRecord {
  return isRecord(value) ? value : {}
}

export function readList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** Trimmed text of a text or a number; empty for everything else. */
export function readText(value: unknown): string {
  if (typeof value === 'string') return value.trim()
  return typeof value === 'number' && Number.isFinite(value) ? String(value) : ''
}

/** The beginning of a text; a sign that takes two units is never cut in half. */
export const cutText = (text: string, most: number): string => text.slice(0, most).replace(/[\uD800-\uDBFF]$/, '')

/** The first of the values that holds text, trimmed. */
export function readFirstText(...values: unknown[]): string {
  for (const value of values) {
    const text = readText(value)
    if (text) return text
  }
  return ''
}

/** A finite number, also from its text; 0 for everything else. */
export function readNumber(value: unknown): number {
  const number = typeof value === 'number' ? value : typeof value === 'string' && value.trim() ? Number(value) : 0
  return Number.isFinite(number) ? number : 0
}

/** What a buffer or a view of one holds; nothing for everything else. */
export function readBytes(value: unknown): Uint8Array<ArrayBuffer> {
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength)
  return value instanceof ArrayBuffer ? new Uint8Array(value) : new Uint8Array()
}

/** An id as the service takes it back: a number while that is exact, else its digits; undefined for what is no whole number above 0. */
export function readExactId(value: unknown): number | string | undefined {
  const text = readText(value)
  if (!/^0*[1-9]\d*$/.test(text)) return undefined
  return Number.isSafeInteger(Number(text)) ? Number(text) : text
}

/** The order of two ids of the service, which can be longer than a number holds exactly; undefined when one is no whole number. */
export function compareIds(one: unknown, other: unknown): number | undefined {
  const [left, right] = [readText(one), readText(other)]
  if (!/^\d+$/.test(left) || !/^\d+$/.test(right)) return undefined
  const [first, second] = [BigInt(left), BigInt(right)]
  return first === second ? 0 : first < second ? -1 : 1
}

type ParseWithSource = (
  text: string,
  reviver: (key: string, value: unknown, context: { source?: string }) => unknown,
) => unknown

/** Parses JSON; an integer that a number cannot hold exactly, as many ids of the service are, comes as its digits. */
export const parseExactJson = (text: string): unknown =>
  (JSON.parse as ParseWithSource)(text, (_key, value, { source = '' }) =>
    typeof value === 'number' && !Number.isSafeInteger(value) && /^-?\d+$/.test(source) ? source : value,
  )
