import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { logToFile, yesNo } from '../gateway/fileLog.ts'
import { DIRIDUZU_BUNDLED_MESSAGING_PLUGINS } from '../runtime/pluginInstallRegistry.ts'
import { WEIXIN_CHANNEL_ID } from './bindings.ts'
import { getPluginState, isPluginInstalled, isPluginLoaded } from './pluginState.ts'
import { installDiriDuzuPluginViaManagedNpmFallback } from './npmFallback.ts'
import { ensureBundledMessagingPluginActivationConfig } from './pluginActivation.ts'
import { refreshDiriDuzuPluginRegistry } from './pluginRegistry.ts'
import { hydrateBundledDiriDuzuMessagingPlugins } from './pluginSeed.ts'

const PLUGIN = DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.find(({ id }) => id === WEIXIN_CHANNEL_ID)!

/**
 * Makes sure that the gateway can load the Weixin plugin. It does not restart the gateway: the answer tells whether that
 * is still to be done, and a binding does it once, when its account is there too.
 */
export async function ensureWeixinPluginReady(): Promise<{ pendingRestart: boolean }> {
  const wasLoaded = isPluginLoaded(await getPluginState(WEIXIN_CHANNEL_ID))
  let registryRefreshed = false
  if (!wasLoaded) {
    registryRefreshed = (
      await hydrateBundledDiriDuzuMessagingPlugins({ reason: 'weixin plugin prepare', refreshRegistry: true })
    ).registryRefreshed
    if (!isPluginInstalled(WEIXIN_CHANNEL_ID, loadDiriDuzuRuntimeConfig())) {
      await installDiriDuzuPluginViaManagedNpmFallback(PLUGIN)
      registryRefreshed = true
    }
  }
  const { changed } = ensureBundledMessagingPluginActivationConfig()
  if (!registryRefreshed && (changed || !wasLoaded))
    registryRefreshed = await refreshDiriDuzuPluginRegistry('weixin plugin activation')
  const pendingRestart = !wasLoaded || changed || registryRefreshed
  logToFile(
    `[weixin-bind] plugin-ready loadedInitially=${yesNo(wasLoaded)} activationChanged=${yesNo(changed)} pendingRestart=${yesNo(pendingRestart)}`,
  )
  return { pendingRestart }
}
