/*
 * Brings the runtime configuration in line with the signed-in account: provider, key, default
 * model and tool settings. A sync makes sure of a model catalogue, plans a desired state from
 * request and configuration, compares it with what is there, and then rewrites, leaves things
 * alone or asks for a new login. The account environment and a moved endpoint are dealt with
 * before the comparison, which would otherwise judge a provider by its former address. Stored
 * model choices of agents and sessions are reconciled last, and not at all when a login is needed.
 */
import fs from 'node:fs'
import {
  normalizeAgentModelCatalogEntries,
  normalizeModelInputCapabilities,
  normalizePositiveModelLimit,
} from '#shared/models/catalogue.ts'
import type { ModelSyncReason, ModelSyncRequest, ModelSyncResult } from '#bridge/config.ts'
import { clientPaths } from '../core/clientHome.ts'
import { expectSameAccount, readRuntimeAuthPayload, writeRuntimeAuthPayload } from '../core/homeAuth.ts'
import { machine } from '../core/machine.ts'
import { cloneJsonObject, isPlainObject } from '../core/stateFiles.ts'
import { buildConfiguredProviderCatalogModels, listConfiguredAgentModels } from '../config/agentModelCatalog.ts'
import { reconcileStoredAgentModelSelections } from './agentModelSelection.ts'
import { applyGatewayLocalModeConfig } from '../config/bootstrap.ts'
import { writeAccountEnvironment } from '../config/envFile.ts'
import { applyGatewayAuthTokenConfig } from '../config/gatewayToken.ts'
import { ensureClientConfigModelsCache, readClientConfigModelsCache } from '../config/modelCatalogCache.ts'
import {
  buildProviderModelRecord,
  composeConfiguredModelRef,
  DEFAULT_PROVIDER_API,
  deriveCustomProviderId,
  isLegacyDiriDuzuProviderBaseUrl,
  isLegacyDiriDuzuProviderId,
  isUserCustomModelProvider,
  normalizeApiBaseUrl,
  resolveConfigModelPrimaryValue,
  sanitizeAgentDefaultModelEntry,
  sanitizeAgentDefaultModelsMap,
  splitConfiguredModelRef,
  type ProviderModelRecord,
} from '../config/modelRecords.ts'
import {
  applyDiriDuzuMemorySearchConfig,
  applyDiriDuzuProviderModelTimeoutConfig,
  applyDiriDuzuToolsDenyConfig,
  applyDiriDuzuToolsExecTimeoutConfig,
  applyDiriDuzuToolsMediaImageTimeoutConfig,
  applyWindowsDiriDuzuChatPerformanceConfig,
  DEFAULT_DIRIDUZU_MEMORY_SEARCH_MODEL,
  DEFAULT_DIRIDUZU_TOOLS_EXEC_TIMEOUT_SEC,
  DEFAULT_DIRIDUZU_TOOLS_MEDIA_IMAGE_TIMEOUT_SEC,
  diriDuzuProviderModelTimeoutConfigIncludes,
  diriDuzuToolsDenyConfigIncludes,
} from '../config/policies.ts'
import { loadDiriDuzuRuntimeConfig, repairRuntimeConfig, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { resolveDiriDuzuSetupState } from '../config/setupState.ts'
import {
  createEdit,
  memberOf,
  readSection,
  recordEntriesOf,
  recordsOf,
  textOf,
  wholeNumberOf,
  type JsonRecord,
  type RuntimeConfig,
} from '../config/values.ts'

/** Aligns the gateway's configuration with the signed-in account. It looks first and writes only when something differs. */

const providersOf = (config: unknown) => recordEntriesOf(readSection(config, 'models').providers)
const defaultsOf = (config: unknown) => readSection(config, 'agents', 'defaults')
const defaultRefOf = (config: unknown) => resolveConfigModelPrimaryValue(defaultsOf(config).model)
/**
 * Reads the cache and fetches nothing, so the sync has to wait for ensureClientConfigModelsCache
 * before it plans.
 */
const readCatalog = () => normalizeAgentModelCatalogEntries(readClientConfigModelsCache())

/** The present model of the platform stays while the catalogue has it; else the requested one, else the catalogue's first. */
function resolvePreferredDiriDuzuSyncModelName(request: ModelSyncRequest, config: unknown): string {
  const ids = readCatalog().map(({ id }) => id)
  const requested = textOf(request.modelName)
  const current = splitConfiguredModelRef(defaultRefOf(config))
  const provider = memberOf(readSection(config, 'models').providers, current.providerId)
  const isOnEndpoint =
    isPlainObject(provider) && normalizeApiBaseUrl(provider.baseUrl) === normalizeApiBaseUrl(request.apiBaseUrl)
  // With a catalogue of a and b, a current b on this endpoint stays even if a is requested. The
  // endpoint must match because another provider may use the same model id.
  if (isOnEndpoint && ids.includes(current.modelId)) return current.modelId
  // An empty catalogue gives no ground to refuse the requested name. With a catalogue of a and b,
  // a requested c falls through to a.
  if (requested !== '' && (ids.length === 0 || ids.includes(requested))) return requested
  return ids[0] ?? requested
}

/**
 * Either sign is enough, the id or the address, so a legacy provider is recognised even when only
 * one of them gives it away.
 */
const isLegacyProvider = (providerId: string, provider: unknown) =>
  isLegacyDiriDuzuProviderId(providerId) ||
  (isPlainObject(provider) && isLegacyDiriDuzuProviderBaseUrl(provider.baseUrl))

const resolveLegacyDiriDuzuProviderIds = (providers: unknown, desiredProviderId: string): string[] =>
  recordEntriesOf(providers)
    .filter(([id, provider]) => id !== desiredProviderId && isLegacyProvider(id, provider))
    .map(([id]) => id)

/** Which provider the account's models stand under, and whose record is carried over. */
function resolveProvider(config: unknown, apiBaseUrl: string) {
  const providers = providersOf(config)
  const currentId = splitConfiguredModelRef(defaultRefOf(config)).providerId
  // May be undefined: the default can name a provider that has no record.
  const current = providers.find(([id]) => id === currentId)?.[1]
  const currentBaseUrl = normalizeApiBaseUrl(current?.baseUrl)
  const isCurrentLegacy = isLegacyProvider(currentId, current)
  // A provider already at the account's address is used before all others. Legacy ids are passed
  // over even at that address, so that they get migrated instead of kept.
  const matching = providers.find(
    ([id, provider]) => !isLegacyDiriDuzuProviderId(id) && normalizeApiBaseUrl(provider.baseUrl) === apiBaseUrl,
  )
  // The current provider may keep its id if it has no address yet or already the right one. One
  // that points elsewhere is not taken over, and an id is derived from the address instead.
  const isCurrentUsable = currentId !== '' && !isCurrentLegacy && ['', apiBaseUrl].includes(currentBaseUrl)
  const providerId = matching?.[0] ?? (isCurrentUsable ? currentId : deriveCustomProviderId(apiBaseUrl))
  const legacy = providers.find(([id, provider]) => isLegacyProvider(id, provider))?.[1]
  // A provider of the user's own speaks its own protocol; the platform must not inherit that.
  const carriedOver = currentId.startsWith('user-') ? undefined : current
  // The record to build on is sought from the nearest relation outwards: same address, current
  // provider, first legacy one, then whatever stands under the chosen id. An empty record is the
  // last resort.
  const source = matching?.[1] ?? carriedOver ?? legacy ?? providers.find(([id]) => id === providerId)?.[1] ?? {}
  return { providerId, source, isCurrentLegacy }
}

function buildDesiredDiriDuzuModelState(request: ModelSyncRequest, config: unknown) {
  const apiKey = textOf(request.apiKey)
  const apiBaseUrl = normalizeApiBaseUrl(request.apiBaseUrl)
  const modelName = textOf(request.modelName)
  // The model name is empty here when neither the request nor the catalogue offered one. Throwing
  // now keeps a half-filled provider out of the configuration.
  if (apiKey === '' || apiBaseUrl === '' || modelName === '') throw new Error('同步 DiriDuzu 配置缺少必要参数')
  const { providerId, source, isCurrentLegacy } = resolveProvider(config, apiBaseUrl)
  const deprecatedProviderIds = resolveLegacyDiriDuzuProviderIds(readSection(config, 'models').providers, providerId)
  const templates = recordsOf(source.models)
  // The catalogue's limits win; those of the request serve only when the catalogue does not know
  // the model.
  const limits = readCatalog().find(({ id }) => id === modelName) ?? request
  // The record of the same model serves as template, and failing that the provider's first, so a
  // new model starts from its sibling's settings.
  const nextPrimaryModel = buildProviderModelRecord(
    modelName,
    templates.find((model) => textOf(model.id) === modelName) ?? templates[0],
    {
      apiBaseUrl,
      modelInput: request.modelInput,
      supportsImage: request.supportsImage,
      contextWindow: limits.contextWindow,
      maxTokens: limits.maxTokens,
    },
  )
  const api = textOf(source.api) || DEFAULT_PROVIDER_API
  const models = buildConfiguredProviderCatalogModels({
    providerId,
    provider: source,
    apiBaseUrl,
    api,
    preferredModel: nextPrimaryModel,
  })
  // Migration is also needed when the default still names a legacy provider without a record,
  // which the list of deprecated ids cannot show. In the payload the old record is spread first:
  // its extra fields survive, while address, key, API and models are replaced.
  return {
    apiKey,
    apiBaseUrl,
    modelName,
    providerId,
    fullModelId: composeConfiguredModelRef(providerId, modelName),
    nextPrimaryModel,
    supportsImageInput: nextPrimaryModel.input.includes('image'),
    deprecatedProviderIds,
    needsProviderIdMigration: deprecatedProviderIds.length > 0 || isCurrentLegacy,
    providerPayload: { ...source, baseUrl: apiBaseUrl, apiKey, api, models } as JsonRecord,
  }
}
export type DesiredModelState = ReturnType<typeof buildDesiredDiriDuzuModelState>

/**
 * Numeric text is not converted: '5' counts as 0, the same as a missing value.
 */
const numberOf = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0)

/**
 * Brings both sides to one shape before they are compared, so that a record without costs equals
 * one with zeros. A field that is not listed here can differ without causing a rewrite.
 */
function normalizeComparableModelRecord(model: unknown) {
  const record = isPlainObject(model) ? model : {}
  const cost = readSection(record.cost)
  return {
    id: textOf(record.id),
    name: textOf(record.name),
    reasoning: record.reasoning === true,
    input: normalizeModelInputCapabilities(record.input),
    cost: {
      input: numberOf(cost.input),
      output: numberOf(cost.output),
      cacheRead: numberOf(cost.cacheRead),
      cacheWrite: numberOf(cost.cacheWrite),
    },
    contextWindow: normalizePositiveModelLimit(record.contextWindow),
    maxTokens: normalizePositiveModelLimit(record.maxTokens),
    api: textOf(record.api) || DEFAULT_PROVIDER_API,
  }
}

/**
 * Compares serialised text, so the order of keys counts: both sides must be built in the same
 * order, as the normaliser above does.
 */
const isSame = (left: unknown, right: unknown) => JSON.stringify(left) === JSON.stringify(right)

/** The current model names its own API; whatever it says there is right. */
const matchesDesired = (current: JsonRecord | undefined, desired: JsonRecord) =>
  current !== undefined &&
  isSame(
    normalizeComparableModelRecord(current),
    normalizeComparableModelRecord({ ...desired, api: textOf(current.api) || desired.api }),
  )

/**
 * Order is part of the comparison: models a, b against b, a count as different and lead to a
 * rewrite. Entries without an id are ignored on both sides.
 */
function providerIncludesDesiredCatalog(current: unknown, desired: unknown): boolean {
  const modelsOf = (provider: unknown) =>
    recordsOf(isPlainObject(provider) ? provider.models : []).filter((model) => textOf(model.id) !== '')
  const currentModels = modelsOf(current)
  const desiredModels = modelsOf(desired)
  const ids = (models: JsonRecord[]) => models.map((model) => textOf(model.id))
  // The id lists are compared first. Once they are equal, the same index on both sides means the
  // same model.
  return (
    isSame(ids(currentModels), ids(desiredModels)) &&
    desiredModels.every((model, at) => matchesDesired(currentModels[at], model))
  )
}

/**
 * The two flags are never both true: a rewrite needs no login, and a call for login writes no
 * desired state.
 */
export type ModelSyncInspection = { requiresLoginRefresh: boolean; needsRuntimeSync: boolean; reason: ModelSyncReason }

/**
 * A missing provider is treated as an empty record and fails on its address, as the desired one is
 * never empty. A pending migration rules out alignment whatever the record says.
 */
function isProviderAligned(provider: unknown, desired: DesiredModelState): boolean {
  const current = isPlainObject(provider) ? provider : {}
  const currentModel = recordsOf(current.models).find((model) => textOf(model.id) === desired.modelName)
  return (
    !desired.needsProviderIdMigration &&
    normalizeApiBaseUrl(current.baseUrl) === desired.apiBaseUrl &&
    (textOf(current.api) || DEFAULT_PROVIDER_API) === DEFAULT_PROVIDER_API &&
    textOf(current.apiKey) === desired.apiKey &&
    providerIncludesDesiredCatalog(current, desired.providerPayload) &&
    matchesDesired(currentModel, { ...desired.nextPrimaryModel, api: DEFAULT_PROVIDER_API })
  )
}

/** What every agent has that chooses nothing of its own. */
function areDefaultsAligned(config: RuntimeConfig, desired: DesiredModelState): boolean {
  const defaults = defaultsOf(config)
  const entry = memberOf(defaults.models, desired.fullModelId)
  const memorySearch = readSection(defaults, 'memorySearch')
  // The image model matters only if the desired model accepts images. A missing contextTokens is
  // compared as 0. The model's entry must exist and already be in its sanitised form.
  return (
    defaultRefOf(config) === desired.fullModelId &&
    (!desired.supportsImageInput || resolveConfigModelPrimaryValue(defaults.imageModel) === desired.fullModelId) &&
    Number(defaults.contextTokens ?? 0) === desired.nextPrimaryModel.contextWindow &&
    isPlainObject(entry) &&
    isSame(entry, sanitizeAgentDefaultModelEntry(entry)) &&
    textOf(memorySearch.provider) === desired.providerId &&
    memorySearch.model === DEFAULT_DIRIDUZU_MEMORY_SEARCH_MODEL
  )
}

/**
 * The model timeout is checked here, but alignRuntimeConfig sets it before the inspection;
 * applyDesiredModelState does not.
 */
function areToolsAligned(config: RuntimeConfig): boolean {
  const tools = readSection(config, 'tools')
  const imageTimeout = wholeNumberOf(readSection(tools, 'media', 'image').timeoutSeconds)
  return (
    wholeNumberOf(readSection(tools, 'exec').timeoutSec) === DEFAULT_DIRIDUZU_TOOLS_EXEC_TIMEOUT_SEC &&
    imageTimeout === DEFAULT_DIRIDUZU_TOOLS_MEDIA_IMAGE_TIMEOUT_SEC &&
    diriDuzuToolsDenyConfigIncludes(config) &&
    diriDuzuProviderModelTimeoutConfigIncludes(config)
  )
}

/**
 * A dry run: the tuning is applied to a copy, and no reported change means that it was already
 * there. The copy keeps the inspection from altering the configuration.
 */
const isTunedForWindows = (config: RuntimeConfig, { fullModelId }: DesiredModelState) =>
  !applyWindowsDiriDuzuChatPerformanceConfig(cloneJsonObject(config), fullModelId).changed

/** Everything that a configuration in line with the account shows. */
const isAligned = (config: RuntimeConfig, desired: DesiredModelState, provider: unknown): boolean =>
  isProviderAligned(provider, desired) &&
  areDefaultsAligned(config, desired) &&
  areToolsAligned(config) &&
  (machine().platform !== 'win32' || isTunedForWindows(config, desired))

/**
 * The questions are asked in order and the first that fits decides. The user's own default is
 * recognised before the mismatch test, which would otherwise take it for an outdated platform
 * model.
 */
function inspectDiriDuzuModelSyncState(
  config: RuntimeConfig,
  desired: DesiredModelState,
  request: ModelSyncRequest,
): ModelSyncInspection {
  const rewrite = (reason: ModelSyncReason): ModelSyncInspection => ({
    requiresLoginRefresh: false,
    needsRuntimeSync: true,
    reason,
  })
  const leave = (reason: ModelSyncReason, requiresLoginRefresh = false): ModelSyncInspection => ({
    requiresLoginRefresh,
    needsRuntimeSync: false,
    reason,
  })

  if (!fs.existsSync(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH)) return rewrite('runtime-config-missing')
  if (!resolveDiriDuzuSetupState().runtimeModelCoreReady) return rewrite('runtime-config-incomplete')

  const providers = readSection(config, 'models').providers
  const currentRef = defaultRefOf(config)
  // An empty default is not another default. It goes on to the alignment check and is rewritten
  // there.
  const isOtherDefault = currentRef !== '' && currentRef !== desired.fullModelId
  const currentProviderId = splitConfiguredModelRef(currentRef).providerId
  // A default from the user's own provider is respected, except while a legacy provider waits for
  // migration; then the platform's model takes over.
  if (
    isOtherDefault &&
    !desired.needsProviderIdMigration &&
    isUserCustomModelProvider(memberOf(providers, currentProviderId), currentProviderId)
  ) {
    return leave('runtime-custom-provider-preserved')
  }
  const provider = memberOf(providers, desired.providerId)
  const isElsewhere = isPlainObject(provider) && normalizeApiBaseUrl(provider.baseUrl) !== desired.apiBaseUrl
  if (isElsewhere || isOtherDefault) {
    // Only an explicit false forbids overwriting; a request that does not mention it allows it.
    // Migration overrides even the false, so legacy providers do not end in a call for login.
    const mayOverwrite = request.allowRuntimeMismatchSync !== false || desired.needsProviderIdMigration
    return mayOverwrite ? rewrite('runtime-config-outdated') : leave('runtime-model-mismatch', true)
  }
  return isAligned(config, desired, provider) ? leave('aligned') : rewrite('runtime-config-outdated')
}

const asRecord = (value: unknown): JsonRecord => (isPlainObject(value) ? value : {})

/** Writes the desired state into the configuration, in place. */
function applyDesiredModelState(config: RuntimeConfig, desired: DesiredModelState): void {
  const edit = createEdit()
  const { fullModelId, deprecatedProviderIds } = desired
  const isDeprecated = (ref: unknown) => deprecatedProviderIds.includes(splitConfiguredModelRef(ref).providerId)
  const providers = edit.section(config, 'models', 'providers')
  const defaults = edit.section(config, 'agents', 'defaults')
  // The deprecated ids were gathered without the desired one, so the loop that follows cannot
  // remove the provider written here.
  edit.set(providers, desired.providerId, desired.providerPayload)
  for (const providerId of deprecatedProviderIds) edit.remove(providers, providerId)

  // The other fields of the model setting are kept; only the primary one changes.
  defaults.model = { ...asRecord(defaults.model), primary: fullModelId }
  defaults.contextTokens = desired.nextPrimaryModel.contextWindow
  // Entries that belong to removed providers go too, as their references would lead nowhere. The
  // rest stay in sanitised form.
  const registered = Object.entries(sanitizeAgentDefaultModelsMap(defaults.models)).filter(
    ([ref]) => !isDeprecated(ref),
  )
  const models = Object.fromEntries(registered)
  // The model keeps its existing entry or gets an empty one. It must have one, because
  // areDefaultsAligned would otherwise ask for a rewrite at every sync.
  defaults.models = { ...models, [fullModelId]: models[fullModelId] ?? {} }
  applyDiriDuzuMemorySearchConfig(config, desired)
  applyWindowsDiriDuzuChatPerformanceConfig(config, fullModelId)
  // A model without image input leaves the image model alone, unless that one belongs to a
  // provider just removed.
  if (desired.supportsImageInput) defaults.imageModel = { ...asRecord(defaults.imageModel), primary: fullModelId }
  else if (isDeprecated(resolveConfigModelPrimaryValue(defaults.imageModel))) delete defaults.imageModel

  applyGatewayLocalModeConfig(config)
  applyGatewayAuthTokenConfig(config)
  applyDiriDuzuToolsExecTimeoutConfig(config)
  applyDiriDuzuToolsMediaImageTimeoutConfig(config)
  applyDiriDuzuToolsDenyConfig(config)
}

const describeModel = ({
  providerId,
  fullModelId,
  nextPrimaryModel,
}: {
  providerId: string
  fullModelId: string
  nextPrimaryModel: ProviderModelRecord
}) => {
  const { input, contextWindow, maxTokens } = nextPrimaryModel
  return { providerId, fullModelId, input, contextWindow, maxTokens }
}

/**
 * Settles the model name first, since the state is built around it. It is used for the check
 * before writing, for the inspection, and again inside the update.
 */
const planModelState = (request: ModelSyncRequest, config: RuntimeConfig): DesiredModelState =>
  buildDesiredDiriDuzuModelState(
    { ...request, modelName: resolvePreferredDiriDuzuSyncModelName(request, config) },
    config,
  )

/** Where the user's own model is the default, agents may still use the platform's, with the key of whoever is signed in. */
const renewProviderKey = ({ providerId, apiBaseUrl, apiKey }: DesiredModelState) =>
  repairRuntimeConfig((config) => {
    const provider = memberOf(readSection(config, 'models').providers, providerId)
    const edit = createEdit()
    // The key goes only to a provider at the account's own address. A record under the same id
    // that points elsewhere keeps its key, so the account's key is not sent to another host.
    if (isPlainObject(provider) && normalizeApiBaseUrl(provider.baseUrl) === apiBaseUrl)
      edit.set(provider, 'apiKey', apiKey)
    return edit.changed
  })

/** The service may have moved since the last time. What was set up for its former address is nobody's own provider: it goes along, with all who chose its models. */
function followModelEndpoint(address: unknown): void {
  const endpoint = normalizeApiBaseUrl(address)
  const former = textOf(readRuntimeAuthPayload().modelEndpoint)
  // Nothing to do without an address or when it has not moved. On the first run there is no former
  // address, so the present one is merely noted.
  if (endpoint === '' || endpoint === former) return
  if (former !== '')
    repairRuntimeConfig((config) => {
      const edit = createEdit()
      for (const [id, provider] of providersOf(config)) {
        // With a move from A to B, a provider at A is set to B under its old id, so references to
        // its models stay valid. A provider whose id starts with 'user-' stays at A.
        if (!id.startsWith('user-') && normalizeApiBaseUrl(provider.baseUrl) === former)
          edit.set(provider, 'baseUrl', endpoint)
      }
      return edit.changed
    })
  // Noted after the configuration was changed: if that throws, the former address is still on
  // record and the next sync tries again.
  writeRuntimeAuthPayload({ modelEndpoint: endpoint })
}

function alignRuntimeConfig(request: ModelSyncRequest) {
  // Planning here also checks the request: missing key, address or model name throws before
  // anything has been written.
  writeAccountEnvironment(planModelState(request, loadDiriDuzuRuntimeConfig()).apiKey)
  followModelEndpoint(request.apiBaseUrl)
  const isMorePatient = repairRuntimeConfig((config) => applyDiriDuzuProviderModelTimeoutConfig(config).changed)
  // Loaded after the two repairs, so that the inspection sees the new address and the longer
  // timeouts.
  const config = loadDiriDuzuRuntimeConfig()
  let desired = planModelState(request, config)
  const inspection = inspectDiriDuzuModelSyncState(config, desired, request)
  // The state is planned again on the configuration handed to the update, which may have changed
  // since the inspection, and desired is replaced so that the caller reports what was written. If
  // the inspection asked for no rewrite, just the provider's key is renewed.
  const isRewritten = inspection.needsRuntimeSync
    ? updateRuntimeConfig((current) => {
        desired = planModelState(request, current)
        applyDesiredModelState(current, desired)
      }).changed
    : renewProviderKey(desired)
  return { desired, inspection, runtimeConfigChanged: isMorePatient || isRewritten }
}

export async function syncDiriDuzuModelConfig(request: ModelSyncRequest): Promise<ModelSyncResult> {
  // The request's address is the model endpoint; the catalogue comes from the REST base of the host.
  const checkAccount = expectSameAccount()
  // Any catalogue of this session will do: the page has it refreshed beside this.
  await ensureClientConfigModelsCache({ token: request.token, anyAge: true })
  // The wait may outlast a change of account. Checked before the first write, so that the
  // request's key does not land in another account's configuration.
  checkAccount()
  const {
    desired,
    inspection: { reason, requiresLoginRefresh },
    runtimeConfigChanged,
  } = alignRuntimeConfig(request)
  const model = describeModel(desired)
  // Returns before the reconciliation: the configuration was not brought in line, so agents'
  // choices are not judged against it.
  if (requiresLoginRefresh) return { ...model, skipped: true, runtimeConfigChanged, requiresLoginRefresh, reason }
  const reconciled = await reconcileStoredAgentModelSelections({
    catalog: await listConfiguredAgentModels({ force: true, anyAge: true }),
  })
  // Counts as skipped only if nothing was changed anywhere. With an untouched configuration but
  // two corrected sessions, skipped is false.
  return {
    ...model,
    skipped:
      !runtimeConfigChanged && reconciled.runtimeConfigChangedCount === 0 && reconciled.sessionUpdatedCount === 0,
    runtimeConfigChanged,
    reconciledAgentCount: reconciled.runtimeConfigChangedCount,
    reconciledSessionCount: reconciled.sessionUpdatedCount,
    requiresLoginRefresh,
    reason,
  }
}
