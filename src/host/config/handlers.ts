import type {
  AgentModelSelection, AgentModelsRequest, CatalogAnswer, CatalogRequest, configChannels, ModelSyncRequest, ModelSyncResult, RuntimeAuth,
} from '#bridge/config.ts'
import type { Handlers } from '#bridge/table.ts'
import { clientPaths } from '../core/clientHome.ts'
import { writeRuntimeAuthPayload } from '../core/homeAuth.ts'
import { logLine } from '../core/launcherLog.ts'
import { messageOf } from '../core/failures.ts'
import { invalidateDetectEnvCache } from '../runtime/reportCache.ts'
import { listConfiguredAgentModels } from './agentModelCatalog.ts'
import { getAgentModelSelectionState, setAgentModelSelection } from './agentModelSelection.ts'
import { deleteAgentCustomModelSelection, setAgentCustomModelSelection } from './customModels.ts'
import { normalizeClientConfigModelType, readClientConfigModelsCache, syncClientConfigModelsCache } from './modelCatalogCache.ts'
import { syncDiriDuzuModelConfig } from './modelSync.ts'
import { clearAccountEnvironment } from './envFile.ts'
import { textOf } from './values.ts'

/** Runs a request and turns a failure into the answer that its channel gives then. */
async function answer<Result extends object, Failure extends object>(run: () => Result | Promise<Result>, failure: Failure, fallbackText = '') {
  try {
    return { success: true, ...await run() }
  } catch (error) {
    return { success: false, error: messageOf(error, fallbackText), ...failure }
  }
}

function syncRuntimeAuth(auth: RuntimeAuth) {
  return answer(() => {
    const account = { API_KEY: textOf(auth?.apiKey), TOKEN: textOf(auth?.token) }
    writeRuntimeAuthPayload(account)
    if (account.API_KEY === '' && account.TOKEN === '') clearAccountEnvironment()
    return { filePath: clientPaths().QUELVAR_AUTH_PATH }
  }, {}, '写入 quelvar.json 失败')
}

async function syncCatalog(request: CatalogRequest) {
  const { modelType, catalog, token, apiBaseUrl } = request
  if (catalog !== undefined) return { source: 'renderer' as const, ...await syncClientConfigModelsCache({ modelType, catalog }) }
  const stored = readClientConfigModelsCache(modelType)
  if (!request.force && stored.models.length > 0) return { source: 'cache' as const, ...stored }
  const fetched = await syncClientConfigModelsCache({ modelType, token, apiBaseUrl })
  logLine(`已同步平台模型配置缓存: ${fetched.modelType} (${fetched.models.length} 个模型) ✓`)
  return { source: 'remote' as const, ...fetched }
}

function syncClientConfigModels(request: CatalogRequest): Promise<CatalogAnswer> {
  const failure = { source: 'remote' as const, modelType: normalizeClientConfigModelType(request?.modelType), syncedAt: 0, models: [] }
  return answer(() => syncCatalog(request ?? {}), failure, '同步平台模型配置失败')
}

function logModelSync(result: ModelSyncResult): void {
  const model = `${result.fullModelId} [${result.input.join('+') || 'text'}] (contextWindow=${result.contextWindow}, maxTokens=${result.maxTokens}) ✓`
  if (result.skipped) logLine(`DiriDuzu 模型配置已对齐，无需改写: ${model}`)
  else if (result.runtimeConfigChanged) logLine(`已同步 DiriDuzu 模型配置: ${model}`)
  const { reconciledAgentCount: agents = 0, reconciledSessionCount: sessions = 0 } = result
  if (agents > 0 || sessions > 0) logLine(`已清理失效模型选择: agents=${agents}, sessions=${sessions} ✓`)
}

async function syncDiriDuzuConfig(request: ModelSyncRequest) {
  try {
    const result = await syncDiriDuzuModelConfig(request ?? {})
    if (result.requiresLoginRefresh) {
      return { success: false, requiresLoginRefresh: true, reason: result.reason, error: '检测到本地 DiriDuzu 模型配置与当前平台配置不一致，请重新登录后重试' }
    }
    invalidateDetectEnvCache()
    logModelSync(result)
    return { success: true, ...result }
  } catch (error) {
    logLine(`同步 DiriDuzu 模型配置失败: ${messageOf(error)}`, 'stderr')
    return { success: false, error: messageOf(error) }
  }
}

const noSelection = (agentId: unknown): AgentModelSelection => ({
  agentId: textOf(agentId), defaultModel: '', configuredModel: '', sessionModel: '', selectedModel: '', effectiveModel: '', source: 'default',
})

export const configHandlers: Handlers<typeof configChannels> = {
  syncRuntimeAuth,
  syncClientConfigModels,
  syncDiriDuzuConfig,
  agentModelsList: (request: AgentModelsRequest) => answer(() => listConfiguredAgentModels(request ?? {}), { defaultModel: '', models: [] }),
  agentModelGet: (agentId) => answer(() => getAgentModelSelectionState(agentId), noSelection(agentId)),
  agentModelSet: (choice) => answer(() => setAgentModelSelection(choice ?? {}), { ...noSelection(choice?.agentId), label: '', agents: [] as [] }),
  agentCustomModelSet: (model) =>
    answer(() => setAgentCustomModelSelection(model ?? {}), { ...noSelection(model?.agentId), label: '', customModel: null }),
  agentCustomModelDelete: (model) =>
    answer(() => deleteAgentCustomModelSelection(model ?? {}), { ...noSelection(model?.agentId), label: '', customModel: null }),
}
