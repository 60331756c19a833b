import type { AgentIdentity, AgentRecord } from '#bridge/agents.ts'
import { ensureRuntimeAgentConfigEntry } from '../config/bootstrap.ts'
import {
  ensureRuntimeAgentsList,
  findAgentConfigEntry,
  loadDiriDuzuRuntimeConfig,
  updateRuntimeConfig,
} from '../config/runtimeConfig.ts'
import { readSection, textOf, type JsonRecord, type RuntimeConfig } from '../config/values.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { runJsonCommandSilent } from '../runtime/commands.ts'
import { compareAgentRecords, type MinimalAgentRecord } from './agentRecord.ts'
import { normalizeAvatarForIdentity } from './avatar.ts'
import { commandFlags, writeAgent } from './gatewayWrite.ts'
import { renameInWorkspaceMemory } from './memoryBootstrap.ts'
import {
  buildAgentRecordFromRaw,
  buildAgentRecordsFromRuntimeConfig,
  cachedAgentList,
  findAgentOrThrow,
  replaceCachedAgentList,
  type ListedAgent,
} from './registry.ts'
import { readWorkspacePresetAgentState, writeWorkspacePresetAgentState } from '../config/workspaceConfig.ts'

export const setIdentityByCommand = (agentId: string, identity: AgentIdentity): Promise<unknown> =>
  runJsonCommandSilent('diriduzu', ['agents', 'set-identity', '--agent', agentId, '--json', ...commandFlags(identity)])

/** Puts an agent's name and identity over what its entry holds; the entry is made when it is missing. */
export function applyAgentIdentity(
  config: RuntimeConfig,
  agent: MinimalAgentRecord,
  identity: AgentIdentity,
): JsonRecord {
  const entry = ensureRuntimeAgentConfigEntry(config, { ...agent, name: identity.name || agent.name || agent.id })!
  if (identity.name) entry.name = identity.name
  entry.identity = { ...readSection(entry, 'identity'), ...identity }
  return entry
}

/**
 * Shows a changed or new agent in the list at once. The gateway may write its configuration a moment later,
 * so the identity is laid over it here, in memory only.
 */
export function showAgentInList(
  listed: ListedAgent,
  agent: MinimalAgentRecord,
  identity: AgentIdentity,
): AgentRecord[] {
  try {
    const config = ensureRuntimeAgentsList(loadDiriDuzuRuntimeConfig())
    const others = (cachedAgentList.agents ?? buildAgentRecordsFromRuntimeConfig(config)).filter(
      ({ id }) => id !== agent.id,
    )
    applyAgentIdentity(config, agent, identity)
    return replaceCachedAgentList([...others, buildAgentRecordFromRaw(listed, config)].sort(compareAgentRecords))
  } catch {
    return replaceCachedAgentList(buildAgentRecordsFromRuntimeConfig())
  }
}

/** The main agent takes its name and picture from its preset first, so the new ones must stand there too. */
function keepPresetInStep(agent: AgentRecord, { name, avatar }: AgentIdentity): void {
  if (!agent.isMainAgent || !readWorkspacePresetAgentState(agent.workspace)) return
  writeWorkspacePresetAgentState(agent.workspace, {
    ...(name ? { agentName: name } : {}),
    ...(avatar ? { icon: avatar } : {}),
  })
}

/** Renames an agent or gives it another picture. */
export async function updateAgentIdentity(request: {
  agentId?: unknown
  displayName?: unknown
  avatar?: unknown
}): Promise<{ identity: unknown; agents: AgentRecord[] }> {
  const agent = await findAgentOrThrow(request.agentId)
  const name = textOf(request.displayName)
  const avatar = normalizeAvatarForIdentity(request.avatar, agent.workspace, agent.id)
  if (name === '' && avatar === '') throw new Error('没有可更新的内容')
  const identity: AgentIdentity = { ...(name ? { name } : {}), ...(avatar ? { avatar } : {}) }

  const { by, answer } = await writeAgent({
    method: 'agents.update',
    agentId: agent.id,
    params: { agentId: agent.id, ...identity },
    expected: { displayName: name, avatar },
    reconciled: { agentId: agent.id, reconciled: true },
    runCommand: () => setIdentityByCommand(agent.id, identity),
  })
  if (name && by === 'command') {
    updateRuntimeConfig((config) => {
      const entry = findAgentConfigEntry(config, agent.id)
      if (entry) entry.name = name
    })
  }
  keepPresetInStep(agent, identity)
  if (name) renameInWorkspaceMemory(agent.workspace, agent.displayName, name)
  laterSteps.invalidateAgentChatCache(agent.id)
  const listed = { ...agent, name: name || agent.name, bindings: agent.bindingsCount }
  return { identity: answer, agents: showAgentInList(listed, agent, identity) }
}
