import fs from 'node:fs'
import { emitAgentEvent } from './agent-events-runs.js'
import { enqueue } from './command-queue-lanes.js'
import { listAgents, requireAgent } from './config-store.js'
import { resolveSessionLane } from './lanes-session.js'
import { abortRuns, findRuns } from './runs-embedded.js'
import { archiveTranscript, openSession, patchSession, readSession, readSessions, resetSession, resolveSession, updateSessions } from './session-store.js'
import { invalid, isRecord, text, wholeNumber } from './values.js'

function describeEntry(key, entry, agentId) {
  const [run] = findRuns({ sessionKey: key.toLowerCase(), agentId })
  const { skillsSnapshot: _skills, file: _file, ...shown } = entry
  return { key, agentId, ...shown, hasActiveRun: Boolean(run), ...(run ? { status: 'running', startedAt: run.startedAt, endedAt: undefined } : { status: entry.abortedLastRun ? 'cancelled' : 'done' }) }
}

export function listSessions({ agentId, includeGlobal, limit, offset, spawnedBy } = {}) {
  const agents = text(agentId) ? [requireAgent(agentId)] : listAgents()
  const sessions = agents.flatMap((agent) => Object.entries(readSessions(agent.id))
    .filter(([key, entry]) => isRecord(entry) && (includeGlobal !== false || key !== 'global') && (!text(spawnedBy) || entry.spawnedBy === spawnedBy))
    .map(([key, entry]) => describeEntry(key, entry, agent.id)))
    .sort((left, right) => Number(right.updatedAt) - Number(left.updatedAt))
  const from = wholeNumber(offset, 0)
  const until = from + wholeNumber(limit, 100, 1, 1000)
  return { count: sessions.length, sessions: sessions.slice(from, until), hasMore: until < sessions.length, ...(until < sessions.length && { nextOffset: until }) }
}

function deleteSession(target, withTranscript) {
  const session = readSession(target)
  if (!session) return false
  if (withTranscript) fs.rmSync(session.file, { force: true })
  else archiveTranscript(session.file)
  updateSessions(target.agent.id, (sessions) => {
    for (const key of Object.keys(sessions)) if (key.toLowerCase() === target.key) delete sessions[key]
  })
  return true
}

export const sessionRequests = {
  'sessions.list': { scope: 'operator.read', run: ({ params }) => listSessions(params) },
  'sessions.subscribe': { scope: 'operator.read', run: ({ connection }) => { connection.followsSessions = true; return { subscribed: true } } },
  'sessions.unsubscribe': { scope: 'operator.read', run: ({ connection }) => { connection.followsSessions = false; return { subscribed: false } } },
  'sessions.messages.subscribe': {
    scope: 'operator.read',
    run({ params, connection }) {
      if (!text(params.key)) throw invalid('invalid sessions.messages.subscribe params: key is missing')
      const { key } = resolveSession({ sessionKey: params.key, agentId: params.agentId })
      connection.followed.add(key)
      return { subscribed: true, key }
    },
  },
  'sessions.messages.unsubscribe': {
    scope: 'operator.read',
    run({ params, connection }) {
      connection.followed.delete(text(params.key).toLowerCase())
      return { subscribed: false, key: text(params.key) }
    },
  },
  'sessions.reset': {
    scope: 'operator.admin',
    async run({ params }) {
      const target = resolveSession({ sessionKey: params.key, agentId: params.agentId })
      abortRuns({ sessionKey: target.key, agentId: target.agent.id }, 'session reset')
      // In the session's own lane: a run that is being stopped still writes its last words.
      const { file: _file, ...entry } = await enqueue(resolveSessionLane(target.key), () => resetSession(target, params.reason))
      emitAgentEvent('sessions.changed', { sessionKey: target.key, agentId: target.agent.id, reason: text(params.reason) || 'reset', sessionId: entry.sessionId, ts: Date.now() })
      return { ok: true, key: target.key, entry }
    },
  },
  'sessions.patch': {
    scope: 'operator.admin',
    run({ params }) {
      const target = resolveSession({ sessionKey: params.key, agentId: params.agentId })
      const settings = Object.fromEntries(['label', 'thinkingLevel'].filter((name) => name in params).map((name) => [name, params[name] ?? undefined]))
      const session = readSession(target)
      const untouched = session && Object.keys(settings).length === 0
      const { file: _file, ...entry } = untouched ? session : session ? patchSession(target, settings) : openSession(target, settings)
      return { ok: true, key: target.key, entry }
    },
  },
  'sessions.delete': {
    scope: 'operator.admin',
    async run({ params }) {
      const target = resolveSession({ sessionKey: params.key, agentId: params.agentId })
      abortRuns({ sessionKey: target.key, agentId: target.agent.id }, 'session deleted')
      const deleted = await enqueue(resolveSessionLane(target.key), () => deleteSession(target, params.deleteTranscript === true))
      return { ok: true, key: target.key, deleted }
    },
  },
}
