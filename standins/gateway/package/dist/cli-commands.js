import fs from 'node:fs'
import { createAgent, deleteAgent, updateAgentIdentity } from './agent-requests.js'
import { writeFileAtomic } from './atomic-files.js'
import { approveChannelPairingCode, listChannelPairingRequests } from './channel-pairing-store.js'
import { listAgents, loadConfig, readConfigSnapshot, requireAgent } from './config-store.js'
import { getMemoryIndexManager } from './manager-memory-index.js'
import { refreshPluginRegistry } from './plugin-registry-index.js'
import { notifyPairingApproved } from './plugin-sdk/conversation-runtime.js'
import { runStateMigrations } from './state-migrations-plugins.js'
import { list, text } from './values.js'
import { openWorkspace } from './workspace-files.js'

function requireChannel(words, usage) {
  if (!text(words[2])) throw new Error(`usage: ${usage}`)
  return text(words[2])
}

export const commands = {
  doctor: ({ options, print }) => runDoctor(options.fix === true, print),

  'agents list': ({ options, print }) => {
    const agents = listAgents().map(({ id, name, workspace, model, isDefault }) => ({ id, name, workspace, model, isDefault }))
    return print(options.json ? agents : agents.map((agent) => `${agent.id}\t${agent.name}\t${agent.workspace}`).join('\n'))
  },
  'agents add'({ words, options, print }) {
    if (!text(words[2])) throw new Error('usage: diriduzu agents add <id> --workspace <path>')
    const created = createAgent({ id: words[2], name: options.name ?? words[2], workspace: options.workspace, model: options.model, bindings: list([options.bind].flat()).filter(Boolean) })
    return print(options.json ? created : `Added agent "${created.agentId}".`)
  },
  'agents set-identity'({ options, print }) {
    const updated = updateAgentIdentity({ agentId: options.agent, name: options.name, emoji: options.emoji, theme: options.theme, avatar: options.avatar })
    return print(options.json ? updated : `Updated agent "${updated.agentId}".`)
  },
  async 'agents delete'({ words, options, print }) {
    if (options.force !== true) throw new Error('deleting an agent removes its files; confirm with --force')
    const deleted = await deleteAgent({ agentId: words[2] })
    return print(options.json ? deleted : `Deleted agent "${deleted.agentId}".`)
  },

  async 'pairing list'({ words, options, print }) {
    const channel = requireChannel(words, 'diriduzu pairing list <channel>')
    const requests = await listChannelPairingRequests(channel, process.env, options.account)
    return print(options.json ? { channel, requests } : requests.map((request) => `${request.code}\t${request.id}`).join('\n') || 'No pending pairing requests.')
  },
  async 'pairing approve'({ words, options, print }) {
    const channel = requireChannel(words, 'diriduzu pairing approve <channel> <code>')
    const approved = await approveChannelPairingCode({ channel, code: words[3], accountId: options.account })
    if (!approved) throw new Error(`No pending pairing request found for code: ${text(words[3])}`)
    if (options.notify) {
      await notifyPairingApproved({ channelId: channel, id: approved.id, accountId: approved.entry.meta?.accountId })
        .catch((error) => process.stderr.write(`The sender could not be told: ${error.message}\n`))
    }
    return print(`Approved ${channel} sender ${approved.id}.`)
  },

  async 'plugins registry'({ options, print }) {
    const index = await refreshPluginRegistry({ config: loadConfig(), reason: options.refresh ? 'manual' : 'list' })
    return print(options.json ? index : `${index.plugins.length} plugins registered.`)
  },
  async 'plugins list'({ options, print }) {
    const { plugins } = await refreshPluginRegistry({ config: loadConfig(), reason: 'list' })
    return print(options.json ? { plugins } : plugins.map((plugin) => `${plugin.id}\t${plugin.enabled ? 'enabled' : 'disabled'}\t${plugin.rootDir}`).join('\n'))
  },

  async 'memory index'({ options, print }) {
    const agents = options.agent ? [requireAgent(options.agent)] : listAgents()
    for (const agent of agents) {
      const manager = getMemoryIndexManager(agent)
      await manager.sync({ reason: 'cli', force: true })
      print(`Memory index of "${agent.id}": ${manager.status().files} files.`)
      manager.close()
    }
  },
}

/** Looks for what keeps a gateway from working; with `fix` it mends what can be mended without loss. */
function runDoctor(fix, print) {
  const snapshot = readConfigSnapshot()
  let faults = 0
  const report = (fault, mend) => {
    if (fix && mend) { mend(); print(`fixed: ${fault}`) } else { faults += 1; print(`fault: ${fault}`) }
  }
  if (!snapshot.valid) {
    const backup = `${snapshot.path}.last-good`
    report(`configuration: ${snapshot.error}`, fs.existsSync(backup) && (() => {
      fs.renameSync(snapshot.path, `${snapshot.path}.broken-${Date.now()}`)
      writeFileAtomic(snapshot.path, fs.readFileSync(backup))
    }))
  }
  const missing = listAgents().filter((agent) => !fs.existsSync(agent.workspace))
  for (const agent of missing) report(`agent "${agent.id}" has no workspace folder`, () => openWorkspace(agent.workspace))
  if (fix) for (const change of runStateMigrations().changes) print(`fixed: ${change}`)
  print(faults === 0 ? 'Everything is in order.' : fix ? 'Some faults need your hand.' : 'Run "diriduzu doctor --fix" to repair.')
  return faults === 0 ? 0 : 1
}
