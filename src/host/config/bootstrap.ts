import path from 'node:path'
import { DEFAULT_GATEWAY_PORT } from '#shared/gateway/protocol.ts'
import { ensureAgentWorkspaceCoreRuleInjections } from './ruleInjection.ts'
import { readWorkspaceQuelvarConfig, repairWorkspaceQuelvarConfigIfNeeded } from './workspaceConfig.ts'
import {
  clientPaths,
  DEFAULT_MAIN_AGENT_ID,
  ensureDirSync,
  ensureDiriDuzuBootstrapLayout,
  ensureDiriDuzuLauncherConfigFile,
} from '../core/clientHome.ts'
import { logLine } from '../core/launcherLog.ts'
import { sameRealPath } from '../core/paths.ts'
import { messageOf } from '../core/failures.ts'
import { ensureGatewayDeviceIdentity } from './deviceIdentity.ts'
import { applyGatewayAuthTokenConfig } from './gatewayToken.ts'
import { applyDiriDuzuToolsExecTimeoutConfig, applyDiriDuzuToolsMediaImageTimeoutConfig } from './policies.ts'
import {
  findAgentConfigEntry,
  registerAgentPolicyPlugin,
  repairRuntimeConfig,
  updateRuntimeConfig,
} from './runtimeConfig.ts'
import { createEdit, firstTextOf, listOf, readSection, textOf, type JsonRecord, type RuntimeConfig } from './values.ts'

const portOf = (value: unknown) => {
  const port = Number(value)
  return Number.isFinite(port) && port !== 0 ? port : undefined
}

/** Only this machine reaches the gateway. A user's own port stays. */
export function applyGatewayLocalModeConfig(config: RuntimeConfig): void {
  const edit = createEdit()
  const gateway = edit.section(config, 'gateway')
  edit.set(gateway, 'mode', 'local')
  edit.set(gateway, 'bind', 'loopback')
  edit.set(gateway, 'port', portOf(gateway.port) ?? DEFAULT_GATEWAY_PORT)
}

function repairLocalMode(config: RuntimeConfig): boolean {
  const pluginsBefore = JSON.stringify(config.plugins)
  registerAgentPolicyPlugin(config)
  const edit = createEdit()
  const gateway = edit.section(config, 'gateway')
  if (textOf(gateway.mode).toLowerCase() !== 'local') edit.set(gateway, 'mode', 'local')
  if (textOf(gateway.bind).toLowerCase() !== 'loopback') edit.set(gateway, 'bind', 'loopback')
  if (portOf(gateway.port) === undefined) edit.set(gateway, 'port', DEFAULT_GATEWAY_PORT)
  return edit.changed || JSON.stringify(config.plugins) !== pluginsBefore
}

/** Before every start: a gateway out of local mode refuses to run. Answers whether the configuration was saved. */
export const ensureGatewayLocalModeConfig = (): boolean => repairRuntimeConfig(repairLocalMode)

export type AgentSeed = { id?: unknown; name?: unknown; displayName?: unknown; workspace?: unknown; agentDir?: unknown }

/** The agent's entry in the given configuration, appended when it is missing; null for an agent without an id. */
export function ensureRuntimeAgentConfigEntry(config: RuntimeConfig, agent: AgentSeed): JsonRecord | null {
  const id = textOf(agent.id)
  if (id === '') return null
  const known = findAgentConfigEntry(config, id)
  if (known) return known
  const edit = createEdit()
  const agents = edit.section(config, 'agents')
  const fields = {
    name: firstTextOf(agent.name, agent.displayName),
    workspace: textOf(agent.workspace),
    agentDir: textOf(agent.agentDir),
  }
  const entry: JsonRecord = { id, ...Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== '')) }
  edit.set(agents, 'list', [...listOf(agents.list), entry])
  return entry
}

/** Answers the main agent's entry. */
function registerMainAgent(config: RuntimeConfig, preset: JsonRecord, agentDir: string): JsonRecord {
  const { DEFAULT_MAIN_WORKSPACE } = clientPaths()
  const known = findAgentConfigEntry(config, DEFAULT_MAIN_AGENT_ID)
  const name = firstTextOf(preset.agentName, readSection(known, 'identity').name, known?.name) || DEFAULT_MAIN_AGENT_ID
  const avatar = firstTextOf(preset.icon, readSection(known, 'identity').avatar)
  const entry = ensureRuntimeAgentConfigEntry(config, {
    id: DEFAULT_MAIN_AGENT_ID,
    name,
    workspace: DEFAULT_MAIN_WORKSPACE,
    agentDir,
  })!
  const edit = createEdit()
  if (!sameRealPath(textOf(entry.workspace), DEFAULT_MAIN_WORKSPACE))
    edit.set(entry, 'workspace', DEFAULT_MAIN_WORKSPACE)
  if (textOf(entry.agentDir) === '') edit.set(entry, 'agentDir', agentDir)
  if (textOf(entry.name) !== name) edit.set(entry, 'name', name)
  const identity = edit.section(entry, 'identity')
  if (textOf(identity.name) !== name) edit.set(identity, 'name', name)
  if (avatar !== '' && textOf(identity.avatar) !== avatar) edit.set(identity, 'avatar', avatar)
  return entry
}

/** The main agent is there, lives in the main workspace and may call the others. Runs at every fresh load of the agents. */
export function ensureDefaultMainAgentRuntimeRegistration(): {
  changed: boolean
  configEntry: JsonRecord
  runtimeConfig: RuntimeConfig
} {
  ensureDiriDuzuBootstrapLayout()
  const { DEFAULT_MAIN_WORKSPACE, AGENTS_DIR } = clientPaths()
  repairWorkspaceQuelvarConfigIfNeeded(DEFAULT_MAIN_WORKSPACE)
  const preset = readSection(readWorkspaceQuelvarConfig(DEFAULT_MAIN_WORKSPACE), 'presetAgentState')
  const agentDir = path.join(AGENTS_DIR, DEFAULT_MAIN_AGENT_ID)
  ensureDirSync(agentDir)
  const { changed, config, result } = updateRuntimeConfig((current) => registerMainAgent(current, preset, agentDir))
  return { changed, configEntry: result, runtimeConfig: config }
}

function injectMainWorkspaceRules(): string[] {
  try {
    return ensureAgentWorkspaceCoreRuleInjections(clientPaths().DEFAULT_MAIN_WORKSPACE)
  } catch (error) {
    logLine(`主智能体协作规则同步失败：${messageOf(error)}`, 'stderr')
    return []
  }
}

/** Everything that the gateway needs before its first run. Safe to repeat. */
export function ensureDiriDuzuNativeBootstrapState(options: { preferredGatewayToken?: string } = {}) {
  ensureDiriDuzuBootstrapLayout()
  const saved = updateRuntimeConfig((config) => {
    applyGatewayLocalModeConfig(config)
    const token = applyGatewayAuthTokenConfig(config, options.preferredGatewayToken)
    applyDiriDuzuToolsExecTimeoutConfig(config)
    applyDiriDuzuToolsMediaImageTimeoutConfig(config)
    return token
  })
  const mainAgentRuntimeState = ensureDefaultMainAgentRuntimeRegistration()
  return {
    runtimeConfigChanged: saved.changed || mainAgentRuntimeState.changed,
    mainAgentRuntimeState,
    mainAgentWorkspaceRules: injectMainWorkspaceRules(),
    launcherConfigChanged: ensureDiriDuzuLauncherConfigFile(),
    /** Holds the token: never for a log. */
    gatewayAuthState: saved.result,
    identityState: ensureGatewayDeviceIdentity(),
  }
}
