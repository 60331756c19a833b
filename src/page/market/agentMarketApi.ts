/** What a buyer reads of the agent market. */
import { isRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { request } from '../service/request.ts'
import { AGENT_MARKET_BASE } from './publishApi.ts'
import { unwrapMarketResult } from './recordUtils.ts'

/** The agent as the market tells it: its fields at the top, or within `agent`. Null when there is none. */
export async function fetchAgentMarketDetail(marketAgentId: unknown): Promise<UnknownRecord | null> {
  const id = readText(marketAgentId)
  if (!id) throw new Error('智能体 ID 不能为空')
  const detail = unwrapMarketResult(await request.get(`${AGENT_MARKET_BASE}/${encodeURIComponent(id)}`), '读取智能体详情失败')
  return isRecord(detail) ? detail : null
}
