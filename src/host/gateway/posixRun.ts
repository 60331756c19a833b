import { announce } from '../core/announce.ts'
import { logLine } from '../core/launcherLog.ts'
import { isMac, isWindows } from '../core/machine.ts'
import { buildEnv, type Variables } from '../runtime/environment.ts'
import { resolveGatewayConnectionInfo, resolveGatewayEndpoint, type GatewayConnectionInfo } from './connectionInfo.ts'
import {
  clearCurrentDashboardUrl,
  currentDashboardUrl,
  deriveDefaultDashboardUrl,
  toLoggedAddress,
  updateCurrentDashboardUrl,
} from './consoleAddress.ts'
import { probeGatewayControlRpcReady, probeGatewayHandshake } from './probes.ts'
import { waitForGatewayReadyAfterRestart, type GatewayReadyResult } from './readiness.ts'
import { stopPosixManagedGatewayRun } from './stop.ts'
import {
  diriduzuProcess,
  isGatewayPortTaken,
  launchForegroundGateway,
  repairRefusedLocalMode,
  type Launch,
  type ManagedRunStart,
} from './trackedProcess.ts'

export type ManagedRunOptions = {
  runtime?: GatewayConnectionInfo
  env?: Variables
  diriduzuCommand?: string
  /** Begins every log line of this start. */
  phase?: string
  timeoutMs?: number
  maxAttempts?: number
}

export const attemptPhaseOf = (phase: string, attempt: number, maxAttempts: number): string =>
  maxAttempts > 1 ? `${phase} attempt ${attempt}/${maxAttempts}` : phase

/** The page learns the console's address again, or the default one when none is known. */
export function announceConsoleAddress(): string {
  if (currentDashboardUrl() === '') return updateCurrentDashboardUrl(deriveDefaultDashboardUrl())
  announce('onDashboardUrl', currentDashboardUrl())
  return currentDashboardUrl()
}

/** Runs the gateway as the host's own child for as long as the client runs. */
export async function startPosixManagedGatewayRun(
  options: ManagedRunOptions & { allowExistingGatewayReuse?: boolean } = {},
): Promise<ManagedRunStart> {
  if (isWindows()) return { success: false, skipped: true, error: 'not-posix' }
  const info = options.runtime ?? resolveGatewayConnectionInfo()
  const { host, port } = resolveGatewayEndpoint(info)
  const env = buildEnv(options.env)
  const command = options.diriduzuCommand || 'diriduzu'
  const phase = options.phase?.trim() || 'gateway run'
  const timeoutMs = options.timeoutMs || 20_000
  const maxAttempts = Math.max(1, Math.floor(options.maxAttempts || 2))
  const stop = (phase: string) => stopPosixManagedGatewayRun(info, { phase, timeoutMs, log: true })

  if (diriduzuProcess()) await stop(`${phase} pre-start cleanup`)
  if (await isGatewayPortTaken(host, port, 1200)) {
    const handshake = await probeGatewayHandshake(info.url, info.token, 3200)
    if (handshake.success && (options.allowExistingGatewayReuse ?? !isMac())) return reuseRunningGateway()
    if (handshake.success)
      logLine('Gateway port was already listening; restarting it as the current client-managed Gateway...')
    else logRefusedHandshake(handshake.error)
    await stop(`${phase} cleanup`)
  }

  clearCurrentDashboardUrl()
  let launch: Launch | undefined
  let ready: GatewayReadyResult | undefined
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    const attemptPhase = attemptPhaseOf(phase, attempt, maxAttempts)
    logLine(`${attemptPhase}: starting temporary foreground Gateway run...`)
    launch = await launchForegroundGateway(command, env)
    if (repairRefusedLocalMode(launch.launchOutput)) {
      await stop(`${attemptPhase} retry stop`)
      launch = await launchForegroundGateway(command, env)
    }
    ready = await waitForGatewayReadyAfterRestart(
      attemptPhase,
      Math.max(timeoutMs, 12_000),
      () => diriduzuProcess() === undefined,
    )
    if (ready.success)
      return {
        success: true,
        ready,
        runResult: launch.runResult,
        url: currentDashboardUrl() || deriveDefaultDashboardUrl(),
      }
    if (attempt === maxAttempts) break
    logLine(
      `${attemptPhase}: foreground run not ready yet (${ready.error || 'unknown'}), retrying after cleanup...`,
      'stderr',
    )
    await stop(`${attemptPhase} cleanup`)
  }
  return {
    success: false,
    ready,
    runResult: launch?.runResult,
    error: launch?.launchOutput || ready?.error || `${phase} failed`,
  }
}

export const logRefusedHandshake = (error: string): void =>
  logLine(
    `Gateway port was already listening but the current token handshake failed (${error || 'unknown'}); cleaning up before foreground relaunch...`,
    'stderr',
  )

export const logReuse = (url: string): void =>
  logLine(`Detected an already-running Gateway and skipped foreground relaunch: ${toLoggedAddress(url)}`)

async function reuseRunningGateway(): Promise<ManagedRunStart> {
  const health = await probeGatewayControlRpcReady(5000)
  const url = announceConsoleAddress()
  logReuse(url)
  const ready = health.success
    ? health
    : { success: true, degraded: true, via: 'transport-probe' as const, error: health.error ?? '' }
  return { success: true, alreadyRunning: true, url, ready }
}
