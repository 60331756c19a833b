/*
 * Puts a user's own model into the runtime configuration, edits it or takes it out, and keeps the
 * agents and sessions that refer to it in step. Setting and deleting both check the request,
 * change the configuration in one updateRuntimeConfig callback, move session references, then drop
 * caches and read the selection afresh. Sessions come after the configuration because their owners
 * are listed from the changed one. A model is addressed by a ref made of provider id and model id;
 * the provider id is derived from address, protocol and key, so an edit of these can give the
 * model a new ref.
 */
import type { AgentModelSelection, CustomModel, EditedModel } from '#bridge/config.ts'
import { resolveAgentByIdOrThrow } from './registry.ts'
import { runsReplacedRuntime } from '../gateway/servedAccount.ts'
import type { SessionOwner } from '../gateway/sessionStore.ts'
import { startGateway } from '../gateway/startRequest.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { laterSteps } from '../core/laterSteps.ts'
import {
  collectConfiguredModelIdsForProvider,
  filterProviderModelsByRegisteredIds,
  invalidateAgentModelOptionsCache,
} from '../config/agentModelCatalog.ts'
import {
  getAgentModelSelectionState,
  listSessionOwners,
  registerDefaultModelRef,
  removeAgentDefaultModelRef,
  replaceRuntimeAgentModelRef,
  resolveConfiguredProviderModel,
  updateAgentSessionModelRef,
} from './agentModelSelection.ts'
import { ensureRuntimeAgentConfigEntry, type AgentSeed } from '../config/bootstrap.ts'
import {
  buildProviderModelRecord,
  composeConfiguredModelRef,
  CUSTOM_MODEL_PROTOCOLS,
  deriveAgentCustomProviderId,
  isUserCustomModelProvider,
  normalizeApiBaseUrl,
  resolveCustomModelProtocolFromProvider,
  resolveCustomModelProtocolMeta,
  type ProviderModelRecord,
} from '../config/modelRecords.ts'
import { listOfficeModelHosts } from '../config/officeModels.ts'
import { applyWindowsDiriDuzuChatPerformanceConfig } from '../config/policies.ts'
import { updateRuntimeConfig } from '../config/runtimeConfig.ts'
import {
  createEdit,
  firstTextOf,
  readSection,
  recordsOf,
  textOf,
  type JsonRecord,
  type RuntimeConfig,
} from '../config/values.ts'

/**
 * Returns the normalised text, not the parsed URL, which serves for checking alone. A text such as
 * "localhost:8080" does parse, with "localhost:" as its scheme, and is therefore turned down by
 * the http/https check rather than by the format check.
 */
export function normalizeCustomModelBaseUrlOrThrow(rawAddress: unknown): string {
  const address = normalizeApiBaseUrl(rawAddress)
  if (address === '') throw new Error('接口地址不能为空')
  const url = URL.parse(address)
  if (!url) throw new Error('接口地址格式不正确')
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new Error('接口地址仅支持 http 或 https')
  return address
}

export type CustomModelFields = {
  providerApi: string
  apiBaseUrl: string
  displayName?: unknown
  supportsImage?: unknown
  contextWindow?: unknown
  maxTokens?: unknown
}

/** An edit keeps what the model's record held before, apart from the limits: those are the request's alone. */
export function buildUserCustomModelRecord(
  modelName: unknown,
  provider: { models?: unknown },
  fields: CustomModelFields,
): ProviderModelRecord {
  const id = textOf(modelName)
  // Looked up by id in the provider passed in: a model that gets a new id or provider starts
  // without its old name, unless that provider already holds one of the same id.
  const previous = recordsOf(provider.models).find((model) => textOf(model.id) === id)
  const { apiBaseUrl, contextWindow, maxTokens } = fields
  return {
    ...buildProviderModelRecord(id, previous, {
      apiBaseUrl,
      modelInput: fields.supportsImage === true ? ['text', 'image'] : ['text'],
      contextWindow,
      maxTokens,
    }),
    name: firstTextOf(fields.displayName, previous?.name, id),
    api: fields.providerApi,
  }
}

/**
 * The former refs come first, because a request can carry the new ref as well and the edit has to
 * find the model as it is stored. A request that adds a model must leave all of these empty, or
 * putCustomModel takes it for an edit.
 */
const editedRefOf = (request: EditedModel): string =>
  firstTextOf(request.previousModelRef, request.previousModel, request.modelRef, request.fullModelId, request.model)

function describeCustomModel(providerId: string, modelId: string, provider: JsonRecord): CustomModel {
  const { value, label } = CUSTOM_MODEL_PROTOCOLS[resolveCustomModelProtocolFromProvider(provider)]
  const fullModelId = composeConfiguredModelRef(providerId, modelId)
  return {
    providerId,
    fullModelId,
    modelId,
    apiBaseUrl: normalizeApiBaseUrl(provider.baseUrl),
    apiProtocol: value,
    protocolLabel: label,
  }
}

/** Takes a custom model out, in place, and its provider too when that has no other. */
export function removeCustomModelRefFromConfig(config: RuntimeConfig, ref: unknown): boolean {
  const { providerId, modelId, provider } = resolveConfiguredProviderModel(config, ref)
  if (!provider || !isUserCustomModelProvider(provider, providerId)) return false
  // Done before the list is searched: a ref whose model is no longer in its provider still stops
  // being the default, and that alone makes the result true.
  const wasDefault = removeAgentDefaultModelRef(config, ref)
  const models = recordsOf(provider.models)
  const rest = models.filter((model) => textOf(model.id) !== modelId)
  if (rest.length === models.length) return wasDefault
  if (rest.length > 0) provider.models = rest
  else delete readSection(config, 'models', 'providers')[providerId]
  return true
}

export type CustomModelChange = AgentModelSelection & {
  runtimeConfigChanged: boolean
  /**
   * After a deletion this covers all owners that were moved; after setting a model it tells of the
   * agent's own last update, not of those that moveSessions changed before.
   */
  sessionUpdated: boolean
  /**
   * Filled in by deletion. It counts session owners, one for each agent, not single sessions.
   */
  sessionUpdatedCount?: number
  label: string
  customModel: CustomModel
}

/**
 * The values are unchecked input. Where two fields mean the same, apiProtocol goes before protocol
 * and supportsImage before supportsVision.
 */
export type CustomModelWish = {
  [
    Field in
      | 'agentId'
      | 'apiBaseUrl'
      | 'modelName'
      | 'apiProtocol'
      | 'protocol'
      | 'apiKey'
      | 'supportsImage'
      | 'supportsVision'
      | 'displayName'
      | 'contextWindow'
      | 'maxTokens'
  ]?: unknown
} & EditedModel

/** The part of it that happens in the configuration, in place. */
function putCustomModel(
  config: RuntimeConfig,
  agent: AgentSeed,
  request: CustomModelWish,
  wanted: { baseUrl: string; modelName: string; value: string; providerApi: string },
) {
  const { baseUrl, modelName, value: protocol, providerApi } = wanted
  const entry = ensureRuntimeAgentConfigEntry(config, agent)
  if (!entry) throw new Error(`未找到智能体配置：${textOf(agent.id)}`)
  const edit = createEdit()
  const providers = edit.section(config, 'models', 'providers')
  const edited = resolveConfiguredProviderModel(config, editedRefOf(request))
  const editedRef = composeConfiguredModelRef(edited.providerId, edited.modelId)
  // An empty ref means an addition and passes; a ref that was given must lead to a provider of the
  // user's own.
  if (editedRefOf(request) !== '' && !isUserCustomModelProvider(edited.provider, edited.providerId))
    throw new Error('只能编辑自定义模型')
  // An edit may leave the key out and keeps the stored one. This has to be settled before the
  // provider id is derived, since the key is part of it.
  const apiKey = firstTextOf(request.apiKey, edited.provider?.apiKey)
  if (apiKey === '') throw new Error('API Key 不能为空')

  const providerId = deriveAgentCustomProviderId(baseUrl, protocol, apiKey)
  const ref = composeConfiguredModelRef(providerId, modelName)
  const previous = isPlainObject(providers[providerId]) ? providers[providerId] : {}
  const registered = collectConfiguredModelIdsForProvider(config, providerId)
  const kept = filterProviderModelsByRegisteredIds(
    previous.models,
    registered,
    registered.size > 0 ? [edited.modelId] : [],
  )
  // The ?? passes over null and undefined alone, so an explicit supportsImage of false wins over a
  // supportsVision of true.
  const record = buildUserCustomModelRecord(
    modelName,
    { models: kept },
    {
      providerApi,
      apiBaseUrl: baseUrl,
      displayName: request.displayName,
      supportsImage: request.supportsImage ?? request.supportsVision,
      contextWindow: request.contextWindow,
      maxTokens: request.maxTokens,
    },
  )
  // Other settings of the provider survive through the spread. The new record goes first and
  // replaces its namesake: with a and b kept and b edited, the list becomes new b, a.
  const provider = {
    ...previous,
    baseUrl,
    apiKey,
    api: providerApi,
    models: [record, ...kept.filter((model) => textOf(model.id) !== modelName)],
  }
  edit.set(providers, providerId, provider)

  registerDefaultModelRef(config, ref)
  replaceRuntimeAgentModelRef(config, editedRef, ref, record.contextWindow)
  // An edit that changes neither address, protocol, key nor name ends in the same ref; without
  // this check the model just written would be taken out again.
  if (editedRef !== ref) removeCustomModelRefFromConfig(config, editedRef)
  applyWindowsDiriDuzuChatPerformanceConfig(config, ref)
  Object.assign(entry, { model: ref, contextTokens: record.contextWindow })
  return { editedRef, ref, record, provider, providerId }
}

/**
 * Adds a model of the user's own and gives it to the agent. An edit under a new address or key makes a new provider;
 * whoever used the model before moves along.
 */
export async function setAgentCustomModelSelection(request: CustomModelWish): Promise<CustomModelChange> {
  if (textOf(request.agentId) === '') throw new Error('智能体标识不能为空')
  const baseUrl = normalizeCustomModelBaseUrlOrThrow(request.apiBaseUrl)
  const modelName = textOf(request.modelName)
  if (modelName === '') throw new Error('模型名称不能为空')
  const protocol = resolveCustomModelProtocolMeta(firstTextOf(request.apiProtocol, request.protocol))
  const agent = await resolveAgentByIdOrThrow(request.agentId)

  // The callback runs synchronously, so the agent is looked up and the plain fields are checked
  // before it.
  const {
    changed: runtimeConfigChanged,
    config,
    result,
  } = updateRuntimeConfig((config) => putCustomModel(config, agent, request, { baseUrl, modelName, ...protocol }))
  const { editedRef, ref, record, provider, providerId } = result

  // Runs for an edit even when the ref stayed the same, because the sessions are also given the
  // context window, which may have changed.
  if (editedRef !== '') await moveSessions(config, agent, editedRef, ref, record.contextWindow)
  // One inside the office: the gateway has to hear that its proxy is not for that.
  if (listOfficeModelHosts().length > 0 && runsReplacedRuntime()) void startGateway({ reason: 'model of the office' })
  // Names no former ref, unlike moveSessions: the agent is to get this model even if it used
  // another one than the edited.
  const sessionUpdated = await updateAgentSessionModelRef(agent, '', ref, record.contextWindow)
  return {
    ...(await readSelectionAfterChange(agent.id)),
    runtimeConfigChanged,
    sessionUpdated,
    label: modelName,
    customModel: describeCustomModel(providerId, modelName, provider),
  }
}

/** Bots and tasks talk in the other agents' sessions without anybody looking first, and would ask for a model that is gone. */
async function moveSessions(
  config: RuntimeConfig,
  agent: SessionOwner,
  previousRef: string,
  nextRef: string,
  contextTokens?: number,
): Promise<SessionOwner[]> {
  // The agent is put in even if the configuration doesn't list it. An id that comes twice keeps
  // its first place but takes the later object: agent a with owners b and a gives the listed a,
  // then b.
  const agents = new Map([agent, ...listSessionOwners(config)].map((known) => [known.id, known]))
  const moved: SessionOwner[] = []
  for (const known of agents.values())
    if (await updateAgentSessionModelRef(known, previousRef, nextRef, contextTokens)) moved.push(known)
  for (const { id } of moved) laterSteps.invalidateAgentChatCache(id)
  return moved
}

/**
 * Both caches go before the state is read, so that the answer can't be built from entries older
 * than the change.
 */
function readSelectionAfterChange(agentId: string): Promise<AgentModelSelection> {
  laterSteps.invalidateAgentChatCache(agentId)
  invalidateAgentModelOptionsCache()
  return getAgentModelSelectionState(agentId)
}

/** Every agent that used the model goes back to the default, sessions included. */
export async function deleteAgentCustomModelSelection(
  request: { agentId?: unknown } & EditedModel,
): Promise<CustomModelChange> {
  if (textOf(request.agentId) === '') throw new Error('智能体标识不能为空')
  const ref = editedRefOf(request)
  // Against an empty configuration this just splits the ref into its two ids. Whether the model
  // exists is asked inside the update, of the configuration that is being changed.
  const named = resolveConfiguredProviderModel({}, ref)
  if (named.providerId === '' || named.modelId === '') throw new Error('模型标识不能为空')
  const agent = await resolveAgentByIdOrThrow(request.agentId)

  const fullModelId = composeConfiguredModelRef(named.providerId, named.modelId)
  const {
    changed: runtimeConfigChanged,
    config,
    result: { customModel, label },
  } = updateRuntimeConfig((config) => {
    const { providerId, modelId, provider, model } = resolveConfiguredProviderModel(config, ref)
    if (!provider || !model) throw new Error('自定义模型不存在或已被删除')
    if (!isUserCustomModelProvider(provider, providerId)) throw new Error('只能删除自定义模型')
    // Described before the removal, which can delete the provider that holds the address and
    // protocol.
    const gone = {
      customModel: describeCustomModel(providerId, modelId, provider),
      label: firstTextOf(model.name, model.id),
    }
    replaceRuntimeAgentModelRef(config, fullModelId, '')
    removeCustomModelRefFromConfig(config, fullModelId)
    return gone
  })

  const cleared = await moveSessions(config, agent, fullModelId, '')
  return {
    ...(await readSelectionAfterChange(agent.id)),
    runtimeConfigChanged,
    sessionUpdated: cleared.length > 0,
    sessionUpdatedCount: cleared.length,
    label,
    customModel,
  }
}
