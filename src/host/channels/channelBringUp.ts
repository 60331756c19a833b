import { tellInWords } from '#shared/failureText.ts'
import { textOf } from '../config/values.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { machine } from '../core/machine.ts'
import { pollUntil, sleep } from '../core/wait.ts'
import { currentGatewayControlConnection } from '../gateway/controlConnection.ts'
import { logToFile, yesNo } from '../gateway/fileLog.ts'
import {
  reloadGatewayRuntimeAfterConfigChange,
  restartGatewaySafelyViaRpc,
  type GatewayRestartResult,
} from '../gateway/reload.ts'
import { feishuQrBindSessions, weixinLoginSessions, type TakeoverProgress } from './bindSessions.ts'
import { FEISHU_CHANNEL_ID, type ChannelId } from './bindings.ts'
import { CHANNEL_WRITES, type ChannelConfigWrite } from './channelConfigWrite.ts'
import { summarizeChannelAccountSnapshot } from './channelSnapshots.ts'
import {
  getMessagingChannelProbeTimeoutMs,
  getMessagingChannelReadyTimeoutMs,
  getMessagingGatewayReloadTimeoutMs,
  getMessagingPluginReadyTimeoutMs,
  waitForDiriDuzuChannelAccountReady,
  waitForDiriDuzuPluginLoaded,
} from './channelStatus.ts'
import type { PluginState } from './pluginState.ts'

/** After a binding was written: the gateway takes it up, and the bot answers. */

/** The gateway restarts itself shortly after it has taken over a changed channel. */
const SCHEDULED_RESTART_WAIT_MS = 8000
const POSTPONED_LOOK_MS = 1000
const NOT_CONNECTED = '机器人暂时没有连上消息服务，正在自动重试'

const willRestartItself = ({ applied }: ChannelConfigWrite<unknown>) =>
  Boolean(applied?.gatewayRestartScheduled || applied?.gatewayRestartObserved)

/** Whether the client has to restart the gateway: a new plugin waits for it, or the gateway doesn't know the new configuration. */
export const needsFullRestart = (write: ChannelConfigWrite<unknown>, isPluginPending: boolean): boolean =>
  (isPluginPending && !willRestartItself(write)) ||
  write.preConfigStop?.stopped === true ||
  (write.changed && !write.applied)

export type BringUp = {
  /** What did not come up; empty when the bot answers. */
  failed: '' | 'reload' | 'plugin' | 'account'
  error: string
  plugin?: PluginState | undefined
}

const failure = (failed: BringUp['failed'], error = '', plugin?: PluginState): BringUp => ({
  failed,
  error: error.trim() || '请稍后重试',
  plugin,
})

function logReload(tag: string, { success, method, ready, stopResult, error }: Partial<GatewayRestartResult>): void {
  logToFile(
    [
      `${tag} reload success=${yesNo(success)} method=${method || '<none>'} readyVia=${ready?.via || '<none>'} readyDegraded=${yesNo(ready?.degraded)}`,
      `stopReleased=${yesNo(stopResult?.released)} stopKilled=${stopResult?.killedPids.join(',') || '<none>'} error=${(error || ready?.error)?.trim() || '<none>'}`,
    ].join(' '),
    success ? 'stdout' : 'stderr',
  )
}

const isStillUp = (gateway: object | undefined) =>
  gateway !== undefined && currentGatewayControlConnection() === gateway

/** Until the gateway has restarted, it would tell of the bot that it had before. Answers whether work that runs keeps it from that. */
async function isRestartPostponed(gateway: object | undefined, phase: string): Promise<boolean> {
  const { good } = await pollUntil(
    () => isStillUp(gateway),
    (isUp) => !isUp,
    { timeoutMs: SCHEDULED_RESTART_WAIT_MS, intervalMs: 100 },
  )
  // A gateway that cannot be asked takes such changes up without a restart.
  return (
    !good &&
    (await restartGatewaySafelyViaRpc({ phase }).then(
      ({ deferred }) => deferred === true,
      () => false,
    ))
  )
}

type Restart = { failure?: BringUp; isFull: boolean }

/** Has the gateway take up what was written. For work that runs it waits, however long that takes. */
async function restartFor(
  channelId: ChannelId,
  write: ChannelConfigWrite<unknown>,
  isPluginPending: boolean,
  progress: TakeoverProgress,
): Promise<Restart> {
  const { name, tag, alwaysChecksPlugin } = CHANNEL_WRITES[channelId]
  const phase = `${name} gateway restart`
  const gateway = currentGatewayControlConnection()
  let isPostponed = false
  if (needsFullRestart(write, isPluginPending)) {
    const reload = await reloadGatewayRuntimeAfterConfigChange({
      phase,
      timeoutMs: getMessagingGatewayReloadTimeoutMs(),
      env: { DIRIDUZU_SKIP_STARTUP_MODEL_PREWARM: '1' },
      validateConfig: false,
      prepareMessagingPlugins: false,
      skipStop: write.preConfigStop?.stopped === true && write.preConfigStop.released,
    })
    logReload(tag, reload)
    isPostponed = reload.deferred === true
    if (!reload.success && !isPostponed)
      return {
        isFull: true,
        failure: failure('reload', tellInWords(reload.error?.trim() || '请稍后重试', '后台服务没有按时恢复')),
      }
    if (!isPostponed) return { isFull: true }
  } else if (write.applied?.gatewayRestartScheduled && !write.applied.gatewayRestartObserved)
    isPostponed = await isRestartPostponed(gateway, phase)
  if (isPostponed) {
    logToFile(`${tag} restart postponed until running work ends`)
    while (isStillUp(gateway) && progress.postponed()) await sleep(POSTPONED_LOOK_MS)
  } else if (alwaysChecksPlugin)
    logToFile(`${tag} reload success=yes method=config-hot-reload readyVia=config.apply readyDegraded=no error=<none>`)
  return { isFull: isPostponed }
}

async function waitForBot(
  channelId: ChannelId,
  accountId: string,
  write: ChannelConfigWrite<unknown>,
  isPluginPending: boolean,
  progress: TakeoverProgress,
): Promise<BringUp> {
  const { tag, accountWaitCapMs, alwaysChecksPlugin } = CHANNEL_WRITES[channelId]
  const restart = await restartFor(channelId, write, isPluginPending, progress)
  if (restart.failure) return restart.failure
  let plugin: PluginState | undefined
  if (restart.isFull || alwaysChecksPlugin) {
    const found = await waitForDiriDuzuPluginLoaded(channelId, { timeoutMs: getMessagingPluginReadyTimeoutMs() })
    plugin = found.plugin
    logToFile(
      `${tag} plugin after reload loaded=${yesNo(found.loaded)} status=${plugin?.status ?? '<none>'} error=${found.error || '<none>'}`,
      found.loaded ? 'stdout' : 'stderr',
    )
    if (!found.loaded) return failure('plugin', '', plugin)
  }
  const longest = getMessagingChannelReadyTimeoutMs()
  const found = await waitForDiriDuzuChannelAccountReady(channelId, accountId, {
    timeoutMs: restart.isFull ? longest : Math.min(longest, accountWaitCapMs),
    probeTimeoutMs: getMessagingChannelProbeTimeoutMs(),
  })
  logToFile(
    `${tag} channel after reload ready=${yesNo(found.ready)} ${summarizeChannelAccountSnapshot(found.account)} error=${found.error || '<none>'}`,
    found.ready ? 'stdout' : 'stderr',
  )
  const cause = textOf(found.account?.lastError)
  return found.ready
    ? { failed: '', error: '', plugin }
    : failure('account', cause === '' ? NOT_CONNECTED : tellInWords(cause, NOT_CONNECTED), plugin)
}

export async function bringUpChannel(...binding: Parameters<typeof waitForBot>): Promise<BringUp> {
  const outcome = await waitForBot(...binding)
  // The next task that is due must not tell whoever had the bot before.
  void laterSteps.renewTaskNotifications()
  return outcome
}

const LATE_READY_MS = 600_000

/** A bot that was not ready in time may still come up, because the gateway goes on trying: then the run's failure is no longer true. */
export async function forgetFailureOnceReady(
  channelId: ChannelId,
  accountId: string,
  { agentId, runId }: { agentId: string; runId: string },
): Promise<void> {
  const sessions = channelId === FEISHU_CHANNEL_ID ? feishuQrBindSessions : weixinLoginSessions
  const deadline = machine().steadyNow() + LATE_READY_MS
  while (machine().steadyNow() < deadline && sessions.get(agentId)?.runId === runId) {
    const { ready } = await waitForDiriDuzuChannelAccountReady(channelId, accountId, {
      timeoutMs: 30_000,
      intervalMs: 5000,
    })
    if (ready) sessions.clear(agentId, runId)
  }
}
