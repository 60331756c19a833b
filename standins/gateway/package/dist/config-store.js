import { createHash } from 'node:crypto'
import fs from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { writeFileAtomic } from './atomic-files.js'
import { expandHome, resolveConfigPath, resolveStateDir } from './paths-state.js'
import { DEFAULT_AGENT_ID, isSafeAgentId, normalizeAgentId } from './session-key-utils-keys.js'
import { GatewayError, invalid, isRecord, list, record, text } from './values.js'
import { VERSION } from './version.js'

const require = createRequire(import.meta.url)

/** People edit this file by hand, so it is read as JSON5; the slower reader is loaded only when it is needed. */
export function parseConfigText(source) {
  try {
    return JSON.parse(source)
  } catch {
    return require('json5').parse(source)
  }
}

const hashConfigText = (source) => createHash('sha256').update(source).digest('hex')

/** What is wrong with a configuration, or "" when it can be used. */
export function findConfigFault(config) {
  if (!isRecord(config)) return 'the configuration must be an object'
  for (const section of ['gateway', 'agents', 'models', 'plugins', 'channels', 'tools', 'session']) {
    if (config[section] !== undefined && !isRecord(config[section])) return `${section} must be an object`
  }
  const port = config.gateway?.port
  if (port !== undefined && !(Number.isInteger(Number(port)) && Number(port) >= 0 && Number(port) < 65_536)) return 'gateway.port must be a port number'
  const agents = config.agents?.list
  if (agents !== undefined && !Array.isArray(agents)) return 'agents.list must be a list'
  const seen = new Set()
  for (const agent of agents ?? []) {
    const id = normalizeAgentId(agent?.id)
    if (!isSafeAgentId(id)) return `agents.list holds an entry without a usable id (${JSON.stringify(agent?.id)})`
    if (seen.has(id)) return `agents.list holds "${id}" twice`
    seen.add(id)
  }
  if (config.bindings !== undefined && !Array.isArray(config.bindings)) return 'bindings must be a list'
  return ''
}

/** Reads the file afresh. `config` is the last usable configuration even when the file is damaged now. */
export function readConfigSnapshot() {
  const file = resolveConfigPath()
  let source
  try {
    source = fs.readFileSync(file, 'utf8')
  } catch (error) {
    if (error.code !== 'ENOENT') return { path: file, exists: true, valid: false, hash: '', error: error.message, config: {} }
    return { path: file, exists: false, valid: true, hash: hashConfigText(''), error: '', config: {} }
  }
  const hash = hashConfigText(source)
  try {
    const config = parseConfigText(source)
    const fault = findConfigFault(config)
    return { path: file, exists: true, valid: !fault, hash, error: fault, config: record(config) }
  } catch (error) {
    return { path: file, exists: true, valid: false, hash, error: `the configuration cannot be read: ${error.message}`, config: {} }
  }
}

let current = { stamp: '', config: {} }

/** The configuration in force. Others write this file too, so one status read tells whether it has to be read again. */
export function loadConfig() {
  const file = resolveConfigPath()
  let stamp = `${file}:absent`
  try {
    const { mtimeMs, size, ino } = fs.statSync(file)
    stamp = `${file}:${mtimeMs}:${size}:${ino}`
  } catch { /* a missing file is an empty configuration */ }
  if (stamp === current.stamp) return current.config
  const snapshot = readConfigSnapshot()
  // A file caught half-edited must not make a running gateway forget its agents.
  current = { stamp, config: snapshot.valid ? snapshot.config : current.config }
  return current.config
}

export function writeConfig(config) {
  const fault = findConfigFault(config)
  if (fault) throw invalid(`invalid config: ${fault}`)
  const stamped = { ...config, meta: { ...record(config.meta), lastTouchedVersion: VERSION, lastTouchedAt: new Date().toISOString() } }
  writeFileAtomic(resolveConfigPath(), JSON.stringify(stamped, null, 2))
  return stamped
}

/** Changes the configuration on disk, starting from what it holds at this moment. */
export function updateConfig(change) {
  const snapshot = readConfigSnapshot()
  if (!snapshot.valid) throw new GatewayError('INVALID_CONFIG', `config file is invalid: ${snapshot.error}`)
  const draft = structuredClone(snapshot.config)
  const result = change(draft)
  writeConfig(draft)
  return result
}

/** The agents that can be talked to. The default agent exists without an entry. */
export function listAgents(config = loadConfig()) {
  const entries = list(config.agents?.list).filter(isRecord)
  const defaultId = resolveDefaultAgentId(config)
  const known = entries.some((entry) => normalizeAgentId(entry.id) === defaultId)
  return (known ? entries : [{ id: defaultId }, ...entries]).map((entry) => describeAgent(entry, config))
}

export function resolveDefaultAgentId(config = loadConfig()) {
  const entries = list(config.agents?.list)
  const marked = entries.find((entry) => entry?.default === true)
  return normalizeAgentId(marked?.id) || DEFAULT_AGENT_ID
}

/** An agent with its defaults filled in, or an error that names it. */
export function requireAgent(agentId, config = loadConfig()) {
  const id = normalizeAgentId(agentId) || resolveDefaultAgentId(config)
  const agent = listAgents(config).find((candidate) => candidate.id === id)
  if (!agent) throw new GatewayError('NOT_FOUND', `Agent "${text(agentId)}" not found (it no longer exists in configuration)`)
  return agent
}

function describeAgent(entry, config) {
  const id = normalizeAgentId(entry.id)
  const defaults = record(config.agents?.defaults)
  const isDefault = id === resolveDefaultAgentId(config)
  const workspace = text(entry.workspace)
    || (isDefault ? text(defaults.workspace) || path.join(resolveStateDir(), 'workspace') : path.join(resolveStateDir(), 'workspaces', id))
  return {
    entry, id, isDefault,
    name: text(entry.name) || text(entry.identity?.name) || id,
    workspace: path.resolve(expandHome(workspace)),
    model: modelReference(entry.model) || modelReference(defaults.model),
  }
}

const modelReference = (model) => text(model) || text(model?.primary)
