import type { ModelCatalog, ModelInput } from '#shared/models/catalogue.ts'
import { request, type Answer } from './table.ts'

export type CustomModelProtocol = 'openai' | 'anthropic'

/** One model that an agent can be given. `value` and `fullModelId` are the reference "<provider>/<model>". */
export type AgentModelOption = {
  value: string
  fullModelId: string
  providerId: string
  modelId: string
  label: string
  description: string
  input: ModelInput[]
  reasoning: boolean
  contextWindow: number
  maxTokens: number
  custom: boolean
  apiBaseUrl?: string
  apiProtocol?: CustomModelProtocol
  protocolLabel?: string
  multiplier?: number | string
  discount?: number
  discountLabel?: string
  logoUrl?: string
  order: number
  providerOrder: number
  isDefault: boolean
}

export type AgentModelOptions = {
  modelType: string
  syncedAt: number
  defaultModel: string
  models: AgentModelOption[]
}

/** References; an empty text where nothing was chosen. */
export type AgentModelSelection = {
  agentId: string
  defaultModel: string
  configuredModel: string
  sessionModel: string
  selectedModel: string
  effectiveModel: string
  source: 'session' | 'agent' | 'default'
}

export type CustomModel = {
  providerId: string
  fullModelId: string
  modelId: string
  apiBaseUrl: string
  apiProtocol: CustomModelProtocol
  protocolLabel: string
}

type ModelChange = { runtimeConfigChanged?: boolean; sessionUpdated?: boolean; label: string }

export type RuntimeAuth = { apiKey?: string; token?: string }

export type CatalogRequest = {
  modelType?: string
  /** A catalogue that the page has just fetched itself. */
  catalog?: unknown
  force?: boolean
  token?: string
  /** The REST base, not the model endpoint. */
  apiBaseUrl?: string
}
export type CatalogAnswer = Answer<ModelCatalog & { source: 'renderer' | 'cache' | 'remote' }>

export type ModelSyncRequest = {
  apiKey?: string
  /** The model endpoint, not the REST base. */
  apiBaseUrl?: string
  modelName?: string
  modelInput?: unknown
  supportsImage?: boolean
  contextWindow?: number | string
  maxTokens?: number | string
  token?: string
  /** False: a configuration that points elsewhere is left alone, and the answer asks for a new sign-in. */
  allowRuntimeMismatchSync?: boolean
}
export type ModelSyncReason =
  | 'runtime-config-missing'
  | 'runtime-config-incomplete'
  | 'runtime-custom-provider-preserved'
  | 'runtime-config-outdated'
  | 'runtime-model-mismatch'
  | 'aligned'
export type ModelSyncResult = {
  providerId: string
  fullModelId: string
  input: ModelInput[]
  contextWindow: number
  maxTokens: number
  skipped: boolean
  runtimeConfigChanged: boolean
  reconciledAgentCount?: number
  reconciledSessionCount?: number
  requiresLoginRefresh: boolean
  reason: ModelSyncReason
}

export type AgentModelsRequest = {
  modelType?: string
  force?: boolean
  refreshCatalog?: boolean
  token?: string
  apiBaseUrl?: string
}

export type CustomModelRequest = {
  agentId: string
  apiBaseUrl: string
  modelName: string
  apiProtocol?: string
  protocol?: string
  /** May be left out when editing: the stored key stays. */
  apiKey?: string
  supportsImage?: boolean
  supportsVision?: boolean
  displayName?: string
  contextWindow?: number | string
  maxTokens?: number | string
} & EditedModel

/** The custom model that is edited or deleted, under any of these names. */
export type EditedModel = {
  previousModelRef?: string
  previousModel?: string
  modelRef?: string
  fullModelId?: string
  model?: string
}

export type CustomModelAnswer = Answer<
  AgentModelSelection & ModelChange & { customModel: CustomModel | null; sessionUpdatedCount?: number }
>

export const configChannels = {
  /**
   * Empty values sign the account out of the host: its key also leaves the gateway. Without `apiKey` the key stays while the
   * token is the one that the host has, and goes when it is another session's.
   */
  syncRuntimeAuth: request<[auth: RuntimeAuth], Answer<{ filePath?: string }>>(1),
  syncClientConfigModels: request<[options: CatalogRequest], CatalogAnswer>(1),
  syncDiriDuzuConfig: request<[options: ModelSyncRequest], Answer<Partial<ModelSyncResult>>>(1),
  agentModelsList: request<
    [options: AgentModelsRequest],
    Answer<Partial<AgentModelOptions> & Pick<AgentModelOptions, 'defaultModel' | 'models'>>
  >(1),
  agentModelGet: request<[agentId: string], Answer<AgentModelSelection>>(1),
  agentModelSet: request<
    [choice: { agentId: string; model: string }],
    Answer<AgentModelSelection & ModelChange & { modelsJsonPath?: string; agents?: [] }>
  >(1),
  agentCustomModelSet: request<[model: CustomModelRequest], CustomModelAnswer>(1),
  agentCustomModelDelete: request<[model: { agentId: string } & EditedModel], CustomModelAnswer>(1),
}
