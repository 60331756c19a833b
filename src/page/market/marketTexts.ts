/** Figures of the market as its cards and pages show them. */
import { readNumber, readText } from '#shared/values.ts'
import { units } from '../text/amounts.ts'
import { CASH_PRICE } from './recordUtils.ts'

export const MARKET_REFUND_TOOLTIP_TEXT = '购买的智能体“不满意”可在市场菜单右下角的购买记录里申请24小时退款'

/** Points as they are, money with a decimal at least: "1,200", "12.0", "12.5". */
export function formatMarketAmount(value: unknown, isPoints: boolean): string {
  const amount = readNumber(value)
  return !isPoints && Number.isInteger(amount) ? `${units(amount)}.0` : units(amount)
}

/** "¥12" becomes "¥12.0". */
export const formatMarketAmountText = (text: unknown): string =>
  readText(text).replace(/[\d,]+(?:\.\d+)?/, (amount) => (amount.includes('.') ? amount : `${amount}.0`))

export const priceUnit = (priceType: number): string => (priceType === CASH_PRICE ? '元' : '积分')

export function formatMarketServedCount(value: unknown): string {
  const count = Math.trunc(readNumber(value))
  return count > 99 ? '99+' : String(Math.max(0, count))
}

/** Out of five, always with one decimal, halves up: "4.0", "3.7". */
export const formatRating = (rating: number): string =>
  (Math.round(Math.min(Math.max(rating, 0), 5) * 10) / 10).toFixed(1)
