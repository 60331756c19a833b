/** What a creator asks the agent market: publish, price, update, put on and off the shelf; and what a buyer asks back. */
import { readRecord } from '#shared/values.ts'
import { request } from '../service/request.ts'
import { unwrapMarketResult } from './recordUtils.ts'

export const AGENT_MARKET_BASE = '/agent-market'

export interface AgentPrice {
  price: number
  priceType: 1 | 2
  priceAmountCent?: number | null
  pricePoints?: number | null
}

/** `priceType` 1 is a price in points, 2 one in money. `tags` are joined by commas, `packageUrl` leads to the uploaded agent. */
export interface AgentMarketEntry extends AgentPrice {
  agentName: string
  icon: string
  publisherName: string
  summary: string
  description: string
  tags: string
  coverImage: string
  demoVideoUrl: string
  visibility: 'SPECIFIC_REQUIREMENT' | 'PUBLIC'
  relatedDemandId?: unknown
  conversationLink: string
  attachments: readonly { name: string; url: string; fileType?: string; size?: number }[]
  packageUrl: string
  categoryId: unknown
}

export const publishAgentMarketEntry = async (entry: AgentMarketEntry) =>
  unwrapMarketResult(await request.post(`${AGENT_MARKET_BASE}/publish`, entry), '发布智能体失败')

export async function calculateEstimatedAgentIncome(
  price: AgentPrice & { userId?: unknown },
): Promise<{ estimatedIncome?: number; message?: string }> {
  return readRecord(
    unwrapMarketResult(
      await request.post(`${AGENT_MARKET_BASE}/calculate-estimated-income`, price),
      '计算预计到手金额失败',
    ),
  )
}

/** From the publish form with everything, from the list of published agents with the new package alone. */
export const updateAgentMarketVersion = async (
  version: { agentId: unknown; packageUrl: string; releaseNotes?: string } & Partial<AgentMarketEntry>,
) => unwrapMarketResult(await request.post(`${AGENT_MARKET_BASE}/version/update`, version), '更新智能体失败')

export const updateAgentMarketStatus = async (shelf: { id: unknown; status: 0 | 1 }) =>
  unwrapMarketResult(await request.put(AGENT_MARKET_BASE, shelf), '更新智能体上下架状态失败')

export const refundAgentMarketEntry = async (bought: { accessKey: string }) =>
  unwrapMarketResult(await request.post(`${AGENT_MARKET_BASE}/refund`, bought), '解雇智能体失败')

export const submitAgentMarketComplaint = async (complaint: {
  complaintType: 1
  complaintBizId: unknown
  complaintContent: string
  complaintImageList: readonly string[]
}) => unwrapMarketResult(await request.post('/complaint-record', complaint), '提交投诉失败')
