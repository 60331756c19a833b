/** Prices as creators type them: whole points, or yuan with one decimal. */
import { readText } from '#shared/values.ts'
import { CASH_PRICE, POINTS_PRICE } from '../../market/recordUtils.ts'

export type PriceType = 1 | 2

/** Money is for certified creators. */
export const resolveNormalizedPriceType = (value: unknown, allowsCash: boolean): PriceType =>
  allowsCash && Number.parseInt(readText(value), 10) === CASH_PRICE ? CASH_PRICE : POINTS_PRICE

const withoutLeadingZeros = (digits: string) => digits.replace(/^0+(?=\d)/, '')

/** The first number of a text, whatever stands around it: "500-800" is no price of 500800. An input method may give "。" for the point. */
const readFirstNumber = (text: string): string =>
  /[\d.]+/.exec(
    text
      .normalize('NFKC')
      .replace(/(?<=\d)。(?=\d)/g, '.')
      .replace(/(?<=\d),(?=\d{3}(?!\d))/g, ''),
  )?.[0] ?? ''

/** While somebody types, a point may stand at the end. */
export function normalizePriceByType(text: string, type: PriceType, { keepTrailingDot = true } = {}): string {
  const [whole = '', ...rest] = readFirstNumber(text).split('.')
  if (type === POINTS_PRICE) return withoutLeadingZeros(whole)
  if (rest.length === 0) return withoutLeadingZeros(whole)
  const fraction = rest.join('').slice(0, 1)
  return `${withoutLeadingZeros(whole) || '0'}${fraction || keepTrailingDot ? `.${fraction}` : ''}`
}

export interface PricePayload {
  price: number
  priceType: PriceType
  priceAmountCent: number | null
  pricePoints: number | null
}

export function resolvePricePayload(text: string, priceType: PriceType): PricePayload & { text: string } {
  const written = normalizePriceByType(text, priceType, { keepTrailingDot: false })
  const price = Number(written)
  const isCash = priceType === CASH_PRICE
  return {
    text: written,
    price,
    priceType,
    priceAmountCent: isCash ? Math.round(price * 100) : null,
    pricePoints: isCash ? null : price,
  }
}
