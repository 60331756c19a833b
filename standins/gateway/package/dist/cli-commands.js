import { spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { createAgent, deleteAgent, updateAgentIdentity } from './agent-requests.js'
import { writeFileAtomic } from './atomic-files.js'
import { approveChannelPairingCode, listChannelPairingRequests } from './channel-pairing-store.js'
import { listAgents, loadConfig, readConfigSnapshot, requireAgent } from './config-store.js'
import { readLockOwner, stopLockOwner } from './gateway-lock.js'
import { resolveEndpoint } from './gateway-server.js'
import { getMemoryIndexManager } from './manager-memory-index.js'
import { resolveConfigPath, resolveStateDir } from './paths-state.js'
import { refreshPluginRegistry } from './plugin-registry-index.js'
import { notifyPairingApproved } from './plugin-sdk/conversation-runtime.js'
import { runStateMigrations } from './state-migrations-plugins.js'
import { list, text } from './values.js'
import { openWorkspace } from './workspace-files.js'

const servicePath = () => path.join(resolveStateDir(), 'service', 'gateway.json')
const isInstalled = () => fs.existsSync(servicePath())

/** The service: a gateway in the background that no terminal or other program owns. */
function startService() {
  const log = path.join(resolveStateDir(), 'logs', 'gateway.log')
  fs.mkdirSync(path.dirname(log), { recursive: true })
  const output = fs.openSync(log, 'a', 0o600)
  const entry = fileURLToPath(new URL('../diriduzu.mjs', import.meta.url))
  spawn(process.execPath, [entry, 'gateway', 'run', '--allow-unconfigured'], { cwd: resolveStateDir(), detached: true, stdio: ['ignore', output, output], windowsHide: true }).unref()
  fs.closeSync(output)
}

function requireService() {
  if (!isInstalled()) throw new Error('Gateway service not installed. Start with: diriduzu gateway install')
}

function consoleAddress() {
  const { scheme, host, port, token } = resolveEndpoint()
  // What a program reads ends up in logs; only a person at a terminal gets the token.
  const fragment = token && process.stdout.isTTY ? `#token=${encodeURIComponent(token)}` : ''
  return `${scheme}://${host === '0.0.0.0' ? '127.0.0.1' : host}:${port}/${fragment}`
}

function requireChannel(words, usage) {
  if (!text(words[2])) throw new Error(`usage: ${usage}`)
  return text(words[2])
}

export const commands = {
  'gateway install'({ print }) {
    if (isInstalled()) return print('Gateway service already installed.')
    writeFileAtomic(servicePath(), `${JSON.stringify({ installedAt: new Date().toISOString() })}\n`)
    return print('Gateway service installed.')
  },
  async 'gateway uninstall'({ print }) {
    await stopLockOwner()
    fs.rmSync(servicePath(), { force: true })
    return print('Gateway service removed.')
  },
  'gateway start'({ print }) {
    requireService()
    const pid = readLockOwner()
    if (pid) return print(`The gateway is running (pid ${pid}).`)
    startService()
    return print('Gateway service started.')
  },
  async 'gateway restart'({ print }) {
    requireService()
    await stopLockOwner()
    startService()
    return print('Gateway service restarted.')
  },
  async 'gateway stop'({ print }) {
    const pid = await stopLockOwner()
    return print(pid ? `Stopped the gateway (pid ${pid}).` : 'No gateway was running.')
  },
  'gateway status'({ options, print }) {
    const pid = readLockOwner()
    const status = { running: pid > 0, ...(pid && { pid }), serviceInstalled: isInstalled(), url: consoleAddress(), config: resolveConfigPath() }
    if (options.json) return print(status)
    return print([`Gateway: ${pid ? `running (pid ${pid})` : 'not running'}`, `Service: ${status.serviceInstalled ? 'installed' : 'not installed'}`, `Console: ${status.url}`, `Config:  ${status.config}`].join('\n'))
  },
  dashboard: ({ print }) => print(`Dashboard URL: ${consoleAddress()}`),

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
