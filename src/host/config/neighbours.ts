import fs from 'node:fs'
import path from 'node:path'
import JSON5 from 'json5'
import { clientPaths, DEFAULT_MAIN_AGENT_ID } from '../core/clientHome.ts'
import { loadDiriDuzuRuntimeConfig } from './runtimeConfig.ts'
import { firstTextOf, readSection, recordsOf, textOf, type JsonRecord } from './values.ts'

/**
 * What the configuration asks of other folders of the host, in one place. Each function here does what can be told
 * from the files alone; when its owner's module is there, its line becomes an `export … from` that module.
 */

export type AgentPlace = { id: string; name: string; workspace: string; agentDir: string }

export { invalidateDetectEnvCache } from '../runtime/detectEnv.ts'

/** host/agents: every agent that the client knows. */
export async function loadAgents(): Promise<AgentPlace[]> {
  return recordsOf(readSection(loadDiriDuzuRuntimeConfig(), 'agents').list).map(agentPlaceOf).filter(({ id }) => id !== '')
}

export function agentPlaceOf(entry: JsonRecord): AgentPlace {
  const id = textOf(entry.id)
  return {
    id,
    name: firstTextOf(entry.name, id),
    workspace: textOf(entry.workspace),
    agentDir: textOf(entry.agentDir) || path.join(clientPaths().AGENTS_DIR, id),
  }
}

/** host/agents. */
export async function resolveAgentByIdOrThrow(agentId: unknown): Promise<AgentPlace> {
  const id = textOf(agentId)
  if (id === '') throw new Error('智能体标识不能为空')
  const agent = (await loadAgents()).find((candidate) => candidate.id === id && candidate.workspace !== '')
  if (!agent) throw new Error(`未找到智能体：${id}`)
  return agent
}

/** host/agents: a workspace's own client file. */
export function readWorkspaceQuelvarConfig(workspace: string): JsonRecord {
  try {
    return readSection(JSON5.parse(fs.readFileSync(path.join(workspace, 'quelvar.json'), 'utf8')))
  } catch {
    return {}
  }
}

/** host/agents: that file has no fixed form yet, so there is nothing to put right. */
export const repairWorkspaceQuelvarConfigIfNeeded = (_workspace: string) => ({ changed: false })

/** host/agents: the client's rule blocks; there are none yet. Answers the files that hold them. */
export const ensureAgentWorkspaceCoreRuleInjections = (_workspace: string): string[] => []

/** host/chat: the caches of an agent's chat; there are none yet. */
export const invalidateAgentChatCache = (_agentId: string): void => {}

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
