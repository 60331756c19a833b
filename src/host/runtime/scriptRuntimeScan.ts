/*
 * Looks for programs that can run the gateway's scripts: the client's own executable, the Node
 * that nvm names, and on Windows the best `node.exe` among many folders. Searches that need
 * another program are generators: they yield a command and go on with its answer, so they do not
 * depend on how it is run, and `answerNow` drives them for synchronous callers. On Windows the
 * folders come from nvm, the registry's stored Path and the process's own PATH, in an order that
 * later decides between equal versions. Finding nothing is an ordinary result, given as an empty
 * string, an empty list or null.
 */
import fs from 'node:fs'
import path from 'node:path'
import { isMac, isWindows, machine } from '../core/machine.ts'
import { shellIfAny } from '../core/shellAccess.ts'
import { splitPathList } from '../core/paths.ts'
import { answerNow, type Probing } from './probes.ts'
import {
  compareParsedNodeVersions,
  nodeVersionMeetsRequirement,
  parseNodeVersion,
  type NodeVersion,
} from '../config/versions.ts'
import { expandWindowsEnvVars, getWindowsPathEnvKey, getWindowsSystemExecutablePath } from './windowsSystem.ts'

/** A folder that holds `node.exe`, with the version that it answered. */
export type WindowsNodeBinInfo = { dir: string; version: NodeVersion; raw: string }
export type WindowsNvmSettings = { root: string; symlink: string }

/**
 * `||` and not `??`: a variable that is set but empty gets the fallback as well.
 */
const variable = (name: string, fallback = '') => machine().env[name] || fallback
const appData = () => variable('APPDATA', path.join(machine().homeDir, 'AppData', 'Roaming'))

/**
 * A path that cannot be resolved gives an empty string, so callers can chain a fallback or skip
 * the folder without catching anything.
 */
export const realPathOf = (file: string): string => {
  try {
    return fs.realpathSync.native(file)
  } catch {
    return ''
  }
}

/**
 * The executable that runs scripts for the gateway. In a macOS bundle a helper does it,
 * because the main executable would show up in the Dock once more.
 */
export function resolveEmbeddedNodeCommandSync(): string {
  const own = shellIfAny()?.scriptRuntime.executable || process.execPath
  const folder = path.dirname(own)
  // An executable outside a bundle, such as a plain `node` on macOS, has no helpers beside it and
  // is used itself.
  if (!isMac() || path.basename(folder) !== 'MacOS') return own
  const name = path.basename(own)
  // For `/Applications/Demo.app/Contents/MacOS/Demo` the first candidate is
  // `Contents/Frameworks/Demo Helper (Plugin).app/Contents/MacOS/Demo Helper (Plugin)` in the same
  // bundle. If neither helper exists, the main executable remains.
  return (
    [`${name} Helper (Plugin)`, `${name} Helper`]
      .map((helper) => path.join(path.dirname(folder), 'Frameworks', `${helper}.app`, 'Contents', 'MacOS', helper))
      .find((helper) => fs.existsSync(helper)) ?? own
  )
}

export const nvmHome = () => variable('NVM_DIR', path.join(machine().homeDir, '.nvm'))

/** Loading nvm fails in some profiles although it works, hence the second question. */
const ASK_NVM =
  '{ [ -s "$NVM_DIR/nvm.sh" ] && . "$NVM_DIR/nvm.sh" && nvm which default || nvm which current; } 2>/dev/null'

export function* findNvmNodeBinPath(): Probing<string> {
  const home = nvmHome()
  if (!fs.existsSync(path.join(home, 'nvm.sh'))) return ''
  // A program started from the macOS desktop usually gets a PATH without these two folders, so
  // they are put in front.
  const searched = ['/opt/homebrew/bin', '/usr/local/bin', machine().env.PATH ?? ''].join(':')
  const node = yield {
    command: 'sh',
    args: ['-c', ASK_NVM],
    timeoutMs: 5000,
    env: { ...machine().env, NVM_DIR: home, PATH: searched },
  }
  // The answer is whatever the shell printed, so it counts only if it names an existing file.
  return node !== '' && fs.existsSync(node) ? path.dirname(node) : ''
}

/** Settings of nvm for Windows: lines of the form "key: value", of which the last one counts. */
export function readWindowsNvmSettingsSync(): WindowsNvmSettings {
  const settings: WindowsNvmSettings = { root: '', symlink: '' }
  if (!isWindows()) return settings
  let text = ''
  try {
    text = fs.readFileSync(path.join(variable('NVM_HOME', path.join(appData(), 'nvm')), 'settings.txt'), 'utf8')
  } catch {
    return settings
  }
  for (const line of text.split(/\r?\n/)) {
    // Split at the first colon only, since a Windows path has one of its own: `root: C:\nvm` gives
    // the key `root` and the value `C:\nvm`.
    const colon = line.indexOf(':')
    if (colon < 0) continue
    const key = line.slice(0, colon).trim().toLowerCase()
    const value = expandWindowsEnvVars(line.slice(colon + 1).trim())
    if (key === 'root') settings.root = value
    else if (key === 'path') settings.symlink = value
  }
  return settings
}

const PERSISTENT_PATH_KEYS = [
  'HKCU\\Environment',
  'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment',
]

/** The folders that the registry tool's answer to a query of "Path" names. */
export function parsePersistentPathAnswer(answer: string): string[] {
  const line = answer.split(/\r?\n/).find((text) => text.includes(' Path ') || text.trim().startsWith('Path')) ?? ''
  // Takes all that follows the value's type, spaces included: from `Path    REG_SZ    C:\My
  // Tools;C:\bin` come the folders `C:\My Tools` and `C:\bin`.
  const value = /\bREG_\w+\s+(.*)$/.exec(line)?.[1] ?? ''
  return value
    .split(';')
    .map((piece) => expandWindowsEnvVars(piece).trim())
    .filter((piece) => piece !== '')
}

export function* findWindowsPersistentPathEntries(): Probing<string[]> {
  if (!isWindows()) return []
  // The user's key is asked before the machine's, so its folders come first. The set drops entries
  // that are spelled alike and keeps the earlier place.
  const entries = new Set<string>()
  for (const key of PERSISTENT_PATH_KEYS) {
    const answer = yield {
      command: getWindowsSystemExecutablePath('reg.exe'),
      args: ['query', key, '/v', 'Path'],
      timeoutMs: 3000,
    }
    for (const entry of parsePersistentPathAnswer(answer)) entries.add(entry)
  }
  return [...entries]
}

export const getWindowsPersistentPathEntriesSync = (): string[] => answerNow(findWindowsPersistentPathEntries())

function* findWindowsNodeVersionInfo(folder: string): Probing<WindowsNodeBinInfo | null> {
  const node = path.join(folder, 'node.exe')
  if (folder.trim() === '' || !fs.existsSync(node)) return null
  const raw = yield { command: node, args: ['-v'], timeoutMs: 3000 }
  const version = parseNodeVersion(raw)
  // An answer that is no version gives null, so a broken `node.exe` is passed over like an absent
  // one.
  return version && { dir: realPathOf(folder) || folder, version, raw }
}

/** Folders that may hold the user's runtime: those in use first, then every version that nvm keeps. */
function listWindowsNodeFolders(persistentPath: string[]): string[] {
  const { env, homeDir } = machine()
  const settings = readWindowsNvmSettingsSync()
  const programs = variable('PROGRAMFILES', 'C:\\Program Files')
  // nvm's own settings win over the environment, which wins over the usual folder.
  const nvmRoot = settings.root || variable('NVM_HOME', path.join(appData(), 'nvm'))
  const inUse = [
    settings.symlink || variable('NVM_SYMLINK', path.join(programs, 'nodejs')),
    path.join(variable('LOCALAPPDATA', path.join(homeDir, 'AppData', 'Local')), 'nodejs'),
    path.join(programs, 'nodejs'),
    ...persistentPath,
    ...splitPathList(env[getWindowsPathEnvKey()]),
  ]
  let kept: string[] = []
  try {
    kept = fs
      .readdirSync(nvmRoot)
      .filter((name) => /^v?\d+\.\d+\.\d+$/.test(name))
      .map((name) => path.join(nvmRoot, name))
  } catch {
    // No nvm on this machine.
  }
  const folders = new Map<string, string>()
  for (const folder of [...inUse, ...kept]) {
    // Compared by real path in lower case, as Windows ignores case. nvm's link and the version
    // folder it points to thus become one entry, at the earlier place, and are asked only once.
    const real = folder.trim() === '' ? '' : realPathOf(folder)
    if (real !== '' && !folders.has(real.toLowerCase()) && fs.existsSync(path.join(real, 'node.exe')))
      folders.set(real.toLowerCase(), real)
  }
  return [...folders.values()]
}

/** The newest runtime that meets the requirement, else the newest; among equal versions the one that was asked first. */
export function* findPreferredWindowsNodeBinInfo(persistentPath?: string[]): Probing<WindowsNodeBinInfo | null> {
  if (!isWindows()) return null
  let newest: WindowsNodeBinInfo | null = null
  let newestFit: WindowsNodeBinInfo | null = null
  // A caller that already has the stored Path hands it over and saves the registry queries.
  for (const folder of listWindowsNodeFolders(persistentPath ?? (yield* findWindowsPersistentPathEntries()))) {
    const info = yield* findWindowsNodeVersionInfo(folder)
    if (!info) continue
    // Strictly greater: a later folder with an equal version does not displace the earlier one.
    if (compareParsedNodeVersions(info.version, newest?.version) > 0) newest = info
    if (nodeVersionMeetsRequirement(info.version) && compareParsedNodeVersions(info.version, newestFit?.version) > 0)
      newestFit = info
  }
  // If versions 18 and 24 are found and only 18 meets the requirement, 18 is chosen; if neither
  // does, 24 is.
  return newestFit ?? newest
}

export const scanPreferredWindowsNodeBinInfoSync = (): WindowsNodeBinInfo | null =>
  answerNow(findPreferredWindowsNodeBinInfo())
