import fs from 'node:fs'
import JSON5 from 'json5'
import { readFirstText, readRecord, readText } from '#shared/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { isMac, isWindows } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { readAnyText } from '../core/textFiles.ts'
import { queueWindowsGatewayOperation } from '../runtime/elevation.ts'
import { buildEnv, type Variables } from '../runtime/environment.ts'
import { resolveWindowsDiriDuzuCommand } from '../runtime/windowsCommands.ts'
import { resolveGatewayConnectionInfo } from './connectionInfo.ts'
import {
  closeGatewayControlRpc,
  currentGatewayControlConnection,
  decorateGatewayControlRpcError,
  isGatewayRpcOutcomeUnknownError,
  requestGatewayControlRpc,
  type GatewayControlRpcError,
} from './controlConnection.ts'
import { logToFile, yesNo } from './fileLog.ts'
import { prepareMessagingPlugins } from './messagingPlugins.ts'
import {
  canUseLegacyGatewayMutationFallback,
  logGatewayRpcFallback,
  requestGatewayMutationRpc,
  type MutationOptions,
} from './mutations.ts'
import { startPosixManagedGatewayRun } from './posixRun.ts'
import {
  runGatewayCommandWithOutcome,
  waitForGatewayControlRpcReadyAfterRestart,
  waitForGatewayReadyAfterRestart,
  type GatewayReadyResult,
} from './readiness.ts'
import {
  stopPosixManagedGatewayRun,
  stopWindowsManagedGatewayRun,
  WINDOWS_GATEWAY_RUN_STOP_TIMEOUT_MS,
  type GatewayStopResult,
} from './stop.ts'
import type { ManagedRunStart } from './trackedProcess.ts'
import { pollUntil, positiveOr } from '../core/wait.ts'
import { startWindowsManagedGatewayRun } from './windowsRun.ts'

export const WINDOWS_GATEWAY_RUNTIME_RELOAD_TIMEOUT_MS = 180_000
const POSIX_RUN_STOP_TIMEOUT_MS = 12_000
const RESTART_REQUEST_TIMEOUT_MS = 10_000

export type GatewayRestartResult = {
  success: boolean
  method:
    | 'gateway-rpc-restart'
    | 'gateway-rpc-deferred'
    | 'gateway-rpc-reconciled'
    | 'gateway-rpc-outcome-unknown'
    | 'gateway-rpc-failed'
    | 'run'
    | 'run-retry'
    | 'restart'
  error?: string
  ready?: GatewayReadyResult | undefined
  /** The gateway put the restart off because a task runs. */
  deferred?: boolean
  reconciled?: boolean
  preflight?: unknown
  restart?: unknown
  stopResult?: GatewayStopResult
  startResult?: ManagedRunStart
  retryStartResult?: unknown
  url?: string | undefined
  serviceAccessible?: boolean | undefined
  /** Linux: the failure text of the restart command. */
  commandError?: string
}

export type ReloadOptions = {
  /** For the log, and the reason that the gateway is given. */
  phase?: string
  timeoutMs?: number
  validateConfig?: boolean
  /** False for a caller that is inside the queue of gateway operations already: it would wait for itself. */
  useOperationLock?: boolean
  prepareMessagingPlugins?: boolean
  preferGatewayRpc?: boolean
  env?: Variables
  /** Windows: the caller has stopped the gateway and seen its port released. */
  skipStop?: boolean
}
type Reload = { phase: string; timeoutMs: number; env: Variables; skipStop: boolean; prepareMessagingPlugins: boolean }

/** Makes a running gateway take up a changed configuration, in the gentlest way that works. */
export async function reloadGatewayRuntimeAfterConfigChange(
  options: ReloadOptions = {},
): Promise<GatewayRestartResult> {
  const phase = options.phase?.trim() || 'gateway restart'
  if (isWindows() && options.useOperationLock !== false) {
    return queueWindowsGatewayOperation(phase, () =>
      reloadGatewayRuntimeAfterConfigChange({ ...options, useOperationLock: false }),
    )
  }
  const reload: Reload = {
    phase,
    timeoutMs: positiveOr(options.timeoutMs, isWindows() ? WINDOWS_GATEWAY_RUNTIME_RELOAD_TIMEOUT_MS : 20_000),
    env: options.env ?? {},
    skipStop: options.skipStop === true,
    prepareMessagingPlugins: options.prepareMessagingPlugins !== false,
  }
  if (reload.prepareMessagingPlugins) await prepareMessagingPlugins(phase, 'reload')
  if (options.validateConfig !== false) await validateConfig()
  const restarted = options.preferGatewayRpc === false ? undefined : await restartThroughGateway(reload)
  if (restarted) return restarted
  if (isMac()) return rerunOnMac(reload)
  return isWindows() ? rerunOnWindows(reload) : restartService(reload)
}

/** Only a file that does not parse ends the reload. A gateway that calls it invalid may do so because it has not reloaded yet. */
async function validateConfig(): Promise<void> {
  try {
    const reply = readRecord(await requestGatewayControlRpc('config.get', {}, { timeoutMs: 15_000 }))
    if (reply.valid === false) throw new Error(readText(reply.error) || 'DiriDuzu 配置校验失败')
  } catch (error) {
    logGatewayRpcFallback('config.validate', error)
    const { DIRIDUZU_RUNTIME_CONFIG_PATH } = clientPaths()
    if (fs.existsSync(DIRIDUZU_RUNTIME_CONFIG_PATH)) JSON5.parse(readAnyText(DIRIDUZU_RUNTIME_CONFIG_PATH))
  }
}

// ── Through the gateway itself ─────────────────────────────────────────────

/** Undefined when the gateway surely did not restart and another way is allowed. */
async function restartThroughGateway({ phase, timeoutMs }: Reload): Promise<GatewayRestartResult | undefined> {
  try {
    const result = await restartGatewaySafelyViaRpc({ phase, timeoutMs })
    const status = readText(readRecord(result.restart).status) || '<none>'
    logToFile(
      `[gateway-rpc] restart phase=${phase} success=${yesNo(result.success)} deferred=${yesNo(result.deferred)} status=${status}` +
        ` readyVia=${result.ready?.via ?? '<none>'} error=${result.error || '<none>'}`,
      result.success ? 'stdout' : 'stderr',
    )
    return result
  } catch (error) {
    logGatewayRpcFallback('gateway.restart.request', error)
    const text = messageOf(error)
    if (isGatewayRpcOutcomeUnknownError(error)) {
      const ready = await waitForGatewayReadyAfterRestart(phase, timeoutMs)
      return ready.success
        ? { success: true, method: 'gateway-rpc-reconciled', reconciled: true, ready }
        : {
            success: false,
            method: 'gateway-rpc-outcome-unknown',
            error: text || ready.error || `${phase} failed`,
            ready,
          }
    }
    return canUseLegacyGatewayMutationFallback(error)
      ? undefined
      : { success: false, method: 'gateway-rpc-failed', error: text || `${phase} failed` }
  }
}

async function askForRestart(
  method: string,
  params: object,
  options: MutationOptions,
  wasSent: (error: GatewayControlRpcError) => boolean,
) {
  try {
    return readRecord(
      await requestGatewayMutationRpc(method, params, { ...options, timeoutMs: RESTART_REQUEST_TIMEOUT_MS }),
    )
  } catch (error) {
    throw decorateGatewayControlRpcError(error, { mutationRequestSent: wasSent(error as GatewayControlRpcError) })
  }
}

/** Asks the gateway to restart itself, which it puts off while a task runs. It answers before it does so. */
export async function requestGatewayRestart(phase: string) {
  const checked = await askForRestart('gateway.restart.preflight', {}, { retryOnOutcomeUnknown: true }, () => false)
  const connection = currentGatewayControlConnection()
  const restart = await askForRestart(
    'gateway.restart.request',
    { reason: phase },
    {},
    ({ rpcRequestSent }) => rpcRequestSent !== false,
  )
  const summary = readFirstText(readRecord(restart.preflight).summary, checked.summary)
  const deferred = readText(restart.status).toLowerCase() === 'deferred'
  return { deferred, summary, preflight: restart.preflight ?? checked, restart, connection }
}

/** The same, and waits until it answers again. */
export async function restartGatewaySafelyViaRpc(
  options: { phase?: string; timeoutMs?: number } = {},
): Promise<GatewayRestartResult> {
  const phase = options.phase?.trim() || 'gateway restart'
  const timeoutMs = Math.max(10_000, positiveOr(options.timeoutMs, 30_000))
  const { deferred, summary, preflight, restart, connection: before } = await requestGatewayRestart(phase)
  if (deferred) {
    const error = summary || '当前有任务运行，网关重启已延后'
    return { success: false, deferred, method: 'gateway-rpc-deferred', error, preflight, restart }
  }

  // Until the old connection is gone, a health request would be answered by the gateway that is about to go.
  const switched = await pollUntil(
    () => before !== undefined && currentGatewayControlConnection() === before,
    (isUp) => !isUp,
    {
      timeoutMs: Math.min(5000, Math.floor(timeoutMs / 3)),
      intervalMs: 100,
    },
  )
  if (!switched.good) closeGatewayControlRpc(`Gateway RPC 重启连接切换超时 (${phase})`)
  const ready = await waitForGatewayControlRpcReadyAfterRestart(phase, timeoutMs)
  return {
    success: ready.success,
    method: 'gateway-rpc-restart',
    error: ready.success ? '' : (ready.error ?? ''),
    ready,
    preflight,
    restart,
  }
}

// ── Through the process ────────────────────────────────────────────────────

async function rerunOnMac({ phase, timeoutMs, env }: Reload): Promise<GatewayRestartResult> {
  const runtime = resolveGatewayConnectionInfo()
  const stopResult = await stopPosixManagedGatewayRun(runtime, {
    phase: `${phase} stop`,
    timeoutMs: POSIX_RUN_STOP_TIMEOUT_MS,
    log: true,
  })
  const startResult = await startPosixManagedGatewayRun({
    runtime,
    env: buildEnv(env),
    diriduzuCommand: 'diriduzu',
    phase,
    timeoutMs,
  })
  const { success, ready, url } = startResult
  return {
    success,
    method: 'run',
    ready,
    stopResult,
    startResult,
    ...(success ? { url } : { error: startResult.error || stopResult.stopCommandFailed || `${phase} failed` }),
  }
}

async function restartService({ phase, timeoutMs }: Reload): Promise<GatewayRestartResult> {
  const command = await runGatewayCommandWithOutcome('restart', { timeoutMs: Math.max(timeoutMs, 30_000) })
  const ready = await waitForGatewayReadyAfterRestart(phase, timeoutMs)
  return ready.success
    ? { success: true, method: 'restart', ready, commandError: command.error }
    : { success: false, method: 'restart', ready, error: command.error || ready.error || `${phase} failed` }
}

const ALREADY_STOPPED: GatewayStopResult = {
  success: true,
  skipped: true,
  released: true,
  killedPids: [],
  remainingProcesses: [],
}

async function rerunOnWindows({
  phase,
  timeoutMs,
  env,
  skipStop,
  prepareMessagingPlugins,
}: Reload): Promise<GatewayRestartResult> {
  const runtime = resolveGatewayConnectionInfo()
  const stopResult = skipStop
    ? ALREADY_STOPPED
    : await stopWindowsManagedGatewayRun(runtime, {
        phase: `${phase} stop`,
        timeoutMs: WINDOWS_GATEWAY_RUN_STOP_TIMEOUT_MS,
        log: true,
      })
  const startResult = await startWindowsManagedGatewayRun({
    runtime,
    env: buildEnv(env),
    diriduzuCommand: resolveWindowsDiriDuzuCommand(),
    phase,
    timeoutMs,
    forceRelaunch: true,
    useOperationLock: false,
    prepareMessagingPlugins,
  })
  const { success, ready, retryResult, url, serviceAccessible } = startResult
  return {
    success,
    method: retryResult ? 'run-retry' : 'run',
    ready,
    stopResult,
    startResult,
    retryStartResult: retryResult,
    ...(success
      ? { url, serviceAccessible }
      : { error: startResult.error || stopResult.stopCommandFailed || `${phase} failed` }),
  }
}
