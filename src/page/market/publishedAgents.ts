/** Which of the agents that the account has published a local one is: packages are named after the agent that they were made from. */
import type { AgentRecord } from '#bridge/agents.ts'
import { readFirstText, readList, readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { isPrimaryAgentRecord } from '../agents/agentFace.ts'
import { request } from '../service/request.ts'
import { resolveMarketAgentCreateBy, resolveMarketAgentId } from './agentIdentity.ts'
import { AGENT_MARKET_BASE } from './publishApi.ts'
import {
  normalizeAuditStatusValue,
  normalizePageNumber,
  sortVersionsByCreateTimeDesc,
  unwrapMarketResult,
} from './recordUtils.ts'

const PAGE_SIZE = 100
const APPROVED = 1

/** Neither the main agent nor hired nor one of the maker's. */
export const isUserCreatedAgent = (agent: AgentRecord): boolean =>
  !isPrimaryAgentRecord(agent) &&
  readText(agent.marketState?.source) !== 'official-market' &&
  readText(agent.presetAgentState?.source) !== 'official-preset'

/** Of "…/sales-package-3f2a.zip" it is "sales". */
export function extractLocalAgentIdFromPackageUrl(address: unknown): string {
  const text = readText(address)
  const found =
    /(?:^|\/)([a-z\d][\w-]*)-package-[a-z\d]+\.zip(?:$|\?)/i.exec(text) ??
    /(?:^|\/)([a-z\d][\w-]*)-package(?:$|[.-])/i.exec(text)
  return found?.[1] ?? ''
}

/** An agent that came back from its own package carries its maker at the end of its id. */
const withoutMaker = (agentId: string) => agentId.replace(/-u-[^-]+$/i, '')

export function isPublishedEntryOf(localAgentId: string, entry: UnknownRecord): boolean {
  const versions = readList(entry.versions).map(readRecord)
  const newest = sortVersionsByCreateTimeDesc(versions)
  const current = newest.find(({ auditStatus }) => normalizeAuditStatusValue(auditStatus) === APPROVED) ?? newest[0]
  const packages = [current, readRecord(entry.currentVersion), versions[0]].map((version) =>
    extractLocalAgentIdFromPackageUrl(version?.packageUrl),
  )
  const wanted = withoutMaker(localAgentId.trim())
  return wanted !== '' && packages.some((agentId) => withoutMaker(agentId) === wanted)
}

/** The agent of this machine that was published as this entry, or brought back from it: the host takes the maker off its id then. */
export function findLocalAgentForPublishedEntry(
  agents: readonly AgentRecord[],
  entry: UnknownRecord,
): AgentRecord | undefined {
  const [marketAgentId, createBy] = [resolveMarketAgentId(entry), resolveMarketAgentCreateBy(entry)]
  const versions = Array.isArray(entry.versions) ? entry.versions : readList(readRecord(entry.raw).versions)
  const packages = [entry, readRecord(entry.updateTarget), ...versions.map(readRecord)].map(({ packageUrl }) =>
    extractLocalAgentIdFromPackageUrl(packageUrl),
  )
  const ending = createBy && `-u-${createBy}`
  const ids = [entry.localAgentIdCandidate, entry.packageAgentId, ...packages]
    .map(readText)
    .flatMap((id) => (ending && id.endsWith(ending) ? [id, id.slice(0, -ending.length)] : [id]))
    .map((id) => id.toLowerCase())
    .filter(Boolean)
  return agents.find(
    ({ id, workspaceAvailable, marketState }) =>
      workspaceAvailable !== false &&
      (ids.includes(id.trim().toLowerCase()) ||
        (marketAgentId !== '' && readText(marketState?.marketAgentId) === marketAgentId)),
  )
}

/** The agent's id in the market, also when it was hired there; empty when it has none. */
export async function findMarketAgentId(agent: AgentRecord): Promise<string> {
  const hired = readText(agent.marketState?.marketAgentId)
  if (hired || !isUserCreatedAgent(agent)) return hired
  for (let pageNum = 1, pages = 1; pageNum <= pages; pageNum++) {
    const data = unwrapMarketResult(
      await request.get(`${AGENT_MARKET_BASE}/my-publish`, { params: { pageNum, pageSize: PAGE_SIZE } }),
      '读取我发布的智能体失败',
    )
    const { records, total, pageSize } = readRecord(data)
    const entries = readList(records).map(readRecord)
    const found = entries.find((entry) => isPublishedEntryOf(agent.id, entry))
    const marketAgentId = readFirstText(readRecord(found?.agent).id)
    if (marketAgentId) return marketAgentId
    pages = entries.length > 0 ? Math.ceil(readNumber(total) / normalizePageNumber(pageSize, PAGE_SIZE)) : 0
  }
  return ''
}
