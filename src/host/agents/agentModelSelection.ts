import type { AgentModelOption, AgentModelOptions, AgentModelSelection } from '#bridge/config.ts'
import { resolveAgentByIdOrThrow } from './registry.ts'
import { updateAgentMainSession, type SessionOwner } from '../gateway/sessionStore.ts'
import { patiently } from '../core/heldFiles.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { laterSteps } from '../core/laterSteps.ts'
import {
  buildConfiguredProviderCatalogModels,
  collectConfiguredModelIdsForProvider,
  filterProviderModelsByRegisteredIds,
  invalidateAgentModelOptionsCache,
  listConfiguredAgentModels,
} from '../config/agentModelCatalog.ts'
import { ensureRuntimeAgentConfigEntry } from '../config/bootstrap.ts'
import {
  buildProviderModelRecordFromCatalogEntry,
  composeConfiguredModelRef,
  DEFAULT_PROVIDER_API,
  isUserCustomModelProvider,
  resolveConfigModelPrimaryValue,
  sanitizeAgentDefaultModelEntry,
  sanitizeAgentDefaultModelsMap,
  setConfigModelPrimaryValue,
  splitConfiguredModelRef,
  type ProviderModelRecord,
} from '../config/modelRecords.ts'
import { normalizePositiveModelLimit } from '#shared/models/catalogue.ts'
import { applyWindowsDiriDuzuChatPerformanceConfig } from '../config/policies.ts'
import {
  findAgentConfigEntry,
  loadDiriDuzuRuntimeConfig,
  repairRuntimeConfig,
  updateRuntimeConfig,
} from '../config/runtimeConfig.ts'
import {
  createEdit,
  firstTextOf,
  memberOf,
  readSection,
  recordsOf,
  textOf,
  type JsonRecord,
  type RuntimeConfig,
} from '../config/values.ts'

/**
 * An agent's model comes from three places: the default, the agent's own entry, and its main chat session in the store
 * that the gateway keeps. Whoever reads the choice also repairs it: a model that is gone would fail at the next message.
 */

/** The page has the catalogue refreshed. Whoever asks about one agent is shown that, and must not wait for the service. */
const OFFERED = { anyAge: true }

type Options = Map<string, AgentModelOption>
const optionsByRef = (catalog: AgentModelOptions): Options =>
  new Map(catalog.models.map((option) => [option.fullModelId || option.value, option]))

const firstRefOf = (options: Options) => options.keys().next().value ?? ''
const contextWindowOf = (options: Options, ref: string) => normalizePositiveModelLimit(options.get(ref)?.contextWindow)

// The gateway's configuration

export function resolveConfiguredProviderModel(config: unknown, ref: unknown) {
  const { providerId, modelId } = splitConfiguredModelRef(ref)
  const provider = memberOf(readSection(config, 'models').providers, providerId)
  if (!isPlainObject(provider)) return { providerId, modelId, provider: null, model: null }
  return {
    providerId,
    modelId,
    provider,
    model: recordsOf(provider.models).find((model) => textOf(model.id) === modelId) ?? null,
  }
}

/** The provider's models with the wanted one brought up to date. */
export function buildAgentModelPayloadForRef(config: unknown, ref: unknown, options: Options) {
  const { providerId, modelId, provider } = resolveConfiguredProviderModel(config, ref)
  if (providerId === '' || modelId === '') throw new Error('模型标识不正确')
  if (!provider) throw new Error(`未找到模型提供方：${providerId}`)
  const registered = collectConfiguredModelIdsForProvider(config, providerId)
  const previousModels =
    isUserCustomModelProvider(provider, providerId) && registered.size > 0
      ? filterProviderModelsByRegisteredIds(provider.models, registered, [modelId])
      : recordsOf(provider.models)
  const template = previousModels.find((model) => textOf(model.id) === modelId)
  const fullModelId = composeConfiguredModelRef(providerId, modelId)
  const option = options.get(fullModelId)
  const api = textOf(provider.api) || DEFAULT_PROVIDER_API
  const modelRecord: ProviderModelRecord = {
    ...buildProviderModelRecordFromCatalogEntry(
      provider,
      {
        id: modelId,
        label: firstTextOf(option?.label, template?.name, modelId),
        input: option?.input.length ? option.input : template?.input,
        reasoning: option?.reasoning ?? template?.reasoning,
        contextWindow: option?.contextWindow ?? template?.contextWindow,
        maxTokens: option?.maxTokens ?? template?.maxTokens,
      },
      template,
    ),
    api,
  }
  const merged = buildConfiguredProviderCatalogModels({
    providerId,
    provider,
    api,
    previousModels,
    preferredModel: modelRecord,
  })
  return {
    providerId,
    modelId,
    fullModelId,
    provider,
    providerModels: merged.length > 0 ? merged : [modelRecord],
    modelRecord,
  }
}

/** Puts a reference among the models that the gateway knows, keeping what is set for it. Reduces all entries to what the gateway takes. */
export function registerDefaultModelRef(config: RuntimeConfig, ref: string): void {
  const edit = createEdit()
  const defaults = edit.section(config, 'agents', 'defaults')
  const models = sanitizeAgentDefaultModelsMap(defaults.models)
  edit.set(defaults, 'models', { ...models, [ref]: models[ref] ?? {} })
}

function registerProviderModel(config: RuntimeConfig, ref: string, options: Options): ProviderModelRecord {
  const payload = buildAgentModelPayloadForRef(config, ref, options)
  payload.provider.models = payload.providerModels
  registerDefaultModelRef(config, payload.fullModelId)
  return payload.modelRecord
}

export function ensureRuntimeConfigModelRef(config: RuntimeConfig, ref: unknown, options: Options): boolean {
  const wanted = textOf(ref)
  if (wanted === '') return false
  const record = registerProviderModel(config, wanted, options)
  const edit = createEdit()
  edit.set(edit.section(config, 'agents', 'defaults'), 'contextTokens', record.contextWindow)
  applyWindowsDiriDuzuChatPerformanceConfig(config, wanted)
  return true
}

export function pruneUnavailableAgentDefaultModelsMap(
  models: unknown,
  available: { size: number; has(ref: string): boolean },
) {
  const entries = Object.entries(sanitizeAgentDefaultModelsMap(models))
  const kept = entries.filter(([ref]) => available.size === 0 || available.has(ref))
  return {
    models: Object.fromEntries(kept),
    changed: kept.length !== Object.keys(isPlainObject(models) ? models : {}).length,
  }
}

export function removeAgentDefaultModelRef(config: unknown, ref: unknown): boolean {
  const gone = textOf(ref)
  const defaults = readSection(config, 'agents', 'defaults')
  if (gone === '') return false
  const edit = createEdit()
  edit.remove(readSection(defaults, 'models'), gone)
  for (const setting of ['model', 'imageModel'])
    if (resolveConfigModelPrimaryValue(defaults[setting]) === gone) edit.remove(defaults, setting)
  return edit.changed
}

/** Moves every agent of a model to another, or back to the default when there is no next one. */
export function replaceRuntimeAgentModelRef(
  config: unknown,
  previousRef: unknown,
  nextRef: unknown,
  contextTokens?: unknown,
): boolean {
  const previous = textOf(previousRef)
  const next = textOf(nextRef)
  if (previous === '' || previous === next) return false
  const edit = createEdit()
  const size = normalizePositiveModelLimit(contextTokens)
  for (const entry of recordsOf(readSection(config, 'agents').list)) {
    if (resolveConfigModelPrimaryValue(entry.model) !== previous) continue
    if (next) edit.set(entry, 'model', next)
    else edit.remove(entry, 'model')
    if (next && size) edit.set(entry, 'contextTokens', size)
    else edit.remove(entry, 'contextTokens')
  }
  const models = readSection(config, 'agents', 'defaults', 'models')
  if (Object.hasOwn(models, previous)) {
    const moved = sanitizeAgentDefaultModelEntry(models[previous])
    edit.remove(models, previous)
    if (next) {
      const entry = sanitizeAgentDefaultModelEntry({ ...moved, ...sanitizeAgentDefaultModelEntry(models[next]) })
      edit.remove(models, next) // The key goes to the end of the map.
      edit.set(models, next, entry)
    }
  }
  return edit.changed
}

// The gateway's session store

export const listSessionOwners = (config: unknown): SessionOwner[] =>
  recordsOf(readSection(config, 'agents').list)
    .map(({ id, agentDir }) => ({ id: textOf(id), agentDir: textOf(agentDir) }))
    .filter(({ id }) => id !== '')

const sessionRefOf = (entry: JsonRecord) => composeConfiguredModelRef(entry.modelProvider, entry.model)

/** Without a reference the session follows its agent. */
function setSessionModel(entry: JsonRecord, ref: string, contextTokens: number): JsonRecord {
  const { providerId, modelId } = splitConfiguredModelRef(ref)
  const fields = { modelProvider: providerId, model: modelId, contextTokens }
  for (const [name, value] of Object.entries(fields)) {
    if (value) entry[name] = value
    else delete entry[name]
  }
  return entry
}

export async function updateAgentSessionModelRef(
  agent: SessionOwner,
  previousRef: unknown,
  nextRef: unknown,
  contextTokens?: unknown,
): Promise<boolean> {
  const previous = textOf(previousRef)
  const next = textOf(nextRef)
  if (previous === '' && next === '') return false
  const parts = splitConfiguredModelRef(next)
  if (next !== '' && (parts.providerId === '' || parts.modelId === '')) return false
  return (
    (await patiently(() =>
      updateAgentMainSession(agent, (entry) =>
        previous !== '' && sessionRefOf(entry) !== previous
          ? undefined
          : setSessionModel(entry, next, normalizePositiveModelLimit(contextTokens)),
      ),
    )) !== undefined
  )
}

// Reading, with repair

function repairDefaults(config: RuntimeConfig, options: Options): boolean {
  const edit = createEdit()
  const readDefaults = () => readSection(config, 'agents', 'defaults')
  const setRef = (setting: string, ref: string) => {
    const defaults = edit.section(config, 'agents', 'defaults')
    if (ref) edit.set(defaults, setting, setConfigModelPrimaryValue(defaults[setting], ref))
    else edit.remove(defaults, setting)
  }
  const current = resolveConfigModelPrimaryValue(readDefaults().model)
  const next = options.has(current) ? current : firstRefOf(options)
  if (next !== current) {
    setRef('model', next)
    try {
      ensureRuntimeConfigModelRef(config, next, options)
    } catch {
      // The new default stands all the same: it is one of the models on offer.
    }
  }
  const imageModel = resolveConfigModelPrimaryValue(readDefaults().imageModel)
  if (imageModel !== '' && !options.has(imageModel)) setRef('imageModel', next)
  const registered = pruneUnavailableAgentDefaultModelsMap(readDefaults().models, options)
  if (registered.changed) edit.set(readDefaults(), 'models', registered.models)
  return edit.changed
}

function repairAgentEntry(config: RuntimeConfig, agentId: string, options: Options): boolean {
  const entry = findAgentConfigEntry(config, agentId)
  if (!entry) return false
  const edit = createEdit()
  const own = resolveConfigModelPrimaryValue(entry.model)
  if (own === '' || !options.has(own)) {
    if (own !== '') edit.remove(entry, 'model')
    edit.remove(entry, 'contextTokens')
    return edit.changed
  }
  const contextWindow = contextWindowOf(options, own)
  if (contextWindow) edit.set(entry, 'contextTokens', contextWindow)
  return edit.changed
}

/** The session's model after the repair, and whether the store had to be written. */
function repairSession(agent: SessionOwner, config: RuntimeConfig, options: Options) {
  let sessionModel = ''
  const repaired = updateAgentMainSession(
    agent,
    (entry) => {
      const storedRef = sessionRefOf(entry)
      sessionModel = options.has(storedRef) ? storedRef : ''
      const contextTokens = contextWindowOf(options, sessionModel || ownRefOf(config, agent.id) || defaultRefOf(config))
      const isRight = storedRef === sessionModel && normalizePositiveModelLimit(entry.contextTokens) === contextTokens
      return isRight ? undefined : setSessionModel(entry, sessionModel, contextTokens)
    },
    config,
  )
  return { sessionModel, sessionUpdated: repaired !== undefined }
}

const defaultRefOf = (config: unknown) =>
  resolveConfigModelPrimaryValue(readSection(config, 'agents', 'defaults').model)
const ownRefOf = (config: unknown, agentId: string) =>
  resolveConfigModelPrimaryValue(findAgentConfigEntry(config, agentId)?.model)

/** Drops or replaces every stored choice of an agent that names a model no longer on offer. */
async function sanitizeStoredAgentModelSelectionState(agent: SessionOwner, catalog: AgentModelOptions) {
  const options = optionsByRef(catalog)
  const runtimeConfigChanged = repairRuntimeConfig((current) => {
    const areDefaultsRepaired = repairDefaults(current, options)
    return repairAgentEntry(current, agent.id, options) || areDefaultsRepaired
  })
  if (runtimeConfigChanged) invalidateAgentModelOptionsCache()
  const config = loadDiriDuzuRuntimeConfig()
  const session = await patiently(() => repairSession(agent, config, options))
  return {
    defaultModel: defaultRefOf(config),
    configuredModel: ownRefOf(config, agent.id),
    ...session,
    runtimeConfigChanged,
  }
}

/** Which of the three places decides. */
function resolveModelSelection(
  agentId: string,
  models: Pick<AgentModelSelection, 'defaultModel' | 'configuredModel' | 'sessionModel'>,
): AgentModelSelection {
  const { defaultModel, configuredModel, sessionModel } = models
  const isSessionsOwn = sessionModel && sessionModel !== defaultModel && sessionModel !== configuredModel
  const isAgentsOwn = configuredModel && configuredModel !== defaultModel
  const agentSource = isAgentsOwn ? 'agent' : 'default'
  const source = isSessionsOwn ? 'session' : agentSource
  return {
    agentId,
    defaultModel,
    configuredModel,
    sessionModel,
    selectedModel: { session: sessionModel, agent: configuredModel, default: '' }[source],
    effectiveModel: sessionModel || configuredModel || defaultModel,
    source,
  }
}

export async function getAgentModelSelectionState(agentId: unknown): Promise<AgentModelSelection> {
  const agent = await resolveAgentByIdOrThrow(agentId)
  const catalog = await listConfiguredAgentModels(OFFERED)
  return resolveModelSelection(agent.id, await sanitizeStoredAgentModelSelectionState(agent, catalog))
}

/** The same repair for all agents in one save, after the models of the account have changed. */
export async function reconcileStoredAgentModelSelections(given: { catalog?: AgentModelOptions } = {}) {
  const options = optionsByRef(given.catalog ?? (await listConfiguredAgentModels({ force: true })))
  let runtimeConfigChangedCount = 0
  repairRuntimeConfig((config) => {
    const agents = listSessionOwners(config)
    const areDefaultsRepaired = agents.length > 0 && repairDefaults(config, options)
    // A repair of the defaults counts as the first agent's.
    runtimeConfigChangedCount = agents.filter(
      ({ id }, at) => repairAgentEntry(config, id, options) || (at === 0 && areDefaultsRepaired),
    ).length
    return runtimeConfigChangedCount > 0
  })
  if (runtimeConfigChangedCount > 0) invalidateAgentModelOptionsCache()
  const config = loadDiriDuzuRuntimeConfig()
  let sessionUpdatedCount = 0
  for (const agent of listSessionOwners(config))
    if ((await patiently(() => repairSession(agent, config, options))).sessionUpdated) sessionUpdatedCount++
  return { runtimeConfigChangedCount, sessionUpdatedCount }
}

// Choosing

/** Gives an agent a model; an empty one, or the default's own, takes the agent back to the default. */
export async function setAgentModelSelection(choice: { agentId?: unknown; model?: unknown }) {
  const options = optionsByRef(await listConfiguredAgentModels(OFFERED))
  // Asked last: an agent that was deleted meanwhile must not come back.
  const agent = await resolveAgentByIdOrThrow(choice.agentId)
  const {
    changed: runtimeConfigChanged,
    result: { isDefault, target, contextWindow },
  } = updateRuntimeConfig((config) => {
    const entry = ensureRuntimeAgentConfigEntry(config, agent)!
    const configuredDefault = defaultRefOf(config)
    const defaultModel = options.has(configuredDefault) ? configuredDefault : firstRefOf(options)
    const requested = textOf(choice.model)
    const isDefault = requested === '' || requested === defaultModel
    const target = isDefault ? defaultModel : requested
    if (target === '') throw new Error('默认模型缺失，暂时无法切换')
    if (!options.has(target)) throw new Error('所选模型已不可用，请刷新后重试')

    const { contextWindow } = registerProviderModel(config, target, options)
    applyWindowsDiriDuzuChatPerformanceConfig(config, target)
    if (isDefault) {
      delete entry.model
      delete entry.contextTokens
    } else Object.assign(entry, { model: target, contextTokens: contextWindow })
    return { isDefault, target, contextWindow }
  })

  const session = await patiently(() =>
    updateAgentMainSession(agent, (entry) => setSessionModel(entry, isDefault ? '' : target, contextWindow)),
  )
  laterSteps.invalidateAgentChatCache(agent.id)
  invalidateAgentModelOptionsCache()
  return {
    ...(await getAgentModelSelectionState(agent.id)),
    runtimeConfigChanged,
    sessionUpdated: session !== undefined,
    modelsJsonPath: '',
    label: options.get(target)?.label || splitConfiguredModelRef(target).modelId,
  }
}
