import fs from 'node:fs'
import path from 'node:path'
import { clientPaths, DEFAULT_MAIN_AGENT_ID } from '../core/clientHome.ts'
import { loadDiriDuzuRuntimeConfig } from './runtimeConfig.ts'
import { firstTextOf, readSection, textOf, type JsonRecord } from './values.ts'

/**
 * What the configuration asks of other folders of the host, in one place. Each function here does what can be told
 * from the files alone; when its owner's module is there, its line becomes an `export … from` that module.
 */

export type AgentPlace = { id: string; name: string; workspace: string; agentDir: string }

export { ensureAgentWorkspaceCoreRuleInjections } from '../agents/ruleInjection.ts'
export { loadAgents, resolveAgentByIdOrThrow } from '../agents/registry.ts'
export { readWorkspaceQuelvarConfig, repairWorkspaceQuelvarConfigIfNeeded } from '../agents/workspaceConfig.ts'
export { invalidateDetectEnvCache } from '../runtime/detectEnv.ts'

export function agentPlaceOf(entry: JsonRecord): AgentPlace {
  const id = textOf(entry.id)
  return {
    id,
    name: firstTextOf(entry.name, id),
    workspace: textOf(entry.workspace),
    agentDir: textOf(entry.agentDir) || path.join(clientPaths().AGENTS_DIR, id),
  }
}

/** host/chat: the caches of an agent's chat, or of all agents; there are none yet. */
export const invalidateAgentChatCache = (_agentId?: string): void => {}

/** host/chat: the gateway's store of an agent's sessions, the first place that has one. */
export function resolveAgentSessionStorePath(agent: { id: string; agentDir: string }): string {
  const store = path.join('sessions', 'sessions.json')
  const beside = path.join(path.dirname(agent.agentDir), store)
  const places = agent.agentDir === '' ? []
    : path.basename(agent.agentDir) === 'agent' ? [beside] : [path.join(agent.agentDir, store), beside]
  places.push(path.join(clientPaths().AGENTS_DIR, agent.id || DEFAULT_MAIN_AGENT_ID, store))
  return places.find((place) => fs.existsSync(place)) ?? places[0]!
}

/** host/chat. Whoever asks for many agents at once gives the configuration along. */
export function resolveAgentMainSessionKey(agentId: string, config = loadDiriDuzuRuntimeConfig()): string {
  const session = readSection(config, 'session')
  if (textOf(session.scope).toLowerCase() === 'global') return 'global'
  return `agent:${agentId.trim().toLowerCase()}:${firstTextOf(session.mainKey, 'main').toLowerCase()}`
}
