import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { readSection, textOf } from '../config/values.ts'
import { messageOf } from '../core/failures.ts'
import { logLine } from '../core/launcherLog.ts'
import { isMac, isWindows, machine } from '../core/machine.ts'
import { sleep } from '../core/wait.ts'
import { logGatewayRpcReadFallback } from '../gateway/mutations.ts'
import { WINDOWS_GATEWAY_RUNTIME_RELOAD_TIMEOUT_MS } from '../gateway/reload.ts'
import type { ChannelId } from './bindings.ts'
import {
  collectConfiguredMessagingChannelExpectations,
  collectGatewayChannelIds,
  findAccountSnapshot,
  isChannelAccountLifecycleReadySnapshot,
  isChannelAccountReadySnapshot,
  summarizeChannelAccountSnapshot,
  summarizeConfiguredChannelVisibility,
  type AccountSnapshot,
} from './channelSnapshots.ts'
import { loadedPlugin, readDiriDuzuChannelsStatus, type PluginState } from './pluginState.ts'

/** Waits for plugins and bots to come up. None of them fails: each tells in its answer how it ended. */

/** How long a bot may take to come up: the first start of a plugin is slow on some systems. */
const byPlatform = (windows: number, mac: number, other: number) => () =>
  isWindows() ? windows : isMac() ? mac : other
export const getMessagingGatewayReloadTimeoutMs = byPlatform(WINDOWS_GATEWAY_RUNTIME_RELOAD_TIMEOUT_MS, 90_000, 20_000)
export const getMessagingPluginReadyTimeoutMs = byPlatform(60_000, 45_000, 20_000)
export const getMessagingChannelReadyTimeoutMs = byPlatform(90_000, 60_000, 15_000)
export const getMessagingChannelProbeTimeoutMs = byPlatform(30_000, 20_000, 10_000)

/** Looks again and again until something answers or the time is over. A look that fails is only one that did not succeed. */
async function lookUntil<T>(
  look: () => Promise<T | undefined>,
  timeoutMs: number,
  intervalMs: number,
  onFailure: (error: unknown) => void,
) {
  const startedAt = machine().steadyNow()
  while (machine().steadyNow() - startedAt < timeoutMs) {
    try {
      const found = await look()
      if (found !== undefined) return found
    } catch (error) {
      onFailure(error)
    }
    await sleep(intervalMs)
  }
  return undefined
}

type Wait = { timeoutMs?: number; intervalMs?: number }

type PluginWait = { loaded: boolean; plugin?: PluginState; error: string }

export async function waitForDiriDuzuPluginLoaded(pluginId: ChannelId, options: Wait = {}): Promise<PluginWait> {
  let last: Omit<PluginWait, 'loaded'> = { error: 'plugin load timeout' }
  const found = await lookUntil<PluginWait>(
    async () => {
      const status = await readDiriDuzuChannelsStatus({ channel: pluginId })
      if (collectGatewayChannelIds(status).has(pluginId))
        return { loaded: true, plugin: loadedPlugin(pluginId), error: '' }
      last = { plugin: { ...loadedPlugin(pluginId), status: 'not-loaded' }, error: `channel=${pluginId} not loaded` }
      return undefined
    },
    options.timeoutMs ?? (isWindows() ? 45_000 : 15_000),
    options.intervalMs ?? 1200,
    (error) => {
      logGatewayRpcReadFallback(`plugin.loaded:${pluginId}`, error)
      last = { ...last, error: messageOf(error, 'plugin load timeout') }
    },
  )
  return found ?? { loaded: false, ...last }
}

type AccountWait = {
  ready: boolean
  /** The account runs, but a probe of its line failed. */
  degraded?: true
  account?: AccountSnapshot
  error: string
  probeError?: string
}

/** A gateway that cannot be reached counts as one that does not answer. */
function requireReachable(status: unknown): void {
  const { gatewayReachable, error } = readSection(status)
  if (gatewayReachable === false) throw new Error(textOf(error) || 'gateway-unreachable')
}

export async function waitForDiriDuzuChannelAccountReady(
  channel: ChannelId,
  accountId: string,
  options: Wait & { probeTimeoutMs?: number } = {},
): Promise<AccountWait> {
  const probeTimeoutMs = options.probeTimeoutMs ?? (isWindows() ? 30_000 : 10_000)
  let account: AccountSnapshot | undefined
  let error = 'channel account readiness timeout'
  const found = await lookUntil<AccountWait>(
    async () => {
      const status = await readDiriDuzuChannelsStatus({ channel })
      requireReachable(status)
      account = findAccountSnapshot(status, channel, accountId)
      if (account && isChannelAccountLifecycleReadySnapshot(account)) {
        const probed = await probeAccount(channel, account, probeTimeoutMs)
        if (probed.ready) return probed
        account = probed.account
      }
      const visible = collectGatewayChannelIds(status)
      error = visible.has(channel)
        ? summarizeChannelAccountSnapshot(account)
        : `channel=${channel} not loaded channelOrder=${[...visible].join(',') || '<empty>'}`
      return undefined
    },
    options.timeoutMs ?? (isWindows() ? 90_000 : 15_000),
    options.intervalMs ?? (isWindows() ? 2000 : 1500),
    (failure) => {
      error = messageOf(failure, error)
    },
  )
  return found ?? { ready: false, ...(account ? { account } : {}), error }
}

/** A running account whose line cannot be tried counts as ready: the gateway keeps trying by itself. */
async function probeAccount(
  channel: ChannelId,
  running: AccountSnapshot,
  probeTimeoutMs: number,
): Promise<AccountWait & { account: AccountSnapshot }> {
  try {
    const status = await readDiriDuzuChannelsStatus({ channel, probe: true, probeTimeoutMs })
    const account = findAccountSnapshot(status, channel, textOf(running.accountId)) ?? running
    if (isChannelAccountReadySnapshot(account)) return { ready: true, account, error: '' }
    return isChannelAccountLifecycleReadySnapshot(account)
      ? { ready: true, degraded: true, account, error: '', probeError: summarizeChannelAccountSnapshot(account) }
      : { ready: false, account, error: '' }
  } catch (error) {
    return { ready: true, degraded: true, account: running, error: '', probeError: messageOf(error) }
  }
}

type VisibilityWait = { ready: boolean; skipped: boolean; error: string }

/** Waits until the gateway lists every bot that the configuration names. */
export async function waitForConfiguredMessagingChannelsVisible(options: Wait = {}): Promise<VisibilityWait> {
  const expectations = collectConfiguredMessagingChannelExpectations(loadDiriDuzuRuntimeConfig())
  if (expectations.length === 0) return { ready: true, skipped: true, error: '' }
  let error = 'configured messaging channels visibility timeout'
  const found = await lookUntil<VisibilityWait>(
    async () => {
      const status = await readDiriDuzuChannelsStatus()
      requireReachable(status)
      const { ready, missingChannels, missingAccounts, visibleChannelIds } = summarizeConfiguredChannelVisibility(
        status,
        expectations,
      )
      if (ready) return { ready, skipped: false, error: '' }
      error = [
        missingChannels.length > 0 ? `missingChannels=${missingChannels.join(',')} ` : '',
        missingAccounts.length > 0 ? `missingAccounts=${missingAccounts.join(',')} ` : '',
        `visible=${visibleChannelIds.join(',') || '<empty>'}`,
      ].join('')
      return undefined
    },
    options.timeoutMs ?? (isWindows() ? 90_000 : 8000),
    options.intervalMs ?? (isWindows() ? 2000 : 1000),
    (failure) => {
      error = messageOf(failure, error)
    },
  )
  return found ?? { ready: false, skipped: false, error }
}

export async function reportMissingMessagingChannels(timeoutMs: number): Promise<void> {
  const { ready, error } = await waitForConfiguredMessagingChannelsVisible({ timeoutMs, intervalMs: 2000 })
  if (!ready) logLine(`部分消息通道未能上线：${error}`, 'stderr')
}
