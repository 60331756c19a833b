import fs from 'node:fs'
import path from 'node:path'
import type {
  MainAgentInitProgress,
  MainAgentInitRequest,
  MainAgentInitResult,
  MainAgentInitStatus,
  MainAgentProfile,
  PresetInstallRequest,
  SessionIntroSummary,
} from '#bridge/agents.ts'
import { OMNI_MAIN_AGENT_PROFILE } from '#shared/officialAgents.ts'
import { ensureDefaultMainAgentRuntimeRegistration, ensureRuntimeAgentConfigEntry } from '../config/bootstrap.ts'
import { findAgentConfigEntry, loadDiriDuzuRuntimeConfig, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { firstTextOf, readSection, recordsOf, textOf, textsOf, type JsonRecord } from '../config/values.ts'
import { clientPaths, DEFAULT_MAIN_AGENT_ID, ensureDiriDuzuBootstrapLayout, ensureDirSync } from '../core/clientHome.ts'
import { expectSameAccount } from '../core/homeAuth.ts'
import { machine } from '../core/machine.ts'
import { sameRealPath } from '../core/paths.ts'
import { messageOf } from '../core/failures.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { buildRuntimeConfigAgentRecord, type MinimalAgentRecord } from './agentRecord.ts'
import { applyWorkspaceMemoryBootstrap } from './memoryBootstrap.ts'
import { listMissingPresets, noteMissingPresets } from './missingPresets.ts'
import { installOfficialPresetAgent } from './presetInstall.ts'
import { cachedAgentList, defaultAgentDir, loadAgents, reloadAgentsAfterChange } from './registry.ts'
import { ensureAgentWorkspaceCoreRuleInjections } from '../config/ruleInjection.ts'
import {
  ensureWorkspaceAgentCreatedAt,
  ensureWorkspaceQuelvarConfigDefaults,
  readWorkspaceQuelvarConfig,
  repairWorkspaceQuelvarConfigIfNeeded,
  sanitizeAgentPackageIdSegment,
  touchWorkspaceAgentLastUsedAt,
  updateWorkspaceQuelvarConfig,
  workspaceQuelvarConfigPath,
} from '../config/workspaceConfig.ts'

const DEFAULT_MAIN_OMNI_AGENT_PROFILE: Readonly<MainAgentProfile> = OMNI_MAIN_AGENT_PROFILE
const STARTER_QUESTIONS = ['帮我把这个任务拆成可执行计划', '帮我总结这份资料的重点', '帮我做一份旅游攻略']

// ── May the main agent be set up? ──────────────────────────────────────────

type MainAgentTarget = {
  eligible: boolean
  reason: 'main-agent-missing' | 'main-agent-workspace-missing' | 'workspace-mismatch' | 'eligible'
  agent: MinimalAgentRecord | null
  workspace: string
  filePath: string
  config: JsonRecord
}

async function findMainAgent(): Promise<MinimalAgentRecord | null> {
  const isMain = ({ id }: MinimalAgentRecord) => id === DEFAULT_MAIN_AGENT_ID
  const known =
    cachedAgentList.agents?.find(isMain) ??
    buildRuntimeConfigAgentRecord(
      DEFAULT_MAIN_AGENT_ID,
      findAgentConfigEntry(loadDiriDuzuRuntimeConfig(), DEFAULT_MAIN_AGENT_ID),
    )
  if (known && textOf(known.workspace) !== '') return known
  const agents = await loadAgents().catch(() => [])
  return agents.find(isMain) ?? known
}

/** Only the main agent in its own place is the client's to set up. */
async function resolveDefaultMainAgentTarget(): Promise<MainAgentTarget> {
  ensureDefaultMainAgentRuntimeRegistration()
  const { DEFAULT_MAIN_WORKSPACE } = clientPaths()
  const agent = await findMainAgent()
  const workspace = textOf(agent?.workspace)
  const refuse = (reason: MainAgentTarget['reason'], place: string, config: JsonRecord): MainAgentTarget => ({
    eligible: false,
    reason,
    agent,
    workspace,
    filePath: workspaceQuelvarConfigPath(place),
    config,
  })
  if (!agent) return refuse('main-agent-missing', DEFAULT_MAIN_WORKSPACE, {})
  if (workspace === '') return refuse('main-agent-workspace-missing', DEFAULT_MAIN_WORKSPACE, {})
  if (!sameRealPath(workspace, DEFAULT_MAIN_WORKSPACE))
    return refuse('workspace-mismatch', workspace, readWorkspaceQuelvarConfig(workspace))
  return {
    eligible: true,
    reason: 'eligible',
    agent,
    workspace,
    ...ensureWorkspaceQuelvarConfigDefaults(workspace, { inited: false }),
  }
}

/** A name of its own is one that differs from its id. */
function isNamed(agent: MinimalAgentRecord | null): boolean {
  const id = (textOf(agent?.id) || DEFAULT_MAIN_AGENT_ID).toLowerCase()
  return [agent?.displayName, agent?.name].map(textOf).some((name) => name !== '' && name.toLowerCase() !== id)
}

export async function loadDefaultMainAgentInitializationState(): Promise<MainAgentInitStatus> {
  const { eligible, reason, agent, workspace, filePath, config } = await resolveDefaultMainAgentTarget()
  const inited = Boolean(config.inited)
  const missingPresetAgents = listMissingPresets(config)
  // A first run that was cut short may have named the agent already.
  const isNamedByUser = missingPresetAgents.length === 0 && isNamed(agent)
  const obstacle = !eligible ? reason : inited ? 'already-inited' : isNamedByUser ? 'main-agent-named' : ''
  return {
    eligible,
    shouldShow: obstacle === '',
    reason: obstacle || 'eligible',
    inited,
    missingPresetAgents,
    agentId: textOf(agent?.id),
    workspace,
    filePath,
  }
}

// ── What the page asks for ─────────────────────────────────────────────────

function normalizeDefaultMainOmniAgentProfile(given: unknown): MainAgentProfile {
  const input = readSection(given)
  const defaults = DEFAULT_MAIN_OMNI_AGENT_PROFILE
  const listOr = (value: unknown, fallback: string[]) => (Array.isArray(value) ? textsOf(value) : [...fallback])
  return {
    source: firstTextOf(input.source, defaults.source),
    agentId: DEFAULT_MAIN_AGENT_ID,
    latestVersionId: firstTextOf(input.latestVersionId, defaults.latestVersionId),
    agentName: firstTextOf(input.agentName, input.displayName, input.name, defaults.agentName),
    packageUrl: '',
    icon: firstTextOf(input.icon, input.avatar, defaults.icon),
    tags: listOr(input.tags, defaults.tags),
    note: firstTextOf(input.note, input.summary, defaults.note),
    intro: firstTextOf(input.intro, input.description, defaults.intro),
    scenes: listOr(input.scenes, defaults.scenes),
  }
}

const buildDefaultMainOmniProfileSummary = ({ agentName, note, intro }: MainAgentProfile): SessionIntroSummary => ({
  name: agentName,
  note,
  style: intro,
  questions: [...STARTER_QUESTIONS],
})

function normalizeOfficialPresetInstallPayload(given: unknown) {
  const input = readSection(given)
  const agentId = sanitizeAgentPackageIdSegment(firstTextOf(input.agentId, input.id))
  const agentName = firstTextOf(input.agentName, input.displayName, input.name, input.title, agentId)
  const icon = firstTextOf(input.icon, input.avatar, input.logo)
  return {
    source: firstTextOf(input.source, 'official-preset'),
    agentId,
    latestVersionId: firstTextOf(input.latestVersionId, input.versionId),
    agentName,
    displayName: agentName,
    packageUrl: firstTextOf(input.packageUrl, input.ossUrl),
    icon,
    avatar: icon,
    intro: firstTextOf(input.intro, input.summary, input.description),
    tags: textsOf(input.tags),
    scenes: textsOf(input.scenes),
  }
}
type PresetInstallEntry = ReturnType<typeof normalizeOfficialPresetInstallPayload>

/** Each preset once. The single preset of older pages counts only when the list yields none. */
export function normalizeMainAgentInitializationPresetList(request: unknown): PresetInstallEntry[] {
  const input = readSection(request)
  const isUsable = ({ agentId, packageUrl }: PresetInstallEntry) => agentId !== '' && packageUrl !== ''
  const listed = recordsOf([input.presetAgents, input.presets, input.camps].find(Array.isArray))
    .map(normalizeOfficialPresetInstallPayload)
    .filter(isUsable)
  const single = normalizeOfficialPresetInstallPayload({
    agentId: input.presetAgentId,
    packageUrl: input.packageUrl,
    latestVersionId: input.latestVersionId,
    agentName: firstTextOf(input.agentName, input.packageDisplayName, input.campName, input.selectedCampName),
    icon: firstTextOf(input.icon, input.agentAvatar),
    intro: input.intro,
    tags: input.tags,
    scenes: input.scenes,
  })
  const entries = listed.length > 0 ? listed : [single].filter(isUsable)
  return entries.filter(({ agentId }, at) => entries.findIndex((other) => other.agentId === agentId) === at)
}

// ── Setting it up ──────────────────────────────────────────────────────────

/** The general assistant starts without skills of its own. */
function clearWorkspacePrivateSkillDirs(workspace: unknown): void {
  const folder = textOf(workspace)
  if (folder === '') return
  for (const skills of [path.join(folder, 'skills'), path.join(folder, '.agents', 'skills')])
    fs.rmSync(skills, { recursive: true, force: true, maxRetries: 3 })
}

type Identity = { name?: unknown; identity?: { name?: unknown; avatar?: unknown } }

function updateDefaultMainAgentRuntimeIdentity(
  target: Pick<MainAgentTarget, 'agent' | 'workspace'>,
  manifest: Identity,
): boolean {
  const workspace = target.workspace || clientPaths().DEFAULT_MAIN_WORKSPACE
  const agentDir = target.agent?.agentDir || defaultAgentDir(DEFAULT_MAIN_AGENT_ID)
  const identityName = firstTextOf(manifest.identity?.name, manifest.name, DEFAULT_MAIN_AGENT_ID)
  const name = firstTextOf(manifest.name, identityName)
  const avatar = textOf(manifest.identity?.avatar)
  return updateRuntimeConfig((config) => {
    const entry = ensureRuntimeAgentConfigEntry(config, { id: DEFAULT_MAIN_AGENT_ID, name, workspace, agentDir })!
    const { avatar: _former, ...identity } = readSection(entry, 'identity')
    Object.assign(entry, {
      workspace,
      agentDir: textOf(entry.agentDir) || agentDir,
      name,
      identity: { ...identity, name: identityName, ...(avatar ? { avatar } : {}) },
    })
  }).changed
}

async function initializeDefaultMainOmniAgent(
  target: Pick<MainAgentTarget, 'agent' | 'workspace'>,
  request: MainAgentInitRequest,
) {
  const workspace = target.workspace || clientPaths().DEFAULT_MAIN_WORKSPACE
  const profile = normalizeDefaultMainOmniAgentProfile(request.mainAgentProfile ?? request.omniAgentProfile)
  const profileSummary = buildDefaultMainOmniProfileSummary(profile)
  const installedAt = machine().now()
  ensureDiriDuzuBootstrapLayout()
  ensureDirSync(workspace)
  clearWorkspacePrivateSkillDirs(workspace)

  repairWorkspaceQuelvarConfigIfNeeded(workspace)
  updateWorkspaceQuelvarConfig(workspace, (config) => {
    Object.assign(config, { mainAgentProfile: profile, newSessionProfileSummary: profileSummary })
    delete config.presetAgentState
    delete config.identity
  })
  const { agentName } = profile
  updateDefaultMainAgentRuntimeIdentity(target, {
    name: agentName,
    identity: { name: agentName, avatar: profile.icon },
  })
  applyWorkspaceMemoryBootstrap(workspace, {
    mode: 'main-agent-init',
    nickname: textOf(request.nickname),
    displayName: agentName,
    assistantName: agentName,
  })
  let warning = ''
  try {
    ensureAgentWorkspaceCoreRuleInjections(workspace)
  } catch (error) {
    warning = `全能助手·quel已初始化，但工作区规则注入失败：${messageOf(error)}`
  }
  ensureWorkspaceAgentCreatedAt(workspace, installedAt)
  touchWorkspaceAgentLastUsedAt(workspace, installedAt)
  // Last of all: until the agent is complete, the first run comes again.
  const { filePath } = updateWorkspaceQuelvarConfig(workspace, (config) => {
    config.inited = true
  })
  return { profile, profileSummary, workspace, filePath, warning }
}

type InitializationOptions = { onProgress?: (progress: MainAgentInitProgress) => void }

function emitMainAgentInitializationProgress(
  { onProgress }: InitializationOptions,
  progress: MainAgentInitProgress,
): void {
  const { phase, agentId, agentName, message } = progress
  const countOf = (value: unknown) => (Number.isFinite(Number(value)) ? Number(value) : 0)
  try {
    onProgress?.({
      phase,
      agentId: textOf(agentId),
      agentName: textOf(agentName),
      current: countOf(progress.current),
      total: countOf(progress.total),
      message: textOf(message),
    })
  } catch {
    // Whoever watches must not stop what is watched.
  }
}

const toInstallRequest = ({
  agentId,
  agentName,
  packageUrl,
  icon,
  latestVersionId,
  intro,
  tags,
  scenes,
}: PresetInstallEntry): PresetInstallRequest => ({
  agentId,
  displayName: agentName,
  packageUrl,
  avatar: icon,
  icon,
  latestVersionId,
  intro,
  tags,
  scenes,
  allowExisting: true,
  skipAgentsReload: true,
})

/** The first run: the main agent gets its name and its user's, and then its colleagues arrive one after the other. */
export async function finalizeDefaultMainAgentInitialization(
  request: MainAgentInitRequest,
  options: InitializationOptions = {},
): Promise<MainAgentInitResult> {
  const checkAccount = expectSameAccount()
  const target = await resolveDefaultMainAgentTarget()
  if (!target.eligible || !target.agent) throw new Error('当前环境不满足默认智能体初始化条件')
  const nickname = textOf(request.nickname)
  if (nickname === '') throw new Error('请先填写用户昵称')
  const presets = normalizeMainAgentInitializationPresetList(request)
  if (presets.length === 0) throw new Error('缺少官方预置智能体列表')

  checkAccount()
  noteMissingPresets(presets.map(({ agentId }) => agentId))
  const { agentName } = normalizeDefaultMainOmniAgentProfile(request.mainAgentProfile ?? request.omniAgentProfile)
  const total = presets.length
  const tell = (progress: Omit<MainAgentInitProgress, 'total'>) =>
    emitMainAgentInitializationProgress(options, { ...progress, total })
  tell({ phase: 'main', agentId: DEFAULT_MAIN_AGENT_ID, agentName, current: 0, message: `${agentName}正在入职中` })
  const main = await initializeDefaultMainOmniAgent(target, request)
  const warnings = [main.warning]
  for (const [at, preset] of presets.entries()) {
    tell({
      phase: 'preset',
      agentId: preset.agentId,
      agentName: preset.agentName,
      current: at + 1,
      message: `${preset.agentName || '官方助手'}正在入职中`,
    })
    warnings.push((await installOfficialPresetAgent(toInstallRequest(preset))).warning)
  }
  laterSteps.invalidateAgentChatCache(DEFAULT_MAIN_AGENT_ID)
  const agents = await reloadAgentsAfterChange()
  tell({
    phase: 'completed',
    agentId: DEFAULT_MAIN_AGENT_ID,
    agentName,
    current: total,
    message: '全能助手·quel与官方助手已准备完成',
  })
  return {
    agentId: DEFAULT_MAIN_AGENT_ID,
    workspace: main.workspace,
    filePath: main.filePath,
    inited: true,
    nickname,
    selectedCampName: main.profile.agentName,
    importedAgentName: main.profile.agentName,
    packageUrl: '',
    mainAgentProfile: main.profile,
    warning: warnings.filter((warning) => warning !== '').join('；'),
    agents,
  }
}
