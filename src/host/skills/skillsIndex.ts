import fs from 'node:fs'
import type {
  AgentSkills,
  CatalogueId,
  GlobalSkillList,
  InstalledSkillIndex,
  InstalledSkillIndexEntry,
  InstalledSkillsOverview,
  PrivateSkillSummary,
  SkillIndexPrewarmStatus,
  WorkspaceSkillRecord,
} from '#bridge/skills.ts'
import type { AgentRecord } from '#bridge/agents.ts'
import { firstTextOf, readSection, recordsOf, textOf, wholeNumberOf, type JsonRecord } from '../config/values.ts'
import { readRuntimeAuthPayload, writeRuntimeAuthPayload } from '../core/homeAuth.ts'
import { appendLauncherLogFile } from '../core/launcherLog.ts'
import { isWindows, machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { loadGlobalSkills } from './globalSkills.ts'
import { loadAgents } from '../agents/registry.ts'
import { invalidateSkillCaches } from '../core/skillRevision.ts'
import { buildWorkspaceSkillRecords } from './skillRecords.ts'

/** Background work leaves the workbench room to start. */
type Pace = { lowPriority?: boolean | undefined }
const sleep = (ms: number) =>
  new Promise<void>((resolve) => {
    setTimeout(resolve, ms)
  })

async function yieldForLowPrioritySkillIndexWork({ lowPriority }: Pace): Promise<void> {
  if (lowPriority) await sleep(isWindows() ? 120 : 30)
  // Reading one agent's skills takes milliseconds, those of all agents would hold up the host.
  else
    await new Promise((resolve) => {
      setImmediate(resolve)
    })
}

// ── Views ──────────────────────────────────────────────────────────────────

const bySlug = (global: GlobalSkillList) => new Map(global.skills.map((skill) => [skill.slug, skill]))

export async function findSkillOwner(agentId: unknown): Promise<AgentRecord> {
  const id = textOf(agentId)
  const agent = (await loadAgents()).find((candidate) => candidate.id === id)
  if (!agent) throw new Error(`未找到智能体：${id}`)
  return agent
}

/** What one agent can use: the skills of all agents that work here, and its own. */
export async function loadAgentSkills(agentId: unknown): Promise<AgentSkills> {
  const agent = await findSkillOwner(agentId)
  const global = await loadGlobalSkills()
  return {
    agentId: agent.id,
    workspace: agent.workspace,
    globalSkills: global.skills.filter((skill) => skill.installed && skill.eligible),
    privateSkills: buildWorkspaceSkillRecords(agent.workspace, bySlug(global), agent.id),
  }
}

/** The first agent that has the skill describes it. */
function summarize({ agentId: _agentId, ...record }: WorkspaceSkillRecord): PrivateSkillSummary {
  return { ...record, version: record.version.trim(), agents: [], agentIds: [], agentSkillStates: [], usageCount: 0 }
}

async function loadPrivateSkillSummaries(
  options: Pace & { agents?: AgentRecord[]; global?: GlobalSkillList } = {},
): Promise<PrivateSkillSummary[]> {
  const agents = options.agents ?? (await loadAgents())
  const globalSkills = bySlug(options.global ?? (await loadGlobalSkills()))
  const summaries = new Map<string, PrivateSkillSummary>()
  for (const agent of agents) {
    await yieldForLowPrioritySkillIndexWork(options)
    for (const record of buildWorkspaceSkillRecords(agent.workspace, globalSkills, agent.id)) {
      const summary = summaries.get(record.slug) ?? summarize(record)
      summaries.set(record.slug, summary)
      summary.agents.push({ id: agent.id, displayName: firstTextOf(agent.displayName, agent.name, agent.id) })
      summary.agentIds.push(agent.id)
      summary.agentSkillStates.push({
        agentId: agent.id,
        version: record.version.trim(),
        installedPath: record.installedPath.trim(),
      })
      summary.usageCount += 1
    }
  }
  for (const summary of summaries.values()) {
    summary.agents.sort((left, right) => left.displayName.localeCompare(right.displayName))
    summary.agentIds.sort((left, right) => left.localeCompare(right))
    summary.agentSkillStates.sort((left, right) => left.agentId.localeCompare(right.agentId))
  }
  return [...summaries.values()].sort((left, right) => left.slug.localeCompare(right.slug))
}

/** Everything that is installed, read afresh. Every install and removal answers with it. */
export async function loadInstalledSkillsOverview(options: Pace = {}): Promise<InstalledSkillsOverview> {
  invalidateSkillCaches()
  await yieldForLowPrioritySkillIndexWork(options)
  const agents = await loadAgents()
  await yieldForLowPrioritySkillIndexWork(options)
  const global = await loadGlobalSkills()
  await yieldForLowPrioritySkillIndexWork(options)
  const privateSkillSummaries = await loadPrivateSkillSummaries({ ...options, agents, global })
  const skillVersionIndex = buildInstalledSkillIndexSnapshot({ ...global, privateSkillSummaries })
  persistInstalledSkillIndexSnapshot(skillVersionIndex)
  return { ...global, privateSkillSummaries, skillVersionIndex }
}

// ── Index ──────────────────────────────────────────────────────────────────

const SCHEMA_VERSION = 1
export const createEmptyInstalledSkillIndexSnapshot = (): InstalledSkillIndex => ({
  schemaVersion: SCHEMA_VERSION,
  updatedAt: 0,
  list: [],
})

/** Undefined for an entry that names no skill. */
function buildEntry(fields: JsonRecord): InstalledSkillIndexEntry | undefined {
  const id = (typeof fields.id === 'number' ? fields.id : textOf(fields.id)) as CatalogueId
  const slug = textOf(fields.slug)
  if (slug === '' && id === '') return undefined
  return {
    id,
    slug,
    title: textOf(fields.title),
    version: textOf(fields.version),
    path: firstTextOf(fields.path, fields.installedPath),
    scope: textOf(fields.scope) === 'agent' ? 'agent' : 'global',
    agentId: textOf(fields.agentId),
    packageUrl: textOf(fields.packageUrl),
  }
}

const buildEntries = (records: JsonRecord[]) => records.map(buildEntry).filter((entry) => entry !== undefined)

function buildInstalledSkillIndexSnapshot(
  overview: Pick<InstalledSkillsOverview, 'skills' | 'privateSkillSummaries'>,
): InstalledSkillIndex {
  const list = buildEntries([
    ...overview.skills.filter((skill) => skill.installed).map((skill) => ({ ...skill, scope: 'global' })),
    ...overview.privateSkillSummaries.flatMap(({ agentSkillStates, ...summary }) =>
      agentSkillStates.map((state) => ({
        ...summary,
        agentId: state.agentId,
        version: firstTextOf(state.version, summary.version),
        installedPath: firstTextOf(state.installedPath, summary.installedPath),
      })),
    ),
  ])
  list.sort(
    (left, right) =>
      left.scope.localeCompare(right.scope) ||
      left.agentId.localeCompare(right.agentId) ||
      String(left.id).localeCompare(String(right.id)) ||
      left.slug.localeCompare(right.slug) ||
      left.path.localeCompare(right.path),
  )
  return { schemaVersion: SCHEMA_VERSION, updatedAt: machine().now(), list }
}

function normalizeInstalledSkillIndexSnapshot(stored: unknown): InstalledSkillIndex | null {
  if (!isPlainObject(stored) || !Array.isArray(stored.list)) return null
  return {
    schemaVersion: Number(stored.schemaVersion) || SCHEMA_VERSION,
    updatedAt: Number(stored.updatedAt) || 0,
    list: buildEntries(recordsOf(stored.list)),
  }
}

const readInstalledSkillIndexSnapshot = (): InstalledSkillIndex | null =>
  normalizeInstalledSkillIndexSnapshot(readSection(readRuntimeAuthPayload(), 'skills').installed)

const isInjected = (index: InstalledSkillIndex | null): index is InstalledSkillIndex =>
  index !== null && index.updatedAt > 0
const hasInstalledSkillIndexSnapshotInjected = (): boolean => isInjected(readInstalledSkillIndexSnapshot())

/** Keeps the index beside the account's keys. That file is left alone while the list is the same. */
function persistInstalledSkillIndexSnapshot(index: InstalledSkillIndex): void {
  try {
    const skills = readSection(readRuntimeAuthPayload(), 'skills')
    const stored = readSection(skills, 'installed')
    if (Number(stored.updatedAt) > 0 && JSON.stringify(stored.list) === JSON.stringify(index.list)) return
    writeRuntimeAuthPayload({ skills: { ...skills, installed: index } })
  } catch (error) {
    // The next overview tries again.
    appendLauncherLogFile('stderr', `[skills] version index not stored: ${messageOf(error, 'unknown error')}\n`)
  }
}

type EnsuredIndex = { bootstrapped: boolean; pending?: boolean; skillVersionIndex: InstalledSkillIndex }

/** Deleted agents took their skills along, and people delete folders. */
const isStillThere = ({ path: folder }: InstalledSkillIndexEntry) => folder === '' || fs.existsSync(folder)

/** The stored index; without one it is built, if the caller allows that. */
export async function ensureInstalledSkillIndexSnapshot(
  options: Pace & { force?: boolean | undefined; bootstrap?: boolean | undefined } = {},
): Promise<EnsuredIndex> {
  const stored = options.force ? null : readInstalledSkillIndexSnapshot()
  if (stored)
    return {
      bootstrapped: false,
      pending: false,
      skillVersionIndex: { ...stored, list: stored.list.filter(isStillThere) },
    }
  if (options.bootstrap !== true)
    return { bootstrapped: false, pending: true, skillVersionIndex: createEmptyInstalledSkillIndexSnapshot() }
  const { skillVersionIndex } = await loadInstalledSkillsOverview(options)
  return { bootstrapped: true, pending: false, skillVersionIndex }
}

// ── Building it in the background ──────────────────────────────────────────

const INSTALLED_SKILL_INDEX_PREWARM_DEFAULT_DELAY_MS = 12_000
const INSTALLED_SKILL_INDEX_PREWARM_WINDOWS_DELAY_MS = 45_000

const prewarm = {
  timer: undefined as NodeJS.Timeout | undefined,
  running: false,
  lastScheduledAt: 0,
  lastStartedAt: 0,
  lastFinishedAt: 0,
  lastError: '',
  lastReason: '',
}

type PrewarmAnswer = SkillIndexPrewarmStatus & { success?: boolean; error?: string }

export function buildInstalledSkillIndexPrewarmStatus(details: Partial<PrewarmAnswer> = {}): PrewarmAnswer {
  const { timer, ...state } = prewarm
  return { scheduled: timer !== undefined, ...state, ...details }
}

function resolveInstalledSkillIndexPrewarmDelayMs(delayMs: unknown): number {
  const wanted = wholeNumberOf(delayMs)
  if (wanted >= 0) return wanted
  return isWindows() ? INSTALLED_SKILL_INDEX_PREWARM_WINDOWS_DELAY_MS : INSTALLED_SKILL_INDEX_PREWARM_DEFAULT_DELAY_MS
}

type PrewarmOptions = { reason?: unknown; force?: unknown }
const reasonOf = ({ reason }: PrewarmOptions) => textOf(reason) || 'background'

async function runInstalledSkillIndexPrewarm(options: PrewarmOptions = {}): Promise<PrewarmAnswer> {
  if (prewarm.running) return buildInstalledSkillIndexPrewarmStatus({ queued: true, reason: reasonOf(options) })
  if (hasInstalledSkillIndexSnapshotInjected())
    return buildInstalledSkillIndexPrewarmStatus({ skipped: true, reason: 'already-injected' })
  Object.assign(prewarm, { running: true, lastStartedAt: machine().now(), lastError: '' })
  let outcome: Partial<PrewarmAnswer>
  try {
    const { bootstrapped, skillVersionIndex } = await ensureInstalledSkillIndexSnapshot({
      force: options.force !== false,
      bootstrap: true,
      lowPriority: true,
    })
    outcome = { success: true, bootstrapped, itemCount: skillVersionIndex.list.length }
  } catch (error) {
    prewarm.lastError = messageOf(error)
    appendLauncherLogFile('stderr', `[skills] background index failed: ${prewarm.lastError}\n`)
    outcome = { success: false, error: prewarm.lastError }
  }
  Object.assign(prewarm, { running: false, lastFinishedAt: machine().now() })
  return buildInstalledSkillIndexPrewarmStatus(outcome)
}

/** Builds the index some time later, once. A new request during the delay starts the delay anew. */
export function scheduleInstalledSkillIndexPrewarm(
  options: PrewarmOptions & { delayMs?: unknown } = {},
): PrewarmAnswer {
  if (hasInstalledSkillIndexSnapshotInjected())
    return buildInstalledSkillIndexPrewarmStatus({ skipped: true, reason: 'already-injected' })
  const reason = reasonOf(options)
  Object.assign(prewarm, { lastReason: reason, lastScheduledAt: machine().now() })
  if (prewarm.running) return buildInstalledSkillIndexPrewarmStatus({ queued: true, reason })
  const delayMs = resolveInstalledSkillIndexPrewarmDelayMs(options.delayMs)
  clearTimeout(prewarm.timer)
  prewarm.timer = setTimeout(() => {
    prewarm.timer = undefined
    void runInstalledSkillIndexPrewarm({ reason, force: options.force })
  }, delayMs)
  prewarm.timer.unref()
  return buildInstalledSkillIndexPrewarmStatus({ queued: true, reason, delayMs })
}
