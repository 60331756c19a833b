/** Which agent, and which of its versions, a record of the market speaks of, whatever shape the record has. */
import { compareIds, isRecord, readFirstText, readList, readRecord, readText, type UnknownRecord } from '#shared/values.ts'

export const resolveMarketAgentSource = (item: UnknownRecord): UnknownRecord => (isRecord(item.agent) ? item.agent : item)

/** From the outside in: the item, its agent, and what the server sent for both. */
function readLayers(item: UnknownRecord): UnknownRecord[] {
  const raw = readRecord(item.raw)
  return [item, resolveMarketAgentSource(item), raw, readRecord(raw.agent)]
}

/** A version that is told by its name alone is no record. */
export const resolveMarketLatestVersion = (item: UnknownRecord): UnknownRecord | undefined =>
  readLayers(item).map(({ latestVersion }) => latestVersion).find(isRecord)

export function resolveMarketLatestVersionId(item: UnknownRecord): string {
  const [own, source, raw, rawAgent] = readLayers(item).map(({ latestVersionId }) => latestVersionId)
  const version = resolveMarketLatestVersion(item)
  const newest = [resolveMarketAgentSource(item), item].map(({ versions }) => readRecord(readList(versions)[0]).id)
  return readFirstText(own, source, version?.id, version?.versionId, raw, rawAgent, ...newest)
}

/** Ids grow with each version. Where they are no numbers, another one is a newer one. */
export function isMarketAgentUpdateAvailable(remoteVersionId: unknown, localVersionId: unknown): boolean {
  const [remote, local] = [readText(remoteVersionId), readText(localVersionId)]
  return remote !== '' && local !== '' && (compareIds(remote, local) ?? Number(remote !== local)) > 0
}
