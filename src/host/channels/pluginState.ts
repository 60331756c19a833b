import fs from 'node:fs'
import path from 'node:path'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { memberOf, readSection, type RuntimeConfig } from '../config/values.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { requestGatewayControlRpc } from '../gateway/controlConnection.ts'
import { logGatewayRpcReadFallback } from '../gateway/mutations.ts'
import { DIRIDUZU_BUNDLED_MESSAGING_PLUGINS, resolveManagedNpmPackageDir } from '../runtime/pluginInstallRegistry.ts'
import type { ChannelId } from './bindings.ts'
import { collectGatewayChannelIds } from './channelSnapshots.ts'

/** Whether a channel's plugin is there, by the gateway's word or else by the client's own files. */

type StatusQuestion = { channel?: string; probe?: boolean; probeTimeoutMs?: number; connectTimeoutMs?: number }

export const readDiriDuzuChannelsStatus = ({
  channel,
  probe,
  probeTimeoutMs = 0,
  connectTimeoutMs = 5000,
}: StatusQuestion = {}): Promise<unknown> =>
  requestGatewayControlRpc(
    'channels.status',
    {
      ...(probe ? { probe } : {}),
      ...(probeTimeoutMs > 0 ? { timeoutMs: probeTimeoutMs } : {}),
      ...(channel ? { channel } : {}),
    },
    { timeoutMs: Math.max(5000, probeTimeoutMs + 5000), connectTimeoutMs },
  )

export type PluginState = {
  id: string
  enabled: boolean
  status: 'loaded' | 'not-loaded' | 'installed' | 'disabled'
  source: 'gateway-rpc' | 'local-config'
}

export const loadedPlugin = (id: string): PluginState => ({
  id,
  enabled: true,
  status: 'loaded',
  source: 'gateway-rpc',
})
export const isPluginLoaded = (plugin: PluginState | undefined): boolean =>
  plugin?.enabled === true && plugin.status === 'loaded'

/** Whether a plugin's files, or a record of its installation, are there. */
export function isPluginInstalled(channelId: ChannelId, config: RuntimeConfig): boolean {
  const { packageName } = DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.find(({ id }) => id === channelId)!
  return (
    fs.existsSync(path.join(resolveManagedNpmPackageDir(packageName), 'package.json')) ||
    isPlainObject(memberOf(readSection(config, 'plugins', 'installs'), channelId))
  )
}

/** What the client's own files tell of a plugin; undefined when they know nothing of it. */
function getLocalManagedPluginState(channelId: ChannelId): PluginState | undefined {
  const config = loadDiriDuzuRuntimeConfig()
  const entry = readSection(config, 'plugins', 'entries', channelId)
  if (!isPluginInstalled(channelId, config) && Object.keys(entry).length === 0) return undefined
  return {
    id: channelId,
    enabled: entry.enabled === true,
    status: entry.enabled === false ? 'disabled' : 'installed',
    source: 'local-config',
  }
}

export async function getPluginState(channelId: ChannelId): Promise<PluginState | undefined> {
  try {
    const status = await readDiriDuzuChannelsStatus({ channel: channelId, connectTimeoutMs: 2500 })
    if (collectGatewayChannelIds(status).has(channelId)) return loadedPlugin(channelId)
  } catch (error) {
    logGatewayRpcReadFallback(`plugin.state:${channelId}`, error)
  }
  return getLocalManagedPluginState(channelId)
}
