import type { ModelCatalog, ModelCatalogEntry } from '#bridge/config.ts'
import { readFirstText, readList, readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { request } from '../request.ts'
import { readModelInputKinds } from '../stores/userRecord.ts'
import type { ModelInputKind } from '../stores/userRecord.ts'
import { unwrapResult } from './envelope.ts'

/** What the maker configures for every client. The model list comes in loosely agreed shapes; one catalogue is made of it here. */

export const DEFAULT_MODEL_CONTEXT_WINDOW = 200_000
export const DEFAULT_MODEL_MAX_TOKENS = 50_000

export type AvatarPreset = { title: string; url: string }

export async function fetchClientConfigModels(modelType = 'text'): Promise<ModelCatalog> {
  const type = normalizeModelType(modelType)
  return normalizeClientConfigModelsPayload(await request.get('/api/client-config/models', { params: { modelType: type } }), type)
}

export async function fetchAvatarPresets(presetType = 'user'): Promise<AvatarPreset[]> {
  const type = presetType.trim().toLowerCase() === 'agent' ? 'agent' : 'user'
  const answer = await request.get('/api/client-config/avatar-presets', { params: { type } })
  return readList(Array.isArray(answer) ? answer : unwrapResult(answer, '获取头像列表失败'))
    .map(readRecord)
    .map(({ title, url }) => ({ title: readText(title), url: readText(url) }))
    .filter(({ url }) => url !== '')
}

/** For `applyClientConfig` of the user store, and for the readers of further fields. */
export const syncClientConfig = async () => unwrapResult(await request.get('/api/client-config/sync'), '同步客户端配置失败')

export const fetchReferralRewardConfig = async () =>
  unwrapResult(await request.get('/api/client-config/referral-reward'), '获取邀请奖励配置失败')

const normalizeModelType = (type: string): string => type.trim().toLowerCase() || 'text'

const LIST_KEYS = ['models', 'list', 'records', 'items', 'rows']
const findFilledList = (record: UnknownRecord): unknown[] =>
  LIST_KEYS.map((key) => record[key]).find((value): value is unknown[] => Array.isArray(value) && value.length > 0) ?? []

export function extractClientConfigModelEntries(payload: unknown): unknown[] {
  if (Array.isArray(payload)) return payload
  const { code, message, msg, data } = readRecord(payload)
  if (!['', '0', '200'].includes(String(code ?? '').trim())) throw new Error(readFirstText(message, msg) || '获取模型配置失败')
  const own = findFilledList(readRecord(payload))
  if (own.length > 0) return own
  return Array.isArray(data) ? data : findFilledList(readRecord(data))
}

export function normalizeClientConfigModelsPayload(payload: unknown, modelType = 'text'): ModelCatalog {
  const type = normalizeModelType(modelType)
  const byId = new Map<string, Entry>()
  for (const [position, raw] of extractClientConfigModelEntries(payload).entries()) {
    const entry = normalizeClientConfigModelEntry(raw, type, position)
    if (entry && !byId.has(entry.id)) byId.set(entry.id, entry)
  }
  const models = [...byId.values()].sort(compareModelEntries).map((entry, catalogOrder) => ({ ...entry, catalogOrder }))
  return { modelType: type, syncedAt: Date.now(), models }
}

type Entry = Omit<ModelCatalogEntry, 'catalogOrder'>

/** The first of the keys that the record has a value for, be it empty. */
const pick = (record: UnknownRecord, ...keys: string[]): unknown => keys.map((key) => record[key]).find((value) => value != null)
const textOf = (value: unknown): string => (value ? readText(value) : '')

export function normalizeClientConfigModelEntry(raw: unknown, modelType = 'text', sourceIndex = 0): Entry | undefined {
  const model = readRecord(raw)
  const id = textOf(pick(model, 'id', 'modelId', 'modelID', 'modelName', 'name', 'code', 'value', 'model'))
  if (id === '') return undefined
  const multiplier = pick(model, 'multiplier', 'modelMultiplier', 'pointMultiplier', 'consumeMultiplier', 'billingMultiplier')
  const discount = normalizeModelDiscount(pick(model, 'discount', 'modelDiscount', 'discountRate', 'discountRatio', 'preferentialDiscount'))
  return {
    id,
    label: textOf(pick(model, 'label', 'displayName', 'title', 'name', 'modelLabel', 'modelName')) || id,
    description: textOf(pick(model, 'description', 'desc', 'summary', 'intro', 'introduction', 'providerName', 'vendorName')),
    input: resolveModelInput(model, modelType),
    reasoning: Boolean(pick(model, 'reasoning', 'supportsReasoning', 'reasoningSupported', 'thinking', 'supportThinking')),
    ...resolveModelLimits(model),
    ...normalizeModelSortState(pick(model, 'sort', 'sortNo', 'sortOrder', 'order', 'displayOrder', 'priority', 'rank', 'sequence', 'seq')),
    sourceIndex,
    ...(multiplier !== undefined && { multiplier: multiplier as number | string }),
    ...(discount !== undefined && { discount }),
  }
}

export const normalizeModelInput = readModelInputKinds

function resolveModelInput(model: UnknownRecord, modelType: string): ModelInputKind[] {
  const named = normalizeModelInput(pick(model, 'input', 'inputs', 'modelInput', 'modelInputs', 'modalities', 'modelModalities', 'capabilities'))
  if (named.length > 0) return named
  const seesImages = pick(model, 'supportsImage', 'modelSupportsImage', 'supportVision', 'supportsVision', 'vision', 'multimodal')
  if (typeof seesImages === 'boolean') return seesImages ? ['text', 'image'] : ['text']
  return modelType === 'text' ? ['text'] : []
}

/** "128k" is no count: reading it as 128 would leave a model without memory. */
function readLimit(value: unknown): number | undefined {
  const text = readText(value)
  const limit = Number(text)
  return /^\d+$/.test(text) && Number.isSafeInteger(limit) && limit > 0 ? limit : undefined
}

export function resolveModelLimits(raw: unknown): { contextWindow: number; maxTokens: number } {
  const model = readRecord(raw)
  const contextWindow = readLimit(pick(model, 'contextWindow', 'context_window', 'modelContextWindow', 'maxContextTokens', 'contextTokens'))
    ?? DEFAULT_MODEL_CONTEXT_WINDOW
  const maxTokens = readLimit(pick(model, 'maxTokens', 'max_tokens', 'modelMaxTokens', 'outputMaxTokens'))
  return { contextWindow, maxTokens: maxTokens && maxTokens <= contextWindow ? maxTokens : Math.min(DEFAULT_MODEL_MAX_TOKENS, contextWindow) }
}

/** The first number in a value, thousands separators aside. */
export function parseDecimalValue(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  const [digits] = /-?\d+(?:\.\d+)?/.exec(String(value ?? '').replaceAll(',', '')) ?? []
  return digits === undefined ? undefined : Number(digits)
}

/** A share of the full price. Servers write 0.85, 8.5 (of ten) or 85 (of a hundred) for the same discount. */
export function normalizeModelDiscount(value: unknown): number | undefined {
  const number = parseDecimalValue(value) ?? 0
  if (number <= 0) return undefined
  const scale = String(value).includes('%') || number > 10 ? 100 : number > 1 ? 10 : 1
  return Math.round(Math.min(number / scale, 1) * 10_000) / 10_000
}

export function normalizeModelSortState(value: unknown): Pick<Entry, 'sort' | 'sortGroup'> {
  const text = String(value ?? '').trim()
  if (text === '') return { sort: null, sortGroup: 1 }
  const number = Number.parseInt(text, 10)
  return { sort: Number.isNaN(number) ? null : number, sortGroup: number > 0 ? 0 : 2 }
}

/** Numbered models first, then those without a number, then those that a zero or negative number sends to the end. */
export function compareModelEntries(left: Partial<Entry>, right: Partial<Entry>): number {
  const { sortGroup: group = 1 } = left
  const byGroup = group - (right.sortGroup ?? 1)
  if (byGroup !== 0) return byGroup
  const bySort = group === 0 ? (left.sort ?? Number.MAX_SAFE_INTEGER) - (right.sort ?? Number.MAX_SAFE_INTEGER) : 0
  return bySort || (left.sourceIndex ?? 0) - (right.sourceIndex ?? 0)
}
