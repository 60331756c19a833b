import fs from 'node:fs'
import path from 'node:path'
import { isWindows, machine } from '../core/machine.ts'
import { isPlainObject, readJsonFileSafe } from '../core/stateFiles.ts'
import { buildEnv, getNpmGlobalBinPath, getPreferredWindowsNodeBinInfoSync } from './environment.ts'
import { resolveEffectiveDiriDuzuRuntimeInfoSync } from './packagedRuntime.ts'
import { answerNow, type Probing } from './probes.ts'
import { compareDiriDuzuVersions, diriDuzuVersionMatchesTarget, parseDiriDuzuVersion, type DiriDuzuVersion } from './versions.ts'
import { getWindowsCommandInterpreter, getWindowsSystemExecutablePath, normalizeExistingWindowsPath } from './windowsSystem.ts'

export type SpawnPlan = {
  command: string
  args: string[]
  /** The system command interpreter looks the command up; only `startPlanned` knows how to quote for it. */
  shell: boolean
  /** Variables on top of the common child environment. */
  env?: Record<string, string>
  /** The arguments are one ready line; the process library must not quote it again. */
  verbatim?: boolean
}
export type WindowsDiriDuzuVersionInfo = { commandPath: string; packageRoot: string; version: DiriDuzuVersion; raw: string }

// ── Path forms ─────────────────────────────────────────────────────────────

const hasEnding = (file: string, endings: RegExp) => endings.test(file.trim())
export const isWindowsShellScriptPath = (file: string) => hasEnding(file, /\.(cmd|bat)$/i)
export const isWindowsNativeBinaryPath = (file: string) => hasEnding(file, /\.(exe|com)$/i)
export const resolveWindowsExecutablePath = (command: string) => normalizeExistingWindowsPath(command)

/** A package manager writes a shim without an extension for other shells; its twins are the ones that Windows can start. */
export function preferWindowsDiriDuzuCommandPath(commandPath: string): string {
  const file = normalizeExistingWindowsPath(commandPath)
  if (file === '' || !isWindows() || /\.(cmd|exe)$/i.test(file)) return file
  return [`${file}.cmd`, `${file}.exe`].find((twin) => fs.existsSync(twin)) ?? file
}

// ── The gateway package behind a command ───────────────────────────────────

const CLI_ENTRIES = ['diriduzu.mjs', 'dist/entry.js', 'dist/index.js', 'dist/cli.js', 'cli.js', 'bin/diriduzu.js', 'scripts/run-node.mjs', 'src/index.ts']
const LARGEST_SHIM_BYTES = 64 * 1024

const holdsPackage = (folder: string) => fs.existsSync(path.join(folder, 'package.json'))
const packageField = (folder: string, field: string): string => {
  const content = readJsonFileSafe(path.join(folder, 'package.json'), {})
  const value = isPlainObject(content) ? content[field] : undefined
  return typeof value === 'string' ? value.trim() : ''
}

export function resolveDiriDuzuCliEntryFromPackageRoot(packageRoot: string): string {
  return CLI_ENTRIES.map((entry) => path.join(packageRoot, entry)).find((entry) => fs.existsSync(entry)) ?? ''
}

/** Shims are short scripts. Anything else is not read: the client's own executable has more than 100 MB. */
function readShim(file: string): string {
  if (isWindowsNativeBinaryPath(file)) return ''
  const status = fs.statSync(file)
  return status.isFile() && status.size <= LARGEST_SHIM_BYTES ? fs.readFileSync(file, 'utf8') : ''
}

export function resolveDiriDuzuPackageRootFromShim(commandPath: string): string {
  const shim = preferWindowsDiriDuzuCommandPath(commandPath)
  if (shim === '') return ''
  try {
    const folder = path.dirname(shim)
    const named = /node_modules[\\/]+diriduzu(?!\w)/i.exec(readShim(shim))?.[0]
    const fromText = named ? path.resolve(folder, ...named.split(/[\\/]+/)) : ''
    if (fromText !== '' && holdsPackage(fromText)) return fromText
    // Beside a global gateway lie other commands too, the package manager's for one.
    if (!/^diriduzu(\.\w+)?$/i.test(path.basename(shim))) return ''
    return [folder, path.dirname(folder)].map((base) => path.join(base, 'node_modules', 'diriduzu')).find(holdsPackage) ?? ''
  } catch {
    return ''
  }
}

export function resolveDiriDuzuPackageRootFromCliEntry(scriptPath: string): string {
  const script = normalizeExistingWindowsPath(scriptPath)
  if (!/\.(js|mjs|cjs|ts)$/i.test(script)) return ''
  const folders = [path.dirname(script), path.resolve(script, '..', '..'), path.resolve(script, '..', '..', '..')]
  return folders.find((folder) => holdsPackage(folder)
    && packageField(folder, 'name') === 'diriduzu'
    && normalizeExistingWindowsPath(resolveDiriDuzuCliEntryFromPackageRoot(folder)) === script) ?? ''
}

export const resolveDiriDuzuPackageRootFromCommandPath = (commandPath: string) =>
  resolveDiriDuzuPackageRootFromShim(commandPath) || resolveDiriDuzuPackageRootFromCliEntry(commandPath)

export function isWindowsDiriDuzuCommand(command: string): boolean {
  const text = command.trim().replace(/^"+|"+$/g, '').toLowerCase()
  if (!isWindows() || text === '') return false
  return text === 'diriduzu' || /[\\/]diriduzu(\.cmd|\.exe)?$/.test(text) || resolveDiriDuzuPackageRootFromCommandPath(command) !== ''
}

export function isValidWindowsDiriDuzuCommand(commandPath: string): boolean {
  const file = preferWindowsDiriDuzuCommandPath(commandPath)
  return file !== '' && (/\.exe$/i.test(file) || resolveDiriDuzuPackageRootFromCommandPath(file) !== '')
}

export function getWindowsDiriDuzuVersionInfoSync(command: string): WindowsDiriDuzuVersionInfo | null {
  const commandPath = preferWindowsDiriDuzuCommandPath(command)
  const packageRoot = resolveDiriDuzuPackageRootFromCommandPath(commandPath)
  const raw = packageRoot === '' ? '' : packageField(packageRoot, 'version')
  const version = parseDiriDuzuVersion(raw)
  return version && { commandPath, packageRoot, version, raw }
}

// ── Which gateway command a Windows machine has ────────────────────────────

const SHIM_NAMES = ['diriduzu.cmd', 'diriduzu.exe', 'diriduzu']

export function getWindowsDiriDuzuCommandCandidates(preferredNodeDir = ''): string[] {
  const { env, homeDir } = machine()
  const namesIn = (folder: string) => (folder === '' ? [] : SHIM_NAMES.map((name) => path.join(folder, name)))
  const shimIn = (...parts: string[]) => path.join(...parts, 'diriduzu.cmd')
  return [...new Set([
    ...namesIn(preferredNodeDir),
    ...namesIn(isWindows() ? getNpmGlobalBinPath() : ''),
    ...(env.APPDATA ? [shimIn(env.APPDATA, 'npm')] : []),
    shimIn(homeDir, 'AppData', 'Roaming', 'npm'),
    ...(env.LOCALAPPDATA ? [shimIn(env.LOCALAPPDATA, 'Programs', 'diriduzu'), shimIn(env.LOCALAPPDATA, 'Programs', 'DiriDuzu')] : []),
    shimIn(env.PROGRAMFILES || 'C:\\Program Files', 'DiriDuzu'),
    shimIn(env['PROGRAMFILES(X86)'] || 'C:\\Program Files (x86)', 'DiriDuzu'),
  ])]
}

export function resolveWindowsCommandFromWhere(name: string): string[] {
  if (!isWindows()) return []
  const answer = answerNow((function* (): Probing<string> {
    return yield { command: getWindowsSystemExecutablePath('where.exe'), args: [name], timeoutMs: 3000, env: buildEnv() }
  })())
  return [...new Set(answer.split(/\r?\n/).map(normalizeExistingWindowsPath))].filter(isValidWindowsDiriDuzuCommand)
}

let resolvedWindowsDiriDuzuCommand = ''
export const forgetWindowsDiriDuzuCommand = () => { resolvedWindowsDiriDuzuCommand = '' }

/**
 * The gateway command to show and to read the package from. Whatever it is, the runners start the client's own
 * pinned runtime.
 */
export function resolveWindowsDiriDuzuCommand(preferredNodeDir?: string): string {
  if (!isWindows()) return 'diriduzu'
  const found = findWindowsDiriDuzuCommand(preferredNodeDir)
  if (found !== '') resolvedWindowsDiriDuzuCommand = found
  return found || 'diriduzu'
}

function findWindowsDiriDuzuCommand(preferredNodeDir?: string): string {
  const pinned = resolveEffectiveDiriDuzuRuntimeInfoSync()
  if (pinned) return pinned.cliPath
  const remembered = preferWindowsDiriDuzuCommandPath(resolvedWindowsDiriDuzuCommand)
  if (isValidWindowsDiriDuzuCommand(remembered)) return remembered

  const candidates = getWindowsDiriDuzuCommandCandidates(preferredNodeDir || getPreferredWindowsNodeBinInfoSync()?.dir)
  const nearest = candidates.slice(0, SHIM_NAMES.length).map(preferWindowsDiriDuzuCommandPath).find(isValidWindowsDiriDuzuCommand)
  if (nearest) return nearest

  const commands = new Map<string, string>()
  for (const candidate of [...resolveWindowsCommandFromWhere('diriduzu'), ...candidates].map(preferWindowsDiriDuzuCommandPath)) {
    if (!commands.has(candidate.toLowerCase()) && isValidWindowsDiriDuzuCommand(candidate)) commands.set(candidate.toLowerCase(), candidate)
  }
  return pickDiriDuzuCommand([...commands.values()].map((commandPath) => ({
    commandPath, version: getWindowsDiriDuzuVersionInfoSync(commandPath)?.version,
  })))
}

/** The pinned version, else the newest, else one of unknown version. */
function pickDiriDuzuCommand(commands: Array<{ commandPath: string; version: DiriDuzuVersion | undefined }>): string {
  const pinned = commands.find(({ version }) => diriDuzuVersionMatchesTarget(version))
  const newest = commands.reduce<(typeof commands)[number] | undefined>(
    (best, command) => (compareDiriDuzuVersions(command.version, best?.version) > 0 ? command : best), undefined,
  )
  return (pinned ?? newest ?? commands[0])?.commandPath ?? ''
}

// ── Starting a command ─────────────────────────────────────────────────────

export function quoteWindowsCmdArg(value: string): string {
  if (value === '') return '""'
  return /[\s"&|<>^()]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value
}

export const buildWindowsCmdInvocation = (command: string, args: string[] = []) => [command, ...args].map(quoteWindowsCmdArg).join(' ')

/** cmd.exe strips the outermost quotes of its line; without this pair a path with a blank breaks. */
const interpreterArguments = (line: string) => ['/d', '/s', '/c', `"${line}"`]

/** The package manager without the interpreter: its own script on the runtime beside it. */
export function resolveWindowsNpmDirectSpawn(command: string, args: string[]): SpawnPlan | null {
  const name = command.replaceAll('"', '').toLowerCase().split(/[\\/]/).at(-1)
  const folder = name === 'npm' || name === 'npm.cmd' ? getPreferredWindowsNodeBinInfoSync()?.dir : undefined
  if (!folder) return null
  const node = path.join(folder, 'node.exe')
  const script = path.join(folder, 'node_modules', 'npm', 'bin', 'npm-cli.js')
  return fs.existsSync(node) && fs.existsSync(script) ? { command: node, args: [script, ...args], shell: false } : null
}

export function prepareWindowsSpawn(command: string, args: string[]): SpawnPlan {
  if (!isWindows()) return { command, args, shell: false }
  const npm = resolveWindowsNpmDirectSpawn(command, args)
  if (npm) return npm
  const file = resolveWindowsExecutablePath(command)
  if (isWindowsNativeBinaryPath(file)) return { command: file, args, shell: false }
  if (isWindowsShellScriptPath(file)) {
    return { command: 'cmd.exe', args: interpreterArguments(buildWindowsCmdInvocation(file, args)), shell: false, verbatim: true }
  }
  return { command, args, shell: true }
}

/** What really goes to the process library. A line for the interpreter is quoted here, never by the library. */
export function resolvePlannedStart(plan: SpawnPlan): { command: string; args: string[]; verbatim: boolean } {
  if (!plan.shell) return { command: plan.command, args: plan.args, verbatim: plan.verbatim ?? false }
  const line = buildWindowsCmdInvocation(plan.command, plan.args)
  return { command: getWindowsCommandInterpreter(), args: interpreterArguments(line), verbatim: true }
}
