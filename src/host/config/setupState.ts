import fs from 'node:fs'
import { clientPaths } from '../core/clientHome.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { readEnvKeyMap } from './envFile.ts'
import { loadDiriDuzuRuntimeConfig } from './runtimeConfig.ts'
import { memberOf, readSection } from './values.ts'

/** How far the client home is set up, told from its files. */
export function resolveDiriDuzuSetupState() {
  const paths = clientPaths()
  const config = loadDiriDuzuRuntimeConfig()
  const env = readEnvKeyMap()
  const holdsAny = (section: Record<string, unknown>) => Object.keys(section).length > 0

  const launcherConfigExists = fs.existsSync(paths.CONFIG_PATH)
  const runtimeConfigExists = fs.existsSync(paths.DIRIDUZU_RUNTIME_CONFIG_PATH)
  const hasProviderConfig = holdsAny(readSection(config, 'models', 'providers'))
  const hasDefaultModels = holdsAny(readSection(config, 'agents', 'defaults', 'models'))
  const hasGatewayConfig = isPlainObject(memberOf(config, 'gateway'))
  const hasApiKey = Boolean(env.get('OPENAI_API_KEY') || env.get('CUSTOM_API_KEY'))
  const configured = hasApiKey && (launcherConfigExists || hasProviderConfig)
  return {
    launcherConfigExists,
    runtimeConfigExists,
    hasProviderConfig,
    hasDefaultModels,
    hasGatewayConfig,
    hasApiKey,
    configured,
    runtimeModelCoreReady: runtimeConfigExists && hasProviderConfig && hasDefaultModels,
    initialized: runtimeConfigExists && (hasDefaultModels || hasGatewayConfig || configured),
  }
}
