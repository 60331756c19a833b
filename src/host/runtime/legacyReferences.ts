import fs from 'node:fs'
import path from 'node:path'
import { loadDiriDuzuRuntimeConfig, repairRuntimeConfig } from '../config/runtimeConfig.ts'
import { clientPaths, ensureDiriDuzuHome } from '../core/clientHome.ts'
import { isClutterName } from '../core/copyTree.ts'
import { messageOf } from '../core/failures.ts'
import { cloneJsonObject, isPlainObject, replaceUserFile, writeStateFile } from '../core/stateFiles.ts'
import { existingFolders, isHomesOwn, listSubfolders, type FileFailure } from './workspaceRules.ts'

// Files that came from the legacy home still name it. In texts the name is replaced wherever it stands; in the
// gateway's configuration, only whole path segments count.

const LEGACY_SKILL_HOME_REFERENCE = '.diriduzu'
const QUELAGENT_SKILL_HOME_REFERENCE = '.quelagent'
const MIGRATED_SKILL_REFERENCE_REWRITE_MAX_BYTES = 8 * 1024 * 1024
const MIGRATED_SKILL_REFERENCE_REWRITE_SKIP_DIRS = new Set([
  '.git',
  '.hg',
  '.svn',
  'node_modules',
  '__pycache__',
  'cache',
  'coverage',
  'dist',
  'build',
  'out',
  'tmp',
  'temp',
  'logs',
  'log',
  'sessions',
  'credentials',
  '.venv',
  'venv',
  'env',
  '.next',
  '.vite',
  '.mypy_cache',
  '.pytest_cache',
  '.ruff_cache',
  '.cache',
])
const MOST_PATHS = 50

type Rewrite = {
  scannedFiles: number
  skippedFiles: number
  updatedFiles: number
  replacements: number
  updatedPaths: string[]
  errors: FileFailure[]
}
const emptyRewrite = (): Rewrite => ({
  scannedFiles: 0,
  skippedFiles: 0,
  updatedFiles: 0,
  replacements: 0,
  updatedPaths: [],
  errors: [],
})

/** Works on bytes: a file in another encoding than UTF-8 keeps every other byte. */
async function rewriteFile(
  file: string,
  summary: Rewrite,
  home: string,
  readable: (content: Buffer) => boolean,
): Promise<void> {
  const content = await fs.promises.readFile(file)
  if (!readable(content)) {
    summary.skippedFiles += 1
    return
  }
  summary.scannedFiles += 1
  // Every byte is one character of this encoding, there and back.
  const parts = content.toString('latin1').split(LEGACY_SKILL_HOME_REFERENCE)
  if (parts.length === 1) return
  replaceUserFile(file, Buffer.from(parts.join(QUELAGENT_SKILL_HOME_REFERENCE), 'latin1'))
  summary.updatedFiles += 1
  summary.replacements += parts.length - 1
  if (summary.updatedPaths.length < MOST_PATHS) summary.updatedPaths.push(path.relative(home, file))
}

async function rewriteSkillTree(folder: string, summary: Rewrite, home: string): Promise<void> {
  let entries: fs.Dirent[]
  try {
    entries = await fs.promises.readdir(folder, { withFileTypes: true })
  } catch (error) {
    summary.errors.push({ path: folder, error: messageOf(error) })
    return
  }
  for (const entry of entries) {
    const place = path.join(folder, entry.name)
    if (isClutterName(entry.name)) continue
    if (entry.isDirectory()) {
      if (!MIGRATED_SKILL_REFERENCE_REWRITE_SKIP_DIRS.has(entry.name)) await rewriteSkillTree(place, summary, home)
      continue
    }
    try {
      if (!entry.isFile() || (await fs.promises.lstat(place)).size > MIGRATED_SKILL_REFERENCE_REWRITE_MAX_BYTES)
        summary.skippedFiles += 1
      else await rewriteFile(place, summary, home, (content) => !content.includes(0))
    } catch (error) {
      summary.errors.push({ path: place, error: messageOf(error) })
    }
  }
}

function collectMigratedSkillReferenceRewriteRoots(home: string): string[] {
  const withSkills = (folder: string) => [folder, path.join(folder, 'skills'), path.join(folder, '.agents', 'skills')]
  return existingFolders([
    path.join(home, 'skills'),
    path.join(home, 'plugin-skills'),
    ...withSkills(path.join(home, 'workspace')),
    ...listSubfolders(path.join(home, 'workspaces')).flatMap(withSkills),
    ...listSubfolders(path.join(home, 'agents')).flatMap((agent) => {
      const own = [path.join(agent, 'workspace'), path.join(agent, 'agent')]
      return [...own, ...[agent, ...own].flatMap((folder) => withSkills(folder).slice(1))]
    }),
  ]).filter((root) => isHomesOwn(home, root))
}

export async function rewriteLegacyDiriDuzuReferencesInMigratedSkills(home = clientPaths().DIRIDUZU_HOME) {
  const roots = collectMigratedSkillReferenceRewriteRoots(home)
  const summary = emptyRewrite()
  for (const root of roots) await rewriteSkillTree(root, summary, home)
  return { roots: roots.length, ...summary }
}

export async function rewriteLegacyDiriDuzuReferencesInMigratedSessionStores(home = clientPaths().DIRIDUZU_HOME) {
  const stores = listSubfolders(path.join(home, 'agents'))
    .filter((agent) => !isClutterName(path.basename(agent)))
    .map((agent) => path.join(agent, 'sessions', 'sessions.json'))
    .filter((file) => fs.existsSync(file) && isHomesOwn(home, file))
  const summary = emptyRewrite()
  for (const store of stores) {
    try {
      await rewriteFile(store, summary, home, () => true)
    } catch (error) {
      summary.errors.push({ path: store, error: messageOf(error) })
    }
  }
  const { skippedFiles: _, ...counts } = summary
  return { paths: stores.length, ...counts }
}

// ── The gateway's configuration ────────────────────────────────────────────

/** The legacy gateway's session routing goes. The client's own comes with the next ordinary save, which would add it now. */
export function cleanupMigratedLegacyDiriDuzuRuntimeConfig(): {
  changed: boolean
  saved: boolean
  removedKeys: string[]
} {
  const { DIRIDUZU_RUNTIME_CONFIG_PATH } = clientPaths()
  const unchanged = { changed: false, saved: false, removedKeys: [] }
  if (!fs.existsSync(DIRIDUZU_RUNTIME_CONFIG_PATH)) return unchanged
  const { session, ...rest } = cloneJsonObject(loadDiriDuzuRuntimeConfig())
  if (!isPlainObject(session)) return unchanged
  ensureDiriDuzuHome()
  writeStateFile(DIRIDUZU_RUNTIME_CONFIG_PATH, JSON.stringify(rest, null, 2))
  return { changed: true, saved: true, removedKeys: Object.keys(session) }
}

/** A path in anybody's legacy home becomes the same path in this client home. */
export function replaceLegacyDiriDuzuHomeSegmentWithQuelAgentHome(value: string): string {
  const found = /(?:^|\/)\.diriduzu(?:\/|$)/i.exec(value.trim().replaceAll('\\', '/'))
  if (!found) return value
  const rest = value
    .trim()
    .replaceAll('\\', '/')
    .slice(found.index + found[0].length)
    .split('/')
    .filter(Boolean)
  return rest.includes('..') ? value : path.join(clientPaths().DIRIDUZU_HOME, ...rest)
}

/** Changes the places of agents at any depth. Answers how many. */
function rewriteLegacyDiriDuzuAgentHomePathReferences(node: unknown): number {
  if (Array.isArray(node))
    return node.reduce<number>((sum, item) => sum + rewriteLegacyDiriDuzuAgentHomePathReferences(item), 0)
  if (!isPlainObject(node)) return 0
  let replacements = 0
  for (const key of ['workspace', 'agentDir']) {
    const value = node[key]
    if (typeof value !== 'string') continue
    const next = replaceLegacyDiriDuzuHomeSegmentWithQuelAgentHome(value)
    if (next === value) continue
    node[key] = next
    replacements += 1
  }
  return Object.values(node).reduce<number>(
    (sum, item) => sum + rewriteLegacyDiriDuzuAgentHomePathReferences(item),
    replacements,
  )
}

export function rewriteLegacyDiriDuzuAgentPathsInMigratedRuntimeConfig(): {
  changed: boolean
  saved: boolean
  replacements: number
} {
  if (!fs.existsSync(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH))
    return { changed: false, saved: false, replacements: 0 }
  let replacements = 0
  const saved = repairRuntimeConfig(
    (config) => (replacements = rewriteLegacyDiriDuzuAgentHomePathReferences(config.agents)) > 0,
  )
  return { changed: replacements > 0, saved, replacements }
}
