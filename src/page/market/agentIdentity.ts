/** Which agent, and which of its versions, a record of the market speaks of, whatever shape the record has. */
import {
  compareIds,
  isRecord,
  readFirstText,
  readList,
  readNumber,
  readRecord,
  readText,
  type UnknownRecord,
} from '#shared/values.ts'
import { CASH_PRICE, readPriceType } from './recordUtils.ts'

export const resolveMarketAgentSource = (item: UnknownRecord): UnknownRecord =>
  isRecord(item.agent) ? item.agent : item

/** From the outside in: the item, its agent, and what the server sent for both. */
function readLayers(item: UnknownRecord): [UnknownRecord, UnknownRecord, UnknownRecord, UnknownRecord] {
  const raw = readRecord(item.raw)
  return [item, resolveMarketAgentSource(item), raw, readRecord(raw.agent)]
}

export function resolveMarketAgentId(item: UnknownRecord): string {
  const [own, source, , rawAgent] = readLayers(item)
  return readFirstText(own.marketAgentId, source.id, own.id, rawAgent.id)
}

export const resolveMarketAgentCreateBy = (item: UnknownRecord): string =>
  readFirstText(...readLayers(item).map(({ createBy }) => createBy))
export const isMarketAgentCreatedByUser = (item: UnknownRecord, userId: unknown): boolean =>
  readText(userId) !== '' && resolveMarketAgentCreateBy(item) === readText(userId)

export const resolveMarketAgentName = (item: UnknownRecord): string => {
  const source = resolveMarketAgentSource(item)
  return readFirstText(source.agentName, source.name, item.name) || '智能体'
}

/** A version that is told by its name alone is no record. */
export const resolveMarketLatestVersion = (item: UnknownRecord): UnknownRecord | undefined =>
  readLayers(item)
    .map(({ latestVersion }) => latestVersion)
    .find(isRecord)

export function resolveMarketLatestVersionId(item: UnknownRecord): string {
  const [own, source, raw, rawAgent] = readLayers(item).map(({ latestVersionId }) => latestVersionId)
  const version = resolveMarketLatestVersion(item)
  const newest = [resolveMarketAgentSource(item), item].map(({ versions }) => readRecord(readList(versions)[0]).id)
  return readFirstText(own, source, version?.id, version?.versionId, raw, rawAgent, ...newest)
}

/** Only buyers are told where the package lies. */
export function resolveLatestVersionPackageUrl(item: UnknownRecord): string {
  const [own, source, raw] = readLayers(item)
  const former = [raw.latestVersion, readList(raw.versions)[0]].map((version) => readRecord(version).packageUrl)
  return readFirstText(resolveMarketLatestVersion(item)?.packageUrl, own.packageUrl, source.packageUrl, ...former)
}

/** Ids grow with each version. Where they are no numbers, another one is a newer one. */
export function isMarketAgentUpdateAvailable(remoteVersionId: unknown, localVersionId: unknown): boolean {
  const [remote, local] = [readText(remoteVersionId), readText(localVersionId)]
  return remote !== '' && local !== '' && (compareIds(remote, local) ?? Number(remote !== local)) > 0
}

/** True when buying takes a payment: what is sold for money can cost nothing. */
export function isCashAgentPurchase(item: UnknownRecord): boolean {
  const source = resolveMarketAgentSource(item)
  const field = (name: string) => source[name] ?? item[name]
  const cents = field('priceAmountCent')
  return (
    readPriceType(field('priceType')) === CASH_PRICE &&
    (readText(cents) ? readNumber(cents) / 100 : readNumber(field('price'))) > 0
  )
}
