import fs from 'node:fs'
import path from 'node:path'
import type { AgentRecord } from '#bridge/agents.ts'
import { findAgentConfigEntry, loadDiriDuzuRuntimeConfig, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { readWorkspaceMarketAgentState, writeWorkspaceMarketAgentState } from '../config/workspaceConfig.ts'
import { createEdit, firstTextOf, readSection, recordsOf, textOf, type JsonRecord } from '../config/values.ts'
import { clientPaths, DEFAULT_MAIN_AGENT_ID } from '../core/clientHome.ts'
import { expandUserHomePath, isPathInsideOrEqual } from '../core/paths.ts'
import { ignoreFailure, messageOf } from '../core/failures.ts'
import { discard } from '../core/installTransaction.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { logLine } from '../core/launcherLog.ts'
import { mainWindow } from '../core/shellAccess.ts'
import { inAgentFolderTurn } from './agentFolders.ts'
import { pauseScheduledTasksForAgent } from './agentTasks.ts'
import { runJsonCommandSilent } from '../runtime/commands.ts'
import { buildRuntimeConfigAgentRecord } from './agentRecord.ts'
import { releaseAgentContentFolder } from './contentWatchers.ts'
import { writeAgent } from './gatewayWrite.ts'
import { strikeOffMissingPreset } from './missingPresets.ts'
import { buildAgentRecordsFromRuntimeConfig, updateCachedAgentList } from './registry.ts'

/** An id without quotes is one word, so that a sentence about an agent's session does not count. */
const NOT_FOUND = /Agent\s+(?:"([^"\n]+)"|'([^'\n]+)'|([^\s"']+))\s+not found/i
const START_NOTICES = [
  'warnings:',
  'duplicate plugin id detected',
  'plugins.allow is empty',
  'discovered non-bundled plugins may auto-load',
]

/** The part of a gateway's error text that a person can use: its command line prints notices around it. */
function extractMeaningfulDiriDuzuErrorMessage(message: unknown): string {
  const text = textOf(message).replaceAll('\r', '\n').trim()
  const found = NOT_FOUND.exec(text)
  if (found) return `Agent "${firstTextOf(...found.slice(1))}" not found.`
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '' && !START_NOTICES.some((notice) => line.toLowerCase().includes(notice)))
  return lines.join('\n') || text
}

/** Removes an agent from the gateway's configuration, and nothing else in it. */
export function pruneAgentRuntimeConfig(agentId: unknown): { changed: boolean; configEntry: JsonRecord | null } {
  const id = textOf(agentId)
  const configEntry = findAgentConfigEntry(loadDiriDuzuRuntimeConfig(), id)
  if (id === '') return { changed: false, configEntry: null }
  const { result: changed } = updateRuntimeConfig((config) => {
    const edit = createEdit()
    const drop = (section: JsonRecord, key: string, isGone: (entry: JsonRecord) => boolean) => {
      const list = section[key]
      if (!Array.isArray(list)) return
      const gone = new Set<unknown>(recordsOf(list).filter(isGone))
      if (gone.size > 0)
        edit.set(
          section,
          key,
          list.filter((entry) => !gone.has(entry)),
        )
    }
    drop(readSection(config, 'agents'), 'list', (entry) => textOf(entry.id) === id)
    drop(config, 'bindings', (binding) => textOf(binding.agentId) === id)
    return edit.changed
  })
  return { changed, configEntry }
}

const realPathOf = (folder: string) => {
  try {
    return fs.realpathSync(folder)
  } catch {
    return path.resolve(folder)
  }
}

const resolvePlace = (place: unknown) => {
  const expanded = expandUserHomePath(place)
  return expanded === '' ? '' : path.resolve(expanded)
}

/** Folders that a deletion must leave whole: the client's own, and those of every other agent. */
function listKeptFolders(agentId: string): string[] {
  const { DIRIDUZU_HOME, DEFAULT_MAIN_WORKSPACE, AGENTS_DIR, WORKSPACES_DIR } = clientPaths()
  const others = buildAgentRecordsFromRuntimeConfig().filter(({ id }) => id !== agentId)
  return [
    DIRIDUZU_HOME,
    DEFAULT_MAIN_WORKSPACE,
    AGENTS_DIR,
    WORKSPACES_DIR,
    ...others.flatMap(({ workspace, agentDir }) => [workspace, agentDir]),
  ].filter((folder) => folder !== '')
}

type AgentPlaces = { workspace?: unknown; agentDir?: unknown }

/** The folders that go with an agent: those inside the client home that no other agent needs. One elsewhere is the user's own. */
export function findAgentLocalFolders(agentId: unknown, places: AgentPlaces = {}): string[] {
  const id = textOf(agentId)
  const { DIRIDUZU_HOME, AGENTS_DIR, WORKSPACES_DIR } = clientPaths()
  const agentDir = resolvePlace(places.agentDir)
  // The gateway keeps an agent's sessions beside its folder "agent". An agent that is itself called so has no such parent.
  const isNested = path.basename(agentDir) === 'agent' && path.dirname(path.dirname(agentDir)) === AGENTS_DIR
  const isPlainName = id !== '' && !/[/\\]/.test(id) && id !== '.' && id !== '..'
  const candidates = [
    isNested ? path.dirname(agentDir) : agentDir,
    isPlainName ? path.join(AGENTS_DIR, id) : '',
    resolvePlace(places.workspace),
    isPlainName ? path.join(WORKSPACES_DIR, id) : '',
  ]
  const kept = listKeptFolders(id)
  const isKept = (folder: string) =>
    kept.some(
      (other) => isPathInsideOrEqual(folder, other) || isPathInsideOrEqual(realPathOf(folder), realPathOf(other)),
    )
  return [...new Set(candidates)].filter(
    (folder) => folder !== '' && isPathInsideOrEqual(DIRIDUZU_HOME, folder) && fs.existsSync(folder) && !isKept(folder),
  )
}

/** `held`: a folder that could not be removed as a whole. */
export async function pruneAgentLocalArtifacts(
  agentId: unknown,
  places: AgentPlaces = {},
): Promise<{ changed: boolean; held?: string }> {
  const folders = findAgentLocalFolders(agentId, places)
  let held: string | undefined
  for (const folder of folders) {
    const market = readWorkspaceMarketAgentState(folder)
    try {
      await discard(folder)
    } catch (error) {
      held = folder
      logLine(`[agents] ${folder} stays for now: ${messageOf(error)}`, 'stderr')
      // By this, installing it again knows the folder for a remainder, and makes room.
      if (market && fs.existsSync(folder)) ignoreFailure(() => writeWorkspaceMarketAgentState(folder, market))
    }
  }
  return { changed: folders.length > 0, ...(held && { held }) }
}

type KnownPlaces = { workspace: string; agentDir: string }

function readAgentPlaces(agentId: string): KnownPlaces {
  const entry = findAgentConfigEntry(loadDiriDuzuRuntimeConfig(), agentId)
  const record = buildRuntimeConfigAgentRecord(agentId, entry)
  return {
    workspace: firstTextOf(record?.workspace, entry?.workspace),
    agentDir: firstTextOf(record?.agentDir, entry?.agentDir),
  }
}

/** Photos that people sent to the agent stay in the browser's cache for weeks otherwise: somebody's papers, say. */
async function forgetShownPictures(): Promise<void> {
  await mainWindow()
    ?.session.clearCache()
    .catch((error: unknown) => logLine(`[agents] the window's cache stays: ${messageOf(error)}`, 'stderr'))
}

async function cleanUp(
  agentId: string,
  places: KnownPlaces,
  removeChannelState: () => void,
): Promise<Pick<DeletedAgent, 'agents' | 'warning'>> {
  pruneAgentRuntimeConfig(agentId)
  // It is gone for everybody, even if one of its files cannot be removed: on Windows, a document that is open elsewhere.
  const agents = updateCachedAgentList((known) => known.filter(({ id }) => id !== agentId))
  removeChannelState()
  const { held } = await pruneAgentLocalArtifacts(agentId, places)
  void forgetShownPictures()
  laterSteps.invalidateAgentChatCache(agentId)
  return {
    agents: agents ?? buildAgentRecordsFromRuntimeConfig(),
    ...(held && { warning: `有文件正被其他程序占用，没有删除。请关闭后自行删除：${held}` }),
  }
}

type DeletedAgent = { result: unknown; agentId: string; alreadyMissing?: true; warning?: string; agents: AgentRecord[] }

/** Deletes an agent with all that it has. Its tasks are stopped first: when that fails, nothing is deleted. */
export async function deleteAgent(agentId: unknown): Promise<DeletedAgent> {
  const id = textOf(agentId)
  if (id === '') throw new Error('智能体标识不能为空')
  if (id === DEFAULT_MAIN_AGENT_ID) throw new Error('默认助手不能删除')
  return inAgentFolderTurn(async () => {
    const watchAgain = releaseAgentContentFolder(id)
    try {
      return await deleteNow(id)
    } finally {
      watchAgain()
    }
  })
}

async function deleteNow(id: string): Promise<DeletedAgent> {
  const places = readAgentPlaces(id)
  const removeChannelState = laterSteps.prepareChannelStateRemoval(id)
  let hasPausedTasks = false
  try {
    strikeOffMissingPreset(id)
    await pauseScheduledTasksForAgent(id, () => {
      hasPausedTasks = true
    })
    const { answer } = await writeAgent({
      method: 'agents.delete',
      agentId: id,
      params: { agentId: id, deleteFiles: true },
      expected: { present: false },
      reconciled: { agentId: id, reconciled: true },
      runCommand: () => runJsonCommandSilent('diriduzu', ['agents', 'delete', id, '--force', '--json']),
    })
    return { result: answer, agentId: id, ...(await cleanUp(id, places, removeChannelState)) }
  } catch (error) {
    const message = messageOf(error)
    if (!NOT_FOUND.test(message)) {
      // The agent stays, and nobody would look for its tasks.
      const hint = hasPausedTasks ? '；它的定时任务已暂停，可在“定时任务”中重新开启' : ''
      throw new Error((extractMeaningfulDiriDuzuErrorMessage(message) || '删除失败') + hint, { cause: error })
    }
    return {
      result: null,
      agentId: id,
      alreadyMissing: true,
      warning: '智能体在 DiriDuzu 中已不存在，已自动清理本地残留。',
      ...(await cleanUp(id, places, removeChannelState)),
    }
  }
}
