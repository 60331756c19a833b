/** The boards of the market: what sells best, and who makes it. */
import {
  isRecord,
  readFirstText,
  readList,
  readNumber,
  readRecord,
  readText,
  type UnknownRecord,
} from '#shared/values.ts'
import { request } from '../service/request.ts'
import { units } from '../text/amounts.ts'
import { AGENT_RATING_FILTERS, type RatingBadge } from './evaluationRecords.ts'
import { formatMarketAmount } from './marketTexts.ts'
import { CASH_PRICE, POINTS_PRICE, readPriceType, unwrapMarketResult } from './recordUtils.ts'

export const MARKET_BASE = '/market'

export type RankingBadge = Pick<RatingBadge, 'type' | 'label' | 'color'>
/** One place on a board, ready to be shown. Both boards fill the same fields. */
interface RankingRow {
  name: string
  avatar: string
  /** What it costs, or what its creator has sold. */
  price: string
  /** "3,120单"; empty for none. */
  count: string
  rating: number
  /** The ground on which a row without a picture stands. */
  color: string
  /** As the service told it. */
  raw: UnknownRecord
}
export interface AgentRankingRow extends RankingRow {
  summary: string
  isPaidPoints: boolean
  isPaidCash: boolean
  reviewCount: number
  badgeList: RankingBadge[]
  badge: RankingBadge | null
}
export interface CreatorRankingRow extends RankingRow {
  totalOrders: number
  /** 0 to 100 */ positiveRate: number
  level: number
  levelBadgeText: string
}

const RANKING_PALETTES = [
  ['#f6d9dc', '#e3b3ba'],
  ['#f3e3c3', '#dfc492'],
  ['#d5e1f3', '#adc4e4'],
  ['#f4d8e6', '#dfb0c9'],
  ['#d3e8f2', '#a6cde0'],
  ['#d2eadc', '#a5d0b8'],
  ['#e0daf2', '#c0b5e0'],
].map((colors) => `linear-gradient(135deg, ${colors.join(', ')})`)
const pickPalette = (at: number): string => RANKING_PALETTES[at % RANKING_PALETTES.length]!

const readBadges = (badges: unknown): RankingBadge[] =>
  readList(badges)
    .map(readRecord)
    .map(({ badgeType, badgeName, badgeColor }) => {
      const named = readText(badgeType)
      const known = AGENT_RATING_FILTERS.find(({ apiType }) => apiType === named)
      return { type: known?.type ?? named.toLowerCase(), label: readText(badgeName), color: readText(badgeColor) }
    })
    .filter(({ type, label }) => type || label)

export function normalizeAgentRankingItem(value: unknown, at: number): AgentRankingRow {
  const raw = readRecord(value)
  const agent = isRecord(raw.agent) ? raw.agent : raw
  const stats = readRecord(raw.evaluationStats)
  const priceType = readPriceType(agent.priceType)
  const orders = readNumber(agent.totalOrders ?? stats.totalOrders ?? agent.hireCount)
  const badgeList = readBadges(raw.badgeList ?? agent.badgeList)
  return {
    name: readFirstText(agent.agentName, agent.name) || `智能体 ${at + 1}`,
    avatar: readFirstText(agent.icon, agent.coverImage),
    summary: readFirstText(agent.summary, agent.description, agent.intro)
      .replace(/<[^>]*>/g, '')
      .trim(),
    isPaidPoints: priceType === POINTS_PRICE,
    isPaidCash: priceType === CASH_PRICE,
    price:
      priceType === POINTS_PRICE
        ? `${formatMarketAmount(agent.price, true)} 积分`
        : `¥${formatMarketAmount(agent.price, false)}`,
    count: orders ? `${units(orders)}单` : '',
    reviewCount: readNumber(stats.evaluationCount ?? stats.reviewCount ?? stats.total),
    rating: readNumber(stats.avgRating),
    badgeList,
    badge: badgeList[0] ?? null,
    color: pickPalette(at),
    raw,
  }
}

export function normalizeCreatorRankingItem(value: unknown, at: number): CreatorRankingRow {
  const raw = readRecord(value)
  const [totalOrders, level] = [readNumber(raw.totalOrders), readNumber(raw.level)]
  return {
    name: readFirstText(raw.creatorName, raw.levelName, raw.levelBadgeText) || `创作者 ${at + 1}`,
    avatar: readText(raw.avatar),
    totalOrders,
    positiveRate: readNumber(raw.positiveRate),
    rating: readNumber(raw.avgRating),
    level,
    levelBadgeText: readText(raw.levelBadgeText) || (level ? `Lv.${level}` : ''),
    price: totalOrders ? `累计成交 ${units(totalOrders)} 单` : '',
    count: '',
    color: pickPalette(at),
    raw,
  }
}

export async function fetchMarketRanking(
  limit = 5,
  signal?: AbortSignal,
): Promise<{ agentRanking: AgentRankingRow[]; creatorRanking: CreatorRankingRow[] }> {
  const ranking = readRecord(
    unwrapMarketResult(
      await request.get(`${MARKET_BASE}/ranking`, { params: { limit }, ...(signal && { signal }) }),
      '读取排行榜失败',
    ),
  )
  return {
    agentRanking: readList(ranking.agentRanking).map(normalizeAgentRankingItem),
    creatorRanking: readList(ranking.creatorRanking).map(normalizeCreatorRankingItem),
  }
}
