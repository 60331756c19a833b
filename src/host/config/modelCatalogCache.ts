import type { ModelCatalog, ModelCatalogEntry, ModelInput } from '#bridge/config.ts'
import { clientPaths, ensureBrimletHome } from '../core/clientHome.ts'
import { resolveRuntimeAuthToken } from '../core/homeAuth.ts'
import { requestJsonWithOptions } from '../core/httpClient.ts'
import { machine } from '../core/machine.ts'
import { buildApiAuthHeaders, resolveApiAddress, resolveRemoteApiBaseUrl } from '../core/makerService.ts'
import { isPlainObject, readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import { invalidateAgentModelOptionsCache } from './agentModelCatalog.ts'
import { inferAgentModelInput, inferAgentModelReasoning, normalizeModelInputCapabilities, resolveDesiredModelLimits } from './modelRecords.ts'
import { firstTextOf, recordsOf, textOf, wholeNumberOf, type JsonRecord } from './values.ts'

/** The models that the signed-in account may use: a normalized copy of the maker's catalogue, one file for each type of model. */
export const CLIENT_CONFIG_MODELS_CACHE_TTL_MS = 10 * 60_000
/** Server times below this are seconds. */
const EARLIEST_MILLISECONDS = 1e12

export const normalizeClientConfigModelType = (type: unknown) => textOf(type).toLowerCase() || 'text'

export function resolveClientConfigModelsCachePath(modelType?: unknown): string {
  const name = normalizeClientConfigModelType(modelType).replace(/[^a-z0-9_-]+/g, '-')
  return `${clientPaths().BRIMLET_CLIENT_CONFIG_MODELS_CACHE_PREFIX}${name}.json`
}

export const createEmptyAgentModelCatalog = (modelType?: unknown): ModelCatalog =>
  ({ modelType: normalizeClientConfigModelType(modelType), syncedAt: 0, models: [] })

// One entry: the service has named its fields in many ways over time. The first field that is there wins, even when it is empty.

const FIELDS = {
  id: ['id', 'modelId', 'modelID', 'modelName', 'name', 'code', 'value', 'model'],
  input: ['input', 'inputs', 'modelInput', 'modelInputs', 'modalities', 'modelModalities', 'capabilities'],
  takesImages: ['supportsImage', 'modelSupportsImage', 'supportVision', 'supportsVision', 'vision', 'multimodal'],
  reasoning: ['reasoning', 'supportsReasoning', 'reasoningSupported', 'thinking', 'supportThinking'],
  contextWindow: ['contextWindow', 'context_window', 'modelContextWindow', 'maxContextTokens', 'contextTokens'],
  maxTokens: ['maxTokens', 'max_tokens', 'modelMaxTokens', 'outputMaxTokens'],
  sort: ['sort', 'sortNo', 'sortOrder', 'order', 'displayOrder', 'priority', 'rank', 'sequence', 'seq'],
  multiplier: ['multiplier', 'modelMultiplier', 'pointMultiplier', 'consumeMultiplier', 'billingMultiplier'],
  discount: ['discount', 'modelDiscount', 'discountRate', 'discountRatio', 'preferentialDiscount'],
  discountLabel: ['discountLabel', 'discountText', 'discountDesc', 'discount', 'modelDiscount', 'preferentialDiscount'],
  logoUrl: ['logoUrl', 'logo', 'logoURL', 'iconUrl', 'icon', 'avatarUrl'],
  label: ['label', 'displayName', 'title', 'name', 'modelLabel', 'modelName'],
  description: ['description', 'desc', 'summary', 'intro', 'introduction', 'providerName', 'vendorName'],
} as const

function pick(source: JsonRecord, field: keyof typeof FIELDS): unknown {
  const name = FIELDS[field].find((candidate) => source[candidate] != null)
  return name === undefined ? undefined : source[name]
}

const pickText = (source: JsonRecord, field: keyof typeof FIELDS): string => {
  const value = pick(source, field)
  return typeof value === 'string' ? value.trim() : ''
}

/** The first number in a value; null when there is none. */
export function parseRemoteDecimalValue(value: unknown): number | null {
  if (value == null) return null
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  const digits = /-?\d+(?:\.\d+)?/.exec(textOf(value).replaceAll(',', ''))
  return digits ? Number(digits[0]) : null
}

/** Written as a percentage, as tenths ("8.5折") or as a ratio; always a ratio of at most 1 here. */
export function normalizeRemoteModelDiscount(value: unknown): number | null {
  const written = parseRemoteDecimalValue(value)
  if (written === null || written <= 0) return null
  const ratio = textOf(value).includes('%') || written > 10 ? written / 100 : written > 1 ? written / 10 : written
  return Number(Math.min(ratio, 1).toFixed(4)) || null
}

type SortState = Pick<ModelCatalogEntry, 'sort' | 'sortGroup'>

export function normalizeRemoteModelSortState(value: unknown): SortState {
  if (textOf(value) === '') return { sort: null, sortGroup: 1 }
  const sort = wholeNumberOf(value)
  return sort > 0 ? { sort, sortGroup: 0 } : { sort: Number.isNaN(sort) ? null : sort, sortGroup: 2 }
}

function pickExtras(source: JsonRecord) {
  const multiplier = pick(source, 'multiplier') as number | string | undefined
  const discountLabel = pickText(source, 'discountLabel')
  const logoUrl = pickText(source, 'logoUrl')
  return {
    multiplier: multiplier === undefined ? {} : { multiplier },
    discount: normalizeRemoteModelDiscount(pick(source, 'discount')),
    texts: { ...(discountLabel ? { discountLabel } : {}), ...(logoUrl ? { logoUrl } : {}) },
  }
}

function pickInput(source: JsonRecord, id: string, modelType: string): ModelInput[] {
  const named = normalizeModelInputCapabilities(pick(source, 'input'))
  const takesImages = pick(source, 'takesImages')
  const input: ModelInput[] = named.length > 0 ? named
    : typeof takesImages === 'boolean' ? (takesImages ? ['text', 'image'] : ['text']) : inferAgentModelInput(id)
  return modelType === 'text' && !input.includes('text') ? ['text', ...input] : input
}

function normalizeRemoteClientConfigModelEntry(source: unknown, sourceIndex: number, modelType: string): ModelCatalogEntry | undefined {
  if (!isPlainObject(source)) return undefined
  const id = textOf(pick(source, 'id'))
  if (id === '') return undefined
  const reasoning = pick(source, 'reasoning')
  const { multiplier, discount, texts } = pickExtras(source)
  return {
    id,
    label: textOf(pick(source, 'label')) || id,
    description: textOf(pick(source, 'description')),
    input: pickInput(source, id, modelType),
    reasoning: typeof reasoning === 'boolean' ? reasoning : inferAgentModelReasoning(id),
    ...resolveDesiredModelLimits({ contextWindow: pick(source, 'contextWindow'), maxTokens: pick(source, 'maxTokens') }),
    ...normalizeRemoteModelSortState(pick(source, 'sort')),
    sourceIndex,
    ...multiplier,
    ...(discount === null ? {} : { discount }),
    ...texts,
    catalogOrder: 0,
  }
}

// Whole catalogues

export function compareClientConfigModelCatalogEntries(left: ModelCatalogEntry, right: ModelCatalogEntry): number {
  const bySort = left.sortGroup === 0 ? (left.sort ?? Number.MAX_SAFE_INTEGER) - (right.sort ?? Number.MAX_SAFE_INTEGER) : 0
  return left.sortGroup - right.sortGroup || bySort || left.sourceIndex - right.sourceIndex
}

const inCatalogOrder = (models: ModelCatalogEntry[]) =>
  models.sort(compareClientConfigModelCatalogEntries).map((model, catalogOrder) => ({ ...model, catalogOrder }))

const LIST_NAMES = ['models', 'list', 'records', 'items', 'rows']
const findFilledList = (record: JsonRecord) =>
  LIST_NAMES.map((name) => record[name]).find((list): list is unknown[] => Array.isArray(list) && list.length > 0)

function findEntries(payload: unknown): unknown[] {
  if (Array.isArray(payload)) return payload
  if (!isPlainObject(payload)) return []
  if (!['', '0', '200'].includes(textOf(payload.code))) throw new Error(firstTextOf(payload.message, payload.msg) || '获取平台模型配置失败')
  const own = findFilledList(payload)
  if (own) return own
  const { data } = payload
  return Array.isArray(data) ? data : isPlainObject(data) ? findFilledList(data) ?? [] : []
}

function readSyncTime(payload: unknown): number {
  const { syncedAt, updatedAt, timestamp } = isPlainObject(payload) ? payload : {}
  const time = [syncedAt, updatedAt, timestamp].map(Number).find(Boolean) ?? 0
  if (!Number.isFinite(time) || time <= 0) return machine().now()
  return time < EARLIEST_MILLISECONDS ? time * 1000 : time
}

/** Reads whatever a catalogue comes in: an answer of the service, the page's copy, the stored file. Fails on an answer that tells an error. */
export function normalizeClientConfigModelsCatalogPayload(payload: unknown, type?: unknown): ModelCatalog {
  const modelType = normalizeClientConfigModelType(type)
  const models = new Map<string, ModelCatalogEntry>()
  for (const [index, source] of findEntries(payload).entries()) {
    const model = normalizeRemoteClientConfigModelEntry(source, index, modelType)
    if (model && !models.has(model.id)) models.set(model.id, model)
  }
  return { modelType, syncedAt: readSyncTime(payload), models: inCatalogOrder([...models.values()]) }
}

const numberOr = (value: unknown, fallback: number) => (typeof value === 'number' && Number.isFinite(value) ? value : fallback)

/** Entries of a stored catalogue, put in order once more. Here a missing discount is null. */
export function normalizeAgentModelCatalogEntries(catalog: unknown): ModelCatalogEntry[] {
  const entries = recordsOf(Array.isArray(catalog) ? catalog : isPlainObject(catalog) ? catalog.models : [])
  const models = entries.map((entry, index): ModelCatalogEntry => {
    const { multiplier, discount, texts } = pickExtras(entry)
    return {
      id: textOf(entry.id),
      label: firstTextOf(entry.label, entry.name, entry.id),
      description: textOf(entry.description),
      input: normalizeModelInputCapabilities(entry.input),
      reasoning: entry.reasoning === true,
      ...resolveDesiredModelLimits(entry),
      ...normalizeRemoteModelSortState(Object.hasOwn(entry, 'sort') ? entry.sort : pick(entry, 'sort')),
      sourceIndex: numberOr(entry.sourceIndex, index),
      ...multiplier,
      discount,
      ...texts,
      catalogOrder: numberOr(entry.catalogOrder, index),
    }
  })
  return inCatalogOrder(models.filter(({ id }) => id !== ''))
}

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

export type CatalogSource = { modelType?: unknown; apiBaseUrl?: unknown; token?: unknown }

export async function fetchRemoteClientConfigModelsCatalog(options: CatalogSource = {}): Promise<ModelCatalog> {
  const modelType = normalizeClientConfigModelType(options.modelType)
  const baseUrl = resolveRemoteApiBaseUrl(options.apiBaseUrl)
  if (baseUrl === '') throw new Error('缺少客户端配置接口地址')
  const token = resolveRuntimeAuthToken(options.token)
  if (token === '') throw new Error('缺少客户端登录态，无法同步模型配置')
  const address = resolveApiAddress(baseUrl, 'api/client-config/models')
  address.searchParams.set('modelType', modelType)
  return normalizeClientConfigModelsCatalogPayload(await requestJsonWithOptions(address.href, { headers: buildApiAuthHeaders(token) }), modelType)
}

/** Takes the given catalogue, else fetches one. An empty one never replaces one with models. */
export async function syncClientConfigModelsCache(options: CatalogSource & { catalog?: unknown } = {}): Promise<ModelCatalog> {
  const { modelType } = options
  const next = options.catalog === undefined
    ? await fetchRemoteClientConfigModelsCatalog(options)
    : normalizeClientConfigModelsCatalogPayload(options.catalog, modelType)
  const stored = readClientConfigModelsCache(modelType)
  if (!isFilled(next) && isFilled(stored)) return stored
  const written = writeClientConfigModelsCache(next, modelType)
  invalidateAgentModelOptionsCache()
  return written
}

/** A catalogue that can be used now: the stored one while it is fresh, or when no newer one can be had. */
export async function ensureClientConfigModelsCache(options: CatalogSource & { force?: boolean | undefined; allowEmpty?: boolean } = {}): Promise<ModelCatalog> {
  const stored = readClientConfigModelsCache(options.modelType)
  const age = machine().now() - stored.syncedAt
  if (!options.force && isFilled(stored) && age >= 0 && age < CLIENT_CONFIG_MODELS_CACHE_TTL_MS) return stored
  try {
    const { modelType, apiBaseUrl, token } = options
    return await syncClientConfigModelsCache({ modelType, apiBaseUrl, token })
  } catch (error) {
    if (isFilled(stored)) return stored
    if (options.allowEmpty === false) throw error
    return createEmptyAgentModelCatalog(options.modelType)
  }
}
