/** Rewards as they are typed, sent and shown. */
import { readNumber, readText } from '#shared/values.ts'
import { formatMarketAmount, formatMarketAmountText } from '../../market/marketTexts.ts'
import { readTypedAmount } from '../../text/typed.ts'
import { CASH_REWARD, POINTS_REWARD, type Requirement } from './records.ts'

const MOST: Readonly<Record<number, number>> = { [POINTS_REWARD]: 10_000_000, [CASH_REWARD]: 999_999 }
export const mostReward = (rewardType: number): number => MOST[rewardType] ?? MOST[POINTS_REWARD]!

/** What was typed: whole points, or yuan with one decimal at most; 0 is a reward, too. Undefined for what is none. */
export function parseRewardAmount(value: unknown, rewardType: number): number | undefined {
  const amount = readTypedAmount(readText(value)) ?? ''
  const form = rewardType === CASH_REWARD ? /^\d*(?:\.\d?0*)?$/ : /^\d+(?:\.0*)?$/
  return amount !== '' && form.test(amount) && Number(amount) <= Number.MAX_SAFE_INTEGER ? Number(amount) : undefined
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
