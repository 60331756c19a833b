import { logLine } from '../core/launcherLog.ts'
import { isWindows, machine } from '../core/machine.ts'
import { queueWindowsGatewayOperation } from '../runtime/elevation.ts'
import { buildEnv, type Variables } from '../runtime/environment.ts'
import { resolveWindowsDiriDuzuCommand } from '../runtime/windowsCommands.ts'
import { resolveGatewayConnectionInfo, resolveGatewayEndpoint, type GatewayConnectionInfo } from './connectionInfo.ts'
import {
  clearCurrentDashboardUrl,
  currentDashboardUrl,
  deriveDefaultDashboardUrl,
  updateCurrentDashboardUrl,
  waitForGatewayDashboardReady,
} from './consoleAddress.ts'
import { waitForWindowsGatewayLockRelease } from './lockFile.ts'
import { prepareMessagingPlugins } from './messagingPlugins.ts'
import {
  announceConsoleAddress,
  attemptPhaseOf,
  logRefusedHandshake,
  logReuse,
  type ManagedRunOptions,
} from './posixRun.ts'
import { probeGatewayControlRpcReady, isOwnGatewaysAnswer, probeGatewayHandshake, waitForTcpPort } from './probes.ts'
import { detectGatewayStartLockConflict } from './processDiscovery.ts'
import { waitForGatewayReadyAfterRestart, type GatewayReadyResult } from './readiness.ts'
import { checkGatewayServiceStatus } from './serviceStatus.ts'
import { stopWindowsManagedGatewayRun, WINDOWS_GATEWAY_RUN_STOP_TIMEOUT_MS, type WindowsStopOptions } from './stop.ts'
import {
  diriduzuProcess,
  formatCommandLine,
  GATEWAY_RUN_ARGS,
  getWindowsManagedGatewayRunStateSnapshot,
  isGatewayPortTaken,
  launchForegroundGateway,
  repairRefusedLocalMode,
  type GatewayRunState,
  type Launch,
  type ManagedRunStart,
  type TrackedSpawnResult,
} from './trackedProcess.ts'
import { cleanupWindowsGatewayLegacyRegistrationForRunMode } from './windowsLegacy.ts'

export const WINDOWS_GATEWAY_RUN_START_TIMEOUT_MS = 60_000
export const WINDOWS_GATEWAY_RUN_MAX_ATTEMPTS = 6
export const WINDOWS_GATEWAY_RUN_FORCE_LOG_STALL_TIMEOUT_MS = 60_000
export const WINDOWS_GATEWAY_RUN_FORCE_LOG_STALL_GRACE_MS = 30_000
export const WINDOWS_GATEWAY_RUN_HTTP_FALLBACK_TIMEOUT_MS = 15_000

const NOT_STARTED = '未能启动 DiriDuzu Gateway'

export type WindowsReadyResult = GatewayReadyResult & {
  /** The run as it was when it failed or stalled. */
  runState?: GatewayRunState
  stalled?: true
  stallReason?: 'missing-force-log'
  /** Reuse: why the gateway's answer to a request is missing. */
  controlError?: string
}

// ── What the output tells ──────────────────────────────────────────────────

/** Why a run cannot become ready any more; empty while it may. */
export function extractWindowsManagedGatewayRunFatalMessage(
  state: GatewayRunState | undefined = getWindowsManagedGatewayRunStateSnapshot(),
): string {
  if (!state) return ''
  if (state.conflictReason) return state.conflictReason
  const output = `${state.stdout}\n${state.stderr}`.trim()
  const ending = state.signalCode ? `signal ${state.signalCode}` : state.exitCode ? `code ${state.exitCode}` : ''
  if (output === '') return state.error.trim() || (ending && `gateway run exited with ${ending}`)
  // Only the first such line is about this start.
  const [forceLine = ''] = /force:.*/i.exec(output) ?? []
  if (/error|failed|timeout/i.test(forceLine)) return forceLine.replace(/\s+/g, ' ').trim()
  return state.error || (ending && output)
}

export async function waitForWindowsManagedGatewayRunReady(
  info: GatewayConnectionInfo = resolveGatewayConnectionInfo(),
  phase = 'gateway run',
  timeoutMs = WINDOWS_GATEWAY_RUN_START_TIMEOUT_MS,
): Promise<WindowsReadyResult> {
  const startedAt = machine().steadyNow()
  const elapsed = () => machine().steadyNow() - startedAt
  const findFailure = (): WindowsReadyResult | undefined => {
    const runState = getWindowsManagedGatewayRunStateSnapshot()
    const error = extractWindowsManagedGatewayRunFatalMessage(runState)
    return error === '' || !runState ? undefined : { success: false, error, runState, elapsedMs: elapsed() }
  }
  let isStallTold = false
  let latest: WindowsReadyResult = { success: false, error: `Gateway 端口未就绪 (${phase})` }
  while (elapsed() < timeoutMs) {
    const failure = findFailure()
    if (failure) return failure
    const runState = getWindowsManagedGatewayRunStateSnapshot()
    if (runState && isSilent(runState) && elapsed() >= WINDOWS_GATEWAY_RUN_FORCE_LOG_STALL_TIMEOUT_MS) {
      if (!isStallTold) {
        logLine(
          `${phase}: still waiting for the initial gateway force-log after 60s; keeping this attempt alive a bit longer before declaring it stalled...`,
        )
      }
      isStallTold = true
      const isTimeUp =
        elapsed() >= WINDOWS_GATEWAY_RUN_FORCE_LOG_STALL_TIMEOUT_MS + WINDOWS_GATEWAY_RUN_FORCE_LOG_STALL_GRACE_MS
      if (isTimeUp && !(await waitForTcpPort('127.0.0.1', resolveGatewayEndpoint(info).port, 350))) {
        const error = `Gateway run preflight stalled before force logging (${phase})`
        return {
          success: false,
          error,
          runState,
          stalled: true,
          stallReason: 'missing-force-log',
          elapsedMs: elapsed(),
        }
      }
    }
    latest = await waitForGatewayReadyAfterRestart(phase, Math.max(1000, Math.min(4000, timeoutMs - elapsed())))
    if (latest.success) return latest
  }
  return findFailure() ?? latest
}

/** Runs, but has not printed the line that every forced run begins with. */
const isSilent = (state: GatewayRunState) =>
  !state.forceLogObservedAt && !state.exitCode && !state.signalCode && !state.error

// ── One attempt ────────────────────────────────────────────────────────────

type Run = {
  info: GatewayConnectionInfo
  env: Variables
  command: string
  phase: string
  timeoutMs: number
  stop: (phase: string, options?: WindowsStopOptions) => ReturnType<typeof stopWindowsManagedGatewayRun>
}
type Attempt = Launch & { success: boolean; fatal: boolean; attemptPhase: string; ready: WindowsReadyResult }

async function attemptRun(run: Run, attemptPhase: string): Promise<Attempt> {
  const launchOnce = async () => {
    const launch = await launchForegroundGateway(run.command, run.env)
    const conflict =
      detectGatewayStartLockConflict(launch.launchOutput) || extractWindowsManagedGatewayRunFatalMessage()
    const fatalError = launch.runResult.code
      ? conflict || launch.launchOutput || `gateway run exited with code ${launch.runResult.code}`
      : ''
    return { launch, conflict, fatalError }
  }
  let { launch, conflict, fatalError } = await launchOnce()
  if (!fatalError && repairRefusedLocalMode(launch.launchOutput)) {
    await run.stop(`${attemptPhase} retry stop`)
    ;({ launch, conflict, fatalError } = await launchOnce())
  }
  if (fatalError)
    return { ...launch, success: false, fatal: true, attemptPhase, ready: { success: false, error: fatalError } }

  if (conflict) {
    logLine(
      `${attemptPhase}: detected gateway run conflict before readiness probe (${conflict}); this attempt will be retried if it does not recover...`,
      'stderr',
    )
  }
  logLine(`Waiting for Gateway readiness (${attemptPhase})...`)
  const waited = conflict
    ? { success: false, error: conflict }
    : await waitForWindowsManagedGatewayRunReady(
        run.info,
        attemptPhase,
        Math.max(run.timeoutMs, WINDOWS_GATEWAY_RUN_START_TIMEOUT_MS),
      )
  const ready = waited.success ? waited : await lookForConsole(run, attemptPhase, waited)
  return { ...launch, success: ready.success, fatal: false, attemptPhase, ready }
}

async function lookForConsole(run: Run, attemptPhase: string, failed: WindowsReadyResult): Promise<WindowsReadyResult> {
  const detail = failed.error || 'unknown'
  const next = 'checking dashboard HTTP before deciding whether to retry...'
  if (failed.stalled)
    logLine(`${attemptPhase}: gateway run still made no force-log progress after 90s; ${next}`, 'stderr')
  else logLine(`${attemptPhase}: readiness probe did not finish cleanly (${detail}); ${next}`)
  const console = await waitForGatewayDashboardReady(`${attemptPhase} http fallback`, {
    timeoutMs: WINDOWS_GATEWAY_RUN_HTTP_FALLBACK_TIMEOUT_MS,
    intervalMs: 500,
  })
  if (!console.accessible || !isOwnGatewaysAnswer(await probeGatewayHandshake(run.info.url, run.info.token, 3200)))
    return failed
  return {
    success: true,
    degraded: true,
    via: 'dashboard-http',
    url: console.url || currentDashboardUrl(),
    error: detail,
  }
}

// ── The supervisor ─────────────────────────────────────────────────────────

export type WindowsRunOptions = ManagedRunOptions & {
  /** False for a caller that is inside the queue of gateway operations already: it would wait for itself. */
  useOperationLock?: boolean
  /** A running gateway is replaced, because only a new one takes up the change. */
  forceRelaunch?: boolean
  prepareMessagingPlugins?: boolean
}

export async function startWindowsManagedGatewayRun(options: WindowsRunOptions = {}): Promise<ManagedRunStart> {
  if (!isWindows()) return { success: false, skipped: true, error: 'not-windows' }
  const phase = options.phase?.trim() || 'gateway run'
  if (options.useOperationLock !== false) {
    return queueWindowsGatewayOperation(phase, () =>
      startWindowsManagedGatewayRun({ ...options, useOperationLock: false }),
    )
  }
  const info = options.runtime ?? resolveGatewayConnectionInfo()
  const env = buildEnv(options.env)
  const command = options.diriduzuCommand || resolveWindowsDiriDuzuCommand()
  const run: Run = {
    info,
    env,
    command,
    phase,
    timeoutMs: options.timeoutMs || WINDOWS_GATEWAY_RUN_START_TIMEOUT_MS,
    stop: (phase, extra) =>
      stopWindowsManagedGatewayRun(info, {
        phase,
        timeoutMs: WINDOWS_GATEWAY_RUN_STOP_TIMEOUT_MS,
        diriduzuCommand: command,
        env,
        log: true,
        ...extra,
      }),
  }
  if (options.prepareMessagingPlugins !== false) await prepareMessagingPlugins(phase, 'preflight')
  const reused = await takeOver(run, options.forceRelaunch === true)
  if (reused) return reused

  clearCurrentDashboardUrl()
  logLine(`Windows managed foreground Gateway run: ${formatCommandLine(command, GATEWAY_RUN_ARGS)}`)
  return attemptUntilReady(run, Math.max(1, Math.floor(options.maxAttempts || WINDOWS_GATEWAY_RUN_MAX_ATTEMPTS)))
}

/** Reuses the gateway that answers, or clears the way: other gateways, an old registration, a lock that was left behind. */
async function takeOver(run: Run, forceRelaunch: boolean): Promise<ManagedRunStart | undefined> {
  const { info, env, phase, stop } = run
  const { host, port } = resolveGatewayEndpoint(info)
  let service = checkGatewayServiceStatus()
  let isRegistrationHandled = false
  const removeRegistration = () =>
    cleanupWindowsGatewayLegacyRegistrationForRunMode({ env, serviceState: service, allowElevation: true, log: true })

  if (await isGatewayPortTaken(host, port, 1200)) {
    const handshake = await probeGatewayHandshake(info.url, info.token, 3200)
    if (!handshake.success) {
      logRefusedHandshake(handshake.error)
      await stop(`${phase} cleanup`)
    } else if (service.loaded) {
      logLine(
        `${phase}: detected an already-running Gateway backed by legacy Windows service/task registration; removing the legacy registration and switching to foreground run...`,
      )
      await removeRegistration()
      service = checkGatewayServiceStatus()
      isRegistrationHandled = true
      const { success } = await stop(`${phase} legacy takeover`, { cleanupLegacyRegistration: false })
      if (success) logLine(`${phase}: legacy Windows Gateway stopped; continuing with a fresh foreground run.`)
      else
        logLine(
          `${phase}: legacy Windows Gateway did not stop cleanly during takeover; continuing with the fresh foreground run attempt.`,
          'stderr',
        )
    } else if (forceRelaunch) {
      logLine(
        `${phase}: detected an already-running Gateway, but a config/plugin reload requires a fresh foreground run.`,
      )
      await stop(`${phase} force relaunch`)
      service = checkGatewayServiceStatus()
    } else {
      return reuseRunningGateway()
    }
  }

  if (diriduzuProcess()) await stop(`${phase} pre-start cleanup`)
  if (service.loaded && !isRegistrationHandled) {
    logLine(
      `${phase}: detected existing Windows Gateway service/task registration; removing legacy registration before foreground run...`,
    )
    await removeRegistration()
  }
  if (!(await waitForWindowsGatewayLockRelease(env, { timeoutMs: 1200 })).released) {
    logLine(`${phase}: gateway lock still present before spawn; running lock cleanup first...`, 'stderr')
    await stop(`${phase} lock cleanup`, { cleanupLegacyRegistration: false })
  }
  return undefined
}

async function reuseRunningGateway(): Promise<ManagedRunStart> {
  const url = announceConsoleAddress()
  logReuse(url)
  const health = await probeGatewayControlRpcReady(5000)
  const ready: WindowsReadyResult = health.success
    ? { ...health, degraded: false }
    : { success: true, degraded: true, controlError: health.error ?? '' }
  return { success: true, alreadyRunning: true, url, serviceAccessible: true, ready }
}

async function attemptUntilReady(run: Run, maxAttempts: number): Promise<ManagedRunStart> {
  const results: TrackedSpawnResult[] = []
  let launchOutput = ''
  let ready: WindowsReadyResult = { success: false }
  for (let number = 1; number <= maxAttempts; number++) {
    if (number > 1)
      logLine(
        `${run.phase}: previous managed gateway run attempt was not ready; retrying (${number}/${maxAttempts})...`,
      )
    const attempt = await attemptRun(run, attemptPhaseOf(run.phase, number, maxAttempts))
    results.push(attempt.runResult)
    launchOutput = attempt.launchOutput || launchOutput
    ready = attempt.ready
    const retryResult = number > 1 ? { retryResult: attempt.runResult } : {}
    if (attempt.success) {
      if (currentDashboardUrl() === '') updateCurrentDashboardUrl(deriveDefaultDashboardUrl())
      return {
        success: true,
        ready,
        runResult: attempt.runResult,
        ...retryResult,
        launchOutput,
        url: currentDashboardUrl(),
        serviceAccessible: true,
      }
    }
    if (attempt.fatal) {
      return {
        success: false,
        ready,
        runResult: results[0],
        ...retryResult,
        url: '',
        error: ready.error || launchOutput || NOT_STARTED,
      }
    }
    if (number === maxAttempts) break
    logLine(
      `${attempt.attemptPhase}: gateway run is still not ready (${ready.error || 'unknown'}); cleaning up before the next attempt...`,
      'stderr',
    )
    await run.stop(`${attempt.attemptPhase} cleanup`)
  }
  const error =
    ready.error ||
    extractWindowsManagedGatewayRunFatalMessage(ready.runState ?? undefined) ||
    launchOutput ||
    NOT_STARTED
  return {
    success: false,
    ready,
    runResult: results[0],
    ...(results.length > 1 ? { retryResult: results.at(-1) } : {}),
    url: '',
    error,
  }
}
