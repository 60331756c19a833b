import { logLine } from '../core/launcherLog.ts'
import { isWindows, machine } from '../core/machine.ts'
import { prepareCommandSpawn, startPlanned } from '../runtime/commands.ts'
import type { Variables } from '../runtime/environment.ts'
import { prepareSpareRuntime, startInSpareRuntime } from '../runtime/spareRuntime.ts'
import { followChildOutput, logChildOutput, onceChildEnded, onceChildFailed } from './childOutput.ts'
import type { GatewayConnectionInfo } from './connectionInfo.ts'
import {
  clearCurrentDashboardUrl,
  currentDashboardUrl,
  deriveDashboardUrlCandidates,
  deriveDefaultDashboardUrl,
  extractGatewayDashboardUrlFromText,
  findAnsweringConsole,
  toLoggedAddress,
  updateCurrentDashboardUrl,
} from './consoleAddress.ts'
import { readWindowsGatewayLockState } from './lockFile.ts'
import {
  isOwnGatewaysAnswer,
  probeGatewayHandshake,
  waitForAnyHttpServiceAccessible,
  waitForPortRelease,
  waitForTcpPort,
} from './probes.ts'
import {
  isLikelyDiriDuzuGatewayProcessCommand,
  listLikelyDiriDuzuGatewayProcesses,
  listGatewayPortPids,
  listListeningPortPids,
  readProcessCommand,
  waitForLikelyDiriDuzuGatewayProcessExit,
  type GatewayProcess,
} from './processDiscovery.ts'
import { endProcesses } from './readiness.ts'
import { checkGatewayServiceStatus, type GatewayServiceStatus } from './serviceStatus.ts'
import { stopWindowsManagedGatewayRun, WINDOWS_GATEWAY_RUN_STOP_TIMEOUT_MS } from './stop.ts'
import {
  diriduzuProcess,
  GATEWAY_RUN_ARGS,
  releaseDiriduzuProcess,
  runningGatewayPid,
  trackDiriduzuProcess,
} from './trackedProcess.ts'
import { isOwnGatewayAlive } from './portConflict.ts'
import { isPidAliveSync } from './windowsProcess.ts'
import { pollUntil, sleep } from '../core/wait.ts'

const PROBE_HOST = '127.0.0.1'
const LONGEST_WARMUP_MS = 60_000
const PORT_LOOK_MS = 5
/** Every 0.6 s. */
const LOOKS_PER_PROCESS_LIST = 120

/** What one start request works with. */
export type StartContext = {
  info: GatewayConnectionInfo
  /** The whole environment of the gateway's commands. */
  env: Variables
  command: string
  dashboardTimeoutMs: number
  dashboardIntervalMs: number
}

export type CapturedCommand = {
  success: boolean
  url: string
  stdout: string
  stderr: string
  code?: number | null
  error?: string
}
export type ConfiguredProbe = {
  success: boolean
  error?: string
  degraded?: true
  via?: 'dashboard-http'
  url?: string
}
export type OnlineSource = {
  mode: string
  reuseDirectly: boolean
  serviceState: GatewayServiceStatus | null
  trackedForegroundPid: number | null
  listenerPids: number[]
}

const outputOf = ({ stdout, stderr }: CapturedCommand) => `${stdout}\n${stderr}`

const SERVICE_MISSING = [
  /gateway service (?:missing|not loaded|not installed)/i,
  /start with:\s*diriduzu gateway install/i,
  /launchctl bootstrap gui\/\$UID .*ai\.diriduzu\.gateway\.plist/is,
]
export const matchesGatewayServiceMissingOutput = (output: string): boolean =>
  SERVICE_MISSING.some((phrase) => phrase.test(output))

/** The steps of one start. They share its context, and the repair that runs at most once in it. */
export function createStartSteps({ info, env, command, dashboardTimeoutMs, dashboardIntervalMs }: StartContext) {
  const { port } = info
  let doctorFixAttempted = false

  // ── Commands ─────────────────────────────────────────────────────────────

  /**
   * Runs a gateway command and answers when it ends, prints the console's address or takes too long.
   * One that takes too long goes on: whoever waits for the port decides.
   */
  async function spawnAndCapture(
    command: string,
    args: string[],
    options: { keepProcess?: boolean; timeoutMs?: number } = {},
  ): Promise<CapturedCommand> {
    const plan = prepareCommandSpawn(command, args)
    // A process that stays is known by its command line.
    const child =
      (options.keepProcess ? undefined : startInSpareRuntime(plan, env)) ??
      startPlanned(plan, { cwd: machine().homeDir, wholeEnv: env })
    if (options.keepProcess) trackDiriduzuProcess(child)
    const output = { stdout: '', stderr: '' }
    return new Promise((resolve) => {
      let isFinished = false
      const finish = (end: Omit<CapturedCommand, 'stdout' | 'stderr'>) => {
        clearTimeout(timer)
        isFinished = true
        resolve({ ...end, ...output })
      }
      const timer = setTimeout(() => finish({ success: true, url: currentDashboardUrl() }), options.timeoutMs || 8000)
      followChildOutput(child, (type, text) => {
        if (!isFinished) output[type] += text
        logChildOutput(type, text)
        const url = type === 'stdout' ? extractGatewayDashboardUrlFromText(text) : ''
        if (url === '') return
        updateCurrentDashboardUrl(url)
        logLine(`✓ 控制台地址: ${toLoggedAddress(url)}`)
        finish({ success: true, url })
      })
      onceChildFailed(child, (error) => {
        releaseDiriduzuProcess(child)
        finish({ success: false, url: '', error: error.message })
      })
      onceChildEnded(child, ({ code }) => {
        releaseDiriduzuProcess(child)
        if (code) logLine(`进程退出码: ${code}`, 'stderr')
        finish({ success: !code, url: currentDashboardUrl(), code })
      })
    })
  }

  async function ensureGatewayPortReady(phase: string, timeoutMs = 10_000): Promise<boolean> {
    // Somebody waits for this very moment, so the looks are closer together than the port wait's own.
    let looks = 0
    const look = async () => {
      if (await waitForTcpPort(PROBE_HOST, port, 0)) return 'open'
      // A gateway that has ended never opens it. A service manager gets a moment to start one.
      return ++looks % LOOKS_PER_PROCESS_LIST === 0 &&
        !isOwnGatewayAlive(env) &&
        listLikelyDiriDuzuGatewayProcesses(port).length === 0
        ? 'nobody'
        : 'closed'
    }
    const isOpen =
      (await pollUntil(look, (found) => found !== 'closed', { timeoutMs, intervalMs: PORT_LOOK_MS })).answer === 'open'
    if (isOpen) logLine(`Gateway 端口已就绪 (${phase}) ✓`)
    else logLine(`Gateway 端口未就绪 (${phase})`, 'stderr')
    return isOpen
  }

  // ── The Linux service ────────────────────────────────────────────────────

  type ServiceStep = { ready: boolean; result: CapturedCommand; gatewayServiceMissing: boolean }

  /** A command that found no service has started nothing, so one look at the port is enough then. */
  async function runServiceCommand(action: string, phase: string): Promise<ServiceStep> {
    const result = await spawnAndCapture(command, ['gateway', action])
    const gatewayServiceMissing = matchesGatewayServiceMissingOutput(outputOf(result))
    return {
      ready: await ensureGatewayPortReady(phase, gatewayServiceMissing ? 0 : undefined),
      result,
      gatewayServiceMissing,
    }
  }

  async function attemptPosixGatewayInstallAndStart(reason = ''): Promise<ServiceStep> {
    if (reason) logLine(reason)
    const installation = spawnAndCapture(command, ['gateway', 'install'], { timeoutMs: 30_000 })
    // For the start that follows.
    prepareSpareRuntime()
    const install = await installation
    const output = outputOf(install)
    const isMissing = matchesGatewayServiceMissingOutput(output)
    if (!install.success && !/already (?:installed|exists)/i.test(output)) {
      logLine(`Gateway 守护进程安装失败：${(install.error || output).trim() || 'unknown'}`, 'stderr')
      return { ready: false, result: install, gatewayServiceMissing: isMissing }
    }
    logLine('Gateway 守护进程安装完成 ✓')
    logLine('尝试 diriduzu gateway start...')
    const start = await runServiceCommand('start', 'gateway start')
    return { ...start, gatewayServiceMissing: isMissing || start.gatewayServiceMissing }
  }

  async function runDiriDuzuDoctorFixOnce(
    reason = '',
  ): Promise<CapturedCommand & { attempted: boolean; output: string }> {
    if (doctorFixAttempted) return { attempted: false, success: false, output: '', url: '', stdout: '', stderr: '' }
    doctorFixAttempted = true
    logLine(`${reason || '检测到 Gateway 启动异常'}，尝试执行 diriduzu doctor --fix 自愈...`)
    const result = await spawnAndCapture(command, ['doctor', '--fix'], { timeoutMs: 90_000 })
    const output = outputOf(result).trim()
    if (result.success) logLine('diriduzu doctor --fix 执行完成 ✓')
    else logLine(`diriduzu doctor --fix 未完全成功：${output || result.error || 'unknown'}`, 'stderr')
    return { ...result, attempted: true, output }
  }

  /** From the gentlest way to the last resort: restart, install, start, repair, and a run of the host's own. */
  async function startGatewayService(): Promise<{ ready: boolean; result: CapturedCommand }> {
    logLine('尝试 diriduzu gateway restart...')
    let step = await runServiceCommand('restart', 'gateway restart')
    if (!step.ready && step.gatewayServiceMissing) {
      logLine('检测到 Gateway 守护进程未加载，优先尝试 diriduzu gateway install...')
      step = await attemptPosixGatewayInstallAndStart('自动修复 Gateway 守护进程安装状态...')
    }
    if (!step.ready && !step.gatewayServiceMissing) {
      logLine('gateway restart 已返回，但网关仍未在线，尝试 diriduzu gateway start...')
      step = await runServiceCommand('start', 'gateway start')
    }
    if (!step.ready && step.gatewayServiceMissing)
      step = await attemptPosixGatewayInstallAndStart('检测到 Gateway 守护进程缺失，正在自动安装...')
    if (!step.ready && (await runDiriDuzuDoctorFixOnce('Gateway 守护进程模式未能成功拉起')).attempted) {
      step = await attemptPosixGatewayInstallAndStart('doctor 修复完成，重新尝试安装并启动 Gateway 守护进程...')
      if (!step.ready && !step.gatewayServiceMissing) {
        logLine('doctor 修复后再次尝试 diriduzu gateway restart...')
        step = await runServiceCommand('restart', 'gateway restart after doctor')
      }
    }
    if (step.ready) return step
    logLine('守护进程模式未能成功拉起，尝试前台模式运行 diriduzu gateway run --force...')
    const result = await spawnAndCapture(command, GATEWAY_RUN_ARGS, { keepProcess: true, timeoutMs: 2500 })
    return { ready: await ensureGatewayPortReady('gateway run'), result }
  }

  // ── Whether it answers ───────────────────────────────────────────────────

  /** A gateway that only wants its clients paired is bridged by its console. */
  async function probeWithConsole(handshakeMs: number): Promise<ConfiguredProbe> {
    const probe = await probeGatewayHandshake(info.url, info.token, handshakeMs)
    if (probe.success || !isOwnGatewaysAnswer(probe)) return probe
    const console = await findAnsweringConsole(currentDashboardUrl())
    if (!console) return probe
    const url = updateCurrentDashboardUrl(console.url || currentDashboardUrl() || deriveDefaultDashboardUrl())
    return { success: true, degraded: true, via: 'dashboard-http', error: probe.error, url }
  }

  const logProbe = (phase: string, probe: ConfiguredProbe, treatedAs: string) => {
    if (probe.degraded)
      logLine(
        `Gateway port/dashboard reachable (${phase}); RPC probe returned ${probe.error || 'unknown'}, treating service as ${treatedAs}.`,
      )
    else logLine(`Gateway 鉴权握手成功 (${phase}) ✓`)
  }

  async function probeConfiguredGateway(phase: string): Promise<ConfiguredProbe> {
    // A gateway that works hard answers late. It must not be ended for that, with all the work.
    const isAtWork = isOwnGatewayAlive(env) && (await findAnsweringConsole(currentDashboardUrl())) !== undefined
    const probe = await probeWithConsole(isAtWork ? 15_000 : 3200)
    if (probe.success) logProbe(phase, probe, 'running')
    else logLine(`Gateway 鉴权握手失败 (${phase}): ${probe.error || 'unknown'}`, 'stderr')
    return probe
  }

  async function waitForConfiguredGatewayReady(phase: string, timeoutMs = 15_000): Promise<ConfiguredProbe> {
    const startedAt = machine().steadyNow()
    let latest: ConfiguredProbe = { success: false, error: 'gateway handshake timeout' }
    const elapsed = () => machine().steadyNow() - startedAt
    // A slow machine needs longer; as long as our own gateway lives there is something to wait for.
    while (elapsed() < timeoutMs || (elapsed() < LONGEST_WARMUP_MS && isOwnGatewayAlive(env))) {
      latest = await probeWithConsole(2500)
      if (latest.success) {
        logProbe(phase, latest, 'ready')
        return latest
      }
      await sleep(500)
    }
    logLine(`Gateway 鉴权握手仍未就绪 (${phase}): ${latest.error || 'timeout'}`, 'stderr')
    return latest
  }

  async function waitForDashboardConsoleReady(
    phase: string,
    options: { timeoutMs?: number; intervalMs?: number } = {},
  ) {
    const candidates = deriveDashboardUrlCandidates(currentDashboardUrl())
    const status = await waitForAnyHttpServiceAccessible(
      candidates,
      options.timeoutMs || dashboardTimeoutMs,
      options.intervalMs || dashboardIntervalMs,
    )
    const url = status.url || currentDashboardUrl() || candidates[0] || deriveDefaultDashboardUrl()
    if (status.accessible) {
      logLine(`Gateway 控制台地址已可达 (${phase}) ✓`)
      updateCurrentDashboardUrl(url)
    } else logLine(`Gateway 控制台地址仍不可达 (${phase}): ${toLoggedAddress(url)}`, 'stderr')
    return status
  }

  // ── Clearing the way ─────────────────────────────────────────────────────

  async function endAndLog(processes: GatewayProcess[]): Promise<void> {
    const ended = await endProcesses(
      processes.map(({ pid }) => pid),
      { timeoutMs: 5000, env },
    )
    for (const { pid, command } of processes)
      if (ended.includes(pid)) logLine(`Terminated stale gateway process pid=${pid} (${command})`, 'stderr')
  }

  async function stopRunningGateway(reason: string): Promise<{ released: boolean; remaining: GatewayProcess[] }> {
    if (isWindows()) {
      const stop = await stopWindowsManagedGatewayRun(info, {
        phase: `${reason} cleanup`,
        timeoutMs: WINDOWS_GATEWAY_RUN_STOP_TIMEOUT_MS,
        diriduzuCommand: command,
        env,
        log: true,
        runGatewayStop: false,
      })
      return { released: stop.released, remaining: stop.remainingProcesses }
    }
    // The command ends the gateway of this home. Where none holds its lock, another one has the port and will not let go of it.
    const isOwn = isOwnGatewayAlive(env)
    await spawnAndCapture(command, ['gateway', 'stop'], { timeoutMs: 15_000 }).catch(() => undefined)
    return {
      released: await waitForPortRelease(PROBE_HOST, port, isOwn ? 8000 : 0),
      remaining: listLikelyDiriDuzuGatewayProcesses(port),
    }
  }

  /** Ends what keeps a new gateway from starting. Answers whether nothing is left; the start goes on in any case. */
  async function cleanupStaleGateway(reason: string): Promise<boolean> {
    logLine(
      `${reason}; ${isWindows() ? 'running managed gateway cleanup before retrying' : 'running gateway stop/cleanup before retrying'}.`,
    )
    clearCurrentDashboardUrl()
    let { released, remaining } = await stopRunningGateway(reason)
    const listPids = () => remaining.map(({ pid }) => pid).join(', ')
    if (remaining.length > 0) {
      logLine(`Found stale gateway process(es) after stop: ${listPids()}. Terminating before restart...`, 'stderr')
      await endAndLog(remaining)
      remaining = (await waitForLikelyDiriDuzuGatewayProcessExit(port, 5000)).remaining
      released = await waitForPortRelease(PROBE_HOST, port, 5000)
    }
    if (!released) {
      const holders = (isWindows() ? listGatewayPortPids : listListeningPortPids)(port)
        .filter((pid) => pid !== process.pid)
        .map((pid) => ({ pid, command: readProcessCommand(pid) }))
      await endAndLog(
        holders.filter(({ command }) => isWindows() || isLikelyDiriDuzuGatewayProcessCommand(command, port)),
      )
      released = await waitForPortRelease(PROBE_HOST, port, 5000)
    }
    if (remaining.length === 0) remaining = listLikelyDiriDuzuGatewayProcesses(port)
    if (released && remaining.length === 0) {
      logLine('Stale gateway state cleared; ready to start again.')
      return true
    }
    if (remaining.length > 0)
      logLine(
        `Gateway process(es) still remain after cleanup: ${listPids()}. Continuing with restart/start recovery.`,
        'stderr',
      )
    if (!released)
      logLine(`Gateway port ${port} is still busy after cleanup; continuing with restart/start recovery.`, 'stderr')
    return false
  }

  /** Whether a gateway that is online on Windows is the client's own run, a stranger's, or an old registration's. */
  function inspectWindowsOnlineGatewaySource(): OnlineSource {
    if (!isWindows())
      return {
        mode: 'non-windows',
        reuseDirectly: false,
        serviceState: null,
        trackedForegroundPid: null,
        listenerPids: [],
      }
    const serviceState = checkGatewayServiceStatus()
    const listenerPids = [
      ...new Set([...listListeningPortPids(port), ...listLikelyDiriDuzuGatewayProcesses(port).map(({ pid }) => pid)]),
    ]
    const trackedPids = [diriduzuProcess()?.pid, runningGatewayPid(), readWindowsGatewayLockState(env).pid].filter(
      (pid) => typeof pid === 'number',
    )
    const isOnlineGateway = (pid: number) =>
      listenerPids.length === 0 ||
      listenerPids.includes(pid) ||
      isLikelyDiriDuzuGatewayProcessCommand(readProcessCommand(pid), port)
    const trackedForegroundPid = trackedPids.find((pid) => isPidAliveSync(pid) && isOnlineGateway(pid)) ?? null
    const found = { serviceState, trackedForegroundPid, listenerPids }
    if (trackedForegroundPid !== null) return { mode: 'foreground-managed', reuseDirectly: true, ...found }
    if (serviceState.loaded)
      return { mode: serviceState.mode?.trim() || 'legacy-registration', reuseDirectly: false, ...found }
    return { mode: 'foreground-untracked', reuseDirectly: true, ...found }
  }

  return {
    spawnAndCapture,
    ensureGatewayPortReady,
    attemptPosixGatewayInstallAndStart,
    runDiriDuzuDoctorFixOnce,
    startGatewayService,
    probeConfiguredGateway,
    waitForConfiguredGatewayReady,
    waitForDashboardConsoleReady,
    cleanupStaleGateway,
    inspectWindowsOnlineGatewaySource,
  }
}
export type StartSteps = ReturnType<typeof createStartSteps>
