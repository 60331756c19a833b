import fs from 'node:fs'
import path from 'node:path'
import { appendLauncherLogFile } from '../core/launcherLog.ts'
import { isWindows, machine } from '../core/machine.ts'
import { endChildProcess, prepareCommandSpawn } from './commands.ts'
import { buildEnv, type Variables } from './environment.ts'
import { decodeChildProcessBuffer } from './outputText.ts'
import { buildWindowsCmdInvocation, quoteWindowsCmdArg } from './commandLine.ts'
import {
  getWindowsPowerShellExecutablePath,
  getWindowsSystemExecutablePath,
  getWindowsSystemRoot,
  normalizeExistingWindowsPath,
} from './windowsSystem.ts'

export type ElevatedResult = { success: true; stdout: string; stderr: string }
export type LaunchResult = ElevatedResult & { code: 0 }

// ── Text for PowerShell ────────────────────────────────────────────────────

/** PowerShell takes typographic quotes for single quotes too. */
export const quotePowerShellSingleQuoted = (value: unknown) =>
  `'${String(value ?? '').replace(/['\u2018\u2019\u201a\u201b]/g, '$&$&')}'`

function buildWindowsPowerShellEnvPreamble(env: Variables = {}): string {
  const list = env.PATH || env.Path
  return list
    ? `$env:PATH = ${quotePowerShellSingleQuoted(list)}; $env:Path = ${quotePowerShellSingleQuoted(list)}`
    : ''
}

/** One argument as Windows programs read it; Start-Process only joins them with blanks. */
export function quoteWindowsProgramArgument(value: string): string {
  if (value !== '' && !/[\s"]/.test(value)) return value
  return `"${value.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
}

type PowerShellEnd = { code: number | null; stdout: string; stderr: string }

function runPowerShell(
  args: string[],
  options: { cwd?: string; env: Variables; timeoutMs: number; timeoutText: string },
): Promise<PowerShellEnd> {
  return new Promise((resolve, reject) => {
    const child = machine().spawn(getWindowsPowerShellExecutablePath(), args, {
      cwd: options.cwd,
      env: options.env,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    })
    const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] }
    child.stdout.on('data', (chunk: Buffer) => output.stdout.push(chunk))
    child.stderr.on('data', (chunk: Buffer) => output.stderr.push(chunk))
    const timer =
      options.timeoutMs > 0
        ? setTimeout(() => {
            endChildProcess(child)
            reject(new Error(`${options.timeoutText} (${Math.round(options.timeoutMs / 1000)}s)`))
          }, options.timeoutMs)
        : undefined
    child.on('error', (error) => {
      clearTimeout(timer)
      reject(error)
    })
    child.on('close', (code) => {
      clearTimeout(timer)
      const textOf = (chunks: Buffer[]) => decodeChildProcessBuffer(Buffer.concat(chunks))
      resolve({ code, stdout: textOf(output.stdout), stderr: textOf(output.stderr) })
    })
  })
}

// ── A command with administrator rights ────────────────────────────────────

const encodeScript = (lines: string[]) => Buffer.from(lines.join('\n'), 'utf16le').toString('base64')

/** Only plain names and single-line values are handed over. */
function pickElevatedVariables(env: Variables): Array<[name: string, value: string]> {
  return Object.entries(env)
    .filter(([name, value]) => value != null && /^[A-Za-z_]\w*$/.test(name) && !/[\r\n]/.test(String(value)))
    .map(([name, value]) => [name, String(value)])
}

/**
 * The elevated process starts with an environment of its own and no pipe to the host. So its script carries the
 * variables as quoted values, outside the command line, and its output comes back through files.
 */
function buildElevatedScript(line: string, variables: Array<[string, string]>, outputFolder: string): string[] {
  const quoted = quotePowerShellSingleQuoted
  return [
    "$ErrorActionPreference = 'Stop'",
    ...variables.map(([name, value]) => `$env:${name} = ${quoted(value)}`),
    '$start = New-Object System.Diagnostics.ProcessStartInfo',
    `$start.FileName = ${quoted(getWindowsSystemExecutablePath('cmd.exe'))}`,
    `$start.Arguments = ${quoted(`/d /s /c "${line}"`)}`,
    '$start.UseShellExecute = $false',
    '$start.CreateNoWindow = $true',
    '$start.RedirectStandardOutput = $true',
    '$start.RedirectStandardError = $true',
    `$out = [IO.File]::Create(${quoted(path.join(outputFolder, 'stdout'))})`,
    `$err = [IO.File]::Create(${quoted(path.join(outputFolder, 'stderr'))})`,
    '$child = [System.Diagnostics.Process]::Start($start)',
    '$copy = $child.StandardError.BaseStream.CopyToAsync($err)',
    '$child.StandardOutput.BaseStream.CopyTo($out)',
    '$copy.Wait()',
    '$child.WaitForExit()',
    '$out.Close()',
    '$err.Close()',
    'exit $child.ExitCode',
  ]
}

const USER_REFUSED = 1223
/** One encoded script inside another would outgrow a command line of Windows, so the inner one travels beside it. */
const ELEVATED_SCRIPT = 'QUELVAR_ELEVATED_SCRIPT'

/** Shows the system's consent prompt. The system's texts are translated, so a refusal is told by its number. */
function buildConsentScript(): string[] {
  const args = '-NoProfile -NonInteractive -WindowStyle Hidden -ExecutionPolicy Bypass -EncodedCommand '
  return [
    '$start = New-Object System.Diagnostics.ProcessStartInfo',
    `$start.FileName = ${quotePowerShellSingleQuoted(getWindowsPowerShellExecutablePath())}`,
    `$start.Arguments = ${quotePowerShellSingleQuoted(args)} + $env:${ELEVATED_SCRIPT}`,
    '$start.UseShellExecute = $true',
    "$start.Verb = 'runas'",
    "$start.WindowStyle = 'Hidden'",
    'try { $child = [System.Diagnostics.Process]::Start($start) } catch {',
    '  $reason = $_.Exception',
    '  while ($reason.InnerException) { $reason = $reason.InnerException }',
    '  [Console]::Error.Write($reason.Message)',
    '  if ($reason -is [System.ComponentModel.Win32Exception]) { exit $reason.NativeErrorCode }',
    '  exit 1',
    '}',
    '$child.WaitForExit()',
    'exit $child.ExitCode',
  ]
}

export async function runWindowsElevatedCommand(
  command: string,
  args: string[] = [],
  options: { cwd?: string; env?: Variables; timeoutMs?: number } = {},
): Promise<ElevatedResult> {
  if (!isWindows()) throw new Error('runWindowsElevatedCommand only supports Windows')
  const plan = prepareCommandSpawn(command, args)
  const invocation = plan.verbatim
    ? [plan.command, ...plan.args].join(' ')
    : buildWindowsCmdInvocation(plan.command, plan.args)
  const line = options.cwd ? `cd /d ${quoteWindowsCmdArg(options.cwd)} && ${invocation}` : invocation
  const outputFolder = await fs.promises.mkdtemp(path.join(machine().tmpDir, 'quelvar-elevated-'))
  try {
    const elevated = encodeScript(
      buildElevatedScript(line, pickElevatedVariables({ ...options.env, ...plan.env }), outputFolder),
    )
    const end = await runPowerShell(
      [
        '-NoProfile',
        '-NonInteractive',
        '-ExecutionPolicy',
        'Bypass',
        '-EncodedCommand',
        encodeScript(buildConsentScript()),
      ],
      {
        env: { ...buildEnv(), [ELEVATED_SCRIPT]: elevated },
        timeoutMs: options.timeoutMs ?? 0,
        timeoutText: 'Elevated command timeout',
      },
    )
    const read = (name: string) =>
      decodeChildProcessBuffer(fs.readFileSync(path.join(outputFolder, name), { flag: 'a+' }))
    const result = { stdout: read('stdout'), stderr: read('stderr') }
    if (end.code === 0) return { success: true, ...result }
    if (end.code === USER_REFUSED)
      throw Object.assign(new Error(`The operation was canceled by the user (${USER_REFUSED})`), { code: USER_REFUSED })
    const text = result.stderr.trim() || result.stdout.trim() || end.stderr.trim() || 'elevated command failed'
    throw Object.assign(new Error(text), { code: end.code })
  } finally {
    await fs.promises.rm(outputFolder, { recursive: true, force: true }).catch(() => {})
  }
}

// ── Starting an installer ──────────────────────────────────────────────────

export type LaunchOptions = {
  cwd?: string
  env?: Variables
  elevated?: boolean
  hidden?: boolean
  timeoutMs?: number
  /** Text that closes the command line as it stands: some installers take all that follows, and quotes for a part of it. */
  rest?: string
}
/** The program's path travels beside the script, so that nothing in a file's name can become a command. */
const LAUNCHED_FILE = 'QUELVAR_LAUNCHED_FILE'

export function buildLaunchScript(args: string[], options: LaunchOptions): string {
  const quoted = quotePowerShellSingleQuoted
  const commandLine = [...args.map(quoteWindowsProgramArgument), ...(options.rest ? [options.rest] : [])]
  const start = [
    `Start-Process -FilePath $env:${LAUNCHED_FILE}`,
    commandLine.length > 0 ? `-ArgumentList @(${commandLine.map(quoted).join(', ')})` : '',
    options.cwd ? `-WorkingDirectory ${quoted(options.cwd)}` : '',
    options.elevated ? '-Verb RunAs' : '',
    options.hidden ? '-WindowStyle Hidden' : '',
    '| Out-Null',
  ]
  return [
    "$ErrorActionPreference = 'Stop'",
    buildWindowsPowerShellEnvPreamble(options.env),
    start.filter(Boolean).join(' '),
    "Write-Output 'started'",
  ]
    .filter(Boolean)
    .join('; ')
}

/** Resolves when the program has started; it does not wait for its end. */
export async function launchWindowsProcessViaPowerShell(
  filePath: string,
  args: string[] = [],
  options: LaunchOptions = {},
): Promise<LaunchResult> {
  const script = buildLaunchScript(args, options)
  const { code, stdout, stderr } = await runPowerShell(
    ['-NoProfile', '-WindowStyle', 'Hidden', '-ExecutionPolicy', 'Bypass', '-Command', script],
    {
      cwd: options.cwd,
      env: { ...buildEnv(options.env), [LAUNCHED_FILE]: filePath },
      timeoutMs: options.timeoutMs ?? 15_000,
      timeoutText: 'PowerShell process launch timeout',
    },
  )
  if (code !== 0) throw new Error(stderr.trim() || stdout.trim() || `PowerShell process exit code ${code}`)
  return { success: true, code, stdout, stderr }
}

const comparableFolder = (folder: string | undefined) =>
  (normalizeExistingWindowsPath(folder ?? '') || (folder ?? '').trim()).replace(/[\\/]+$/, '').toLowerCase()

function isWindowsProtectedDirectory(folder: string): boolean {
  const { env } = machine()
  const target = comparableFolder(folder)
  return (
    target !== '' &&
    [env.ProgramW6432, env.PROGRAMFILES, env['PROGRAMFILES(X86)'], getWindowsSystemRoot()]
      .map(comparableFolder)
      .some((root) => root !== '' && (target === root || target.startsWith(`${root}\\`)))
  )
}

function canWriteWindowsDirectorySync(folder: string): boolean {
  try {
    fs.accessSync(normalizeExistingWindowsPath(folder) || folder.trim(), fs.constants.W_OK)
    return true
  } catch {
    return false
  }
}

export const shouldElevateWindowsInstallerLaunch = (folder: string) =>
  folder.trim() !== '' && (isWindowsProtectedDirectory(folder) || !canWriteWindowsDirectorySync(folder))

// ── The order of the gateway's operations on Windows ───────────────────────

let windowsGatewayOperationQueue: Promise<unknown> = Promise.resolve()

/** Starts, stops and reloads never overlap on Windows. An operation must not queue another one and wait for it. */
export async function queueWindowsGatewayOperation<T>(label: string, operation: () => T | Promise<T>): Promise<T> {
  if (!isWindows()) return operation()
  const name = label.trim() || 'gateway operation'
  const turn = windowsGatewayOperationQueue.then(async () => {
    appendLauncherLogFile('stdout', `[gateway-lock] start ${name}\n`)
    try {
      return await operation()
    } finally {
      appendLauncherLogFile('stdout', `[gateway-lock] end ${name}\n`)
    }
  })
  windowsGatewayOperationQueue = turn.catch(() => {})
  return turn
}
