import { isRecord, readFirstText, readList, readRecord, readText, type UnknownRecord } from '../values.ts'

/** The maker's catalogue of models: page and host read it here, so that both see the same models with the same abilities. */

export type ModelInput = 'text' | 'image' | 'document'

/** One model that the account may use, as the maker's catalogue describes it. */
export type ModelCatalogEntry = {
  id: string
  label: string
  description: string
  input: ModelInput[]
  reasoning: boolean
  contextWindow: number
  maxTokens: number
  sort: number | null
  /** 0: shown first, by `sort`; 1 and 2: after them, as they came. */
  sortGroup: 0 | 1 | 2
  sourceIndex: number
  /** Points used, times this; as the service writes it. */
  multiplier?: number | string
  /** Share of the full price: 0.8 is 20 % off. */
  discount?: number | null
  discountLabel?: string
  logoUrl?: string
  catalogOrder: number
}

/** `syncedAt` is in milliseconds since the epoch, 0 for a catalogue that was never fetched. */
export type ModelCatalog = { modelType: string; syncedAt: number; models: ModelCatalogEntry[] }

export const DEFAULT_MODEL_CONTEXT_WINDOW = 200_000
export const DEFAULT_MODEL_MAX_TOKENS = 50_000
/** Server times below this are seconds. */
const EARLIEST_MILLISECONDS = 1e12

export const normalizeClientConfigModelType = (type: unknown) => readText(type).toLowerCase() || 'text'

const MODEL_INPUTS: readonly string[] = ['text', 'image', 'document'] satisfies ModelInput[]

export function normalizeModelInputCapabilities(value: unknown): ModelInput[] {
  const items: unknown[] = Array.isArray(value) ? value : typeof value === 'string' ? value.split(/[^a-z]+/i) : []
  const known = items
    .map((item) => readText(item).toLowerCase())
    .filter((item): item is ModelInput => MODEL_INPUTS.includes(item))
  return [...new Set(known.includes('image') && !known.includes('text') ? ['text' as const, ...known] : known)]
}

export const inferAgentModelInput = (modelId: unknown): ModelInput[] =>
  /(?:^|[/-])(?:image|vision|vl|omni)(?:$|[/-])/i.test(readText(modelId)) ? ['text', 'image'] : ['text']
export const inferAgentModelReasoning = (modelId: unknown) =>
  /reason|research|r1|qwq|thinking|k2\.5/i.test(readText(modelId))

/** Whole numbers above 0, given as a number or as its digits; 0 for everything else. */
export function normalizePositiveModelLimit(value: unknown): number {
  const text = readText(value)
  return /^\d+$/.test(text) && Number.isSafeInteger(Number(text)) ? Number(text) : 0
}

export function resolveDesiredModelLimits(limits: { contextWindow?: unknown; maxTokens?: unknown }) {
  const contextWindow = normalizePositiveModelLimit(limits.contextWindow) || DEFAULT_MODEL_CONTEXT_WINDOW
  const wanted = normalizePositiveModelLimit(limits.maxTokens)
  const maxTokens = wanted > 0 && wanted <= contextWindow ? wanted : Math.min(DEFAULT_MODEL_MAX_TOKENS, contextWindow)
  return { contextWindow, maxTokens }
}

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

function pick(source: UnknownRecord, field: keyof typeof FIELDS): unknown {
  const name = FIELDS[field].find((candidate) => source[candidate] != null)
  return name === undefined ? undefined : source[name]
}

const pickText = (source: UnknownRecord, field: keyof typeof FIELDS): string => {
  const value = pick(source, field)
  return typeof value === 'string' ? value.trim() : ''
}

/** The first number in a value; null when there is none. */
export function parseRemoteDecimalValue(value: unknown): number | null {
  if (value == null) return null
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  const digits = /-?\d+(?:\.\d+)?/.exec(readText(value).replaceAll(',', ''))
  return digits ? Number(digits[0]) : null
}

/** Written as a percentage, as tenths ("8.5折") or as a ratio; always a ratio of at most 1 here. */
export function normalizeRemoteModelDiscount(value: unknown): number | null {
  const written = parseRemoteDecimalValue(value)
  if (written === null || written <= 0) return null
  const ratio = readText(value).includes('%') || written > 10 ? written / 100 : written > 1 ? written / 10 : written
  return Number(Math.min(ratio, 1).toFixed(4)) || null
}

type SortState = Pick<ModelCatalogEntry, 'sort' | 'sortGroup'>

function normalizeRemoteModelSortState(value: unknown): SortState {
  if (readText(value) === '') return { sort: null, sortGroup: 1 }
  const sort = Number.parseInt(readText(value), 10)
  return sort > 0 ? { sort, sortGroup: 0 } : { sort: Number.isNaN(sort) ? null : sort, sortGroup: 2 }
}

function pickExtras(source: UnknownRecord) {
  const multiplier = pick(source, 'multiplier') as number | string | undefined
  const discountLabel = pickText(source, 'discountLabel')
  const logoUrl = pickText(source, 'logoUrl')
  return {
    multiplier: multiplier === undefined ? {} : { multiplier },
    discount: normalizeRemoteModelDiscount(pick(source, 'discount')),
    texts: { ...(discountLabel ? { discountLabel } : {}), ...(logoUrl ? { logoUrl } : {}) },
  }
}

function pickInput(source: UnknownRecord, id: string, modelType: string): ModelInput[] {
  const named = normalizeModelInputCapabilities(pick(source, 'input'))
  const takesImages = pick(source, 'takesImages')
  const input: ModelInput[] =
    named.length > 0
      ? named
      : typeof takesImages === 'boolean'
        ? takesImages
          ? ['text', 'image']
          : ['text']
        : inferAgentModelInput(id)
  return modelType === 'text' && !input.includes('text') ? ['text', ...input] : input
}

function normalizeRemoteClientConfigModelEntry(
  source: unknown,
  sourceIndex: number,
  modelType: string,
): ModelCatalogEntry | undefined {
  if (!isRecord(source)) return undefined
  const id = readText(pick(source, 'id'))
  if (id === '') return undefined
  const reasoning = pick(source, 'reasoning')
  const { multiplier, discount, texts } = pickExtras(source)
  return {
    id,
    label: readText(pick(source, 'label')) || id,
    description: readText(pick(source, 'description')),
    input: pickInput(source, id, modelType),
    reasoning: typeof reasoning === 'boolean' ? reasoning : inferAgentModelReasoning(id),
    ...resolveDesiredModelLimits({
      contextWindow: pick(source, 'contextWindow'),
      maxTokens: pick(source, 'maxTokens'),
    }),
    ...normalizeRemoteModelSortState(pick(source, 'sort')),
    sourceIndex,
    ...multiplier,
    ...(discount === null ? {} : { discount }),
    ...texts,
    catalogOrder: 0,
  }
}

// Whole catalogues

function compareClientConfigModelCatalogEntries(left: ModelCatalogEntry, right: ModelCatalogEntry): number {
  const bySort =
    left.sortGroup === 0 ? (left.sort ?? Number.MAX_SAFE_INTEGER) - (right.sort ?? Number.MAX_SAFE_INTEGER) : 0
  return left.sortGroup - right.sortGroup || bySort || left.sourceIndex - right.sourceIndex
}

const inCatalogOrder = (models: ModelCatalogEntry[]) =>
  models.sort(compareClientConfigModelCatalogEntries).map((model, catalogOrder) => ({ ...model, catalogOrder }))

const LIST_NAMES = ['models', 'list', 'records', 'items', 'rows']
const findFilledList = (record: UnknownRecord) =>
  LIST_NAMES.map((name) => record[name]).find((list): list is unknown[] => Array.isArray(list) && list.length > 0)

function findEntries(payload: unknown): unknown[] {
  if (Array.isArray(payload)) return payload
  if (!isRecord(payload)) return []
  if (!['', '0', '200'].includes(readText(payload.code)))
    throw new Error(readFirstText(payload.message, payload.msg) || '获取平台模型配置失败')
  const own = findFilledList(payload)
  if (own) return own
  const { data } = payload
  return Array.isArray(data) ? data : isRecord(data) ? (findFilledList(data) ?? []) : []
}

function readSyncTime(payload: unknown, now: number): number {
  const { syncedAt, updatedAt, timestamp } = isRecord(payload) ? payload : {}
  const time = [syncedAt, updatedAt, timestamp].map(Number).find(Boolean) ?? 0
  if (!Number.isFinite(time) || time <= 0) return now
  return time < EARLIEST_MILLISECONDS ? time * 1000 : time
}

/** Reads whatever a catalogue comes in: an answer of the service, the page's copy, the stored file. Fails on an answer that tells an error. */
export function normalizeClientConfigModelsCatalogPayload(
  payload: unknown,
  type?: unknown,
  now = Date.now(),
): ModelCatalog {
  const modelType = normalizeClientConfigModelType(type)
  const models = new Map<string, ModelCatalogEntry>()
  for (const [index, source] of findEntries(payload).entries()) {
    const model = normalizeRemoteClientConfigModelEntry(source, index, modelType)
    if (model && !models.has(model.id)) models.set(model.id, model)
  }
  return { modelType, syncedAt: readSyncTime(payload, now), models: inCatalogOrder([...models.values()]) }
}

const numberOr = (value: unknown, fallback: number) =>
  typeof value === 'number' && Number.isFinite(value) ? value : fallback

/** Entries of a stored catalogue, put in order once more. Here a missing discount is null. */
export function normalizeAgentModelCatalogEntries(catalog: unknown): ModelCatalogEntry[] {
  const entries = readList(Array.isArray(catalog) ? catalog : readRecord(catalog).models).filter(isRecord)
  const models = entries.map((entry, index): ModelCatalogEntry => {
    const { multiplier, discount, texts } = pickExtras(entry)
    return {
      id: readText(entry.id),
      label: readFirstText(entry.label, entry.name, entry.id),
      description: readText(entry.description),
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
