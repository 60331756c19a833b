/** An agent of this machine that came from the market, and how it is brought up to what the market has now. */
import type { AgentRecord, PackageImportRequest } from '#bridge/agents.ts'
import { readFirstText, readNumber, readText, type UnknownRecord } from '#shared/values.ts'
import { resolveMarketAgentSource, resolveMarketLatestVersion, resolveMarketLatestVersionId } from './agentIdentity.ts'

export const readMarketState = ({ marketState }: AgentRecord) => (readText(marketState?.source) === 'official-market' && readText(marketState?.marketAgentId) ? marketState! : undefined)

/** What the installed agent knows of itself fills the gaps of what the market tells. */
export function buildImportRequest(agent: AgentRecord, detail: UnknownRecord): PackageImportRequest {
  const installed = agent.marketState ?? {}
  const source = resolveMarketAgentSource(detail)
  const either = (field: keyof typeof installed) => readFirstText(source[field], installed[field])
  return {
    packageUrl: readFirstText(resolveMarketLatestVersion(detail)?.packageUrl, detail.packageUrl, installed.packageUrl),
    source: 'official-market',
    marketAgentId: readText(installed.marketAgentId),
    latestVersionId: resolveMarketLatestVersionId(detail) || readText(installed.latestVersionId),
    createBy: either('createBy'),
    marketAgentName: readFirstText(source.agentName, source.name, installed.marketAgentName),
    publisherName: either('publisherName'),
    price: readNumber(either('price')),
    priceType: readNumber(either('priceType')) || 1,
    icon: either('icon'),
    summary: either('summary'),
    targetAgentId: agent.id,
    preserveAgentState: true,
  }
}
