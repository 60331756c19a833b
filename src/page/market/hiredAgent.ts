/** An agent of this machine that came from the market, and how it is brought up to what the market has now. */
import type { AgentRecord, PackageImportRequest } from '#bridge/agents.ts'
import { readFirstText, readNumber, readText, type UnknownRecord } from '#shared/values.ts'
import {
  resolveLatestVersionPackageUrl,
  resolveMarketAgentCreateBy,
  resolveMarketAgentId,
  resolveMarketAgentSource,
  resolveMarketLatestVersionId,
} from './agentIdentity.ts'

export const readMarketState = ({ marketState }: AgentRecord) =>
  readText(marketState?.source) === 'official-market' && readText(marketState?.marketAgentId) ? marketState! : undefined

/** The copy of a market agent that is installed on this machine. */
export function findInstalledMarketAgent(agents: readonly AgentRecord[], item: UnknownRecord): AgentRecord | undefined {
  const wanted = resolveMarketAgentId(item)
  return wanted ? agents.find((agent) => readText(readMarketState(agent)?.marketAgentId) === wanted) : undefined
}

/** Whoever has it gets what the market has now, whoever bought it and has it no more gets it back. */
export const resolveMarketInstallActionLabel = (installed: AgentRecord | undefined): string =>
  installed ? '更新' : '重新安装'

/**
 * What the host needs to install an agent, or to update the `installed` one where it is. What that one knows of itself fills the gaps of
 * what the market tells; `bought` is what a purchase has just brought.
 */
export function buildMarketImportRequest(
  item: UnknownRecord,
  installed?: AgentRecord,
  bought: UnknownRecord = {},
): PackageImportRequest {
  const known = installed?.marketState ?? {}
  const source = resolveMarketAgentSource(item)
  const field = (name: keyof typeof known) => readFirstText(source[name], item[name], known[name])
  return {
    packageUrl: readFirstText(bought.packageUrl) || resolveLatestVersionPackageUrl(item),
    source: 'official-market',
    marketAgentId: resolveMarketAgentId(item) || readText(known.marketAgentId),
    latestVersionId:
      readFirstText(bought.latestVersionId) || resolveMarketLatestVersionId(item) || readText(known.latestVersionId),
    createBy: readFirstText(bought.createBy, resolveMarketAgentCreateBy(item), known.createBy),
    marketAgentName: readFirstText(source.agentName, source.name, item.name, known.marketAgentName),
    publisherName: field('publisherName'),
    price: readNumber(field('price')),
    priceType: readNumber(field('priceType')) || 1,
    icon: field('icon'),
    summary: field('summary'),
    ...(installed && { targetAgentId: installed.id, preserveAgentState: true }),
  }
}
