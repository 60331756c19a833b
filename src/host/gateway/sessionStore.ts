import fs from 'node:fs'
import path from 'node:path'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { firstTextOf, memberOf, readSection, textOf, type JsonRecord } from '../config/values.ts'
import { clientPaths, DEFAULT_MAIN_AGENT_ID } from '../core/clientHome.ts'
import { patientlySync, pauseSync } from '../core/heldFiles.ts'
import { machine } from '../core/machine.ts'
import { isPlainObject, replaceStateFile } from '../core/stateFiles.ts'

/** The gateway keeps each agent's sessions in a file beside their transcripts. It owns that file; the host changes single entries. */
export type SessionOwner = { id: string; agentDir: string }

const toKeyPart = (text: string) => text.trim().toLowerCase()

/** The first place that has a store, else the first place. */
export function resolveAgentSessionStorePath(agent: SessionOwner): string {
  const storeIn = (folder: string) => path.join(folder, 'sessions', 'sessions.json')
  const own = agent.agentDir.trim() && path.resolve(agent.agentDir.trim())
  const places = [
    ...(own && toKeyPart(path.basename(own)) !== 'agent' ? [storeIn(own)] : []),
    ...(own ? [storeIn(path.dirname(own))] : []),
    storeIn(path.join(clientPaths().AGENTS_DIR, toKeyPart(agent.id) || DEFAULT_MAIN_AGENT_ID)),
  ]
  return places.find((place) => fs.existsSync(place)) ?? places[0]!
}

/** Whoever asks for many agents at once gives the configuration along. */
export function resolveAgentMainSessionKey(agentId: string, config: unknown = loadDiriDuzuRuntimeConfig()): string {
  const session = readSection(config, 'session')
  if (toKeyPart(textOf(session.scope)) === 'global') return 'global'
  return `agent:${toKeyPart(agentId) || DEFAULT_MAIN_AGENT_ID}:${toKeyPart(firstTextOf(session.mainKey, 'main'))}`
}

/** How long a writer that was caught half way gets to finish. */
const HALF_WRITTEN_PAUSE_MS = 25

/** Undefined when there is no file. One that is held does not count as missing: its agent would seem to have no conversation. */
function readTextIfAny(filePath: string): string | undefined {
  try {
    return patientlySync(() => fs.readFileSync(filePath, 'utf8'))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

function parseStore(text: string): JsonRecord | undefined {
  try {
    const store: unknown = JSON.parse(text)
    return isPlainObject(store) ? store : {}
  } catch {
    return undefined
  }
}

/** A store that is missing or damaged holds no session, and is never written. */
function readStore(storePath: string): { text: string | undefined; store: JsonRecord } {
  let text = readTextIfAny(storePath)
  let store = text === undefined ? {} : parseStore(text)
  if (!store) {
    pauseSync(HALF_WRITTEN_PAUSE_MS)
    text = readTextIfAny(storePath)
    store = parseStore(text ?? '')
  }
  return { text, store: store ?? {} }
}

/** Sessions by their keys. Throws, like every change here, while the store is held for long: whoever can wait does so `patiently`. */
export const readSessionStore = (storePath: string): JsonRecord => readStore(storePath).store

export function findSession(store: JsonRecord, sessionKey: string): JsonRecord | undefined {
  const entry = memberOf(store, sessionKey)
  return isPlainObject(entry) ? entry : undefined
}

/** Nobody writes without end. */
const MOST_ATTEMPTS = 50

/**
 * Changes an agent's main session; every other session goes back as it was. The gateway writes the same file at any time,
 * so reading, changing and replacing follow each other without a wait, and begin anew when the file changed meanwhile.
 * `change` gets a copy, may run several times, and answers undefined to leave the store alone. An agent without a session
 * shows it an empty record and gets none. Answers the new entry.
 */
export function updateAgentMainSession(
  agent: SessionOwner,
  change: (entry: JsonRecord, now: number) => JsonRecord | undefined,
  config?: unknown,
): JsonRecord | undefined {
  const storePath = resolveAgentSessionStorePath(agent)
  const sessionKey = resolveAgentMainSessionKey(agent.id, config)
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const { text, store } = readStore(storePath)
    const stored = findSession(store, sessionKey)
    const now = machine().now()
    const changed = change({ ...stored }, now)
    if (!stored || !changed) return undefined
    const entry = { ...changed, updatedAt: now }
    const next = `${JSON.stringify({ ...store, [sessionKey]: entry }, null, 2)}\n`
    if (replaceStateFile(storePath, next, { isCurrent: () => readTextIfAny(storePath) === text })) return entry
  }
  throw new Error('会话索引正被频繁写入，请稍后再试')
}
