/** What a buyer asks the agent market. */
import { isRecord, readList, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { RequestError } from '../service/envelope.ts'
import { request } from '../service/request.ts'
import type { PayChannel } from '../payments/payments.ts'
import { normalizeMyBoughtAgentEntry, type BoughtAgent } from './boughtAgents.ts'
import { resolvePagePayload, type MarketPage } from './marketPages.ts'
import { AGENT_MARKET_BASE } from './publishApi.ts'
import { CASH_PRICE, normalizePageNumber, POINTS_PRICE, unwrapMarketResult } from './recordUtils.ts'

export interface AgentMarketQuery {
  keyword?: string
  categoryId?: unknown
  badgeType?: string
  sortType?: string
  creatorId?: unknown
  priceType?: unknown
  pageNum?: unknown
  pageSize?: unknown
}

/** Agents as the market tells them: see `agentIdentity.ts` for how they are read. */
export async function fetchAgentMarketList(
  query: AgentMarketQuery,
  signal?: AbortSignal,
): Promise<MarketPage<UnknownRecord>> {
  const asked = { pageNum: normalizePageNumber(query.pageNum), pageSize: normalizePageNumber(query.pageSize, 12) }
  const filters = Object.fromEntries(
    (['keyword', 'categoryId', 'badgeType', 'sortType', 'creatorId'] as const).map((name) => [
      name,
      readText(query[name]) || undefined,
    ]),
  )
  const priceType = [POINTS_PRICE, CASH_PRICE].find((type) => type === Number(query.priceType))
  const answer = await request.get(`${AGENT_MARKET_BASE}/list`, {
    params: { ...asked, ...filters, priceType },
    ...(signal && { signal }),
  })
  return resolvePagePayload(unwrapMarketResult(answer, '读取智能体市场失败'), asked, readRecord)
}

/** The agent as the market tells it: its fields at the top, or within `agent`. Null when there is none. */
export async function fetchAgentMarketDetail(
  marketAgentId: unknown,
  signal?: AbortSignal,
): Promise<UnknownRecord | null> {
  const id = readText(marketAgentId)
  if (!id) throw new Error('智能体 ID 不能为空')
  const detail = unwrapMarketResult(
    await request.get(`${AGENT_MARKET_BASE}/${encodeURIComponent(id)}`, { ...(signal && { signal }) }),
    '读取智能体详情失败',
  )
  return isRecord(detail) ? detail : null
}

export async function fetchCreatorProfileCard(creatorId: unknown, signal?: AbortSignal): Promise<UnknownRecord | null> {
  const id = readText(creatorId)
  if (!id) throw new Error('创作者 ID 不能为空')
  const card = unwrapMarketResult(
    await request.get('/creator-level/profile-card', { params: { creatorId: id }, ...(signal && { signal }) }),
    '读取创作者信息失败',
  )
  return isRecord(card) ? card : null
}

export async function fetchMyBoughtAgentEntries(
  query: { pageNum?: unknown; pageSize?: unknown } = {},
  signal?: AbortSignal,
): Promise<MarketPage<BoughtAgent>> {
  const asked = { pageNum: normalizePageNumber(query.pageNum), pageSize: normalizePageNumber(query.pageSize, 10) }
  const answer = await request.get(`${AGENT_MARKET_BASE}/my-buy`, { params: asked, ...(signal && { signal }) })
  return resolvePagePayload(unwrapMarketResult(answer, '读取我的雇佣记录失败'), asked, normalizeMyBoughtAgentEntry)
}

/** Answers what the purchase brought or, for money, the order that is to be paid. */
export async function buyAgentMarketEntry(purchase: {
  agentId: string
  priceType: number
  macAddress: string
  payChannel?: PayChannel
}): Promise<UnknownRecord> {
  const answer = readRecord(await request.post(`${AGENT_MARKET_BASE}/buy`, purchase))
  // Too few points can come as an answer that calls itself good.
  if (readRecord(answer.data).errorCode === 'INSUFFICIENT_PURCHASE_POINTS')
    throw new RequestError(readText(answer.message), answer)
  return readRecord(unwrapMarketResult(answer, '雇佣智能体失败'))
}

export interface MarketCategory {
  id: unknown
  categoryName: string
}
/** What is made for one customer. No price is shown for it, and the service's own list does not hold it. */
export const BESPOKE_CATEGORY: MarketCategory = { id: 99, categoryName: '私人订制' }

export async function fetchCategoryList(): Promise<MarketCategory[]> {
  const categories = unwrapMarketResult(await request.get(`${AGENT_MARKET_BASE}/category/list`), '获取分类列表失败')
  return readList(categories)
    .map(readRecord)
    .map(({ id, categoryName }) => ({ id, categoryName: readText(categoryName) }))
}
