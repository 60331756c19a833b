import fs from 'node:fs'
import path from 'node:path'
import type { CatalogAnswer, CatalogRequest, configChannels, RuntimeAuth } from '#bridge/config.ts'
import type { Handlers } from '#bridge/table.ts'
import { answer } from '../core/answer.ts'
import { clientPaths } from '../core/clientHome.ts'
import { messageOf, runEach } from '../core/failures.ts'
import {
  fingerprintOf,
  readRuntimeAuthPayload,
  resolveRuntimeApiKey,
  resolveRuntimeAuthToken,
  writeRuntimeAuthPayload,
} from '../core/homeAuth.ts'
import { logLine } from '../core/launcherLog.ts'
import { hasSecureSession } from '../core/secureSession.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { isPartialName, writeStateFile } from '../core/stateFiles.ts'
import { clearAccountEnvironment, readEnvKeyMap } from './envFile.ts'
import {
  forgetClientConfigModels,
  readClientConfigModelsCache,
  syncClientConfigModelsCache,
} from './modelCatalogCache.ts'
import { isUserCustomModelProvider } from './modelRecords.ts'
import { repairRuntimeConfig } from './runtimeConfig.ts'
import { normalizeClientConfigModelType } from '#shared/models/catalogue.ts'
import { createEdit, readSection, recordEntriesOf, textOf, textsOf } from './values.ts'

function syncRuntimeAuth(auth: RuntimeAuth) {
  return answer(
    () => {
      const TOKEN = textOf(auth?.token)
      const isKept = auth?.apiKey === undefined && TOKEN !== '' && TOKEN === resolveRuntimeAuthToken()
      const former = resolveRuntimeApiKey()
      const API_KEY = isKept ? former : textOf(auth?.apiKey)
      const left =
        former === '' || former === API_KEY
          ? {}
          : { formerKeys: [...new Set([...textsOf(readRuntimeAuthPayload().formerKeys), fingerprintOf(former)])] }
      const filePath = clientPaths().QUELVAR_AUTH_PATH
      // On a full disk, what goes first makes room for what has to be written.
      runEach(
        () => {
          if (TOKEN === '') forgetClientConfigModels()
        },
        () => {
          // A file of nothing would say that the data of an older client have been taken over, and they never would be.
          if (API_KEY === '' && TOKEN === '' && !fs.existsSync(filePath)) return
          // The older names would speak again once these are empty.
          writeRuntimeAuthPayload({ API_KEY, TOKEN, apiKey: undefined, token: undefined, ...left })
        },
        () => void laterSteps.renewSkillKeys(),
        () => {
          if (API_KEY === '' && !isKept) clearAccountKey(former)
        },
      )
      return { filePath }
    },
    {},
    '写入 quelvar.json 失败',
  )
}

/** Nobody is signed in, but a kill or a full disk had kept the last sign-out from its end. */
export async function finishSignOut(): Promise<void> {
  const left = [resolveRuntimeAuthToken(), resolveRuntimeApiKey(), readEnvKeyMap().get('CUSTOM_API_KEY')]
  if (left.some(Boolean) && !hasSecureSession()) await syncRuntimeAuth({ apiKey: '', token: '' })
}

/** The gateway must not go on with the key of an account that has left. The keys of the user's own providers stay. */
function clearAccountKey(former: string): void {
  const keys = new Set([former])
  runEach(
    clearAccountEnvironment,
    () =>
      repairRuntimeConfig((config) => {
        const edit = createEdit()
        for (const [id, provider] of recordEntriesOf(readSection(config, 'models').providers)) {
          if (
            textOf(provider.baseUrl) === '' ||
            textOf(provider.apiKey) === '' ||
            isUserCustomModelProvider(provider, id)
          )
            continue
          keys.add(textOf(provider.apiKey))
          edit.set(provider, 'apiKey', '')
        }
        return edit.changed
      }),
    () => clearKeysInCopies([...keys].filter((key) => key !== '')),
    () => void laterSteps.stopGatewayOfFormerAccount(),
  )
}

/** Gateway and client keep earlier states of the configuration beside it, also of one that could not be read. */
function clearKeysInCopies(keys: string[]): void {
  const { DIRIDUZU_HOME, DIRIDUZU_RUNTIME_CONFIG_PATH } = clientPaths()
  const beginning = `${path.basename(DIRIDUZU_RUNTIME_CONFIG_PATH)}.`
  for (const name of fs.existsSync(DIRIDUZU_HOME) ? fs.readdirSync(DIRIDUZU_HOME) : []) {
    if (!name.startsWith(beginning) || isPartialName(name)) continue
    const copy = path.join(DIRIDUZU_HOME, name)
    try {
      // Byte for byte: a damaged copy may be in any encoding.
      const text = fs.readFileSync(copy, 'latin1')
      const cleared = keys.reduce((rest, key) => rest.replaceAll(`"${key}"`, '""').replaceAll(`'${key}'`, '""'), text)
      if (cleared !== text) writeStateFile(copy, Buffer.from(cleared, 'latin1'))
    } catch (error) {
      // One copy must not keep the others, and the sign-out, from their end.
      logLine(`配置副本 ${name} 中的密钥未能清除：${messageOf(error)}`, 'stderr')
    }
  }
}

async function syncCatalog(request: CatalogRequest) {
  const { modelType, catalog, token, apiBaseUrl } = request
  if (catalog !== undefined)
    return { source: 'renderer' as const, ...(await syncClientConfigModelsCache({ modelType, catalog })) }
  const stored = readClientConfigModelsCache(modelType)
  if (!request.force && stored.models.length > 0) return { source: 'cache' as const, ...stored }
  const fetched = await syncClientConfigModelsCache({ modelType, token, apiBaseUrl, force: request.force })
  logLine(`已同步平台模型配置缓存: ${fetched.modelType} (${fetched.models.length} 个模型) ✓`)
  return { source: 'remote' as const, ...fetched }
}

function syncClientConfigModels(request: CatalogRequest): Promise<CatalogAnswer> {
  const failure = {
    source: 'remote' as const,
    modelType: normalizeClientConfigModelType(request?.modelType),
    syncedAt: 0,
    models: [],
  }
  return answer(() => syncCatalog(request ?? {}), failure, '同步平台模型配置失败')
}

export const configHandlers: Handlers<Pick<typeof configChannels, 'syncRuntimeAuth' | 'syncClientConfigModels'>> = {
  syncRuntimeAuth,
  syncClientConfigModels,
}
