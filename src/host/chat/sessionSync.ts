import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { ChatHistoryPage, SessionSkillSync } from '#bridge/chat.ts'
import { singleFlightByKey } from '#shared/async.ts'
import { readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { resolveAgentByIdOrThrow } from '../agents/registry.ts'
import { patiently } from '../core/heldFiles.ts'
import {
  resolveAgentMainSessionKey,
  resolveAgentSessionStorePath,
  updateAgentMainSession,
} from '../gateway/sessionStore.ts'
import { invalidateAgentChatCache } from './chatMemory.ts'
import { loadAgentChat } from './history.ts'
import { clearAgentChatSessionAssetsRegistry } from './sessionAssets.ts'
import { buildAgentSessionSkillsFingerprint } from './skillFingerprint.ts'

/** What the gateway keeps of the skills that a session was told of. It builds them anew at the next turn. */
const SNAPSHOT_FIELDS = [
  'skillsSnapshot',
  'systemPromptReport',
  'fallbackNoticeSelectedModel',
  'fallbackNoticeActiveModel',
  'fallbackNoticeReason',
]
const COUNTERS = [
  'contextTokens',
  'inputTokens',
  'outputTokens',
  'cacheRead',
  'cacheWrite',
  'totalTokens',
  'totalTokensFresh',
  'remainingTokens',
  'percentUsed',
]

const without = (entry: UnknownRecord, names: readonly string[]): UnknownRecord =>
  Object.fromEntries(Object.entries(entry).filter(([name]) => !names.includes(name)))

const stripSessionSkillSnapshot = (entry: UnknownRecord, fingerprint: string, now: number): UnknownRecord => ({
  ...without(entry, SNAPSHOT_FIELDS),
  brimletSkillFingerprint: fingerprint,
  brimletSkillSyncedAt: now,
})

function decideSync(entry: UnknownRecord, fingerprint: string, force: boolean): SessionSkillSync['reason'] {
  if (!readText(entry.sessionId)) return 'no-session'
  if (force) return 'forced'
  if (!entry.skillsSnapshot) return 'missing-snapshot'
  return readText(entry.brimletSkillFingerprint) === fingerprint ? 'up-to-date' : 'fingerprint-changed'
}

async function syncNow(agentId: unknown, force: boolean): Promise<SessionSkillSync> {
  const agent = await resolveAgentByIdOrThrow(agentId)
  const { fingerprint, fileCount } = await buildAgentSessionSkillsFingerprint(agent)
  let sessionId = ''
  let reason: SessionSkillSync['reason'] = 'no-session'
  const written = await patiently(() =>
    updateAgentMainSession(agent, (entry, now) => {
      sessionId = readText(entry.sessionId)
      reason = decideSync(entry, fingerprint, force)
      return reason === 'no-session' || reason === 'up-to-date'
        ? undefined
        : stripSessionSkillSnapshot(entry, fingerprint, now)
    }),
  )
  return {
    agentId: agent.id,
    sessionKey: resolveAgentMainSessionKey(agent.id),
    sessionId,
    storePath: resolveAgentSessionStorePath(agent),
    ...(written && { updatedAt: written.updatedAt as number }),
    exists: sessionId !== '',
    refreshed: written !== undefined,
    reason,
    fingerprint,
    fileCount,
  }
}

const shareSync = singleFlightByKey<SessionSkillSync>()

/** Before each message: a session whose skills have changed takes them up at its next turn. */
export const syncAgentMainChatSessionSkills = (agentId: unknown, force = false): Promise<SessionSkillSync> =>
  shareSync(readText(agentId), () => syncNow(agentId, force))

/** The agent begins a new session. The old transcript stays where it is, and is from now on one of the earlier ones. */
export async function resetAgentMainChatSession(agentId: unknown): Promise<ChatHistoryPage> {
  const agent = await resolveAgentByIdOrThrow(agentId)
  const storePath = resolveAgentSessionStorePath(agent)
  const sessionId = randomUUID()
  const written = await patiently(() =>
    updateAgentMainSession(agent, (entry) =>
      readText(entry.sessionId) === ''
        ? undefined
        : {
            ...without(entry, [...SNAPSHOT_FIELDS, ...COUNTERS]),
            sessionId,
            sessionFile: path.resolve(path.dirname(storePath), `${sessionId}.jsonl`),
            systemSent: false,
            abortedLastRun: false,
            compactionCount: 0,
          },
    ),
  )
  if (written) {
    invalidateAgentChatCache(agent.id)
    clearAgentChatSessionAssetsRegistry(storePath)
  }
  return loadAgentChat(agent.id, { force: true })
}
