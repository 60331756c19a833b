/*
 * Answers the bridge's model channels: syncing the configuration with the account, and listing,
 * reading, setting or deleting an agent's model choice. The agent handlers hand their work to
 * answer together with an empty result of the expected shape. The sync handler instead builds its
 * own success or failure object and writes the log.
 */
import type {
  AgentModelSelection,
  AgentModelsRequest,
  configChannels,
  ModelSyncRequest,
  ModelSyncResult,
} from '#bridge/config.ts'
import type { Handlers } from '#bridge/table.ts'
import { listConfiguredAgentModels } from '../config/agentModelCatalog.ts'
import { textOf } from '../config/values.ts'
import { answer } from '../core/answer.ts'
import { messageOf } from '../core/failures.ts'
import { logLine } from '../core/launcherLog.ts'
import { invalidateDetectEnvCache } from '../core/reportCache.ts'
import { getAgentModelSelectionState, setAgentModelSelection } from './agentModelSelection.ts'
import { deleteAgentCustomModelSelection, setAgentCustomModelSelection } from './customModels.ts'
import { syncDiriDuzuModelConfig } from './modelSync.ts'

function logModelSync(result: ModelSyncResult): void {
  // An empty input list is shown as 'text'; text and image together read 'text+image'.
  const model = `${result.fullModelId} [${result.input.join('+') || 'text'}] (contextWindow=${result.contextWindow}, maxTokens=${result.maxTokens}) ✓`
  // Neither line appears when the configuration stayed as it was but stored choices were cleaned
  // up. The count line below then reports alone.
  if (result.skipped) logLine(`DiriDuzu 模型配置已对齐，无需改写: ${model}`)
  else if (result.runtimeConfigChanged) logLine(`已同步 DiriDuzu 模型配置: ${model}`)
  const { reconciledAgentCount: agents = 0, reconciledSessionCount: sessions = 0 } = result
  if (agents > 0 || sessions > 0) logLine(`已清理失效模型选择: agents=${agents}, sessions=${sessions} ✓`)
}

/**
 * Failures come back as success: false with a message, so the caller checks the field and needs no
 * catch for them.
 */
async function syncDiriDuzuConfig(request: ModelSyncRequest) {
  try {
    const result = await syncDiriDuzuModelConfig(request ?? {})
    // The sync declined to overwrite a differing configuration. This is an answer and not an
    // exception, and it returns before the success log.
    if (result.requiresLoginRefresh) {
      return {
        success: false,
        requiresLoginRefresh: true,
        reason: result.reason,
        error: '检测到本地 DiriDuzu 模型配置与当前平台配置不一致，请重新登录后重试',
      }
    }
    // The cached environment report may describe the configuration from before the sync, so it is
    // dropped before the answer goes out.
    invalidateDetectEnvCache()
    logModelSync(result)
    return { success: true, ...result }
  } catch (error) {
    logLine(`同步 DiriDuzu 模型配置失败: ${messageOf(error)}`, 'stderr')
    return { success: false, error: messageOf(error) }
  }
}

/**
 * Keeps the agent's id while everything else is blank, so that the answer can still be matched to
 * the agent it was asked for.
 */
const noSelection = (agentId: unknown): AgentModelSelection => ({
  agentId: textOf(agentId),
  defaultModel: '',
  configuredModel: '',
  sessionModel: '',
  selectedModel: '',
  effectiveModel: '',
  source: 'default',
})

/**
 * Two channels are left out of the type, so this object does not answer them.
 */
export const modelHandlers: Handlers<Omit<typeof configChannels, 'syncRuntimeAuth' | 'syncClientConfigModels'>> = {
  syncDiriDuzuConfig,
  agentModelsList: (request: AgentModelsRequest) =>
    answer(() => listConfiguredAgentModels(request ?? {}), { defaultModel: '', models: [] }),
  agentModelGet: (agentId) => answer(() => getAgentModelSelectionState(agentId), noSelection(agentId)),
  agentModelSet: (choice) =>
    answer(() => setAgentModelSelection(choice ?? {}), {
      ...noSelection(choice?.agentId),
      label: '',
      agents: [] as [],
    }),
  agentCustomModelSet: (model) =>
    answer(() => setAgentCustomModelSelection(model ?? {}), {
      ...noSelection(model?.agentId),
      label: '',
      customModel: null,
    }),
  agentCustomModelDelete: (model) =>
    answer(() => deleteAgentCustomModelSelection(model ?? {}), {
      ...noSelection(model?.agentId),
      label: '',
      customModel: null,
    }),
}
