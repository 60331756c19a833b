import fs from 'node:fs'
import path from 'node:path'
import type { AgentIdentity, AgentRecord, CreateAgentRequest } from '#bridge/agents.ts'
import { loadDiriDuzuRuntimeConfig, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { firstTextOf, readSection, recordsOf, textOf, textsOf, type RuntimeConfig } from '../config/values.ts'
import { clientPaths, ensureDiriDuzuHome, ensureDirSync } from '../core/clientHome.ts'
import { logLine } from '../core/launcherLog.ts'
import { machine } from '../core/machine.ts'
import { expandUserHomePath } from '../core/paths.ts'
import { messageOf } from '../core/failures.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { isGatewayRpcOutcomeUnknownError } from '../gateway/controlErrors.ts'
import { runJsonCommandSilent } from '../runtime/commands.ts'
import { awaitAgent, endCreation } from './awaitedAgents.ts'
import { normalizeAvatarForIdentity } from './avatar.ts'
import { commandFlags, writeAgent, type AgentWriteResult } from './gatewayWrite.ts'
import { applyAgentIdentity, setIdentityByCommand, showAgentInList } from './identity.ts'
import { applyWorkspaceMemoryBootstrap } from './memoryBootstrap.ts'
import { defaultAgentDir, defaultAgentWorkspace } from './registry.ts'
import { ensureWorkspaceAgentCreatedAt } from '../config/workspaceConfig.ts'

const MOST_ID_ATTEMPTS = 1000

/** Ids differ by more than case: folders on Windows and macOS do not. */
function hasGeneratedAgentIdConflict(agentId: string, config: RuntimeConfig): boolean {
  const id = agentId.trim()
  const { WORKSPACES_DIR, AGENTS_DIR } = clientPaths()
  return (
    id === '' ||
    recordsOf(readSection(config, 'agents').list).some(
      (entry) => textOf(entry.id).toLowerCase() === id.toLowerCase(),
    ) ||
    [WORKSPACES_DIR, AGENTS_DIR].some((folder) => fs.existsSync(path.join(folder, id)))
  )
}

function buildGeneratedAgentId(config: RuntimeConfig = loadDiriDuzuRuntimeConfig()): string {
  for (let attempt = 0; attempt < MOST_ID_ATTEMPTS; attempt++) {
    const id = `agent-${String(machine().now() + attempt)
      .slice(-6)
      .padStart(6, '0')}`
    if (!hasGeneratedAgentIdConflict(id, config)) return id
  }
  throw new Error('智能体标识生成失败，请重试')
}

type NewAgent = {
  id: string
  displayName: string
  presetPrompt: string
  workspace: string
  model: string
  bindings: string[]
  identity: AgentIdentity
}

/** The id is taken from the moment its folder is there, so both happen without a pause. */
function prepareNewAgent(request: CreateAgentRequest): NewAgent {
  const displayName = firstTextOf(request.displayName, request.name)
  if (displayName === '') throw new Error('智能体昵称不能为空')
  const id = buildGeneratedAgentId()
  const workspace = expandUserHomePath(request.workspace) || defaultAgentWorkspace(id)
  ensureDirSync(workspace)
  const details = {
    emoji: textOf(request.emoji),
    theme: textOf(request.theme),
    avatar: normalizeAvatarForIdentity(request.avatar, workspace, id),
  }
  const given = Object.entries(details).filter(([, value]) => value !== '')
  return {
    id,
    displayName,
    presetPrompt: textOf(request.presetPrompt),
    workspace,
    model: textOf(request.model),
    bindings: textsOf(request.bindings),
    identity: { name: displayName, ...Object.fromEntries(given) },
  }
}

/** Nobody came to live there. What somebody has written into it stays. */
function removeEmptyFolder(folder: string): void {
  try {
    fs.rmdirSync(folder)
  } catch {
    // It is not empty, or gone already.
  }
}

const createByCommand = ({ id, workspace, model, bindings }: NewAgent) =>
  runJsonCommandSilent('diriduzu', [
    'agents',
    'add',
    id,
    '--workspace',
    workspace,
    '--non-interactive',
    '--json',
    ...commandFlags({ model }),
    ...bindings.flatMap((binding) => ['--bind', binding]),
  ])

/** The gateway's request knows neither themes nor bindings. */
async function createInGateway(agent: NewAgent): Promise<AgentWriteResult> {
  const {
    id,
    workspace,
    model,
    identity: { emoji, theme, avatar },
  } = agent
  if (agent.bindings.length > 0 || theme) return { by: 'command', answer: await createByCommand(agent) }
  return writeAgent({
    method: 'agents.create',
    agentId: id,
    params: {
      name: id,
      workspace,
      ...(model ? { model } : {}),
      ...(emoji ? { emoji } : {}),
      ...(avatar ? { avatar } : {}),
    },
    expected: { present: true },
    reconciled: { id, workspace, reconciled: true },
    runCommand: () => createByCommand(agent),
  })
}

/** The gateway made the agent under its id; now it gets its name. The agent stands whatever comes of this. Answers a warning, or nothing. */
async function nameInGateway({ id, displayName, identity }: NewAgent): Promise<string> {
  let warning = '智能体已创建，但身份更新结果尚未确认；客户端不会重复提交，请稍后刷新确认。'
  try {
    await writeAgent({
      method: 'agents.update',
      operation: 'agents.update(create)',
      agentId: id,
      params: { agentId: id, name: displayName },
      expected: { displayName, ...(identity.avatar ? { avatar: identity.avatar } : {}) },
      reconciled: {},
      runCommand: () =>
        setIdentityByCommand(id, identity).catch((error: unknown) => {
          warning = `智能体已创建，但身份信息写入失败：${messageOf(error)}`
          throw error
        }),
    })
    return ''
  } catch {
    return warning
  }
}

/** What may take its time: nobody waits for it. */
async function finishNewAgent(
  { id, displayName, presetPrompt, workspace, identity }: NewAgent,
  by: AgentWriteResult['by'],
  isNamed: boolean,
): Promise<void> {
  if (by === 'command') {
    await setIdentityByCommand(id, identity).catch((error: unknown) =>
      logLine(`[agents-create] set-identity failed agent=${id}: ${messageOf(error)}`, 'stderr'),
    )
  }
  try {
    applyWorkspaceMemoryBootstrap(workspace, { mode: 'agent-create', displayName, presetPrompt })
  } catch (error) {
    logLine(`[agents-create] memory bootstrap failed agent=${id}: ${messageOf(error)}`, 'stderr')
  }
  endCreation(id, isNamed)
}

/** The gateway has not said whether there is an agent now. */
export class UnconfirmedAgentError extends Error {
  readonly agentId: string
  constructor({ id, displayName }: NewAgent) {
    super(`后台服务没有回应，还不能确定“${displayName}”是否创建成功。创建成功后它会出现在列表中，请不要重复创建`)
    this.agentId = id
  }
}

type CreatedAgent = { agentId: string; agent: unknown; identity: AgentIdentity; warning: string; agents: AgentRecord[] }

export async function createAgent(request: CreateAgentRequest): Promise<CreatedAgent> {
  ensureDiriDuzuHome()
  const created = prepareNewAgent(request)
  const { id, displayName, workspace, identity } = created
  awaitAgent(created)
  const { by, answer } = await createInGateway(created).catch((error: unknown) => {
    if (!request.workspace) removeEmptyFolder(workspace)
    const isUnknown = isGatewayRpcOutcomeUnknownError(error)
    endCreation(id, !isUnknown)
    throw isUnknown ? new UnconfirmedAgentError(created) : error
  })
  ensureWorkspaceAgentCreatedAt(workspace)
  const warning = by === 'gateway' ? await nameInGateway(created) : ''
  const place = { id, name: displayName, displayName, workspace, agentDir: '' }
  if (by === 'command') updateRuntimeConfig((config) => applyAgentIdentity(config, place, identity))
  laterSteps.invalidateAgentChatCache()
  const listed = {
    id,
    name: displayName,
    workspace,
    agentDir: defaultAgentDir(id),
    bindings: created.bindings,
    isDefault: false,
  }
  const agents = showAgentInList(listed, place, identity)
  setImmediate(() => void finishNewAgent(created, by, warning === ''))
  return { agentId: id, agent: answer, identity, warning, agents }
}
