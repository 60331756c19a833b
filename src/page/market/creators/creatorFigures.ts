import { readNumber, readText, type UnknownRecord } from '#shared/values.ts'
import { units } from '../../text/amounts.ts'
import { formatRating } from '../marketTexts.ts'

/** "97%"; "--" for what is no number. */
export const formatPositiveRate = (rate: unknown): string =>
  readText(rate) && Number.isFinite(Number(rate)) ? `${Math.round(Number(rate))}%` : '--'

/** What a creator has to show, as their profile tells it. */
export const describeCreatorFigures = (card: UnknownRecord, agentCount: number): [label: string, value: string][] => [
  ['累计订单', units(readNumber(card.totalOrders))],
  ['好评率', formatPositiveRate(card.positiveRate)],
  ['综合评分', readNumber(card.avgRating) > 0 ? formatRating(readNumber(card.avgRating)) : '--'],
  ['Agent 数', units(agentCount)],
  ['入驻天数', `${readNumber(card.settledDays)} 天`],
]
