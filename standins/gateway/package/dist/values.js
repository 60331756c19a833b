// Readers for values that come from outside: files, frames, command lines.

/** @returns {string} the trimmed text, or "" for anything else */
export const text = (value) => (typeof value === 'string' ? value.trim() : '')

export const isRecord = (value) => typeof value === 'object' && value !== null && !Array.isArray(value)

/** @returns {Record<string, any>} */
export const record = (value) => (isRecord(value) ? value : {})

/** @returns {any[]} */
export const list = (value) => (Array.isArray(value) ? value : [])

/** A whole number within bounds, or the fallback. */
export function wholeNumber(value, fallback, min = 0, max = Number.MAX_SAFE_INTEGER) {
  const number = typeof value === 'number' ? value : Number(text(value) || Number.NaN)
  return Number.isFinite(number) ? Math.min(max, Math.max(min, Math.floor(number))) : fallback
}

/** The record without members that are undefined. */
export const withoutAbsent = (value) => Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined))

export class GatewayError extends Error {
  /** @param {string} code @param {string} message @param {{ details?: unknown, retryable?: boolean, retryAfterMs?: number }} [more] */
  constructor(code, message, more = {}) {
    super(message)
    this.name = 'GatewayError'
    this.code = code
    Object.assign(this, more)
  }
}
export const invalid = (message) => new GatewayError('INVALID_REQUEST', message)
export const notFound = (message) => new GatewayError('NOT_FOUND', message)
