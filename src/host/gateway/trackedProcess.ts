import type { ChildProcess } from 'node:child_process'
import { ensureGatewayLocalModeConfig } from '../config/bootstrap.ts'
import { logLine, type LogStream } from '../core/launcherLog.ts'
import { isWindows, machine } from '../core/machine.ts'
import { prepareCommandSpawn, startPlanned } from '../runtime/commands.ts'
import type { Variables } from '../runtime/environment.ts'
import { followChildOutput, logChildOutput, onceChildEnded, onceChildFailed } from './childOutput.ts'
import { extractGatewayDashboardUrlFromText, toLoggedAddress, updateCurrentDashboardUrl } from './consoleAddress.ts'
import { readWindowsGatewayLockState } from './lockFile.ts'
import { waitForTcpPort } from './probes.ts'
import { detectGatewayStartLockConflict } from './processDiscovery.ts'
import type { GatewayReadyResult } from './readiness.ts'
import { isPidAliveSync } from './windowsProcess.ts'

// ── The one process that the host answers for ──────────────────────────────

let tracked: ChildProcess | undefined

export const diriduzuProcess = (): ChildProcess | undefined => tracked

/** Takes the place of an earlier one without ending it: callers stop first. */
export function trackDiriduzuProcess(child: ChildProcess): void {
  tracked = child
}

/** Forgets the given child, or whichever there is. */
export function releaseDiriduzuProcess(child = tracked): void {
  if (tracked === child) tracked = undefined
}

export function signalDiriduzuProcess(): void {
  try {
    tracked?.kill('SIGTERM')
  } catch {
    // It is gone already, or whoever stops it looks for what remains.
  }
}

// ── What is known of the latest run ────────────────────────────────────────

/** Times are milliseconds since the epoch; 0 means not yet. */
export type GatewayRunState = {
  pid: number | null
  command: string
  startedAt: number
  stdout: string
  stderr: string
  firstOutputAt: number
  lastOutputAt: number
  forceLogObservedAt: number
  exitCode: number | null
  signalCode: string
  exitedAt: number
  error: string
  conflictReason: string
}

let windowsManagedGatewayRunState: GatewayRunState | undefined

export function createWindowsManagedGatewayRunState(
  child: Pick<ChildProcess, 'pid'>,
  command: string,
): GatewayRunState {
  windowsManagedGatewayRunState = {
    pid: child.pid ?? null,
    command: command.trim(),
    startedAt: machine().now(),
    stdout: '',
    stderr: '',
    firstOutputAt: 0,
    lastOutputAt: 0,
    forceLogObservedAt: 0,
    exitCode: null,
    signalCode: '',
    exitedAt: 0,
    error: '',
    conflictReason: '',
  }
  return windowsManagedGatewayRunState
}

export const getWindowsManagedGatewayRunStateSnapshot = (): GatewayRunState | undefined =>
  windowsManagedGatewayRunState && { ...windowsManagedGatewayRunState }

export function resetWindowsManagedGatewayRunState(): void {
  windowsManagedGatewayRunState = undefined
}

/** The process id of the latest run while it lives: the system gives the ids of ended processes to others. */
export const runningGatewayPid = (): number | null =>
  windowsManagedGatewayRunState?.exitedAt === 0 ? windowsManagedGatewayRunState.pid : null

/**
 * A gateway runs for days. What it says while it starts decides over the start and is kept whole;
 * of the rest, the latest part is enough to tell why it ended.
 */
const START_OUTPUT_CHARS = 64 * 1024
const LATEST_OUTPUT_CHARS = 16 * 1024
/** As much of the earlier output is looked at again, for a message that came in two pieces. */
const LONGEST_CONFLICT_CHARS = 500

function keepOutput(kept: string, text: string): string {
  const all = kept + text
  return all.length <= START_OUTPUT_CHARS + 2 * LATEST_OUTPUT_CHARS
    ? all
    : `${all.slice(0, START_OUTPUT_CHARS)}\n…\n${all.slice(-LATEST_OUTPUT_CHARS)}`
}

export function appendWindowsManagedGatewayRunOutput(
  state: GatewayRunState | undefined,
  stream: string,
  text: string,
): void {
  if (!state || text === '') return
  const name = stream === 'stderr' ? 'stderr' : 'stdout'
  const isStarting = state[name].length < START_OUTPUT_CHARS
  state[name] = keepOutput(state[name], text)
  state.lastOutputAt = machine().now()
  state.firstOutputAt ||= state.lastOutputAt
  if (state.forceLogObservedAt === 0 && /force:/i.test(text)) state.forceLogObservedAt = state.lastOutputAt
  if (isStarting && state.conflictReason === '')
    state.conflictReason = detectGatewayStartLockConflict(state[name].slice(-text.length - LONGEST_CONFLICT_CHARS))
}

/** One that restarts itself lives, though nothing listens on its port for a moment. */
export const isGatewayProcessAlive = (): boolean =>
  tracked !== undefined || isPidAliveSync(readWindowsGatewayLockState().pid)

/**
 * Whether something listens on the gateway's port. A gateway that restarts closes it for a moment and gets the whole
 * time to come back; where none runs, one look is enough.
 */
export function isGatewayPortTaken(host: string, port: number, patienceMs: number): Promise<boolean> {
  return waitForTcpPort(host, port, isGatewayProcessAlive() ? patienceMs : 0)
}

// ── Starting it ────────────────────────────────────────────────────────────

/** For the log only: nothing is escaped. */
export const formatCommandLine = (command: string, args: string[]): string =>
  [command, ...args].map((item) => (/\s/.test(item) ? `"${item}"` : item)).join(' ')

export type TrackedSpawnResult = {
  success: boolean
  pid: number | null
  stdout: string
  stderr: string
  code?: number | null
  signal?: string | null
}
export type TrackedSpawnOptions = { env?: Variables; cwd?: string; logLabel?: string; settleMs?: number }

/**
 * Starts the gateway as the host's own child. Answers when it has ended, serves its console
 * or has lived for a moment; its output is followed all its life.
 */
export async function spawnTrackedGatewayProcess(
  command: string,
  args: string[] = [],
  options: TrackedSpawnOptions = {},
): Promise<TrackedSpawnResult> {
  const label = options.logLabel?.trim() || 'spawn-detached'
  const commandLine = formatCommandLine(command, args)
  const plan = prepareCommandSpawn(command, args)
  logLine(`[${label}] ${commandLine}`)
  // Without a respawn the gateway restarts inside this very process, and the host keeps track of it.
  const child = startPlanned(plan, {
    cwd: options.cwd ?? machine().homeDir,
    env: { DIRIDUZU_NO_RESPAWN: '1', ...options.env },
  })
  const state = createWindowsManagedGatewayRunState(child, commandLine)
  trackDiriduzuProcess(child)
  if (isWindows() && child.pid !== undefined) logLine(`[${label}] pid=${child.pid}`)

  return new Promise((resolve, reject) => {
    const collected = () => ({ pid: state.pid, stdout: state.stdout, stderr: state.stderr })
    const settle = () => {
      clearTimeout(timer)
      resolve({ success: true, ...collected() })
    }
    const timer = setTimeout(settle, options.settleMs || 1500)
    followChildOutput(child, (type, text) => {
      appendWindowsManagedGatewayRunOutput(state, type, text)
      logChildOutput(type, text)
      // A gateway that serves its console has started: nobody needs to wait for what else it might say.
      if (takeConsoleAddress(type, text)) settle()
    })
    onceChildFailed(child, (error) => {
      clearTimeout(timer)
      Object.assign(state, { error: error.message, exitedAt: machine().now() })
      releaseDiriduzuProcess(child)
      reject(error)
    })
    onceChildEnded(child, ({ code, signal }) => {
      clearTimeout(timer)
      Object.assign(state, { exitCode: code, signalCode: signal ?? '', exitedAt: machine().now() })
      releaseDiriduzuProcess(child)
      resolve({ success: code === 0 || code === null, ...collected(), code, signal })
    })
  })
}

function takeConsoleAddress(type: LogStream, text: string): boolean {
  const address = extractGatewayDashboardUrlFromText(text)
  if (address === '') return false
  updateCurrentDashboardUrl(address)
  if (type === 'stdout') logLine(`✓ 控制台地址: ${toLoggedAddress(address)}`)
  return true
}

/** What starting a managed run answers, on macOS and Windows. */
export type ManagedRunStart = {
  success: boolean
  alreadyRunning?: boolean
  ready?: GatewayReadyResult | undefined
  runResult?: TrackedSpawnResult | undefined
  /** Windows: the latest attempt after the first. */
  retryResult?: TrackedSpawnResult | undefined
  launchOutput?: string
  serviceAccessible?: boolean
  url?: string
  error?: string
  skipped?: boolean
}

export const GATEWAY_RUN_ARGS = ['gateway', 'run', '--force', '--allow-unconfigured']

export type Launch = { runResult: TrackedSpawnResult; launchOutput: string }

export async function launchForegroundGateway(command: string, env: Variables): Promise<Launch> {
  const runResult = await spawnTrackedGatewayProcess(command, GATEWAY_RUN_ARGS, { env, cwd: machine().homeDir })
  return { runResult, launchOutput: `${runResult.stdout}\n${runResult.stderr}`.trim() }
}

/** Whether a gateway refused to run for want of local mode; the configuration has that mode afterwards. */
export function repairRefusedLocalMode(launchOutput: string): boolean {
  if (!/gateway start blocked: set gateway\.mode=local|allow-unconfigured/i.test(launchOutput)) return false
  if (ensureGatewayLocalModeConfig())
    logLine('Detected an unconfigured Gateway mode; switched the config to local and retried foreground run.')
  return true
}
