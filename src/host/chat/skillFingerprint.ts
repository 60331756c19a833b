import { createHash } from 'node:crypto'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { readSection, textsOf } from '../config/values.ts'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { clientPaths } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { expandUserHomePath } from '../core/paths.ts'
import { createSkillCache, skillCacheRevision } from '../core/skillRevision.ts'

/** Changes with the skills that an agent can see. It runs before every message, so it looks at sizes and times only, two levels deep. */
export type SkillsFingerprint = { fingerprint: string; fileCount: number }

const AGENT_SESSION_SKILL_FINGERPRINT_CACHE_TTL_MS = 30_000
const cachedFingerprints = createSkillCache<SkillsFingerprint & { expiresAt: number }>()

export type SkillOwner = { id: string; workspace: string }

export function collectAgentSkillWatchRoots({ workspace }: SkillOwner): string[] {
  const { homeDir } = machine()
  const own = workspace.trim()
    ? [path.join(workspace.trim(), 'skills'), path.join(workspace.trim(), '.agents', 'skills')]
    : []
  const extra = textsOf(readSection(loadDiriDuzuRuntimeConfig(), 'skills', 'load').extraDirs).map(expandUserHomePath)
  return [...new Set([...own, clientPaths().SKILLS_DIR, path.join(homeDir, '.agents', 'skills'), ...extra])].sort()
}

async function describeFile(filePath: string): Promise<string> {
  try {
    const { size, mtimeMs } = await stat(filePath)
    return `file:${filePath}:${size}:${Math.round(mtimeMs)}\n`
  } catch {
    return ''
  }
}

/** A skill is a folder with a SKILL.md; its settings count with it. */
async function describeSkill(folder: string): Promise<string[]> {
  const document = await describeFile(path.join(folder, 'SKILL.md'))
  return document ? [document, await describeFile(path.join(folder, 'env.json'))].filter(Boolean) : []
}

async function describeRoot(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => [])
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(root, name))
  return (await Promise.all([root, ...folders].map(describeSkill))).flat().sort()
}

export async function buildAgentSessionSkillsFingerprint(agent: SkillOwner): Promise<SkillsFingerprint> {
  const key = `${agent.id}::${agent.workspace}`
  const known = cachedFingerprints().get(key)
  if (known && known.expiresAt > machine().steadyNow()) return known

  const revision = skillCacheRevision
  const roots = collectAgentSkillWatchRoots(agent)
  const files = await Promise.all(roots.map(describeRoot))
  const digest = createHash('sha1')
  for (const [at, root] of roots.entries()) digest.update(`root:${root}\n${files[at]!.join('')}`)
  const built = { fingerprint: digest.digest('hex'), fileCount: files.flat().length }
  // Skills that were installed meanwhile may be missing here.
  const expiresAt = machine().steadyNow() + AGENT_SESSION_SKILL_FINGERPRINT_CACHE_TTL_MS
  if (revision === skillCacheRevision) cachedFingerprints().set(key, { ...built, expiresAt })
  return built
}
