import fs from 'node:fs'
import path from 'node:path'
import { isWindows, machine } from '../core/machine.ts'
import { buildWindowsCmdInvocation } from './commandLine.ts'
import {
  buildEnv,
  environmentRevision,
  getNpmGlobalBinPath,
  getPreferredWindowsNodeBinInfoSync,
} from './environment.ts'
import { resolveEffectiveDiriDuzuRuntimeInfoSync } from './packagedRuntime.ts'
import {
  getWindowsDiriDuzuVersionInfoSync,
  isValidWindowsDiriDuzuCommand,
  isWindowsNativeBinaryPath,
  isWindowsShellScriptPath,
  preferWindowsDiriDuzuCommandPath,
  resolveWindowsExecutablePath,
} from './gatewayPackage.ts'
import { answerNow, type Probing } from './probes.ts'
import { compareDiriDuzuVersions, diriDuzuVersionMatchesTarget, type DiriDuzuVersion } from '../config/versions.ts'
import {
  getWindowsCommandInterpreter,
  getWindowsSystemExecutablePath,
  normalizeExistingWindowsPath,
} from './windowsSystem.ts'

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

// ── Which gateway command a Windows machine has ────────────────────────────

const SHIM_NAMES = ['diriduzu.cmd', 'diriduzu.exe', 'diriduzu']

export function getWindowsDiriDuzuCommandCandidates(preferredNodeDir = ''): string[] {
  const { env, homeDir } = machine()
  const namesIn = (folder: string) => (folder === '' ? [] : SHIM_NAMES.map((name) => path.join(folder, name)))
  const shimIn = (...parts: string[]) => path.join(...parts, 'diriduzu.cmd')
  return [
    ...new Set([
      ...namesIn(preferredNodeDir),
      ...namesIn(isWindows() ? getNpmGlobalBinPath() : ''),
      ...(env.APPDATA ? [shimIn(env.APPDATA, 'npm')] : []),
      shimIn(homeDir, 'AppData', 'Roaming', 'npm'),
      ...(env.LOCALAPPDATA
        ? [shimIn(env.LOCALAPPDATA, 'Programs', 'diriduzu'), shimIn(env.LOCALAPPDATA, 'Programs', 'DiriDuzu')]
        : []),
      shimIn(env.PROGRAMFILES || 'C:\\Program Files', 'DiriDuzu'),
      shimIn(env['PROGRAMFILES(X86)'] || 'C:\\Program Files (x86)', 'DiriDuzu'),
    ]),
  ]
}

function resolveWindowsCommandFromWhere(name: string): string[] {
  if (!isWindows()) return []
  const answer = answerNow(
    (function* (): Probing<string> {
      return yield {
        command: getWindowsSystemExecutablePath('where.exe'),
        args: [name],
        timeoutMs: 3000,
        env: buildEnv(),
      }
    })(),
  )
  return [...new Set(answer.split(/\r?\n/).map(normalizeExistingWindowsPath))].filter(isValidWindowsDiriDuzuCommand)
}

/** Holds until somebody looks at the machine anew. */
let remembered = { command: '', revision: -1 }

/**
 * The gateway command to show and to read the package from. Whatever it is, the runners start the client's own
 * pinned runtime.
 */
export function resolveWindowsDiriDuzuCommand(): string {
  if (!isWindows()) return 'diriduzu'
  const found = findWindowsDiriDuzuCommand()
  if (found !== '') remembered = { command: found, revision: environmentRevision }
  return found || 'diriduzu'
}

function findWindowsDiriDuzuCommand(): string {
  const pinned = resolveEffectiveDiriDuzuRuntimeInfoSync()
  if (pinned) return pinned.cliPath
  const known = remembered.revision === environmentRevision ? preferWindowsDiriDuzuCommandPath(remembered.command) : ''
  if (isValidWindowsDiriDuzuCommand(known)) return known

  const candidates = getWindowsDiriDuzuCommandCandidates(getPreferredWindowsNodeBinInfoSync()?.dir)
  const nearest = candidates
    .slice(0, SHIM_NAMES.length)
    .map(preferWindowsDiriDuzuCommandPath)
    .find(isValidWindowsDiriDuzuCommand)
  if (nearest) return nearest

  const commands = new Map<string, string>()
  for (const candidate of [...resolveWindowsCommandFromWhere('diriduzu'), ...candidates].map(
    preferWindowsDiriDuzuCommandPath,
  )) {
    if (!commands.has(candidate.toLowerCase()) && isValidWindowsDiriDuzuCommand(candidate))
      commands.set(candidate.toLowerCase(), candidate)
  }
  return pickDiriDuzuCommand(
    [...commands.values()].map((commandPath) => ({
      commandPath,
      version: getWindowsDiriDuzuVersionInfoSync(commandPath)?.version,
    })),
  )
}

/** The pinned version, else the newest, else one of unknown version. */
function pickDiriDuzuCommand(commands: Array<{ commandPath: string; version: DiriDuzuVersion | undefined }>): string {
  const pinned = commands.find(({ version }) => diriDuzuVersionMatchesTarget(version))
  const newest = commands.reduce<(typeof commands)[number] | undefined>(
    (best, command) => (compareDiriDuzuVersions(command.version, best?.version) > 0 ? command : best),
    undefined,
  )
  return (pinned ?? newest ?? commands[0])?.commandPath ?? ''
}

// ── Starting a command ─────────────────────────────────────────────────────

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
    return {
      command: 'cmd.exe',
      args: interpreterArguments(buildWindowsCmdInvocation(file, args)),
      shell: false,
      verbatim: true,
    }
  }
  return { command, args, shell: true }
}

/** What really goes to the process library. A line for the interpreter is quoted here, never by the library. */
export function resolvePlannedStart(plan: SpawnPlan): { command: string; args: string[]; verbatim: boolean } {
  if (!plan.shell) return { command: plan.command, args: plan.args, verbatim: plan.verbatim ?? false }
  const line = buildWindowsCmdInvocation(plan.command, plan.args)
  return { command: getWindowsCommandInterpreter(), args: interpreterArguments(line), verbatim: true }
}
