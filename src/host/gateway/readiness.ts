import { isWindows, machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { runCommandNoSudo } from '../runtime/commands.ts'
import type { Variables } from '../runtime/environment.ts'
import { resolveWindowsDiriDuzuCommand } from '../runtime/windowsCommands.ts'
import { resolveGatewayConnectionInfo, resolveGatewayEndpoint } from './connectionInfo.ts'
import { findAnsweringConsole } from './consoleAddress.ts'
import { isTransientGatewayControlError, requestGatewayControlRpc } from './controlConnection.ts'
import { currentDashboardUrl, updateCurrentDashboardUrl } from './currentConsole.ts'
import {
  isOwnGatewaysAnswer,
  isRecoverableGatewayProbeFailure,
  probeGatewayHandshake,
  waitForTcpPort,
} from './probes.ts'
import {
  listLikelyDiriDuzuGatewayProcesses,
  waitForLikelyDiriDuzuGatewayProcessExit,
  type GatewayProcess,
} from './processDiscovery.ts'
import { sleep } from '../core/wait.ts'
import { terminateWindowsProcessTree } from './windowsProcess.ts'

export const WINDOWS_GATEWAY_SERVICE_START_PORT_WAIT_MS = 60_000
const PORT_WAIT_MS = 8000
const HEALTH_LIMITS = { connectTimeoutMs: 2500, timeoutMs: 5000 }

export type GatewayReadyResult = {
  success: boolean
  /** How the gateway answered: a request, only its console, or only the handshake. */
  via?: 'gateway-rpc' | 'dashboard-http' | 'transport-probe'
  health?: unknown
  degraded?: boolean
  url?: string
  phase?: string
  error?: string
  elapsedMs?: number
}

type Health = { success: true; health: unknown } | { success: false; error: string }

async function askHealth(): Promise<Health> {
  try {
    return { success: true, health: await requestGatewayControlRpc('health', {}, HEALTH_LIMITS) }
  } catch (error) {
    return { success: false, error: messageOf(error) }
  }
}

/** Waits until the gateway answers a request. */
export async function waitForGatewayControlRpcReadyAfterRestart(
  phase = 'gateway restart',
  timeoutMs = 30_000,
): Promise<GatewayReadyResult> {
  const startedAt = machine().steadyNow()
  const elapsed = () => machine().steadyNow() - startedAt
  let error = ''
  while (elapsed() < timeoutMs) {
    const answer = await askHealth()
    if (answer.success) return { success: true, via: 'gateway-rpc', phase, health: answer.health, elapsedMs: elapsed() }
    error = answer.error
    await sleep(400)
  }
  return {
    success: false,
    via: 'gateway-rpc',
    phase,
    error: error || `Gateway RPC 未在限定时间内恢复 (${phase})`,
    elapsedMs: elapsed(),
  }
}

/** For this long after its port opened, a gateway is given the chance to answer properly. */
const CONTROL_GRACE_MS = 3000

/**
 * Waits for the port, then for the gateway's answer, or for its console when the connection fails in a way that is known to pass.
 * Nobody waits for a gateway that has ended.
 */
export async function waitForGatewayReadyAfterRestart(
  phase = 'gateway restart',
  timeoutMs = 15_000,
  hasEnded: () => boolean = () => false,
): Promise<GatewayReadyResult> {
  const startedAt = machine().steadyNow()
  const elapsed = () => machine().steadyNow() - startedAt
  const info = resolveGatewayConnectionInfo()
  const { host, port } = resolveGatewayEndpoint(info)

  const portBudget = Math.min(timeoutMs, isWindows() ? WINDOWS_GATEWAY_SERVICE_START_PORT_WAIT_MS : PORT_WAIT_MS)
  let isOpen = false
  while (!isOpen && elapsed() < portBudget && !hasEnded())
    isOpen = await waitForTcpPort(host, port, Math.max(400, Math.min(2000, portBudget - elapsed())))
  if (!isOpen) return { success: false, error: `Gateway 端口未就绪 (${phase})`, elapsedMs: elapsed() }

  const graceEndsAt = elapsed() + Math.min(CONTROL_GRACE_MS, Math.max(0, timeoutMs - elapsed()))
  let error = 'gateway control RPC timeout'
  while (elapsed() < timeoutMs && !hasEnded()) {
    const answer = await askHealth()
    if (answer.success) return { success: true, via: 'gateway-rpc', health: answer.health, elapsedMs: elapsed() }
    error = answer.error || 'gateway control RPC failed'
    if (
      elapsed() >= graceEndsAt &&
      isPassingFailure(error) &&
      isOwnGatewaysAnswer(await probeGatewayHandshake(info.url, info.token, 2500))
    ) {
      const console = await findAnsweringConsole(currentDashboardUrl() || info.dashboardUrl)
      if (console) {
        const url = updateCurrentDashboardUrl(console.url)
        return { success: true, degraded: true, via: 'dashboard-http', url, error, elapsedMs: elapsed() }
      }
    }
    await sleep(500)
  }
  return { success: false, error, elapsedMs: elapsed() }
}

const isPassingFailure = (error: string) =>
  isRecoverableGatewayProbeFailure(error, machine().platform) || isTransientGatewayControlError(error)

export type CommandOutcome = { success: boolean; error: string }

/** A lifecycle command of the gateway's own command line. */
export async function runGatewayCommandWithOutcome(
  action = 'restart',
  options: { timeoutMs?: number; env?: Variables; command?: string } = {},
): Promise<CommandOutcome> {
  try {
    const command = options.command || resolveWindowsDiriDuzuCommand()
    await runCommandNoSudo(command, ['gateway', action], {
      cwd: machine().homeDir,
      timeoutMs: options.timeoutMs ?? 0,
      ...(options.env ? { env: options.env } : {}),
    })
    return { success: true, error: '' }
  } catch (error) {
    return { success: false, error: messageOf(error, `gateway ${action} failed`) }
  }
}

/** Ends processes, on Windows with all their children. Answers those for which that worked; they may still be on their way out. */
export async function endProcesses(pids: number[], options: { timeoutMs: number; env?: Variables }): Promise<number[]> {
  const ended: number[] = []
  for (const pid of new Set(pids)) {
    if (isWindows() ? (await terminateWindowsProcessTree(pid, options)).success : sendTerminationSignal(pid))
      ended.push(pid)
  }
  return ended
}

function sendTerminationSignal(pid: number): boolean {
  try {
    return process.kill(pid, 'SIGTERM')
  } catch {
    return false // It is gone, or another user's.
  }
}

export type ProcessTermination = { killedPids: number[]; remaining: GatewayProcess[] }

export async function terminateLikelyGatewayProcesses(port = 0, timeoutMs = 5000): Promise<ProcessTermination> {
  const found = listLikelyDiriDuzuGatewayProcesses(port)
  const killedPids = await endProcesses(
    found.map(({ pid }) => pid),
    { timeoutMs },
  )
  if (killedPids.length === 0) return { killedPids, remaining: found }
  return { killedPids, remaining: (await waitForLikelyDiriDuzuGatewayProcessExit(port, timeoutMs)).remaining }
}
