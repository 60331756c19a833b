import fs from 'node:fs'
import path from 'node:path'
import { parseDiriDuzuVersion, type DiriDuzuVersion } from '../config/versions.ts'
import { isWindows } from '../core/machine.ts'
import { isPlainObject, readJsonFileSafe } from '../core/stateFiles.ts'
import { normalizeExistingWindowsPath } from './windowsSystem.ts'

export type WindowsDiriDuzuVersionInfo = {
  commandPath: string
  packageRoot: string
  version: DiriDuzuVersion
  raw: string
}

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

const CLI_ENTRIES = [
  'diriduzu.mjs',
  'dist/entry.js',
  'dist/index.js',
  'dist/cli.js',
  'cli.js',
  'bin/diriduzu.js',
  'scripts/run-node.mjs',
  'src/index.ts',
]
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
    return (
      [folder, path.dirname(folder)].map((base) => path.join(base, 'node_modules', 'diriduzu')).find(holdsPackage) ?? ''
    )
  } catch {
    return ''
  }
}

function resolveDiriDuzuPackageRootFromCliEntry(scriptPath: string): string {
  const script = normalizeExistingWindowsPath(scriptPath)
  if (!/\.(js|mjs|cjs|ts)$/i.test(script)) return ''
  const folders = [path.dirname(script), path.resolve(script, '..', '..'), path.resolve(script, '..', '..', '..')]
  return (
    folders.find(
      (folder) =>
        holdsPackage(folder) &&
        packageField(folder, 'name') === 'diriduzu' &&
        normalizeExistingWindowsPath(resolveDiriDuzuCliEntryFromPackageRoot(folder)) === script,
    ) ?? ''
  )
}

export const resolveDiriDuzuPackageRootFromCommandPath = (commandPath: string) =>
  resolveDiriDuzuPackageRootFromShim(commandPath) || resolveDiriDuzuPackageRootFromCliEntry(commandPath)

export function isWindowsDiriDuzuCommand(command: string): boolean {
  const text = command
    .trim()
    .replace(/^"+|"+$/g, '')
    .toLowerCase()
  if (!isWindows() || text === '') return false
  return (
    text === 'diriduzu' ||
    /[\\/]diriduzu(\.cmd|\.exe)?$/.test(text) ||
    resolveDiriDuzuPackageRootFromCommandPath(command) !== ''
  )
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
