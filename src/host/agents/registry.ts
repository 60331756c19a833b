import fs from 'node:fs'
import path from 'node:path'
import type { AgentRecord } from '#bridge/agents.ts'
import { readRecord } from '#shared/values.ts'
import {
  findSession,
  readSessionStore,
  resolveAgentMainSessionKey,
  resolveAgentSessionStorePath,
} from '../gateway/sessionStore.ts'
import { ensureDefaultMainAgentRuntimeRegistration } from '../config/bootstrap.ts'
import { normalizeAgentHomePathFields, normalizeRuntimeAgentHomePathPreferences } from '../config/homePaths.ts'
import { resolveConfigModelPrimaryValue } from '../config/modelRecords.ts'
import { findAgentConfigEntry, loadDiriDuzuRuntimeConfig, repairRuntimeConfig } from '../config/runtimeConfig.ts'
import {
  firstTextOf,
  listOf,
  readSection,
  recordsOf,
  textOf,
  type JsonRecord,
  type RuntimeConfig,
} from '../config/values.ts'
import { clientPaths, DEFAULT_MAIN_AGENT_ID, pickPreferredQuelAgentHomePath } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { isFolder } from '../core/places.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { requestGatewayControlRpc } from '../gateway/controlConnection.ts'
import { logGatewayRpcReadFallback } from '../gateway/mutations.ts'
import { finishBrokenAgentInstalls } from './agentFolders.ts'
import {
  buildAgentTimes,
  buildRuntimeConfigAgentRecord,
  compareAgentRecords,
  type MinimalAgentRecord,
} from './agentRecord.ts'
import { resolveAvatarPreviewUrl } from './avatar.ts'
import {
  ensureWorkspaceAgentCreatedAt,
  readWorkspaceAgentOrderState,
  readWorkspaceAgentStates,
  stampOf,
  touchWorkspaceAgentLastUsedAt,
} from '../config/workspaceConfig.ts'

const LIST_TIMEOUT_MS = 15_000
const LIST_CONNECT_TIMEOUT_MS = 2500

/** An agent as the gateway and its configuration name it, before the client's own files are asked. */
export type ListedAgent = {
  id: unknown
  name?: unknown
  workspace?: unknown
  agentDir?: unknown
  model?: unknown
  /** The agent's entries of the configuration, or their number. */
  bindings?: unknown
  isDefault?: boolean
}

export const defaultAgentDir = (agentId: string) => path.join(clientPaths().AGENTS_DIR, agentId)
export const defaultAgentWorkspace = (agentId: string) =>
  agentId === DEFAULT_MAIN_AGENT_ID
    ? clientPaths().DEFAULT_MAIN_WORKSPACE
    : path.join(clientPaths().WORKSPACES_DIR, agentId)

const agentEntriesOf = (config: unknown) => recordsOf(readSection(config, 'agents').list)
const bindingsOf = (config: unknown, agentId: string) =>
  recordsOf(readSection(config).bindings).filter((binding) => firstTextOf(binding.agentId, binding.agent) === agentId)

// ── From the gateway and the configuration ─────────────────────────────────

function buildRawAgentsFromGatewayList(answer: unknown, config: unknown): ListedAgent[] {
  const { defaultId, agents } = readRecord(answer)
  const chosenId = textOf(defaultId) || DEFAULT_MAIN_AGENT_ID
  return recordsOf(agents).map((agent) => {
    const id = textOf(agent.id)
    const entry = findAgentConfigEntry(config, id)
    return normalizeAgentHomePathFields({
      ...agent,
      id,
      workspace: firstTextOf(agent.workspace, entry?.workspace),
      agentDir: textOf(entry?.agentDir) || defaultAgentDir(id),
      bindings: bindingsOf(config, id),
      isDefault: id === chosenId,
    })
  })
}

/** An entry that can be listed without the gateway; undefined when it names no agent or no place. */
function listConfiguredAgent(config: unknown, entry: JsonRecord): ListedAgent | undefined {
  const id = textOf(entry.id)
  const isMain = id === DEFAULT_MAIN_AGENT_ID
  const workspace = textOf(entry.workspace) || (isMain ? clientPaths().DEFAULT_MAIN_WORKSPACE : '')
  if (id === '' || workspace === '') return undefined
  return {
    id,
    name: firstTextOf(entry.name, id),
    workspace,
    agentDir: textOf(entry.agentDir) || defaultAgentDir(id),
    bindings: bindingsOf(config, id),
    isDefault: isMain,
  }
}

const listConfiguredAgents = (config: unknown) =>
  agentEntriesOf(config)
    .map((entry) => listConfiguredAgent(config, entry))
    .filter((agent) => agent !== undefined)

/** When the agent's main chat was last written to. The list of all agents does not fail for one store that is held. */
function readLastSessionUse(agent: { id: string; agentDir: string }, config: RuntimeConfig): number {
  try {
    const store = readSessionStore(resolveAgentSessionStorePath(agent))
    return stampOf(findSession(store, resolveAgentMainSessionKey(agent.id, config))?.updatedAt)
  } catch {
    return 0
  }
}

export function buildAgentRecordFromRaw(listed: ListedAgent, config: RuntimeConfig): AgentRecord {
  const id = textOf(listed.id)
  const entry = findAgentConfigEntry(config, id) ?? {}
  const identity = readSection(entry, 'identity')
  const name = firstTextOf(entry.name, listed.name, id)
  const workspace = pickPreferredQuelAgentHomePath([listed.workspace, entry.workspace])
  const agentDir = pickPreferredQuelAgentHomePath([listed.agentDir, entry.agentDir])
  const isDefault = listed.isDefault === true
  const isMainAgent = isDefault || id === DEFAULT_MAIN_AGENT_ID
  const states = readWorkspaceAgentStates(workspace)
  const createdAt = stampOf(states.order?.createdAt || states.market?.installedAt || states.preset?.installedAt)
  const lastUsedAt = Math.max(stampOf(states.order?.lastUsedAt), readLastSessionUse({ id, agentDir }, config))
  return {
    id,
    name,
    displayName: firstTextOf(identity.name, name),
    emoji: textOf(identity.emoji),
    theme: textOf(identity.theme),
    avatar: textOf(identity.avatar),
    avatarUrl: resolveAvatarPreviewUrl(identity.avatar, workspace),
    workspace,
    workspaceAvailable: isFolder(workspace),
    agentDir,
    model: resolveConfigModelPrimaryValue(entry.model) || resolveConfigModelPrimaryValue(listed.model),
    bindingsCount: typeof listed.bindings === 'number' ? listed.bindings : listOf(listed.bindings).length,
    isDefault,
    isMainAgent,
    ...buildAgentTimes(isMainAgent, createdAt, lastUsedAt),
    routes: [],
    marketState: states.market,
    presetAgentState: states.preset,
  }
}

const buildAgentRecords = (listed: ListedAgent[], config: RuntimeConfig) =>
  listed
    .map((agent) => buildAgentRecordFromRaw(agent, config))
    .filter(({ id }) => id !== '')
    .sort(compareAgentRecords)

/** The list as the configuration alone has it: quick, and right after a write of one's own. */
export function buildAgentRecordsFromRuntimeConfig(config: RuntimeConfig = loadDiriDuzuRuntimeConfig()): AgentRecord[] {
  return buildAgentRecords(listConfiguredAgents(config), config)
}

/** The main agent is registered, and no agent still points into the gateway's old home. */
function prepareAgentConfig(): void {
  laterSteps.migrateBundledFeishuPluginConfigIfNeeded()
  ensureDefaultMainAgentRuntimeRegistration()
  repairRuntimeConfig(normalizeRuntimeAgentHomePathPreferences)
}

async function requestGatewayAgents(): Promise<unknown> {
  try {
    return await requestGatewayControlRpc(
      'agents.list',
      {},
      { timeoutMs: LIST_TIMEOUT_MS, connectTimeoutMs: LIST_CONNECT_TIMEOUT_MS },
    )
  } catch (error) {
    logGatewayRpcReadFallback('agents.list', error)
    return undefined
  }
}

async function loadAgentsUncached(): Promise<AgentRecord[]> {
  await finishBrokenAgentInstalls()
  prepareAgentConfig()
  const answer = await requestGatewayAgents()
  // Loaded after the wait, so that names and places are as new as the gateway's list.
  const config = loadDiriDuzuRuntimeConfig()
  const listed = buildRawAgentsFromGatewayList(answer, config)
  const known = new Set(listed.map(({ id }) => id))
  for (const agent of listConfiguredAgents(config)) {
    if (known.has(agent.id) || (agent.id !== DEFAULT_MAIN_AGENT_ID && !fs.existsSync(textOf(agent.workspace)))) continue
    known.add(agent.id)
    listed.push(agent)
  }
  if (listed.length === 0)
    listed.push({
      id: DEFAULT_MAIN_AGENT_ID,
      workspace: clientPaths().DEFAULT_MAIN_WORKSPACE,
      agentDir: defaultAgentDir(DEFAULT_MAIN_AGENT_ID),
      isDefault: true,
    })
  return buildAgentRecords(listed, config)
}

// ── The one list of the host ───────────────────────────────────────────────

/** Only the functions below change what is in here. */
export const cachedAgentList: { agents: AgentRecord[] | null } = { agents: null }
/** Raised by every change, so that a load that began before it cannot bring the old list back. */
let agentListCacheEpoch = 0
let agentListLoadPromise: Promise<AgentRecord[]> | undefined

export function invalidateAgentListCache(): void {
  agentListCacheEpoch++
  cachedAgentList.agents = null
}

export function replaceCachedAgentList(agents: AgentRecord[]): AgentRecord[] {
  agentListCacheEpoch++
  cachedAgentList.agents = Array.isArray(agents) ? agents : []
  return cachedAgentList.agents
}

/** Null when nothing is cached; a load under way will not be stored then either. */
export function updateCachedAgentList(update: (agents: AgentRecord[]) => AgentRecord[]): AgentRecord[] | null {
  if (!cachedAgentList.agents) {
    agentListCacheEpoch++
    return null
  }
  const next = typeof update === 'function' ? update(cachedAgentList.agents) : undefined
  return replaceCachedAgentList(Array.isArray(next) ? next : cachedAgentList.agents)
}

async function loadIntoCache(): Promise<AgentRecord[]> {
  const epoch = agentListCacheEpoch
  const agents = await loadAgentsUncached()
  if (epoch !== agentListCacheEpoch) return cachedAgentList.agents ?? agents
  cachedAgentList.agents = agents
  return agents
}

/** Every agent that the client knows, the main one first. A forced load joins one that is under way. */
export async function loadAgents(force = false): Promise<AgentRecord[]> {
  if (!force && cachedAgentList.agents) return cachedAgentList.agents
  return (agentListLoadPromise ??= loadIntoCache().finally(() => {
    agentListLoadPromise = undefined
  }))
}

/** For whoever has just changed the agents: a load that began before the change is waited for, not taken. */
export async function reloadAgentsAfterChange(): Promise<AgentRecord[]> {
  invalidateAgentListCache()
  await agentListLoadPromise?.catch(() => undefined)
  return loadAgents(true)
}

// ── One agent ──────────────────────────────────────────────────────────────

function requireAgentId(agentId: unknown): string {
  const id = textOf(agentId)
  if (id === '') throw new Error('智能体标识不能为空')
  return id
}

export async function findAgentOrThrow(agentId: unknown): Promise<AgentRecord> {
  const id = requireAgentId(agentId)
  const agent = (await loadAgents()).find((candidate) => candidate.id === id)
  if (!agent) throw new Error(`未找到智能体：${id}`)
  return agent
}

/** The quickest record there is: cached, from the configuration, and only then from a full load. */
export async function resolveAgentByIdOrThrow(agentId: unknown): Promise<MinimalAgentRecord> {
  const id = requireAgentId(agentId)
  const cached = cachedAgentList.agents?.find((agent) => agent.id === id)
  if (cached) return cached
  const minimal = buildRuntimeConfigAgentRecord(id, findAgentConfigEntry(loadDiriDuzuRuntimeConfig(), id))
  if (minimal?.workspace) return { ...minimal, agentDir: minimal.agentDir || defaultAgentDir(id) }
  return findAgentOrThrow(id)
}

export async function resolveAgentWorkspace(agentId: unknown): Promise<{ agentId: string; workspace: string }> {
  const agent = await findAgentOrThrow(agentId)
  if (agent.workspace === '') throw new Error(`智能体 ${agent.id} 缺少工作目录`)
  return { agentId: agent.id, workspace: agent.workspace }
}

/** Moves an agent to its place after its use, without a load. Null when nothing is cached. */
function touchCachedAgentOrder(agentId: string, workspace: string): AgentRecord[] | null {
  if (!cachedAgentList.agents) return null
  const stamps = readWorkspaceAgentOrderState(workspace)
  return updateCachedAgentList((agents) =>
    agents
      .map((agent) =>
        agent.id !== agentId
          ? agent
          : {
              ...agent,
              ...buildAgentTimes(
                agent.isMainAgent,
                agent.createdAt || stampOf(stamps?.createdAt),
                Math.max(stampOf(stamps?.lastUsedAt), agent.lastUsedAt),
              ),
            },
      )
      .sort(compareAgentRecords),
  )
}

/** The user has turned to an agent. */
export async function touchAgent(
  agentId: unknown,
): Promise<{ touched: boolean; agentId: string; agents: AgentRecord[] }> {
  const agent = await resolveAgentByIdOrThrow(agentId)
  const workspace = agent.workspace || (agent.id === DEFAULT_MAIN_AGENT_ID ? clientPaths().DEFAULT_MAIN_WORKSPACE : '')
  if (workspace === '') throw new Error(`未找到智能体工作区：${textOf(agentId)}`)
  const now = machine().now()
  ensureWorkspaceAgentCreatedAt(workspace, now)
  const touched = touchWorkspaceAgentLastUsedAt(workspace, now)
  return { touched, agentId: agent.id, agents: touchCachedAgentOrder(agent.id, workspace) ?? (await loadAgents()) }
}
