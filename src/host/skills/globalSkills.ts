import path from 'node:path'
import type { GlobalSkillList } from '#bridge/skills.ts'
import { firstTextOf, readSection, recordsOf, type JsonRecord } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { requestGatewayControlRpc } from '../gateway/controlConnection.ts'
import { logGatewayRpcReadFallback } from '../gateway/mutations.ts'
import { skillCacheRevision } from '../core/skillRevision.ts'
import { getDirMtimeCacheKey, listManagedSkillDirs, normalizeManagedSkillCompatibility } from './skillMaintenance.ts'
import { inspectManagedSkill, normalizeManagedSkillMarketFields, normalizeSkillRecord } from './skillRecords.ts'

const GLOBAL_SKILLS_CACHE_TTL_MS = 30_000
const STATUS_TIMEOUT_MS = 30_000
const STATUS_CONNECT_TIMEOUT_MS = 2500

/** What the gateway knows of skills; nothing when it cannot be asked. */
async function requestSkillReport(): Promise<JsonRecord> {
  try {
    return readSection(
      await requestGatewayControlRpc(
        'skills.status',
        {},
        { timeoutMs: STATUS_TIMEOUT_MS, connectTimeoutMs: STATUS_CONNECT_TIMEOUT_MS },
      ),
    )
  } catch (error) {
    logGatewayRpcReadFallback('skills.status', error)
    return {}
  }
}

/** A skill folder that the gateway did not report, in the form of its report. */
function reportSkillFolder(managedSkillsDir: string, slug: string): JsonRecord {
  const { preview, marketMeta, inferredMarketMeta, source } = inspectManagedSkill(path.join(managedSkillsDir, slug), {
    localSource: 'local',
  })
  const shown = normalizeManagedSkillMarketFields({ name: slug }, marketMeta, preview, inferredMarketMeta)
  return {
    name: slug,
    displayName: shown.title,
    intro: shown.intro || shown.description,
    description: shown.description,
    eligible: true,
    source,
    homepage: shown.packageUrl,
  }
}

async function loadGlobalSkillsUncached(): Promise<GlobalSkillList> {
  const { SKILLS_DIR, DEFAULT_MAIN_WORKSPACE } = clientPaths()
  normalizeManagedSkillCompatibility(SKILLS_DIR)
  const report = await requestSkillReport()
  const managedSkillsDir = firstTextOf(report.managedSkillsDir, SKILLS_DIR)
  const folders = listManagedSkillDirs(managedSkillsDir)
  const reported = recordsOf(report.skills)
  const known = new Set(reported.map(({ name, slug }) => firstTextOf(name, slug)))
  const installed = new Set(folders)
  const skills = [
    ...reported,
    ...folders.filter((slug) => !known.has(slug)).map((slug) => reportSkillFolder(managedSkillsDir, slug)),
  ]
    .map((skill) => normalizeSkillRecord(skill, installed, managedSkillsDir))
    .sort(
      (left, right) =>
        Number(right.installed) - Number(left.installed) ||
        Number(right.eligible) - Number(left.eligible) ||
        left.slug.localeCompare(right.slug),
    )
  return { workspaceDir: firstTextOf(report.workspaceDir, DEFAULT_MAIN_WORKSPACE), managedSkillsDir, skills }
}

type GlobalSkillSlot = {
  key: string
  value: GlobalSkillList | null
  expiresAt: number
  inflight: Promise<GlobalSkillList> | null
}
const EMPTY_SLOT: GlobalSkillSlot = { key: '', value: null, expiresAt: 0, inflight: null }
let slot = EMPTY_SLOT

/** The skills of all agents. A new or removed skill folder ends the cache at once, and callers share one load. */
export function loadGlobalSkills(): Promise<GlobalSkillList> {
  // A load that began before a change answers its callers, but is not kept for later ones.
  const key = `${skillCacheRevision}:${getDirMtimeCacheKey(clientPaths().SKILLS_DIR)}`
  if (slot.key === key && slot.value && slot.expiresAt > machine().steadyNow()) return Promise.resolve(slot.value)
  if (slot.key === key && slot.inflight) return slot.inflight
  const inflight = loadGlobalSkillsUncached().then(
    (value) => {
      if (slot.inflight === inflight)
        slot = { key, value, expiresAt: machine().steadyNow() + GLOBAL_SKILLS_CACHE_TTL_MS, inflight: null }
      return value
    },
    (error: unknown) => {
      if (slot.inflight === inflight) slot = EMPTY_SLOT
      throw error
    },
  )
  slot = { key, value: null, expiresAt: 0, inflight }
  return inflight
}
