/** Money and points as the service tells them, in figures or as text. What can be read exactly never becomes a float. */

const UNKNOWN = '—'
const PLAIN = /^(-?)(\d+)(?:\.(\d+))?$/
const SIGNED = /^([+-]?)(\d*)(?:\.(\d*))?$/
const plainFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 20 })
const percentFormat = new Intl.NumberFormat('en-US', { style: 'percent', maximumFractionDigits: 6 })

const readAmount = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' || typeof value === 'bigint' ? String(value).trim() : ''
const group = (whole: bigint): string => String(whole).replace(/\B(?=(\d{3})+$)/g, ',')
const join = (whole: string, fraction: string): string => (fraction ? `${whole}.${fraction}` : whole)

/** Every digit that there is: "1,234.5"; "—" for what is no amount. */
export function units(value: unknown): string {
  const text = readAmount(value)
  const [, sign = '', whole, fraction = ''] = PLAIN.exec(text) ?? []
  if (whole !== undefined) return sign + join(group(BigInt(whole)), fraction.replace(/0+$/, ''))
  return text !== '' && Number.isFinite(Number(text)) ? plainFormat.format(Number(text)) : UNKNOWN
}

/** "¥12.5" */
export const yuan = (value: unknown): string => (value == null ? UNKNOWN : `¥${units(value)}`)

/** What is to be paid now, always with its cents: "¥12.50". Empty without an amount, and as it came when it is none. */
export function formatPrice(value: unknown): string {
  const text = readAmount(value)
  if (text === '') return ''
  const cents = roundDecimal(text, 2)
  return `¥${cents ? `${cents.sign}${cents.whole}.${cents.fraction}` : Number.isFinite(Number(text)) ? Number(text).toFixed(2) : text}`
}

/** A fraction as "12.5%" */
export const percent = (value: unknown): string => percentFormat.format(Number(value))

/** The whole amount that was typed; undefined when it is none, or not within the bounds. */
export function validAmount(input: unknown, least = 1, most = Number.MAX_SAFE_INTEGER): number | undefined {
  const text = readAmount(input)
  const amount = Number(text)
  return /^\d+$/.test(text) && Number.isSafeInteger(amount) && amount > 0 && amount >= least && amount <= most
    ? amount
    : undefined
}

/** Points rounded for a list: "2,468.57"; "0" for what is no amount. */
export function formatPointsAmount(
  value: unknown,
  { maxFractionDigits = 2 }: { maxFractionDigits?: number } = {},
): string {
  const points = roundDecimal(
    readAmount(value),
    Number.isInteger(maxFractionDigits) ? Math.max(0, maxFractionDigits) : 2,
  )
  return points ? points.sign + join(group(BigInt(points.whole)), points.fraction.replace(/0+$/, '')) : '0'
}

/** Half up at the first digit that goes; undefined for what is no plain decimal. */
function roundDecimal(text: string, digits: number): { sign: string; whole: string; fraction: string } | undefined {
  const [, sign, whole = '', fraction = ''] = SIGNED.exec(text) ?? []
  if (!whole && !fraction) return undefined
  const filled = fraction.padEnd(digits + 1, '0')
  const scaled = BigInt(whole + filled.slice(0, digits)) + (filled[digits]! >= '5' ? 1n : 0n)
  const written = String(scaled).padStart(digits + 1, '0')
  return {
    sign: sign === '-' ? '-' : '',
    whole: written.slice(0, written.length - digits),
    fraction: written.slice(written.length - digits),
  }
}

/** Whole digits and how many of them stand behind the point; undefined for what is no plain decimal. */
function readDecimal(value: unknown): { digits: bigint; scale: number } | undefined {
  const [, sign, whole, fraction = ''] = PLAIN.exec(readAmount(value)) ?? []
  return whole === undefined ? undefined : { digits: BigInt(`${sign}${whole}${fraction}`), scale: fraction.length }
}
const writeDecimal = (digits: bigint, scale: number): number => Number(`${digits}e-${scale}`)

/** 19.9 × 100 is 1990, not 1989.9999999999998. NaN when one of them is no plain decimal. */
export function multiplyAmounts(one: unknown, other: unknown): number {
  const [a, b] = [readDecimal(one), readDecimal(other)]
  return a && b ? writeDecimal(a.digits * b.digits, a.scale + b.scale) : Number.NaN
}

export function addAmounts(one: unknown, other: unknown): number {
  const [a, b] = [readDecimal(one), readDecimal(other)]
  if (!a || !b) return Number.NaN
  const scale = Math.max(a.scale, b.scale)
  const raise = ({ digits, scale: own }: typeof a) => digits * 10n ** BigInt(scale - own)
  return writeDecimal(raise(a) + raise(b), scale)
}
