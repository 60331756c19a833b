import fs from 'node:fs'
import path from 'node:path'
import JSON5 from 'json5'
import type { MarketAgentState, PresetAgentState, SessionIntroSummary } from '#bridge/agents.ts'
import { firstTextOf, readSection, textOf, type JsonRecord } from './values.ts'
import { ensureDirSync } from '../core/clientHome.ts'
import { parseOuterJson } from '../core/looseJson.ts'
import { machine } from '../core/machine.ts'
import { isPlainObject, readJsonForUpdate, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import { readAnyText } from '../core/textFiles.ts'

/**
 * "quelvar.json" in an agent's workspace: what the client knows of the agent and the gateway's configuration has no
 * place for. Every writer here reads, changes and writes in one go, so none undoes another's change.
 */
const WORKSPACE_QUELVAR_CONFIG_FILE = 'quelvar.json'
const MOST_LIST_ITEMS = 8
const MOST_PRESET_ITEMS = 12
const MOST_QUESTIONS = 3

export const workspaceQuelvarConfigPath = (workspace: string) =>
  path.join(workspace.trim(), WORKSPACE_QUELVAR_CONFIG_FILE)

// ── Form ───────────────────────────────────────────────────────────────────

function parseWorkspaceQuelvarConfigRaw(text: string): JsonRecord {
  try {
    return readSection(parseWhole(text))
  } catch {
    return readSection(parseOuterJson(text))
  }
}

function parseWhole(text: string): unknown {
  if (text.trim() === '') return {}
  try {
    return JSON.parse(text)
  } catch {
    return JSON5.parse(text) // People edit this file too.
  }
}

function normalizeWorkspaceQuelvarStringArray(value: unknown, maximum: unknown = MOST_LIST_ITEMS): string[] {
  const items = Array.isArray(value) ? value : textOf(value).split(/[,，\n]+/)
  const most = Math.max(1, Math.floor(Number(maximum)) || MOST_LIST_ITEMS)
  return [...new Set(items.map(textOf).filter((item) => item !== ''))].slice(0, most)
}

const hasContent = (value: unknown) => value !== '' && value !== 0 && !(Array.isArray(value) && value.length === 0)
const withoutBlanks = (fields: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => hasContent(value)))

function normalizeWorkspaceProfileSummary(value: unknown): SessionIntroSummary | null {
  const given = readSection(value)
  const questions = normalizeWorkspaceQuelvarStringArray(given.questions, MOST_QUESTIONS)
  const summary = withoutBlanks({
    name: textOf(given.name),
    note: textOf(given.note),
    style: textOf(given.style),
    questions: questions.length > 0 ? questions : normalizeWorkspaceQuelvarStringArray(given.question, MOST_QUESTIONS),
  })
  return Object.keys(summary).length > 0 ? summary : null
}

/** The form of ids that name agent packages and presets. */
export const sanitizeAgentPackageIdSegment = (value: unknown): string =>
  textOf(value)
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '-')
    .replace(/^-+|(?<!-)-+$/g, '')

function normalizeWorkspacePresetAgentState(value: unknown): PresetAgentState | null {
  const given = readSection(value)
  const installedAt = Number(given.installedAt)
  const description = {
    agentId: sanitizeAgentPackageIdSegment(firstTextOf(given.agentId, given.id)),
    latestVersionId: firstTextOf(given.latestVersionId, given.versionId),
    agentName: firstTextOf(given.agentName, given.name),
    packageUrl: firstTextOf(given.packageUrl, given.ossUrl),
    icon: firstTextOf(given.icon, given.avatar),
    intro: firstTextOf(given.intro, given.summary, given.description),
    tags: normalizeWorkspaceQuelvarStringArray(given.tags, MOST_PRESET_ITEMS),
    scenes: normalizeWorkspaceQuelvarStringArray(given.scenes, MOST_PRESET_ITEMS),
  }
  // A version alone describes no preset.
  if (!Object.entries(description).some(([field, member]) => field !== 'latestVersionId' && hasContent(member)))
    return null
  return {
    source: textOf(given.source) || 'official-preset',
    ...withoutBlanks({ ...description, installedAt: installedAt > 0 ? installedAt : 0 }),
  }
}

function putOrRemove(config: JsonRecord, key: string, value: unknown): void {
  if (value === null) delete config[key]
  else config[key] = value
}

/** Keys keep their places. The summary once stood at the top level; the identity belongs to the gateway's configuration. */
export function normalizeWorkspaceQuelvarConfig(content: unknown): JsonRecord {
  const config = { ...readSection(content) }
  const { name, note, style, questions } = config
  const summary = normalizeWorkspaceProfileSummary({
    ...normalizeWorkspaceProfileSummary({ name, note, style, questions }),
    ...normalizeWorkspaceProfileSummary(config.newSessionProfileSummary),
  })
  for (const key of ['name', 'note', 'style', 'questions', 'identity']) delete config[key]
  putOrRemove(config, 'newSessionProfileSummary', summary)
  putOrRemove(config, 'presetAgentState', normalizeWorkspacePresetAgentState(config.presetAgentState))
  return config
}

// ── File ───────────────────────────────────────────────────────────────────

/** Never fails: what cannot be read is empty. */
export function readWorkspaceQuelvarConfig(workspace: unknown): JsonRecord {
  const folder = textOf(workspace)
  if (folder === '') return {}
  try {
    return normalizeWorkspaceQuelvarConfig(
      parseWorkspaceQuelvarConfigRaw(readAnyText(workspaceQuelvarConfigPath(folder))),
    )
  } catch {
    return {}
  }
}

/** Replaces the whole file. Whoever changes a part of it takes `updateWorkspaceQuelvarConfig`. */
function writeWorkspaceQuelvarConfig(workspace: unknown, content: unknown): string {
  const folder = requireWorkspace(workspace)
  ensureDirSync(folder)
  const filePath = workspaceQuelvarConfigPath(folder)
  writeJsonFileWithTrailingNewline(filePath, normalizeWorkspaceQuelvarConfig(content))
  return filePath
}

function requireWorkspace(workspace: unknown): string {
  const folder = textOf(workspace)
  if (folder === '') throw new Error('工作目录不能为空')
  return folder
}

const readForUpdate = (folder: string) =>
  normalizeWorkspaceQuelvarConfig(
    readJsonForUpdate(workspaceQuelvarConfigPath(folder), { parse: parseWhole, salvage: parseOuterJson }),
  )

/** The way to change a part of the file: `change` edits the record that it is given and must not wait for anything. */
export function updateWorkspaceQuelvarConfig(
  workspace: unknown,
  change: (config: JsonRecord) => void,
): { filePath: string; config: JsonRecord } {
  const folder = requireWorkspace(workspace)
  const config = readForUpdate(folder)
  change(config)
  return { filePath: writeWorkspaceQuelvarConfig(folder, config), config }
}

/** Puts a file of an older form right. One that needs no change keeps its text, comments included. */
export function repairWorkspaceQuelvarConfigIfNeeded(workspace: unknown): {
  changed: boolean
  config: JsonRecord
  filePath: string
} {
  const folder = textOf(workspace)
  const filePath = folder === '' ? '' : workspaceQuelvarConfigPath(folder)
  const unchanged = { changed: false, config: {}, filePath }
  if (filePath === '' || !fs.existsSync(filePath)) return unchanged
  try {
    const content = parseWorkspaceQuelvarConfigRaw(readAnyText(filePath))
    const config = normalizeWorkspaceQuelvarConfig(content)
    const changed = JSON.stringify(content) !== JSON.stringify(config)
    if (changed) writeWorkspaceQuelvarConfig(folder, config)
    return { changed, config, filePath }
  } catch {
    return unchanged
  }
}

/** Adds the keys that the file lacks; one that is there counts whatever it holds. */
export function ensureWorkspaceQuelvarConfigDefaults(
  workspace: unknown,
  defaults: JsonRecord,
): { config: JsonRecord; filePath: string } {
  const folder = textOf(workspace)
  if (folder === '') return { config: {}, filePath: '' }
  const known = readForUpdate(folder)
  const missing = Object.entries(defaults).filter(([key]) => !Object.hasOwn(known, key))
  const config = { ...known, ...Object.fromEntries(missing) }
  const filePath = workspaceQuelvarConfigPath(folder)
  if (missing.length > 0 || !fs.existsSync(filePath)) writeWorkspaceQuelvarConfig(folder, config)
  return { config, filePath }
}

// ── Sections ───────────────────────────────────────────────────────────────

type AgentOrderState = { createdAt?: number; lastUsedAt?: number; [field: string]: unknown }

const copyOfRecord = <State extends object>(value: unknown): State | null =>
  isPlainObject(value) ? ({ ...value } as State) : null
const orderStateIn = (config: JsonRecord) => copyOfRecord<AgentOrderState>(readSection(config, 'launcher').agentList)

export const readWorkspaceAgentOrderState = (workspace: unknown) => orderStateIn(readWorkspaceQuelvarConfig(workspace))
export const readWorkspaceMarketAgentState = (workspace: unknown) =>
  copyOfRecord<MarketAgentState>(readWorkspaceQuelvarConfig(workspace).agentMarket)
export const readWorkspacePresetAgentState = (workspace: unknown) =>
  copyOfRecord<PresetAgentState>(readWorkspaceQuelvarConfig(workspace).presetAgentState)

/** All three with one look at the file. */
export function readWorkspaceAgentStates(workspace: unknown) {
  const config = readWorkspaceQuelvarConfig(workspace)
  return {
    order: orderStateIn(config),
    market: copyOfRecord<MarketAgentState>(config.agentMarket),
    preset: copyOfRecord<PresetAgentState>(config.presetAgentState),
  }
}

export function writeWorkspaceAgentOrderState(
  workspace: unknown,
  patch: AgentOrderState,
): { filePath: string; state: AgentOrderState } {
  let state: AgentOrderState = {}
  const { filePath } = updateWorkspaceQuelvarConfig(workspace, (config) => {
    state = { ...orderStateIn(config), ...patch }
    config.launcher = { ...readSection(config, 'launcher'), agentList: state }
  })
  return { filePath, state }
}

export const stampOf = (value: unknown): number => {
  const stamp = Number(value)
  return Number.isFinite(stamp) && stamp > 0 ? stamp : 0
}

/** Notes when an agent came, unless that is known. Answers whether it wrote. */
export function ensureWorkspaceAgentCreatedAt(workspace: unknown, at: unknown = machine().now()): boolean {
  const stamp = stampOf(at)
  if (textOf(workspace) === '' || stamp === 0 || stampOf(readWorkspaceAgentOrderState(workspace)?.createdAt) > 0)
    return false
  writeWorkspaceAgentOrderState(workspace, { createdAt: stamp })
  return true
}

/** Notes an agent's use; the mark never moves back. Answers whether it wrote. */
export function touchWorkspaceAgentLastUsedAt(workspace: unknown, at: unknown = machine().now()): boolean {
  const stamp = stampOf(at)
  if (textOf(workspace) === '' || stamp === 0) return false
  const known = readWorkspaceAgentOrderState(workspace)
  const patch: AgentOrderState = {
    ...(stampOf(known?.createdAt) === 0 ? { createdAt: stamp } : {}),
    ...(stampOf(known?.lastUsedAt) < stamp ? { lastUsedAt: stamp } : {}),
  }
  if (Object.keys(patch).length === 0) return false
  writeWorkspaceAgentOrderState(workspace, patch)
  return true
}

export function writeWorkspaceMarketAgentState(
  workspace: unknown,
  patch: MarketAgentState,
): { filePath: string; state: MarketAgentState } {
  let state: MarketAgentState = {}
  const { filePath } = updateWorkspaceQuelvarConfig(workspace, (config) => {
    state = { ...readSection(config, 'agentMarket'), ...patch }
    config.agentMarket = state
  })
  return { filePath, state }
}

/** The state is null when nothing is left of it that describes a preset. */
export function writeWorkspacePresetAgentState(
  workspace: unknown,
  patch: Partial<PresetAgentState>,
): { filePath: string; state: PresetAgentState | null } {
  let state: PresetAgentState | null = null
  const { filePath } = updateWorkspaceQuelvarConfig(workspace, (config) => {
    state = normalizeWorkspacePresetAgentState({ ...readSection(config, 'presetAgentState'), ...patch })
    putOrRemove(config, 'presetAgentState', state)
  })
  return { filePath, state }
}
