import type { ChildProcess, StdioOptions } from 'node:child_process'
import { repairDiriDuzuRuntimeConfigVersionMeta } from '../config/runtimeConfig.ts'
import { ensureDiriDuzuHome } from '../core/clientHome.ts'
import { logLine, logOutput, type LogStream } from '../core/launcherLog.ts'
import { safeParseJson } from '../core/looseJson.ts'
import { isWindows, machine } from '../core/machine.ts'
import { shellIfAny } from '../core/shellAccess.ts'
import { buildEnv, buildManagedDiriDuzuEnv, type Variables } from './environment.ts'
import { ensureDiriDuzuRuntimePatchesSync } from './gatewayEdits.ts'
import { createChildStreamTextDecoder, decodeChildProcessBuffer } from './outputText.ts'
import {
  getEmbeddedNodeRuntimeInfoSync,
  resolveEffectiveDiriDuzuRuntimeInfoSync,
  type DiriDuzuRuntimeInfo,
  type EmbeddedNodeRuntimeInfo,
} from './packagedRuntime.ts'
import {
  DIRIDUZU_TARGET_VERSION,
  NODE_MIN_MAJOR,
  NODE_MIN_MINOR,
  nodeVersionMeetsRequirement,
} from '../config/versions.ts'
import { prepareWindowsSpawn, resolvePlannedStart, type SpawnPlan } from './windowsCommands.ts'
import { isWindowsDiriDuzuCommand } from './gatewayPackage.ts'
import { getWindowsSystemExecutablePath } from './windowsSystem.ts'

export type { SpawnPlan } from './windowsCommands.ts'
export { tokenizeShellCommandLine } from './commandLine.ts'
export { createChildStreamTextDecoder, decodeChildProcessBuffer } from './outputText.ts'
export { safeParseJson }

/** The whole output of each stream, untrimmed. */
export type RunResult = { stdout: string; stderr: string }
export type SyncRunResult = RunResult & { status: number; error: Error | null }

/** The text is what the child printed, untouched: people read it, and callers look for known phrases in it. */
class CommandError extends Error {
  readonly code: 'exit' | 'timeout' | 'not-ready' | 'gateway-as-root' | 'no-json'
  readonly exitCode: number | null
  constructor(code: CommandError['code'], message: string, exitCode: number | null = null) {
    super(message)
    this.code = code
    this.exitCode = exitCode
  }
}

type CommonOptions = { cwd?: string; env?: Variables; timeoutMs?: number }
type HeartbeatOptions = { heartbeatMs?: number; heartbeatText?: string }
export type SilentOptions = CommonOptions & { streamLogs?: boolean }
export type NoSudoOptions = CommonOptions & HeartbeatOptions & { streamOutput?: boolean }
export type RunOptions = CommonOptions & HeartbeatOptions & { password?: string }

// ── Which program really starts ────────────────────────────────────────────

export function isDiriDuzuCommandLike(command: string): boolean {
  const text = command.trim().replace(/^"+|"+$/g, '')
  if (text === 'diriduzu') return true
  return isWindows()
    ? isWindowsDiriDuzuCommand(text)
    : /^diriduzu(\.(mjs|cjs|js))?$/i.test(text.split('/').at(-1) ?? '')
}

/** The variables that make the client's own executable run a plain script. */
const scriptRuntimeSwitch = () => ({ ...shellIfAny()?.scriptRuntime.env })

/**
 * A gateway command always runs the pinned package in the client's own script runtime,
 * whatever gateway or script runtime is installed elsewhere. Any other command runs as it is.
 */
export function prepareCommandSpawn(command: string, args: string[] = []): SpawnPlan {
  if (!isDiriDuzuCommandLike(command)) return prepareWindowsSpawn(command, args)
  repairDiriDuzuRuntimeConfigVersionMeta({ log: false })
  const runtime = resolveEffectiveDiriDuzuRuntimeInfoSync()
  const embeddedNode = getEmbeddedNodeRuntimeInfoSync()
  if (!runtime || !embeddedNode) {
    throw new CommandError(
      'not-ready',
      `DiriDuzu runtime 未就绪：未找到 ${DIRIDUZU_TARGET_VERSION} 的内置/托管 runtime`,
    )
  }
  ensureDiriDuzuRuntimePatchesSync(runtime)
  return { command: embeddedNode.command, args: [runtime.cliPath, ...args], shell: false, env: scriptRuntimeSwitch() }
}

export type StrictSpawn = {
  command: string
  argsPrefix: [cliPath: string]
  env: Variables
  runtimeInfo: DiriDuzuRuntimeInfo
  embeddedNode: EmbeddedNodeRuntimeInfo
}

export function resolveStrictManagedDiriDuzuSpawn(label = 'DiriDuzu'): StrictSpawn {
  const runtimeInfo = resolveEffectiveDiriDuzuRuntimeInfoSync()
  if (!runtimeInfo)
    throw new CommandError('not-ready', `${label} runtime 未就绪，请先部署 ${DIRIDUZU_TARGET_VERSION} 的内置 runtime`)
  const embeddedNode = getEmbeddedNodeRuntimeInfoSync()
  if (!embeddedNode || !nodeVersionMeetsRequirement(embeddedNode.version)) {
    throw new CommandError(
      'not-ready',
      `客户端内置的 Node.js 不满足 DiriDuzu 的要求（需要 ${NODE_MIN_MAJOR}.${NODE_MIN_MINOR}+）`,
    )
  }
  ensureDiriDuzuRuntimePatchesSync(runtimeInfo)
  return {
    command: embeddedNode.command,
    argsPrefix: [runtimeInfo.cliPath],
    env: { ...scriptRuntimeSwitch(), ...buildManagedDiriDuzuEnv() },
    runtimeInfo,
    embeddedNode,
  }
}

// ── Starting and ending it ─────────────────────────────────────────────────

export type StartOptions = {
  cwd?: string
  env?: Variables
  /** In place of the common environment, for a caller that has put one together. */
  wholeEnv?: Variables
  stdio?: StdioOptions
  detached?: boolean
}

/** Starts a plan in the common child environment; the plan's own variables win over the caller's. */
export function startPlanned(plan: SpawnPlan, options: StartOptions = {}): ChildProcess {
  const { command, args, verbatim } = resolvePlannedStart(plan)
  return machine().spawn(command, args, {
    cwd: options.cwd,
    env: options.wholeEnv ? { ...options.wholeEnv, ...plan.env } : buildEnv({ ...options.env, ...plan.env }),
    stdio: options.stdio ?? ['ignore', 'pipe', 'pipe'],
    detached: options.detached ?? false,
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
  })
}

const GRACE_BEFORE_KILL_MS = 5000

/** On Windows the whole tree ends at once; elsewhere the child is asked, and ended when it does not listen. */
export function endChildProcess(child: ChildProcess): void {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return
  if (isWindows()) {
    const killer = machine().spawn(
      getWindowsSystemExecutablePath('taskkill.exe'),
      ['/PID', String(child.pid), '/T', '/F'],
      { stdio: 'ignore', windowsHide: true },
    )
    killer.on('error', () => child.kill())
    return
  }
  child.kill()
  const timer = setTimeout(() => child.kill('SIGKILL'), GRACE_BEFORE_KILL_MS)
  timer.unref()
  child.once('exit', () => clearTimeout(timer))
}

// ── Asynchronous runs ──────────────────────────────────────────────────────

type Run = CommonOptions &
  HeartbeatOptions & { stream: boolean; logStartFailure: boolean; exitText: string; input?: string }

function run(plan: SpawnPlan, options: Run): Promise<RunResult> {
  const { timeoutMs = 0, heartbeatMs = 0, heartbeatText = '', input } = options
  return new Promise((resolve, reject) => {
    const child = startPlanned(plan, {
      cwd: options.cwd,
      env: options.env,
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    })
    const timer = timeoutMs > 0 ? setTimeout(expire, timeoutMs) : undefined
    const heartbeat =
      heartbeatMs > 0 && heartbeatText !== '' ? setInterval(() => logLine(heartbeatText), heartbeatMs) : undefined
    const stdout = gatherOutput(child, 'stdout', options.stream)
    const stderr = gatherOutput(child, 'stderr', options.stream)

    // Whatever comes first settles the run; a promise takes no second answer.
    const disarm = () => {
      clearTimeout(timer)
      clearInterval(heartbeat)
    }
    function expire() {
      disarm()
      stdout.stop()
      stderr.stop()
      endChildProcess(child)
      reject(new CommandError('timeout', `命令执行超时（${Math.round(timeoutMs / 1000)} 秒）`))
    }
    child.on('error', (error) => {
      disarm()
      if (options.logStartFailure) logOutput('stderr', error.message)
      reject(error)
    })
    child.on('close', (code) => {
      disarm()
      stdout.stop()
      stderr.stop()
      const result = { stdout: stdout.text(), stderr: stderr.text() }
      if (code === 0) resolve(result)
      else reject(new CommandError('exit', result.stderr || result.stdout || `${options.exitText} ${code}`, code))
    })
    // A child that closes its input early must not end the host.
    child.stdin?.on('error', () => {})
    if (input !== undefined) child.stdin?.end(input)
  })
}

const LONGEST_HELD_LINE = 8000
/** A program that talks without end must not fill the memory; what it said last tells most. */
const LARGEST_OUTPUT_BYTES = 64 * 1024 * 1024

/** Bytes are decoded once at the end, so the result does not depend on how the output was cut into chunks. */
function gatherOutput(child: ChildProcess, type: LogStream, stream: boolean) {
  const chunks: Buffer[] = []
  let size = 0
  const decode = createChildStreamTextDecoder()
  let stopped = false
  let held = ''
  // The log gets whole lines: a secret that is cut in two would be recognised in neither half.
  const log = (text: string, isLast: boolean) => {
    held += text
    const end =
      isLast || held.length > LONGEST_HELD_LINE
        ? held.length
        : Math.max(held.lastIndexOf('\n'), held.lastIndexOf('\r')) + 1
    if (end > 0) logOutput(type, held.slice(0, end))
    held = held.slice(end)
  }
  child[type]?.on('data', (chunk: Buffer) => {
    if (stopped) return
    chunks.push(chunk)
    size += chunk.length
    while (size > LARGEST_OUTPUT_BYTES && chunks.length > 1) size -= chunks.shift()!.length
    if (stream) log(decode(chunk), false)
  })
  return {
    text: () => decodeChildProcessBuffer(Buffer.concat(chunks)),
    stop() {
      stopped = true
      log('', true)
    },
  }
}

/** Streams to the launcher log. With a password it runs through the privilege tool, which gets it on its standard input only. */
export async function runCommand(command: string, args: string[] = [], options: RunOptions = {}): Promise<RunResult> {
  const { password, ...rest } = options
  const common = { ...rest, stream: true, logStartFailure: true, exitText: 'Exit code' }
  if (password === undefined || isWindows()) return run(prepareCommandSpawn(command, args), common)
  const privileged = command === 'sudo' ? args : [command, ...args]
  if (isDiriDuzuCommandLike(privileged[0] ?? '')) {
    // The privilege tool drops the environment, so the client's executable would start the desktop client as root.
    throw new CommandError('gateway-as-root', 'DiriDuzu 命令不能以管理员身份运行')
  }
  return run({ command: 'sudo', args: ['-S', ...privileged], shell: false }, { ...common, input: `${password}\n` })
}

export async function runCommandNoSudo(
  command: string,
  args: string[] = [],
  options: NoSudoOptions = {},
): Promise<RunResult> {
  const { streamOutput: stream = true, ...rest } = options
  return run(prepareCommandSpawn(command, args), { ...rest, stream, logStartFailure: stream, exitText: 'Exit code' })
}

export async function runCommandSilent(
  command: string,
  args: string[] = [],
  options: SilentOptions = {},
): Promise<RunResult> {
  const { streamLogs: stream = false, cwd = machine().homeDir, ...rest } = options
  return run(prepareCommandSpawn(command, args), { ...rest, cwd, stream, logStartFailure: false, exitText: 'Exit' })
}

/** Warnings may stand around the JSON, and some commands print it on their error output. */
export async function runJsonCommandSilent(
  command: string,
  args: string[] = [],
  options: SilentOptions = {},
): Promise<unknown> {
  const { stdout, stderr } = await runCommandSilent(command, args, options)
  const answer = safeParseJson(stdout) ?? safeParseJson(stderr) ?? safeParseJson(`${stdout}\n${stderr}`)
  if (answer === null) throw new CommandError('no-json', stderr || stdout || '命令未返回合法 JSON', 0)
  return answer
}

export type StrictRunOptions = SilentOptions & { label?: string; logVersionMetaRepair?: boolean }

/** Runs the gateway's command line, or fails when exactly the pinned runtime is not there. */
export async function runStrictManagedDiriDuzu(args: string[], options: StrictRunOptions = {}): Promise<RunResult> {
  const { label, logVersionMetaRepair = false, env, ...rest } = options
  ensureDiriDuzuHome()
  repairDiriDuzuRuntimeConfigVersionMeta({ log: logVersionMetaRepair })
  const strict = resolveStrictManagedDiriDuzuSpawn(label)
  return runCommandSilent(strict.command, [...strict.argsPrefix, ...args], {
    ...rest,
    env: { ...strict.env, ...env, ...scriptRuntimeSwitch() },
  })
}

// ── The synchronous run ────────────────────────────────────────────────────

/** Holds the whole host until the child ends: for short questions only. */
export function runCommandSync(
  command: string,
  args: string[] = [],
  options: CommonOptions & { timeout?: number } = {},
): SyncRunResult {
  const plan = prepareCommandSpawn(command, args)
  const start = resolvePlannedStart(plan)
  const timeout = options.timeoutMs ?? options.timeout
  const { status, stdout, stderr, error } = machine().spawnSync(start.command, start.args, {
    cwd: options.cwd ?? machine().homeDir,
    env: buildEnv({ ...options.env, ...plan.env }),
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    windowsVerbatimArguments: start.verbatim,
    maxBuffer: LARGEST_OUTPUT_BYTES,
    ...(timeout !== undefined && timeout > 0 ? { timeout } : {}),
  })
  const read = (output: Buffer | null) => decodeChildProcessBuffer(Buffer.from(output ?? ''))
  return { status: status ?? 1, stdout: read(stdout), stderr: read(stderr), error: error ?? null }
}
