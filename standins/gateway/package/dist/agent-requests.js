import fs from 'node:fs'
import path from 'node:path'
import { listAgents, loadConfig, requireAgent, resolveDefaultAgentId, updateConfig } from './config-store.js'
import { expandHome, isInside, resolveStateDir } from './paths-state.js'
import { endRuns } from './runs-embedded.js'
import { isSafeAgentId, normalizeAgentId } from './session-key-utils-keys.js'
import { GatewayError, invalid, isRecord, list, record, text, withoutAbsent } from './values.js'
import { seedWorkspace } from './workspace-files.js'

export function createAgent({ name, id, workspace, model, emoji, avatar, bindings }) {
  const agentId = normalizeAgentId(id || name).replaceAll(/[^a-z0-9._-]+/g, '-').replaceAll(/^[-.]+|-+$/g, '')
  if (!isSafeAgentId(agentId)) throw invalid(`"${text(id || name)}" cannot be an agent's name`)
  const folder = path.resolve(expandHome(text(workspace) || path.join(resolveStateDir(), 'workspaces', agentId)))
  updateConfig((config) => {
    if (listAgents(config).some((agent) => agent.id === agentId && isRecord(agent.entry) && list(config.agents?.list).includes(agent.entry))) {
      throw new GatewayError('INVALID_REQUEST', `Agent "${agentId}" already exists`)
    }
    config.agents = record(config.agents)
    config.agents.list = [...list(config.agents.list), withoutAbsent({
      id: agentId, name: text(name) || agentId, workspace: folder, agentDir: path.join(resolveStateDir(), 'agents', agentId, 'agent'),
      model: text(model) || undefined,
      identity: text(emoji) || text(avatar) ? withoutAbsent({ emoji: text(emoji) || undefined, avatar: text(avatar) || undefined }) : undefined,
    })]
    const added = list(bindings).map((binding) => {
      const [channel, accountId] = text(binding).split(':')
      return { agentId, match: withoutAbsent({ channel, accountId }) }
    })
    if (added.length > 0) config.bindings = [...added, ...list(config.bindings)]
  })
  seedWorkspace(folder)
  fs.mkdirSync(path.join(resolveStateDir(), 'agents', agentId, 'sessions'), { recursive: true })
  return { ok: true, agentId, name: text(name) || agentId, workspace: folder, ...(text(model) && { model: text(model) }) }
}

export function updateAgentIdentity({ agentId, name, emoji, theme, avatar, model, workspace }) {
  const { id } = requireAgent(text(agentId) || '?')
  return updateConfig((config) => {
    config.agents = record(config.agents)
    config.agents.list = list(config.agents.list)
    let entry = config.agents.list.find((candidate) => normalizeAgentId(candidate?.id) === id)
    if (!entry) config.agents.list.push(entry = { id })
    if (text(name)) entry.name = text(name)
    if (text(model)) entry.model = text(model)
    if (text(workspace)) entry.workspace = path.resolve(expandHome(text(workspace)))
    const identity = { name, emoji, theme, avatar }
    entry.identity = { ...record(entry.identity), ...Object.fromEntries(Object.entries(identity).filter(([, value]) => text(value)).map(([key, value]) => [key, text(value)])) }
    return { ok: true, agentId: id, identity: entry.identity }
  })
}

export async function deleteAgent({ agentId, deleteFiles = true }) {
  const agent = requireAgent(text(agentId) || '?')
  if (agent.isDefault) throw invalid(`Agent "${agent.id}" is the default agent and cannot be deleted`)
  const removedBindings = updateConfig((config) => {
    config.agents.list = list(config.agents.list).filter((entry) => normalizeAgentId(entry?.id) !== agent.id)
    const kept = list(config.bindings).filter((binding) => normalizeAgentId(binding?.agentId ?? binding?.agent) !== agent.id)
    const removed = list(config.bindings).length - kept.length
    if (removed > 0) config.bindings = kept
    return removed
  })
  if (deleteFiles) {
    await endRuns((run) => run.agentId === agent.id, 'agent deleted')
    const home = path.join(resolveStateDir(), 'agents', agent.id)
    fs.rmSync(home, { recursive: true, force: true })
    // A workspace elsewhere, or one that others use, is the user's own folder.
    const shared = listAgents().some((other) => isInside(agent.workspace, other.workspace))
    if (!shared && isInside(path.join(resolveStateDir(), 'workspaces'), agent.workspace)) fs.rmSync(agent.workspace, { recursive: true, force: true })
  }
  return { ok: true, agentId: agent.id, removedBindings }
}

const describe = ({ id, name, workspace, model, entry }) => withoutAbsent({ id, name, workspace, model: model ? { primary: model } : undefined, identity: entry.identity })

export const agentRequests = {
  'agents.list': {
    scope: 'operator.read',
    run: () => {
      const config = loadConfig()
      return { defaultId: resolveDefaultAgentId(config), mainKey: text(config.session?.mainKey) || 'main', scope: text(config.session?.scope) || 'per-sender', agents: listAgents(config).map(describe) }
    },
  },
  'agents.create': { scope: 'operator.admin', run: ({ params }) => createAgent(params) },
  'agents.update': { scope: 'operator.admin', run: ({ params }) => updateAgentIdentity(params) },
  'agents.delete': { scope: 'operator.admin', run: ({ params }) => deleteAgent({ agentId: params.agentId, deleteFiles: params.deleteFiles !== false }) },
}
