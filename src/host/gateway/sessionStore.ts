import fs from 'node:fs'
import path from 'node:path'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { firstTextOf, memberOf, readSection, textOf, type JsonRecord } from '../config/values.ts'
import { clientPaths, DEFAULT_MAIN_AGENT_ID, ensureDirSync } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { isPlainObject, readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'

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

export type MainSession = { entry: JsonRecord; save: () => void }

/** The agent's main session, as a copy to edit; undefined when the store has none. A store that cannot be read is left alone. */
export function openAgentMainSession(agent: SessionOwner, config?: unknown): MainSession | undefined {
  const storePath = resolveAgentSessionStorePath(agent)
  const key = resolveAgentMainSessionKey(agent.id, config)
  const store = readJsonFileSafe(storePath, {})
  const stored = memberOf(store, key)
  if (!isPlainObject(store) || !isPlainObject(stored)) return undefined
  const entry = { ...stored }
  return {
    entry,
    save() {
      entry.updatedAt = machine().now()
      ensureDirSync(path.dirname(storePath))
      writeJsonFileWithTrailingNewline(storePath, { ...store, [key]: entry })
    },
  }
}
