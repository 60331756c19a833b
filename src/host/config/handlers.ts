import type { CatalogAnswer, CatalogRequest, configChannels, RuntimeAuth } from '#bridge/config.ts'
import type { Handlers } from '#bridge/table.ts'
import { answer } from '../core/answer.ts'
import { clientPaths } from '../core/clientHome.ts'
import { writeRuntimeAuthPayload } from '../core/homeAuth.ts'
import { logLine } from '../core/launcherLog.ts'
import { clearAccountEnvironment } from './envFile.ts'
import { readClientConfigModelsCache, syncClientConfigModelsCache } from './modelCatalogCache.ts'
import { normalizeClientConfigModelType } from '#shared/models/catalogue.ts'
import { textOf } from './values.ts'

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

export const configHandlers: Handlers<Pick<typeof configChannels, 'syncRuntimeAuth' | 'syncClientConfigModels'>> = { syncRuntimeAuth, syncClientConfigModels }
