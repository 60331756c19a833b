/*
 * Turns loosely typed provider and model settings into stable ids, complete model records and
 * clean references. An address becomes a provider id, and the address also helps to decide which
 * inputs a model is given. A record starts from a template, and the computed members are then laid
 * over it, so the order of the spreads decides who wins. The catalogue path goes through the plain
 * builder first and afterwards replaces the members that a catalogue knows better. Nothing here
 * keeps state between calls or writes to its arguments; wrong or missing input mostly leads to a
 * default or an empty text.
 */
import { createHash } from 'node:crypto'
import type { CustomModelProtocol } from '#bridge/config.ts'
import {
  inferAgentModelInput,
  inferAgentModelReasoning,
  normalizeModelInputCapabilities,
  resolveDesiredModelLimits,
  type ModelInput,
} from '#shared/models/catalogue.ts'
import { LEGACY_DIRIDUZU_PROVIDER_BASE_URLS } from '#shared/buildSettings.ts'
import { resolveExpectedDiriDuzuProviderBaseUrl, stripTrailingSlashes } from '../core/makerService.ts'
import { cloneJsonObject, isPlainObject } from '../core/stateFiles.ts'
import { firstTextOf, textOf, type JsonRecord } from './values.ts'

/** The gateway's id of the provider that came before the present one. */
const LEGACY_DIRIDUZU_PROVIDER_IDS = ['custom-quelvar-tovenik-net']
export const DEFAULT_PROVIDER_API = 'openai-completions'

/**
 * The `satisfies` clause makes the compiler demand an entry for each protocol, while `as const`
 * keeps the literal types.
 */
export const CUSTOM_MODEL_PROTOCOLS = {
  openai: { value: 'openai', label: 'OpenAI兼容协议', providerApi: 'openai-completions' },
  anthropic: { value: 'anthropic', label: 'Anthropic兼容协议', providerApi: 'anthropic-messages' },
} as const satisfies Record<CustomModelProtocol, { value: CustomModelProtocol; label: string; providerApi: string }>

/** A model of a provider, as the gateway's configuration holds it. Other members are carried along. */
export type ProviderModelRecord = JsonRecord & {
  id: string
  name: string
  reasoning: boolean
  input: ModelInput[]
  cost: JsonRecord
  contextWindow: number
  maxTokens: number
}

// Addresses and provider ids

export const normalizeApiBaseUrl = stripTrailingSlashes

export const isLegacyDiriDuzuProviderId = (providerId: unknown) =>
  LEGACY_DIRIDUZU_PROVIDER_IDS.includes(textOf(providerId))
/**
 * Both sides are normalized before they are compared, so a listed address matches however its end
 * is written.
 */
export const isLegacyDiriDuzuProviderBaseUrl = (baseUrl: unknown) =>
  LEGACY_DIRIDUZU_PROVIDER_BASE_URLS.some((legacy) => normalizeApiBaseUrl(legacy) === normalizeApiBaseUrl(baseUrl))

/**
 * Runs of other characters become one hyphen, and hyphens at the ends go: `A.B_c` gives `a-b-c`. A
 * text without ASCII letters or digits gives an empty string, which callers must expect.
 */
const toIdPart = (text: string) =>
  text
    .replace(/[^a-z0-9]+/gi, '-')
    .replace(/^-+|-+$/g, '')
    .toLowerCase()

/** Host and port name the provider; its path plays no part. */
export function deriveCustomProviderId(baseUrl: unknown): string {
  const address = normalizeApiBaseUrl(baseUrl)
  // `URL.parse` returns null for an unreadable address instead of throwing, so half-typed input
  // still gets an id from its plain text below.
  const url = address === '' ? null : URL.parse(address)
  // The port is empty when it is the scheme's default, and the filter then drops it. Host `a.b`
  // with port 8080 gives `a-b-8080`, with the default port `a-b`.
  const name = url
    ? [toIdPart(url.hostname), url.port].filter(Boolean).join('-')
    : toIdPart(address.replace(/^https?:\/\//i, ''))
  return `custom-${name || 'provider'}`
}

/**
 * A match anywhere in the text is enough, so `anthropic-messages` counts as well; anything else,
 * blank included, falls back to `openai`.
 */
const normalizeCustomModelProtocol = (value: unknown): CustomModelProtocol =>
  /anthropic|claude/i.test(textOf(value)) ? 'anthropic' : 'openai'
export const resolveCustomModelProtocolMeta = (value: unknown) =>
  CUSTOM_MODEL_PROTOCOLS[normalizeCustomModelProtocol(value)]

export function resolveCustomModelProtocolFromProvider(provider: unknown): CustomModelProtocol {
  if (!isPlainObject(provider)) return 'openai'
  const named = firstTextOf(provider.apiProtocol, provider.protocol)
  // A named protocol outranks `api`: a provider with protocol `openai` and api
  // `anthropic-messages` is `openai`. `api` is asked when neither name holds text.
  return named ? normalizeCustomModelProtocol(named) : /anthropic/i.test(textOf(provider.api)) ? 'anthropic' : 'openai'
}

/** A provider that the user added, told apart by its id or address: the marks exist in memory only. */
export function isUserCustomModelProvider(provider: unknown, providerId: unknown = ''): boolean {
  if (!isPlainObject(provider)) return false
  if (textOf(providerId).startsWith('user-') || provider.custom === true) return true
  if (textOf(provider.source) === 'user-custom' || textOf(provider.providerType) === 'custom') return true
  // Without a mark the address decides: one that is neither a legacy nor the expected platform
  // address counts as the user's. A provider without any address does not.
  const baseUrl = normalizeApiBaseUrl(provider.baseUrl)
  return (
    baseUrl !== '' && !isLegacyDiriDuzuProviderBaseUrl(baseUrl) && baseUrl !== resolveExpectedDiriDuzuProviderBaseUrl()
  )
}

/** One endpoint with two keys or protocols makes two providers. */
export function deriveAgentCustomProviderId(
  baseUrl: unknown,
  protocol: unknown = 'openai',
  apiKey: unknown = '',
): string {
  const address = normalizeApiBaseUrl(baseUrl)
  const { value } = resolveCustomModelProtocolMeta(protocol)
  // The readable part of the id leaves out path and key, so the digest has to tell them apart.
  // Protocol, address and key are joined in a fixed order; changing that order, the separator or
  // the length gives the same provider a different id.
  const digest = createHash('sha1')
    .update([value, address, textOf(apiKey)].join('\n'))
    .digest('hex')
    .slice(0, 10)
  // For host `a.b`, port 8080 and `openai` this yields `user-openai-a-b-8080-` and ten hex digits.
  return `user-${value}-${deriveCustomProviderId(address).replace(/^custom-/, '')}-${digest}`
}

// What a model can take, and how much

export type DesiredInput = {
  modelInput?: unknown
  supportsImage?: unknown
  templateInput?: unknown
  apiBaseUrl?: unknown
}

/** Models of the platform take images unless somebody says otherwise. */
export function resolveDesiredModelInput({
  modelInput,
  supportsImage,
  templateInput,
  apiBaseUrl,
}: DesiredInput): ModelInput[] {
  // The first source with an answer wins: the explicit list, then the image flag, then the
  // template.
  const wanted = normalizeModelInputCapabilities(modelInput)
  if (wanted.length > 0) return wanted
  // The type check lets an explicit `false` count as an answer, while a missing flag falls through
  // to the template.
  if (typeof supportsImage === 'boolean') return supportsImage ? ['text', 'image'] : ['text']
  const template = normalizeModelInputCapabilities(templateInput)
  const isPlatform = normalizeApiBaseUrl(apiBaseUrl) === resolveExpectedDiriDuzuProviderBaseUrl()
  // A template of text alone is not taken as a refusal on the platform: `['text']` becomes text
  // and image there, but stays `['text']` at another address.
  if (isPlatform && (template.length === 0 || template.join() === 'text')) return ['text', 'image']
  return template.length > 0 ? template : ['text']
}

// Records

export type ModelOptions = Omit<DesiredInput, 'templateInput'> & { contextWindow?: unknown; maxTokens?: unknown }

/**
 * The template comes first in the literal, so its unknown members survive while id, name and
 * limits are replaced. Its own limits are not passed to the resolver, which sees `options` alone.
 * A template's `cost` record is shared, not copied.
 */
export function buildProviderModelRecord(
  modelName: unknown,
  template: unknown = {},
  options: ModelOptions = {},
): ProviderModelRecord {
  const id = textOf(modelName)
  const base = isPlainObject(template) ? template : {}
  return {
    ...base,
    id,
    name: `${id} (Custom Provider)`,
    reasoning: base.reasoning === true,
    input: resolveDesiredModelInput({ ...options, templateInput: base.input }),
    cost: isPlainObject(base.cost) ? base.cost : { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    ...resolveDesiredModelLimits(options),
  }
}

/** What a catalogue, or a provider's own list, tells of a model. */
export type ModelDescription = {
  id?: unknown
  label?: unknown
  name?: unknown
  input?: unknown
  reasoning?: unknown
  contextWindow?: unknown
  maxTokens?: unknown
}

/**
 * Unlike `||`, this accepts `false` as an answer, so an entry's `false` beats a template's `true`.
 */
const firstBooleanOf = (...values: unknown[]) =>
  values.find((value) => typeof value === 'boolean') as boolean | undefined

export function buildProviderModelRecordFromCatalogEntry(
  provider: unknown,
  entry: ModelDescription,
  template: unknown = {},
): ProviderModelRecord {
  const id = textOf(entry.id)
  const known = isPlainObject(template) ? template : {}
  const input =
    Array.isArray(entry.input) && entry.input.length > 0 ? (entry.input as ModelInput[]) : inferAgentModelInput(id)
  const record = buildProviderModelRecord(id, known, {
    apiBaseUrl: isPlainObject(provider) ? provider.baseUrl : '',
    modelInput: input,
    contextWindow: entry.contextWindow,
    maxTokens: entry.maxTokens,
  })
  record.name = firstTextOf(entry.label, entry.name, known.name, id)
  // `known.reasoning` is asked rather than `record.reasoning`, because the builder has already
  // turned a missing value into `false` and the inference by id would never run.
  record.reasoning = firstBooleanOf(entry.reasoning, known.reasoning) ?? inferAgentModelReasoning(id)
  // Puts back the list as chosen above, in place of what the builder made of it.
  record.input = input
  return record
}

// References: "<provider>/<model>"

/** A model setting is a reference, or a record whose `primary` holds it. */
export const resolveConfigModelPrimaryValue = (setting: unknown): string =>
  textOf(isPlainObject(setting) ? setting.primary : setting)

/**
 * A blank reference clears the setting to an empty text. Otherwise a plain text setting becomes a
 * record, and a record keeps its other members beside the new `primary`.
 */
export const setConfigModelPrimaryValue = (setting: unknown, ref: unknown): JsonRecord | '' =>
  textOf(ref) === '' ? '' : { ...(isPlainObject(setting) ? setting : {}), primary: textOf(ref) }

/** Model ids may hold slashes themselves, provider ids never. */
export function splitConfiguredModelRef(ref: unknown): { providerId: string; modelId: string } {
  const text = textOf(ref)
  // The first slash divides: `a/b/c` gives provider `a` and model `b/c`. With no slash, or one at
  // the very start, the whole text is the model id.
  const slash = text.indexOf('/')
  return slash > 0
    ? { providerId: text.slice(0, slash).trim(), modelId: text.slice(slash + 1).trim() }
    : { providerId: '', modelId: text }
}

export function composeConfiguredModelRef(providerId: unknown, modelId: unknown): string {
  const parts = [textOf(providerId), textOf(modelId)]
  // Half a reference is never built: if either part is blank the result is empty.
  return parts.includes('') ? '' : parts.join('/')
}

export type DefaultModelEntry = { alias?: string; params?: JsonRecord; streaming?: boolean }

/** The gateway refuses any other member. The order counts, since saves compare texts. */
export function sanitizeAgentDefaultModelEntry(entry: unknown): DefaultModelEntry {
  if (!isPlainObject(entry)) return {}
  const alias = textOf(entry.alias)
  return {
    ...(alias === '' ? {} : { alias }),
    ...(isPlainObject(entry.params) ? { params: cloneJsonObject(entry.params) } : {}),
    ...(typeof entry.streaming === 'boolean' ? { streaming: entry.streaming } : {}),
  }
}

/**
 * Keys that become equal after trimming collapse into one, and the later entry wins.
 */
export const sanitizeAgentDefaultModelsMap = (models: unknown): Record<string, DefaultModelEntry> =>
  Object.fromEntries(
    Object.entries(isPlainObject(models) ? models : {})
      .map(([ref, entry]) => [ref.trim(), sanitizeAgentDefaultModelEntry(entry)] as const)
      .filter(([ref]) => ref !== ''),
  )
