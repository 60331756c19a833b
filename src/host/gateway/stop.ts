import fs from 'node:fs'
import { logLine } from '../core/launcherLog.ts'
import { isWindows, machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { runCommandNoSudo } from '../runtime/commands.ts'
import { queueWindowsGatewayOperation } from '../runtime/elevation.ts'
import { buildEnv, type Variables } from '../runtime/environment.ts'
import { resolveWindowsDiriDuzuCommand } from '../runtime/windowsCommands.ts'
import { resolveGatewayConnectionInfo, resolveGatewayEndpoint, type GatewayConnectionInfo } from './connectionInfo.ts'
import { logToFile } from './fileLog.ts'
import {
  readWindowsGatewayLockState,
  resolveWindowsGatewayLockInfo,
  waitForWindowsGatewayLockRelease,
  WINDOWS_GATEWAY_LOCK_RELEASE_TIMEOUT_MS,
  type GatewayLockState,
} from './lockFile.ts'
import { waitForPortRelease, waitForTcpPort } from './probes.ts'
import {
  isLikelyDiriDuzuGatewayProcessCommand,
  listLikelyDiriDuzuGatewayProcesses,
  listGatewayPortPids,
  readProcessCommand,
  waitForLikelyDiriDuzuGatewayProcessExit,
  type GatewayProcess,
} from './processDiscovery.ts'
import { endProcesses, runGatewayCommandWithOutcome, terminateLikelyGatewayProcesses } from './readiness.ts'
import { checkGatewayServiceStatus, type GatewayServiceStatus } from './serviceStatus.ts'
import {
  diriduzuProcess,
  releaseDiriduzuProcess,
  resetWindowsManagedGatewayRunState,
  runningGatewayPid,
  signalDiriduzuProcess,
} from './trackedProcess.ts'
import {
  cleanupWindowsGatewayLegacyRegistrationForRunMode,
  stopWindowsGatewayScheduledTask,
  type RunModeCleanup,
  type SkippedCleanup,
  type TaskStop,
} from './windowsLegacy.ts'

export const WINDOWS_GATEWAY_RUN_STOP_TIMEOUT_MS = 15_000

export type GatewayStopResult = {
  /** The port is free, no gateway remains, and on Windows its lock is gone. */
  success: boolean
  released: boolean
  killedPids: number[]
  remainingProcesses: GatewayProcess[]
  trackedPid?: number | null
  stopCommandAttempted?: boolean
  stopCommandFailed?: string
  // Windows:
  lockReleased?: boolean
  lockState?: GatewayLockState
  removedStaleLock?: boolean
  scheduledTaskStop?: TaskStop | SkippedCleanup | null
  serviceState?: GatewayServiceStatus
  registrationCleanup?: RunModeCleanup | null
  /** Before a configuration write: whether a stop ran at all. */
  stopped?: boolean
  skipped?: boolean
}

export type StopOptions = { timeoutMs?: number; phase?: string; runGatewayStop?: boolean; log?: boolean }
export type WindowsStopOptions = StopOptions & {
  diriduzuCommand?: string
  env?: Variables
  cleanupLegacyRegistration?: boolean
}

const skippedStop = (): GatewayStopResult => ({
  success: true,
  skipped: true,
  released: false,
  killedPids: [],
  remainingProcesses: [],
})
const clamp = (least: number, value: number, most: number) => Math.max(least, Math.min(value, most))
const logUnlessQuiet = (log: boolean | undefined): typeof logLine => (log === false ? () => {} : logLine)

// ── macOS and Linux ────────────────────────────────────────────────────────

/** Ends the gateway that this host started, and any other that looks like one. Other programs on its port are left alone. */
export async function stopPosixManagedGatewayRun(
  info: GatewayConnectionInfo = resolveGatewayConnectionInfo(),
  options: StopOptions = {},
): Promise<GatewayStopResult> {
  if (isWindows()) return skippedStop()
  const phase = options.phase?.trim() || 'posix gateway run stop'
  const limit = options.timeoutMs || 12_000
  const log = logUnlessQuiet(options.log)
  const { host, port } = resolveGatewayEndpoint(info)

  const trackedPid = diriduzuProcess()?.pid ?? null
  const stopCommandAttempted =
    options.runGatewayStop !== false && (diriduzuProcess() !== undefined || (await waitForTcpPort(host, port, 900)))
  log(`${phase}: stopping managed gateway run process...`)
  signalDiriduzuProcess()
  releaseDiriduzuProcess()
  const stopCommandFailed = stopCommandAttempted
    ? (await runGatewayCommandWithOutcome('stop', { timeoutMs: clamp(4000, limit, 8000) })).error
    : ''
  if (stopCommandFailed) log(`${phase}: diriduzu gateway stop reported: ${stopCommandFailed}`, 'stderr')

  let released = await waitForPortRelease(host, port, Math.min(limit, 4000))
  let killedPids: number[] = []
  if (!released || listLikelyDiriDuzuGatewayProcesses(port).length > 0) {
    killedPids = (await terminateLikelyGatewayProcesses(port, Math.min(limit, 5000))).killedPids
    released = await waitForPortRelease(host, port, Math.min(limit, 5000))
  }
  const { remaining: remainingProcesses } = await waitForLikelyDiriDuzuGatewayProcessExit(port, Math.min(limit, 5000))
  return {
    success: released && remainingProcesses.length === 0,
    released,
    trackedPid,
    stopCommandAttempted,
    stopCommandFailed,
    killedPids,
    remainingProcesses,
  }
}

// ── Windows ────────────────────────────────────────────────────────────────

/** A crash leaves its lock behind, and the system gives the owner's process id to another program. */
export function lockOwnerIfGateway({ pid }: GatewayLockState, port: number): number | null {
  return pid !== null && isLikelyDiriDuzuGatewayProcessCommand(readProcessCommand(pid), port) ? pid : null
}

const distinctOthers = (pids: Array<number | null | undefined>): number[] =>
  [...new Set(pids)].filter((pid): pid is number => typeof pid === 'number' && pid > 0 && pid !== process.pid)

/** A gateway that Windows tells nothing of is found by its port. */
const listProcessesToEnd = (lock: GatewayLockState, port: number): number[] =>
  distinctOthers([
    diriduzuProcess()?.pid,
    runningGatewayPid(),
    lockOwnerIfGateway(lock, port),
    ...listLikelyDiriDuzuGatewayProcesses(port).map(({ pid }) => pid),
    ...listGatewayPortPids(port),
  ])

export async function stopWindowsManagedGatewayRun(
  info: GatewayConnectionInfo = resolveGatewayConnectionInfo(),
  options: WindowsStopOptions = {},
): Promise<GatewayStopResult> {
  if (!isWindows()) return skippedStop()
  const phase = options.phase?.trim() || 'windows gateway run stop'
  const limit = options.timeoutMs || WINDOWS_GATEWAY_RUN_STOP_TIMEOUT_MS
  const log = logUnlessQuiet(options.log)
  const env = options.env ?? {}
  const { host, port } = resolveGatewayEndpoint(info)

  const serviceState = checkGatewayServiceStatus()
  const candidates = listProcessesToEnd(readWindowsGatewayLockState(env), port)
  const trackedPid = diriduzuProcess()?.pid ?? runningGatewayPid()
  log(`${phase}: stopping managed gateway run process...`)
  releaseDiriduzuProcess()

  const toolLimit = clamp(3000, limit, 8000)
  const scheduledTaskStop = serviceState.loaded
    ? await stopWindowsGatewayScheduledTask({ env, timeoutMs: toolLimit })
    : null
  if (scheduledTaskStop && 'error' in scheduledTaskStop && scheduledTaskStop.error)
    log(`${phase}: schtasks /End reported: ${scheduledTaskStop.error}`, 'stderr')
  const stopCommandAttempted = serviceState.loaded && options.runGatewayStop !== false
  let stopCommandFailed = ''
  if (stopCommandAttempted) {
    try {
      await runCommandNoSudo(options.diriduzuCommand || resolveWindowsDiriDuzuCommand(), ['gateway', 'stop'], {
        cwd: machine().homeDir,
        env,
        timeoutMs: toolLimit,
      })
    } catch (error) {
      stopCommandFailed = messageOf(error, 'gateway stop failed')
      log(`${phase}: diriduzu gateway stop reported: ${stopCommandFailed}`, 'stderr')
    }
  }

  const treeEnd = { env, timeoutMs: clamp(3000, limit, 7000) }
  const waitForLock = () =>
    waitForWindowsGatewayLockRelease(env, { timeoutMs: Math.min(limit, WINDOWS_GATEWAY_LOCK_RELEASE_TIMEOUT_MS) })
  const killed = new Set(await endProcesses(candidates, treeEnd))
  let released = await waitForPortRelease(host, port, Math.min(limit, 3000))
  let lock = await waitForLock()
  let { removedStale } = lock
  if (!released || !lock.released || trackedPid !== null || listLikelyDiriDuzuGatewayProcesses(port).length > 0) {
    for (const pid of (await terminateLikelyGatewayProcesses(port, Math.min(limit, 5000))).killedPids) killed.add(pid)
    const left = distinctOthers([
      ...candidates,
      lockOwnerIfGateway(readWindowsGatewayLockState(env), port),
      ...listGatewayPortPids(port),
    ])
    for (const pid of await endProcesses(
      left.filter((pid) => !killed.has(pid)),
      treeEnd,
    ))
      killed.add(pid)
    released = await waitForPortRelease(host, port, Math.min(limit, 5000))
    lock = await waitForLock()
    removedStale ||= lock.removedStale
  }
  const { remaining: remainingProcesses } = await waitForLikelyDiriDuzuGatewayProcessExit(port, Math.min(limit, 5000))
  const registrationCleanup =
    serviceState.loaded && options.cleanupLegacyRegistration !== false
      ? await cleanupWindowsGatewayLegacyRegistrationForRunMode({
          env,
          serviceState,
          allowElevation: false,
          log: options.log === true,
        })
      : null
  resetWindowsManagedGatewayRunState()
  return {
    success: released && lock.released && remainingProcesses.length === 0,
    released,
    trackedPid,
    killedPids: [...killed],
    remainingProcesses,
    stopCommandAttempted,
    stopCommandFailed,
    lockReleased: lock.released,
    lockState: lock.state,
    removedStaleLock: removedStale,
    scheduledTaskStop,
    serviceState,
    registrationCleanup,
  }
}

/** Windows keeps a running gateway's configuration from being replaced, so it goes first. It is not started again here. */
export async function stopWindowsGatewayBeforeMessagingChannelConfigWrite(
  phase = 'messaging channel config update',
): Promise<GatewayStopResult> {
  if (!isWindows()) return { ...skippedStop(), stopped: false }
  const label = `${phase.trim() || 'messaging channel config update'} pre-config stop`
  return queueWindowsGatewayOperation(label, async () => {
    const info = resolveGatewayConnectionInfo()
    const { host, port } = resolveGatewayEndpoint(info)
    const isThere =
      (await waitForTcpPort(host, port, 600)) ||
      diriduzuProcess() !== undefined ||
      listLikelyDiriDuzuGatewayProcesses(port).length > 0
    if (!isThere) {
      logToFile(`[gateway-lock] ${label}: no running gateway detected before config write`)
      return { ...skippedStop(), stopped: false, released: true }
    }
    const stop = await stopWindowsManagedGatewayRun(info, {
      phase: label,
      timeoutMs: WINDOWS_GATEWAY_RUN_STOP_TIMEOUT_MS,
      env: buildEnv(),
      log: true,
      runGatewayStop: false,
    })
    return { ...stop, stopped: true }
  })
}

// ── When the client quits ──────────────────────────────────────────────────

/** Everything at once and in short steps: the client's window is already closing. */
async function stopWindowsManagedGatewayRunForAppQuit(
  info: GatewayConnectionInfo = resolveGatewayConnectionInfo(),
): Promise<GatewayStopResult> {
  if (!isWindows()) return skippedStop()
  const env = buildEnv()
  const { host, port } = resolveGatewayEndpoint(info)
  const trackedPid = runningGatewayPid()
  const candidates = listProcessesToEnd(readWindowsGatewayLockState(env), port)
  logLine('app quit cleanup: terminating managed gateway run process...')
  releaseDiriduzuProcess()

  const ended = await Promise.all(
    candidates.map((pid) => endProcesses([pid], { env, timeoutMs: 2000 }).catch(() => [])),
  )
  const killed = new Set(ended.flat())
  let released = await waitForPortRelease(host, port, 1200)
  if (!released || listLikelyDiriDuzuGatewayProcesses(port).length > 0) {
    for (const pid of (await terminateLikelyGatewayProcesses(port, 1500)).killedPids) killed.add(pid)
    released = await waitForPortRelease(host, port, 1500)
  }
  const lock = await waitForWindowsGatewayLockRelease(env, { timeoutMs: 1500, intervalMs: 150, staleAgeMs: 500 })
  const remainingProcesses = listLikelyDiriDuzuGatewayProcesses(port)
  resetWindowsManagedGatewayRunState()
  return {
    success: released && lock.released && remainingProcesses.length === 0,
    released,
    lockReleased: lock.released,
    removedStaleLock: lock.removedStale,
    killedPids: [...killed],
    remainingProcesses,
    trackedPid,
  }
}

/** The gateway's share in the quit of the application. */
export const gatewayQuitSteps = {
  terminateOwnGateway: signalDiriduzuProcess,
  isGatewayLeft: (): boolean =>
    diriduzuProcess() !== undefined ||
    runningGatewayPid() !== null ||
    fs.existsSync(resolveWindowsGatewayLockInfo().lockPath) ||
    listLikelyDiriDuzuGatewayProcesses(resolveGatewayConnectionInfo().port).length > 0,
  stopGatewayForQuit: (): Promise<GatewayStopResult> => stopWindowsManagedGatewayRunForAppQuit(),
}
