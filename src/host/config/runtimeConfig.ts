import fs from 'node:fs'
import JSON5 from 'json5'
import { clientPaths, ensureDiriDuzuHome, resolveBundledResourcePath } from '../core/clientHome.ts'
import { pauseSync } from '../core/heldFiles.ts'
import { logLine } from '../core/launcherLog.ts'
import { rememberSecret } from '../core/redact.ts'
import { messageOf } from '../core/failures.ts'
import { shell } from '../core/shellAccess.ts'
import {
  cloneJsonObject,
  isPlainObject,
  keepDamagedCopy,
  replaceStateFile,
  stampOfFile,
  writeStateFile,
} from '../core/stateFiles.ts'
import { readTextOfAnyKind } from '../core/textFiles.ts'
import { invalidateDetectEnvCache } from '../core/reportCache.ts'
import { configureAgentPolicyPlugin } from './diriDuzuAgentPolicy.ts'
import { configureBrowserPlugin } from './diriDuzuBrowserPlugin.ts'
import { DIRIDUZU_TARGET_VERSION } from './versions.ts'
import {
  applyDiriDuzuAgentCollaborationConfig,
  applyDiriDuzuDefaultWorkspaceConfig,
  applyDiriDuzuFeishuNonStreamingConfig,
  applyDiriDuzuProviderModelTimeoutConfig,
  applyDiriDuzuSessionMemoryHookConfig,
  applyDiriDuzuSessionResetPolicyConfig,
  applyDiriDuzuToolsDenyConfig,
  applyDiriDuzuToolsProfileConfig,
} from './policies.ts'
import {
  createEdit,
  listOf,
  memberOf,
  readSection,
  recordEntriesOf,
  recordsOf,
  textOf,
  type JsonRecord,
  type RuntimeConfig,
} from './values.ts'

export type { JsonRecord, RuntimeConfig } from './values.ts'

/** How long a writer that was caught half way gets to finish. */
const HALF_WRITTEN_PAUSE_MS = 25
/** A change is made on what another program has just written, again if need be. Nobody writes without end. */
const MOST_ATTEMPTS = 50

type ConfigFile =
  | { kind: 'missing' }
  | {
      kind: 'parsed'
      text: string
      value: unknown
      /** In an encoding that the gateway cannot read. */ isForeign: boolean
    }
  | { kind: 'damaged'; text: string; error: string }

export const parseConfigText = (text: string): unknown => {
  try {
    return JSON.parse(text) // What the client and the gateway write; many times faster than the reader for what people write.
  } catch {
    return JSON5.parse(text)
  }
}

/** The text as it stands; undefined without a file. Fails when there is one that cannot be read right now. */
function readConfigText(): ReturnType<typeof readTextOfAnyKind> | undefined {
  try {
    return readTextOfAnyKind(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

function readOnce(): ConfigFile {
  const found = readConfigText()
  if (!found) return { kind: 'missing' }
  const { text } = found
  try {
    return { kind: 'parsed', ...found, value: parseConfigText(text) }
  } catch (error) {
    return { kind: 'damaged', text, error: messageOf(error) }
  }
}

/** The last text that stayed broken: nobody waits for it a second time. */
let knownBroken: string | undefined

function readConfigFile(): ConfigFile {
  let file = readOnce()
  if (file.kind === 'damaged' && file.text !== knownBroken) {
    pauseSync(HALF_WRITTEN_PAUSE_MS)
    file = readOnce()
  }
  knownBroken = file.kind === 'damaged' ? file.text : undefined
  return file
}

/** Something that is no record is as damaged as what does not parse. */
const holdsConfig = (file: ConfigFile): file is ConfigFile & { kind: 'parsed'; value: RuntimeConfig } =>
  file.kind === 'parsed' && isPlainObject(file.value)

/**
 * The gateway keeps a copy of each state that it could read. Power cuts, virus scanners and full disks leave files that
 * are empty, full of zeros or cut off: then the copy counts.
 */
function readLastGoodConfig(): RuntimeConfig | undefined {
  try {
    const value = parseConfigText(readTextOfAnyKind(`${clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH}.last-good`).text)
    return isPlainObject(value) ? value : undefined
  } catch {
    return undefined
  }
}

/** What the file says; the last good state in place of a damaged one. */
function resolveConfig(file: ConfigFile): { config: RuntimeConfig; isRestored: boolean } {
  if (holdsConfig(file)) return { config: file.value, isRestored: false }
  const lastGood = file.kind === 'missing' ? undefined : readLastGoodConfig()
  return { config: lastGood ?? {}, isRestored: lastGood !== undefined }
}

function noteSecrets(config: unknown): void {
  rememberSecret(readSection(config, 'gateway', 'auth').token)
  for (const [, provider] of recordEntriesOf(readSection(config, 'models').providers)) rememberSecret(provider.apiKey)
}

/**
 * The gateway's configuration as it stands, read afresh on every call. Without a readable file, or a good copy of it,
 * it is empty: whoever wants to change it takes `updateRuntimeConfig`.
 */
export function loadDiriDuzuRuntimeConfig(): RuntimeConfig {
  try {
    const { config } = resolveConfig(readConfigFile())
    noteSecrets(config)
    return config
  } catch {
    return {}
  }
}

const serialize = (config: unknown) => JSON.stringify(config ?? {}, null, 2)

/** Blanks and zeros say nothing that anybody could find again. */
const holdsWords = (text: string) => /[^\s\0]/.test(text)

/** What does not parse, or is no record, stays beside the new file. Agents and channels may have gone with it: nobody should have to guess why. */
function keepDamagedText(file: ConfigFile, isRestored: boolean): void {
  if (file.kind === 'missing' || holdsConfig(file)) return
  const copy = keepDamagedCopy(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH)
  const message = isRestored
    ? 'DiriDuzu 配置文件已损坏，已用最近一次正常的备份恢复'
    : 'DiriDuzu 配置文件无法解析，已重新生成'
  logLine(`${message}；原内容保留在: ${copy}`, 'stderr')
  // The gateway copies what it reads at its start: an agent that was made since then is not in it.
  if (isRestored)
    void tellUser(
      message,
      `智能体、通道和自定义模型已恢复到备份时的样子，之后新增或修改的需要重新设置。损坏的文件保留在：\n${copy}`,
    )
  else if (holdsWords(file.text))
    void tellUser(message, `原内容完整保留在：\n${copy}\n如需找回其中的智能体、通道或自定义模型，请修正后放回原处。`)
  else void tellUser(message, '原文件已没有内容，其中的智能体、通道和自定义模型需要重新添加。')
}

/** In a dialog of the system, since no page may stand yet. */
export async function tellUser(message: string, detail: string): Promise<void> {
  try {
    await shell().dialogs.showMessageBox({
      kind: 'warning',
      title: 'quelvar',
      message,
      detail,
      buttons: ['知道了'],
      defaultButton: 0,
      cancelButton: 0,
    })
  } catch {
    // Without a window, the log has to do.
  }
}

export function normalizeDiriDuzuRuntimeConfigVersionMeta(config: unknown): boolean {
  if (!isPlainObject(config)) return false
  const edit = createEdit()
  const meta = edit.section(config, 'meta')
  if (textOf(meta.lastTouchedVersion) !== DIRIDUZU_TARGET_VERSION)
    edit.set(meta, 'lastTouchedVersion', DIRIDUZU_TARGET_VERSION)
  return edit.changed
}

const PROVIDER_APIS: Record<string, string> = {
  '': 'openai-completions',
  anthropic: 'anthropic-messages',
  'anthropic-compatible': 'anthropic-messages',
  openai: 'openai-completions',
  'openai-compatible': 'openai-completions',
}

export function normalizeDiriDuzuProviderApiOption(raw: unknown): string {
  const text = textOf(raw)
  const key = text.toLowerCase()
  return Object.hasOwn(PROVIDER_APIS, key) ? PROVIDER_APIS[key]! : text
}

const CLIENT_ONLY_MODEL_FIELDS = ['custom', 'source', 'providerType', 'apiProtocol', 'protocolLabel']

/** The gateway refuses a provider with members that it does not know. */
export function stripDiriDuzuClientOnlyModelConfigFields(config: unknown): void {
  for (const [, provider] of recordEntriesOf(readSection(config, 'models').providers)) {
    const api = normalizeDiriDuzuProviderApiOption(provider.api)
    for (const record of [provider, ...recordsOf(provider.models)]) {
      record.api = textOf(record.api) === '' ? api : normalizeDiriDuzuProviderApiOption(record.api)
      for (const field of CLIENT_ONLY_MODEL_FIELDS) delete record[field]
    }
  }
}

/**
 * Puts the client's policies and plugins into a configuration, in place. Every save runs it, so whoever saves carries them;
 * a prepared configuration comes out as it went in.
 */
export function prepareDiriDuzuRuntimeConfigForSave(config: unknown): RuntimeConfig {
  const prepared = isPlainObject(config) ? config : {}
  normalizeDiriDuzuRuntimeConfigVersionMeta(prepared)
  applyDiriDuzuDefaultWorkspaceConfig(prepared)
  applyDiriDuzuAgentCollaborationConfig(prepared)
  applyDiriDuzuToolsProfileConfig(prepared)
  applyDiriDuzuToolsDenyConfig(prepared)
  applyDiriDuzuSessionResetPolicyConfig(prepared)
  applyDiriDuzuSessionMemoryHookConfig(prepared)
  applyDiriDuzuFeishuNonStreamingConfig(prepared)
  applyDiriDuzuProviderModelTimeoutConfig(prepared)
  configureBrowserPlugin(prepared, resolveBundledResourcePath('browser', 'plugin'))
  registerAgentPolicyPlugin(prepared)
  stripDiriDuzuClientOnlyModelConfigFields(prepared)
  return prepared
}

export const registerAgentPolicyPlugin = (config: RuntimeConfig) =>
  configureAgentPolicyPlugin(config, resolveBundledResourcePath('agent-policy', 'plugin'))

/** Whether saving the next configuration would change the file. Member order counts. */
export function willSaveDiriDuzuRuntimeConfig(next: unknown, previous: unknown = loadDiriDuzuRuntimeConfig()): boolean {
  const prepared = prepareDiriDuzuRuntimeConfigForSave(cloneJsonObject(next))
  return !fs.existsSync(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH) || serialize(prepared) !== serialize(previous)
}

export type ConfigUpdate<Result> = { changed: boolean; config: RuntimeConfig; result: Result }

/**
 * The way to change the configuration. `change` edits the record that it is given and must not wait for anything.
 * The gateway writes the file too: when it did so meanwhile, `change` runs again on what stands there then, so it may do
 * nothing else. The file is left alone when nothing differs and the gateway can read it, and a file that cannot be read
 * fails the update.
 */
export function updateRuntimeConfig<Result>(change: (config: RuntimeConfig) => Result): ConfigUpdate<Result> {
  ensureDiriDuzuHome()
  for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt++) {
    const stamp = stampOfFile(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH)
    const file = readConfigFile()
    const { config: loaded, isRestored } = resolveConfig(file)
    const config = cloneJsonObject<RuntimeConfig>(loaded)
    const result = change(config)
    prepareDiriDuzuRuntimeConfigForSave(config)
    noteSecrets(config)
    const next = serialize(config)
    if (file.kind === 'parsed' && !file.isForeign && next === serialize(file.value))
      return { changed: false, config, result }
    keepDamagedText(file, isRestored)
    const isCurrent = () => stampOfFile(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH) === stamp
    if (replaceStateFile(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH, next, { isCurrent }))
      return { changed: true, config, result }
  }
  throw new Error('DiriDuzu 配置正被其他程序不断改写，请稍后重试')
}

/** For a repair, which answers whether it found anything to mend: without that, the file stays as it is. Answers whether it was written. */
export function repairRuntimeConfig(repair: (config: RuntimeConfig) => boolean): boolean {
  const config = loadDiriDuzuRuntimeConfig()
  return repair(isPlainObject(config) ? cloneJsonObject(config) : {}) && updateRuntimeConfig(repair).changed
}

/** Where an entry stands: keys, and for an entry of a list a test that finds it. */
export type ConfigEntryPath = Array<string | ((entry: JsonRecord) => boolean)>

export const agentEntryPath = (agentId: string): ConfigEntryPath => [
  'agents',
  'list',
  (entry) => textOf(entry.id) === agentId.trim(),
]

/**
 * Remembers single entries before an operation of several steps. The answer puts just these back as they were
 * and leaves alone what others have saved in the meantime.
 */
export function captureConfigEntries(...paths: ConfigEntryPath[]): () => boolean {
  const { config } = resolveConfig(readConfigFile())
  const captured = paths.map((path) => ({ path, entries: cloneJsonObject(findEntries(config, path), []) }))
  return () =>
    updateRuntimeConfig((current) => {
      for (const { path, entries } of captured) restoreEntries(current, path, entries)
    }).changed
}

type FoundEntry = { key: string | number; value: unknown }

function findEntries(config: unknown, path: ConfigEntryPath): FoundEntry[] {
  const parent = parentOf(config, path)
  const last = path.at(-1)
  if (typeof last === 'string')
    return isPlainObject(parent) && Object.hasOwn(parent, last) ? [{ key: last, value: parent[last] }] : []
  return listOf(parent).flatMap((value, key) => (isPlainObject(value) && last?.(value) ? [{ key, value }] : []))
}

const parentOf = (config: unknown, path: ConfigEntryPath) =>
  path
    .slice(0, -1)
    .reduce<unknown>(
      (section, step) => (typeof step === 'string' ? memberOf(section, step) : recordsOf(section).find(step)),
      config,
    )

function restoreEntries(config: RuntimeConfig, path: ConfigEntryPath, entries: FoundEntry[]): void {
  const now = findEntries(config, path)
  if (serialize(now.map(({ value }) => value)) === serialize(entries.map(({ value }) => value))) return
  if (entries.length > 0 && parentOf(config, path) === undefined) createParent(config, path)
  const parent = parentOf(config, path)
  if (Array.isArray(parent)) {
    for (const { key } of now.toReversed()) parent.splice(Number(key), 1)
    for (const { key, value } of entries) parent.splice(Number(key), 0, value)
  } else if (isPlainObject(parent)) {
    const edit = createEdit()
    if (entries.length === 0) for (const { key } of now) edit.remove(parent, String(key))
    for (const { key, value } of entries) edit.set(parent, String(key), value)
  }
}

/** Only keys can be made anew; a list entry that is gone takes what stood in it along. */
function createParent(config: RuntimeConfig, path: ConfigEntryPath): void {
  const keys = path.slice(0, -1)
  if (!keys.every((key) => typeof key === 'string')) return
  const edit = createEdit()
  if (typeof path.at(-1) === 'string') edit.section(config, ...keys)
  else edit.set(edit.section(config, ...keys.slice(0, -1)), keys.at(-1)!, [])
}

export type VersionMetaRepair =
  | { repaired: true; skipped: false; previousVersion: string; targetVersion: string; backupPath: string }
  | { repaired: false; skipped: true; reason: string; error?: string }

/**
 * The gateway refuses a configuration that a newer version touched, so the mark follows the version that the client runs.
 * It reads nothing but UTF-8 either, whatever program somebody has saved the file with.
 */
export function repairDiriDuzuRuntimeConfigVersionMeta(options: { log?: boolean } = {}): VersionMetaRepair {
  const skip = (reason: string, error?: string): VersionMetaRepair => ({
    repaired: false,
    skipped: true,
    reason,
    ...(error === undefined ? {} : { error }),
  })
  let file: ConfigFile
  try {
    file = readConfigFile()
  } catch (error) {
    return skip('runtime-config-unreadable', messageOf(error))
  }
  if (file.kind === 'missing') return skip('runtime-config-missing')
  if (!holdsConfig(file)) {
    // Before the gateway takes the damaged file for its configuration.
    if (resolveConfig(file).isRestored) updateRuntimeConfig(() => {})
    return file.kind === 'damaged' ? skip('runtime-config-unreadable', file.error) : skip('runtime-config-not-object')
  }
  const previousVersion = textOf(readSection(file.value, 'meta').lastTouchedVersion)
  if (previousVersion === DIRIDUZU_TARGET_VERSION) {
    if (file.isForeign) updateRuntimeConfig(() => {})
    return skip('runtime-config-version-aligned')
  }

  const backupPath = `${clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH}.lastTouchedVersion-backup`
  try {
    writeStateFile(backupPath, file.text)
  } catch {
    // The repair matters more than its backup.
  }
  updateRuntimeConfig(() => {}) // Every save carries the mark.
  invalidateDetectEnvCache()
  if (options.log)
    logLine(
      `已修复 DiriDuzu 配置版本标记: meta.lastTouchedVersion ${previousVersion || '<empty>'} -> ${DIRIDUZU_TARGET_VERSION}`,
    )
  return { repaired: true, skipped: false, previousVersion, targetVersion: DIRIDUZU_TARGET_VERSION, backupPath }
}

/** A copy with a list of agents whose entries, and their identities, can be edited without touching the given configuration. */
export function ensureRuntimeAgentsList(config: unknown): RuntimeConfig & { agents: JsonRecord & { list: unknown[] } } {
  const agents = readSection(config, 'agents')
  const list = listOf(agents.list).map((entry) => {
    if (!isPlainObject(entry)) return entry
    return isPlainObject(entry.identity) ? { ...entry, identity: { ...entry.identity } } : { ...entry }
  })
  return { ...(isPlainObject(config) ? config : {}), agents: { ...agents, list } }
}

export function findAgentConfigEntry(config: unknown, agentId: unknown): JsonRecord | null {
  const id = textOf(agentId)
  return recordsOf(readSection(config, 'agents').list).find((entry) => textOf(entry.id) === id) ?? null
}
