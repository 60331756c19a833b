// The index of each agent's sessions. The client rewrites entries of it at times, so every change
// starts from what the file holds at this moment.
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import { readJsonFile, writeJsonAtomic } from './atomic-files.js'
import { loadConfig, requireAgent, resolveDefaultAgentId } from './config-store.js'
import { resolveSessionFilePath, resolveStorePath } from './paths-state.js'
import { normalizeAgentId, parseAgentSessionKey } from './session-key-utils-keys.js'
import { invalid, isRecord, record, text } from './values.js'

const MINUTE_MS = 60_000

export const readSessions = (agentId) => record(readJsonFile(resolveStorePath(agentId), {}))

export function updateSessions(agentId, change) {
  const sessions = readSessions(agentId)
  const result = change(sessions)
  writeJsonAtomic(resolveStorePath(agentId), sessions)
  return result
}

export function mainSessionKey(agentId, config = loadConfig()) {
  if (text(config.session?.scope).toLowerCase() === 'global') return 'global'
  return `agent:${agentId}:${text(config.session?.mainKey).toLowerCase() || 'main'}`
}

/** Which session a request means. @returns {{ key: string, agent: any }} */
export function resolveSession({ sessionKey, agentId }, config = loadConfig()) {
  const asked = text(sessionKey).toLowerCase()
  if (asked.length > 512) throw invalid('sessionKey is too long')
  const owner = parseAgentSessionKey(asked)
  const agent = requireAgent(owner?.agentId ?? (normalizeAgentId(agentId) || resolveDefaultAgentId(config)), config)
  if (asked === 'global' || owner) return { key: asked, agent }
  if (!asked || asked === 'main') return { key: mainSessionKey(agent.id, config), agent }
  return { key: `agent:${agent.id}:${asked}`, agent }
}

const findKey = (sessions, key) => (key in sessions ? key : Object.keys(sessions).find((stored) => stored.trim().toLowerCase() === key))

export function readSession({ key, agent }) {
  const sessions = readSessions(agent.id)
  const entry = sessions[findKey(sessions, key) ?? key]
  return isRecord(entry) && text(entry.sessionId) ? { ...entry, file: resolveSessionFilePath(entry.sessionId, entry, agent.id) } : null
}

/** Whether others than the owner hear what is said: in a group, and in work that a group had an agent give away. */
export function isGroupSession(target, depth = 0) {
  const requester = text(readSession(target)?.spawnedBy)
  return target.key.includes(':group:') || (requester !== '' && depth < 20 && isGroupSession(resolveSession({ sessionKey: requester }), depth + 1))
}

/** The session of a new turn: the stored one, or a fresh one when there is none or it rested for too long. */
export function openSession(target, more = {}) {
  const known = readSession(target)
  const reset = record(loadConfig().session?.resetByType?.direct)
  const isDirect = target.key === mainSessionKey(target.agent.id)
  const rested = isDirect && text(reset.mode) === 'idle' && Number(reset.idleMinutes) > 0 && Date.now() - Number(known?.updatedAt) > Number(reset.idleMinutes) * MINUTE_MS
  if (known && rested) return resetSession(target, 'idle')
  return patchSession(target, known ? more : { sessionId: randomUUID(), createdAt: Date.now(), ...more })
}

/**
 * Merges fields into an entry; a field that is undefined is removed. What was learnt about one session id is
 * not written to another that took its place meanwhile.
 */
export function patchSession({ key, agent }, patch, about = undefined) {
  return updateSessions(agent.id, (sessions) => {
    const stored = findKey(sessions, key) ?? key
    if (about && sessions[stored]?.sessionId !== about) return null
    const entry = { ...record(sessions[stored]), ...patch, updatedAt: Date.now() }
    for (const [name, value] of Object.entries(entry)) if (value === undefined) delete entry[name]
    sessions[stored] = entry
    return { ...entry, file: resolveSessionFilePath(entry.sessionId, entry, agent.id) }
  })
}

const SESSION_SETTINGS = ['model', 'modelProvider', 'thinkingLevel', 'fastMode', 'label', 'spawnedBy', 'subagentRole', 'runtime']

/** Puts the transcript aside as an archive and starts an empty session under the same key. */
export function resetSession(target, reason) {
  const old = readSession(target)
  if (old) archiveTranscript(old.file)
  return updateSessions(target.agent.id, (sessions) => {
    const stored = findKey(sessions, target.key) ?? target.key
    const kept = Object.entries(record(sessions[stored])).filter(([name]) => SESSION_SETTINGS.includes(name))
    const entry = { sessionId: randomUUID(), updatedAt: Date.now(), createdAt: Date.now(), ...Object.fromEntries(kept), resetReason: text(reason) || 'reset' }
    sessions[stored] = entry
    return { ...entry, file: resolveSessionFilePath(entry.sessionId, entry, target.agent.id) }
  })
}

export function archiveTranscript(file) {
  const instant = new Date().toISOString().replaceAll(':', '-')
  try {
    fs.renameSync(file, `${file}.reset.${instant}`)
  } catch (error) {
    if (error.code !== 'ENOENT') throw error
  }
}
