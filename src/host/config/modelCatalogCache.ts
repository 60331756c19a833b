import fs from 'node:fs'
import path from 'node:path'
import {
  normalizeClientConfigModelsCatalogPayload,
  normalizeClientConfigModelType,
  type ModelCatalog,
} from '#shared/models/catalogue.ts'
import { clientPaths, ensureBrimletHome } from '../core/clientHome.ts'
import { resolveRuntimeAuthToken } from '../core/homeAuth.ts'
import { requestJsonWithOptions } from '../core/httpClient.ts'
import { machine } from '../core/machine.ts'
import { buildApiAuthHeaders, resolveApiAddress, resolveRemoteApiBaseUrl } from '../core/makerService.ts'
import { readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'

/** The models that the signed-in account may use: a normalized copy of the maker's catalogue, one file for each type of model. */
export const CLIENT_CONFIG_MODELS_CACHE_TTL_MS = 10 * 60_000

export function resolveClientConfigModelsCachePath(modelType?: unknown): string {
  const name = normalizeClientConfigModelType(modelType).replace(/[^a-z0-9_-]+/g, '-')
  return `${clientPaths().BRIMLET_CLIENT_CONFIG_MODELS_CACHE_PREFIX}${name}.json`
}

export const createEmptyAgentModelCatalog = (modelType?: unknown): ModelCatalog => ({
  modelType: normalizeClientConfigModelType(modelType),
  syncedAt: 0,
  models: [],
})

const isFilled = (catalog: ModelCatalog) => catalog.models.length > 0

export function readClientConfigModelsCache(modelType?: unknown): ModelCatalog {
  const stored = readJsonFileSafe(resolveClientConfigModelsCachePath(modelType), null)
  try {
    if (stored !== null) return normalizeClientConfigModelsCatalogPayload(stored, modelType)
  } catch {
    // A stored error is no catalogue.
  }
  return createEmptyAgentModelCatalog(modelType)
}
export { readClientConfigModelsCache as loadAgentModelCatalogConfig }

export function writeClientConfigModelsCache(payload: unknown, modelType?: unknown): ModelCatalog {
  const catalog = normalizeClientConfigModelsCatalogPayload(payload, modelType)
  ensureBrimletHome()
  writeJsonFileWithTrailingNewline(resolveClientConfigModelsCachePath(modelType), catalog)
  return catalog
}

let signIns = 0

/** At the end of a session: the next account may be offered other models. */
export function forgetClientConfigModels(): void {
  signIns += 1
  lastFailure = undefined
  const prefix = clientPaths().BRIMLET_CLIENT_CONFIG_MODELS_CACHE_PREFIX
  const folder = path.dirname(prefix)
  for (const name of fs.existsSync(folder) ? fs.readdirSync(folder) : []) {
    if (name.startsWith(path.basename(prefix)) && name.endsWith('.json'))
      fs.rmSync(path.join(folder, name), { force: true })
  }
}

export type CatalogSource = { modelType?: unknown; apiBaseUrl?: unknown; token?: unknown }

export async function fetchRemoteClientConfigModelsCatalog(options: CatalogSource = {}): Promise<ModelCatalog> {
  const modelType = normalizeClientConfigModelType(options.modelType)
  const baseUrl = resolveRemoteApiBaseUrl(options.apiBaseUrl)
  if (baseUrl === '') throw new Error('缺少客户端配置接口地址')
  const token = resolveRuntimeAuthToken(options.token)
  if (token === '') throw new Error('缺少客户端登录态，无法同步模型配置')
  const address = resolveApiAddress(baseUrl, 'api/client-config/models')
  address.searchParams.set('modelType', modelType)
  return normalizeClientConfigModelsCatalogPayload(
    await requestJsonWithOptions(address.href, { headers: buildApiAuthHeaders(token) }),
    modelType,
  )
}

/** A service that did not answer keeps whoever asks next waiting just as long. */
const FAILURE_MEMORY_MS = 60_000
let lastFailure: { of: string; at: number; error: unknown } | undefined

/** What is on its way serves all who ask for the same. */
let underWay: { of: string; at: number; catalog: Promise<ModelCatalog> } | undefined

async function fetchUnlessJustFailed(options: CatalogSource & { force?: boolean | undefined }): Promise<ModelCatalog> {
  const of = JSON.stringify([options.modelType, options.apiBaseUrl, resolveRuntimeAuthToken(options.token)])
  if (underWay?.of === of) return underWay.catalog
  if (!options.force && lastFailure?.of === of && machine().steadyNow() - lastFailure.at < FAILURE_MEMORY_MS)
    throw lastFailure.error
  const asked = (underWay = { of, at: machine().steadyNow(), catalog: fetchRemoteClientConfigModelsCatalog(options) })
  try {
    const catalog = await asked.catalog
    lastFailure = undefined
    return catalog
  } catch (error) {
    lastFailure = { of, at: machine().steadyNow(), error }
    throw error
  } finally {
    if (underWay === asked) underWay = undefined
  }
}

/** A start waits so long for all its questions together; what comes later is stored for the next one. */
const START_PATIENCE_MS = 3000

async function waitImpatiently(catalog: Promise<ModelCatalog>): Promise<ModelCatalog> {
  const { promise, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(
    () => reject(new Error('请求超时')),
    Math.max(0, (underWay?.at ?? machine().steadyNow()) + START_PATIENCE_MS - machine().steadyNow()),
  )
  catalog.catch(() => undefined)
  return Promise.race([catalog, promise]).finally(() => clearTimeout(timer))
}

/** Takes the given catalogue, else fetches one. An empty one never replaces one with models. */
export async function syncClientConfigModelsCache(
  options: CatalogSource & { catalog?: unknown; force?: boolean | undefined } = {},
): Promise<ModelCatalog> {
  const { modelType } = options
  const askedIn = signIns
  const next =
    options.catalog === undefined
      ? await fetchUnlessJustFailed(options)
      : normalizeClientConfigModelsCatalogPayload(options.catalog, modelType)
  // What an ended session asked for is nobody's any more.
  if (askedIn !== signIns) throw new Error('登录账号已变更，操作已取消')
  const stored = readClientConfigModelsCache(modelType)
  if (!isFilled(next) && isFilled(stored)) return stored
  return writeClientConfigModelsCache(next, modelType)
}

type EnsureOptions = CatalogSource & {
  force?: boolean | undefined
  allowEmpty?: boolean
  /** For a start, which must not wait for a slow service. */ anyAge?: boolean | undefined
}

/** A catalogue that can be used now: the stored one while it is fresh, or when no newer one can be had. */
export async function ensureClientConfigModelsCache(options: EnsureOptions = {}): Promise<ModelCatalog> {
  const stored = readClientConfigModelsCache(options.modelType)
  const age = machine().now() - stored.syncedAt
  if (!options.force && isFilled(stored) && (options.anyAge || (age >= 0 && age < CLIENT_CONFIG_MODELS_CACHE_TTL_MS)))
    return stored
  try {
    const { modelType, apiBaseUrl, token, force } = options
    const synced = syncClientConfigModelsCache({ modelType, apiBaseUrl, token, force })
    return await (options.anyAge ? waitImpatiently(synced) : synced)
  } catch (error) {
    // Read anew: the account that it was for may have signed out meanwhile.
    const kept = readClientConfigModelsCache(options.modelType)
    if (isFilled(kept)) return kept
    if (options.allowEmpty === false) throw error
    return createEmptyAgentModelCatalog(options.modelType)
  }
}
