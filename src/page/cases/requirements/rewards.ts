/** Rewards as they are typed, sent and shown. */
import { readNumber, readText } from '#shared/values.ts'
import { formatMarketAmount, formatMarketAmountText } from '../../market/marketTexts.ts'
import { CASH_REWARD, POINTS_REWARD, type Requirement } from './records.ts'

const MOST: Readonly<Record<number, number>> = { [POINTS_REWARD]: 10_000_000, [CASH_REWARD]: 999_999 }
export const mostReward = (rewardType: number): number => MOST[rewardType] ?? MOST[POINTS_REWARD]!

/** Whole points, or yuan with one decimal at most; 0 is a reward, too. Undefined for what is none. */
export function parseRewardAmount(value: unknown, rewardType: number): number | undefined {
  const form = rewardType === CASH_REWARD ? /^(?:0|[1-9]\d*)(?:\.\d)?$/ : /^(?:0|[1-9]\d*)$/
  const text = readText(value)
  return form.test(text) && Number(text) <= Number.MAX_SAFE_INTEGER ? Number(text) : undefined
}

/** What stays of a field's text while it is typed: "12." may become "12.5". */
export function clampBudgetValue(typed: string, rewardType: number): string {
  const [whole = '', ...rest] = typed.replace(rewardType === CASH_REWARD ? /[^\d.]/g : /\D/g, '').split('.')
  const digits = whole.replace(/^0+(?=\d)/, '')
  const text = rest.length ? `${digits || '0'}.${rest.join('').slice(0, 1)}` : digits
  return !text.endsWith('.') && Number(text) > mostReward(rewardType) ? String(mostReward(rewardType)) : text
}

/** A reward that is there already, as its field begins. */
export function formatBudgetValue(value: unknown, rewardType: number): string {
  const amount = readNumber(value)
  if (amount < 0) return ''
  return String(rewardType === CASH_REWARD ? Math.round(amount * 10) / 10 : Math.trunc(amount))
}

/** The service's own words where it has some: "¥3,000.0", "60,000 积分". */
export function describeReward({ rewardType, rewardAmount, budgetText }: Pick<Requirement, 'rewardType' | 'rewardAmount' | 'budgetText'>): string {
  const isPoints = rewardType === POINTS_REWARD
  if (budgetText) return isPoints ? budgetText : formatMarketAmountText(budgetText)
  return isPoints ? `${formatMarketAmount(rewardAmount, true)} 积分` : `¥${formatMarketAmount(rewardAmount, false)}`
}
