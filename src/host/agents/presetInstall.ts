import fs from 'node:fs'
import path from 'node:path'
import type { AgentRecord, PresetInstallRequest, PresetInstallResult } from '#bridge/agents.ts'
import { ensureRuntimeAgentConfigEntry } from '../config/bootstrap.ts'
import {
  agentEntryPath,
  captureConfigEntries,
  findAgentConfigEntry,
  loadDiriDuzuRuntimeConfig,
  updateRuntimeConfig,
} from '../config/runtimeConfig.ts'
import { firstTextOf, readSection, recordsOf, textOf, textsOf } from '../config/values.ts'
import { ensureDiriDuzuHome } from '../core/clientHome.ts'
import { expectSameAccount, resolveRuntimeApiKey } from '../core/homeAuth.ts'
import { machine } from '../core/machine.ts'
import { expandUserHomePath } from '../core/paths.ts'
import { ignoreFailure, messageOf } from '../core/failures.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { runInstall } from '../core/installTransaction.ts'
import { inAgentFolderTurn } from './agentFolders.ts'
import { readWorkspaceMemoryFile } from './coreMemory.ts'
import { hasAgentInstallPathConflict } from './marketInstall.ts'
import { applyWorkspaceMemoryBootstrap } from './memoryBootstrap.ts'
import { strikeOffMissingPreset } from './missingPresets.ts'
import {
  buildAgentPackageManifest,
  extractWorkspaceEntriesFromZip,
  readAgentPackageManifestFromZip,
  type AgentPackage,
} from './packageFormat.ts'
import { prepareOfficialPresetPackageArchive } from './presetArchive.ts'
import {
  buildAgentRecordsFromRuntimeConfig,
  defaultAgentDir,
  defaultAgentWorkspace,
  invalidateAgentListCache,
  loadAgents,
  reloadAgentsAfterChange,
} from './registry.ts'
import {
  ensureOfficialPresetAgentWorkspaceInjections,
  normalizeOfficialPresetAgentManagedMemoryPaths,
} from '../config/ruleInjection.ts'
import { awaitAccountKey, injectWorkspaceEnvApiKeys } from './skillEnv.ts'
import { withTemporaryFolder } from '../core/temporaryFolder.ts'
import {
  ensureWorkspaceAgentCreatedAt,
  readWorkspacePresetAgentState,
  repairWorkspaceQuelvarConfigIfNeeded,
  sanitizeAgentPackageIdSegment,
  touchWorkspaceAgentLastUsedAt,
  writeWorkspacePresetAgentState,
} from '../config/workspaceConfig.ts'
import { writeWorkspaceTextFile } from './workspaceMarkdown.ts'

const PRESET_WORKSPACE_CORE_FILES = ['AGENTS.md', 'TOOLS.md', 'IDENTITY.md', 'SOUL.md', 'USER.md', 'MEMORY.md']

function workspaceMissingCoreFiles(workspace: unknown, fileNames = PRESET_WORKSPACE_CORE_FILES): string[] {
  const folder = textOf(workspace)
  return folder === '' ? [] : fileNames.filter((name) => !fs.existsSync(path.join(folder, name)))
}

function normalizeRequest(request: PresetInstallRequest) {
  const agentId = sanitizeAgentPackageIdSegment(request.agentId) || `preset-${machine().now()}`
  return {
    agentId,
    displayName: firstTextOf(request.displayName, request.name, agentId),
    packageUrl: textOf(request.packageUrl),
    avatar: firstTextOf(request.avatar, request.icon),
    icon: firstTextOf(request.icon, request.avatar),
    latestVersionId: textOf(request.latestVersionId),
    intro: textOf(request.intro),
    tags: textsOf(request.tags),
    scenes: textsOf(request.scenes),
  }
}
type Preset = ReturnType<typeof normalizeRequest>

/** A preset counts as installed under whatever name the user gave it since. */
function findInstalledOfficialPresetAgent(agents: AgentRecord[], presetId: string): AgentRecord | undefined {
  return agents.find((agent) => {
    const state = agent.presetAgentState ?? readWorkspacePresetAgentState(expandUserHomePath(agent.workspace))
    return agent.id === presetId || (state?.source === 'official-preset' && state.agentId === presetId)
  })
}

/** Brings the client's rules in a preset's workspace up to date. */
function repairPresetWorkspace(workspace: string): void {
  ensureOfficialPresetAgentWorkspaceInjections(workspace)
  normalizeOfficialPresetAgentManagedMemoryPaths(workspace)
}

/** Runs a step that an agent can do without. Answers its warning, or the given text with the reason. */
function warningOf(failureText: string, step: () => string | void): string {
  try {
    return step() ?? ''
  } catch (error) {
    return `${failureText}${messageOf(error)}`
  }
}

type Place = { workspace: string; agentDir: string }

/** A client that was killed just before the last step left a complete workspace that no configuration knows yet. */
const isWaitingForItsEntry = (agentId: string, { workspace }: Place) =>
  readWorkspacePresetAgentState(workspace)?.agentId === agentId

function refuseTakenPlace(agentId: string, place: Place): void {
  const { workspace, agentDir } = place
  const config = loadDiriDuzuRuntimeConfig()
  if (findAgentConfigEntry(config, agentId)) throw new Error(`diriduzu.json 中已存在同名智能体：${agentId}`)
  const isOurs = isWaitingForItsEntry(agentId, place)
  if (!isOurs && fs.existsSync(workspace)) throw new Error(`workspace 目录已存在：${workspace}`)
  if (!isOurs && fs.existsSync(agentDir)) throw new Error(`agent 目录已存在：${agentDir}`)
  if (hasAgentInstallPathConflict(recordsOf(readSection(config, 'agents').list), workspace, agentDir)) {
    throw new Error('diriduzu.json 中存在重复的 workspace 或 agentDir 路径，已拒绝安装')
  }
}

function registerPreset(preset: Preset, place: Place, packed: AgentPackage): void {
  const name = firstTextOf(packed.manifest.name, preset.displayName)
  const avatar = packed.identityAvatar || preset.avatar
  updateRuntimeConfig((config) => {
    const entry = ensureRuntimeAgentConfigEntry(config, { id: preset.agentId })!
    Object.assign(entry, {
      name,
      ...place,
      identity: { ...readSection(entry, 'identity'), name: packed.identityName, ...(avatar ? { avatar } : {}) },
    })
  })
}

/** Gives a workspace the files that every agent needs. The memory that a preset brings is worth more than ours. */
function completeWorkspace(workspace: string, agentName: string): string {
  const missing = workspaceMissingCoreFiles(workspace)
  if (missing.length === 0) {
    repairPresetWorkspace(workspace)
    return ''
  }
  const memory = readWorkspaceMemoryFile(workspace, 'MEMORY.md')
  applyWorkspaceMemoryBootstrap(workspace, { mode: 'agent-create', displayName: agentName })
  if (memory.trim() !== '') {
    writeWorkspaceTextFile(workspace, 'MEMORY.md', memory)
    normalizeOfficialPresetAgentManagedMemoryPaths(workspace)
  }
  return `检测到预设工作区缺少 ${missing.join('、')}，已自动补齐基础工作区文档。`
}

async function fetchPackage(
  { agentId, packageUrl, displayName, avatar }: Preset,
  folder: string,
): Promise<AgentPackage> {
  const zipPath = path.join(folder, 'preset-agent.zip')
  await prepareOfficialPresetPackageArchive({ agentId, packageUrl, targetPath: zipPath })
  return readAgentPackageManifestFromZip(zipPath, {
    fallbackManifest: buildAgentPackageManifest({ id: agentId, displayName, avatar }),
  })
}

/** Makes the workspace complete before it takes its place. Answers a warning, or nothing. */
async function fillWorkspace(preset: Preset, packed: AgentPackage, workspace: string): Promise<string> {
  await extractWorkspaceEntriesFromZip(packed, workspace, { allowRootWorkspaceFallback: true })
  await injectWorkspaceEnvApiKeys(workspace, resolveRuntimeApiKey())
  repairWorkspaceQuelvarConfigIfNeeded(workspace)

  const installedAt = machine().now()
  const { agentId, latestVersionId, packageUrl, intro, tags, scenes } = preset
  writeWorkspacePresetAgentState(workspace, {
    source: 'official-preset',
    agentId,
    latestVersionId,
    agentName: packed.identityName,
    packageUrl,
    icon: preset.icon || packed.identityAvatar,
    intro,
    tags,
    scenes,
    installedAt,
  })
  ensureWorkspaceAgentCreatedAt(workspace, installedAt)
  touchWorkspaceAgentLastUsedAt(workspace, installedAt)
  return warningOf('官方预设已安装，但工作区规则注入失败：', () => completeWorkspace(workspace, packed.identityName))
}

type Outcome = Omit<PresetInstallResult, 'agents'>

const putPresetInPlace = (preset: Preset, place: Place, packed: AgentPackage): Promise<Outcome> =>
  runInstall(async (steps) => {
    const { agentId } = preset
    const { workspace, agentDir } = place
    refuseTakenPlace(agentId, place)
    let warning = ''
    if (!isWaitingForItsEntry(agentId, place)) {
      const checkAccount = expectSameAccount()
      const fresh = steps.prepareBeside(workspace)
      warning = await fillWorkspace(preset, packed, fresh)
      checkAccount() // Its skills hold the account's key.
      await steps.putInPlace(fresh, workspace)
    }
    steps.createFolder(agentDir)
    steps.onFailure(captureConfigEntries(agentEntryPath(agentId)))
    registerPreset(preset, place, packed)
    await awaitAccountKey(workspace)
    return { agentId, workspace, presetAgentState: readWorkspacePresetAgentState(workspace), warning }
  })

function repairInstalled(installed: AgentRecord): Outcome {
  const workspace = expandUserHomePath(installed.workspace)
  const warning =
    workspace === ''
      ? ''
      : warningOf('官方预置已存在，但工作区路径规则修复失败：', () => repairPresetWorkspace(workspace))
  return {
    agentId: installed.id,
    workspace,
    presetAgentState: installed.presetAgentState ?? readWorkspacePresetAgentState(workspace),
    alreadyInstalled: true,
    warning,
  }
}

function installNow(preset: Preset): Promise<Outcome> {
  const { agentId } = preset
  const place = { workspace: defaultAgentWorkspace(agentId), agentDir: defaultAgentDir(agentId) }
  refuseTakenPlace(agentId, place)
  return withTemporaryFolder('quelvar-preset-agent-', async (folder) => {
    const packed = await fetchPackage(preset, folder)
    return inAgentFolderTurn(async () => {
      // The user and a first run that catches up may have asked for the same one.
      const installed = findInstalledOfficialPresetAgent(buildAgentRecordsFromRuntimeConfig(), agentId)
      return installed ? repairInstalled(installed) : putPresetInPlace(preset, place, packed)
    })
  })
}

/** Installs one of the maker's ready-made agents as a new agent. A failure leaves nothing of it behind. */
export async function installOfficialPresetAgent(request: PresetInstallRequest): Promise<PresetInstallResult> {
  ensureDiriDuzuHome()
  const preset = normalizeRequest(request)
  if (preset.packageUrl === '') throw new Error('缺少官方预设安装包地址')
  const { agentId } = preset
  const known = await loadAgents(true).catch(() => [])
  const installed = findInstalledOfficialPresetAgent(known, agentId)
  if (installed && request.allowExisting !== true)
    throw new Error(`该官方预设已安装：${firstTextOf(installed.displayName, installed.id, agentId)}`)

  const outcome = installed ? repairInstalled(installed) : await installNow(preset)
  // What stays on the list is only found to be there at the next start.
  ignoreFailure(() => strikeOffMissingPreset(agentId))
  if (!installed) {
    invalidateAgentListCache()
    laterSteps.invalidateAgentChatCache(agentId) // Of all agents, it would break off the chat that the user is just opening.
  }
  const agents = request.skipAgentsReload === true ? [] : installed ? known : await reloadAgentsAfterChange()
  return { ...outcome, agents }
}
