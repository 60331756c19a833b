import fs from 'node:fs'
import path from 'node:path'
import { repairRuntimeConfig } from '../config/runtimeConfig.ts'
import {
  firstTextOf,
  listOf,
  memberOf,
  textOf,
  textsOf,
  type JsonRecord,
  type RuntimeConfig,
} from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { logLine } from '../core/launcherLog.ts'
import { machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import {
  deleteEmptyObjectKey,
  isPlainObject,
  readJsonFileSafe,
  writeJsonFileWithTrailingNewline,
} from '../core/stateFiles.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { invalidateDetectEnvCache } from '../core/reportCache.ts'
import { inspectQuelvarHomeMigrationStatus } from './legacyHomeMigration.ts'
import { readCleanupMarks, writeBrimletSetupState } from './setupState.ts'
import { DIRIDUZU_TARGET_VERSION } from '../config/versions.ts'

/** Nothing is cleaned up, once and for all, before an earlier client's data have come: they bring their own marks, and old channels. */
const readMarks = () => (inspectQuelvarHomeMigrationStatus().required ? undefined : readCleanupMarks())

/** Folders of agents that an older gateway left its model settings in; they would still take effect. Runs once for each home. */
export function cleanupLegacyDiriDuzuAgentsOnce() {
  const { AGENTS_DIR, BRIMLET_SETUP_STATE_PATH } = clientPaths()
  const answer = { success: true as const, filePath: BRIMLET_SETUP_STATE_PATH }
  const marks = readMarks()
  if (!marks || marks.legacyAgentCleanupDone) return { ...answer, skipped: true, removedAgentDirs: 0 }
  let removedAgentDirs = 0
  for (const agent of fs.existsSync(AGENTS_DIR) ? fs.readdirSync(AGENTS_DIR, { withFileTypes: true }) : []) {
    const folder = path.join(AGENTS_DIR, agent.name, 'agent')
    if (!agent.isDirectory() || !fs.existsSync(folder)) continue
    try {
      fs.rmSync(folder, { recursive: true })
      removedAgentDirs += 1
    } catch {
      // A folder in use stays.
    }
  }
  writeBrimletSetupState({ legacyAgentCleanupDone: true, legacyAgentCleanupAt: machine().now() })
  invalidateDetectEnvCache()
  return { ...answer, skipped: false, removedAgentDirs }
}

// ── What belongs to the channels that are reset ────────────────────────────

export const CHANNEL_UPGRADE_RESET_IDS = ['feishu', 'diriduzu-weixin', 'weixin', 'wechat', 'lark']
const PLUGIN_PLACES = [
  '/extensions/feishu',
  '/extensions/diriduzu-weixin',
  '/plugins/feishu',
  '/plugins/diriduzu-weixin',
  '/plugins/@diriduzu/feishu',
  '/plugins/@tencent-weixin/diriduzu-weixin',
]

/** The words count wherever they stand: earlier clients named channels and folders in many ways. */
export const isUpgradeResetChannelId = (id: unknown): boolean =>
  CHANNEL_UPGRADE_RESET_IDS.some((word) => textOf(id).toLowerCase().includes(word))
export const isUpgradeResetPluginArtifactName = isUpgradeResetChannelId

export function isUpgradeResetPluginPath(place: unknown): boolean {
  const text = textOf(place).toLowerCase().replaceAll('\\', '/')
  return (
    isUpgradeResetPluginArtifactName(text.replace(/\/+$/, '').split('/').at(-1)) ||
    PLUGIN_PLACES.some((part) => text.includes(part))
  )
}

/** Deletes the members of a section that a test picks; tells whether there were any. */
function dropMembers(section: JsonRecord, isDropped: (key: string, value: unknown) => boolean): boolean {
  const dropped = Object.keys(section).filter((key) => isDropped(key, section[key]))
  for (const key of dropped) delete section[key]
  return dropped.length > 0
}

const isResetInstall = (id: string, record: unknown) =>
  isUpgradeResetChannelId(id) ||
  isUpgradeResetPluginPath(firstTextOf(memberOf(record, 'installPath'), memberOf(record, 'path')))

/** Keeps what a test does not pick of a list of texts. A list that loses nothing stays as it was written. */
function dropTexts(
  section: JsonRecord,
  key: string,
  isDropped: (text: string) => boolean,
  original: unknown[],
): boolean {
  const kept = textsOf(section[key]).filter((text) => !isDropped(text))
  const changed = kept.length < original.length
  if (changed) section[key] = kept
  if (listOf(section[key]).length === 0) delete section[key]
  return changed
}

/** Takes the reset channels out of the gateway's configuration, in place; sections left empty go too. */
export function dropResetChannels(config: RuntimeConfig): boolean {
  let changed = false
  const { channels, bindings, plugins } = config
  if (isPlainObject(channels)) {
    changed = dropMembers(channels, isUpgradeResetChannelId) || changed
    deleteEmptyObjectKey(config, 'channels')
  }
  if (Array.isArray(bindings)) {
    const kept = bindings.filter((binding) => !isUpgradeResetChannelId(memberOf(memberOf(binding, 'match'), 'channel')))
    changed ||= kept.length < bindings.length
    config.bindings = kept
    if (kept.length === 0) delete config.bindings
  }
  if (isPlainObject(plugins)) {
    if (Array.isArray(plugins.allow))
      changed = dropTexts(plugins, 'allow', isUpgradeResetChannelId, plugins.allow) || changed
    if (isPlainObject(plugins.entries)) changed = dropMembers(plugins.entries, isUpgradeResetChannelId) || changed
    if (isPlainObject(plugins.installs)) changed = dropMembers(plugins.installs, isResetInstall) || changed
    if (isPlainObject(plugins.load) && Array.isArray(plugins.load.paths)) {
      changed = dropTexts(plugins.load, 'paths', isUpgradeResetPluginPath, textsOf(plugins.load.paths)) || changed
    }
    for (const key of ['entries', 'installs', 'load']) deleteEmptyObjectKey(plugins, key)
    deleteEmptyObjectKey(config, 'plugins')
  }
  return changed
}

// ── Removing it ────────────────────────────────────────────────────────────

export type RemovalReport = { removedPaths: string[]; errors: string[] }

/** Runs one step on a place; its failure is noted and holds up no other. */
function attempt(report: RemovalReport, place: string, remove: () => boolean): void {
  try {
    if (remove()) report.removedPaths.push(place)
  } catch (error) {
    report.errors.push(`${place}: ${messageOf(error)}`)
  }
}

function removePlaces(places: string[]): RemovalReport {
  const report: RemovalReport = { removedPaths: [], errors: [] }
  for (const place of places) {
    attempt(report, place, () => {
      if (fs.lstatSync(place, { throwIfNoEntry: false }) === undefined) return false
      fs.rmSync(place, { recursive: true, force: true })
      return true
    })
  }
  return report
}

export function removeUpgradeResetEntriesInDirectory(folder: string): RemovalReport {
  try {
    return removePlaces(
      fs.existsSync(folder)
        ? fs
            .readdirSync(folder)
            .filter(isUpgradeResetPluginArtifactName)
            .map((name) => path.join(folder, name))
        : [],
    )
  } catch (error) {
    return { removedPaths: [], errors: [`${folder}: ${messageOf(error)}`] }
  }
}

export const removeUpgradeResetCredentialFiles = () =>
  removeUpgradeResetEntriesInDirectory(clientPaths().CREDENTIALS_DIR)

export const removeUpgradeResetNpmPackages = () =>
  removePlaces(
    [['@diriduzu', 'feishu'], ['@tencent-weixin', 'diriduzu-weixin'], ['diriduzu-weixin'], ['feishu']].map((parts) =>
      path.join(clientPaths().DIRIDUZU_NPM_MODULES_DIR, ...parts),
    ),
  )

export function cleanupDiriDuzuPluginInstallRegistryForChannelUpgrade(): RemovalReport {
  const { DIRIDUZU_PLUGIN_INSTALLS_PATH: file } = clientPaths()
  const report: RemovalReport = { removedPaths: [], errors: [] }
  attempt(report, file, () => {
    const registry = readJsonFileSafe(file, null)
    if (!isPlainObject(registry)) return false
    let changed =
      isPlainObject(registry.installRecords) &&
      dropMembers(
        registry.installRecords,
        (id, record) => isUpgradeResetChannelId(id) || isUpgradeResetPluginPath(memberOf(record, 'installPath')),
      )
    if (Array.isArray(registry.plugins)) {
      const kept = registry.plugins.filter((plugin) => !isUpgradeResetChannelId(memberOf(plugin, 'pluginId')))
      changed ||= kept.length < registry.plugins.length
      registry.plugins = kept
    }
    if (changed) writeJsonFileWithTrailingNewline(file, registry)
    return changed
  })
  return report
}

function cleanConfiguration(): RemovalReport {
  const report: RemovalReport = { removedPaths: [], errors: [] }
  attempt(report, clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH, () => {
    repairRuntimeConfig(dropResetChannels)
    return false
  })
  return report
}

const stateFolders = () => {
  const { DIRIDUZU_HOME, LEGACY_FEISHU_AUTO_BIND_DIR } = clientPaths()
  return [
    ...['feishu', 'lark', 'weixin', 'wechat', 'diriduzu-weixin'].map((name) => path.join(DIRIDUZU_HOME, name)),
    LEGACY_FEISHU_AUTO_BIND_DIR,
  ]
}

/**
 * Once for each gateway version: the messaging channels are bound anew, with the plugins of that version.
 * The mark stays whatever goes wrong, or a folder in use would reset the channels at every start.
 */
export function cleanupDiriDuzuChannelStateForUpgradeOnce(options: { log?: boolean } = {}) {
  const { BRIMLET_SETUP_STATE_PATH, DIRIDUZU_EXTENSIONS_DIR, DIRIDUZU_PLUGINS_DIR } = clientPaths()
  const answer = { success: true as const, version: DIRIDUZU_TARGET_VERSION, filePath: BRIMLET_SETUP_STATE_PATH }
  const marks = readMarks()
  if (!marks || marks.diriDuzuChannelResetVersion === DIRIDUZU_TARGET_VERSION)
    return { ...answer, skipped: true, removedPaths: [], errors: [] }
  writeBrimletSetupState({ diriDuzuChannelResetVersion: DIRIDUZU_TARGET_VERSION }) // Where no mark can be left, nothing may be deleted either.
  const reports = [
    cleanConfiguration(),
    removePlaces(stateFolders()),
    removeUpgradeResetCredentialFiles(),
    cleanupDiriDuzuPluginInstallRegistryForChannelUpgrade(),
    removeUpgradeResetNpmPackages(),
    removeUpgradeResetEntriesInDirectory(DIRIDUZU_EXTENSIONS_DIR),
    removeUpgradeResetEntriesInDirectory(DIRIDUZU_PLUGINS_DIR),
  ]
  laterSteps.forgetChannelBindingSessions()
  const removedPaths = reports.flatMap((report) => report.removedPaths)
  const errors = reports.flatMap((report) => report.errors)
  writeBrimletSetupState({
    diriDuzuChannelResetAt: machine().now(),
    diriDuzuChannelResetRemovedPaths: removedPaths.length,
    diriDuzuChannelResetErrors: errors,
  })
  invalidateDetectEnvCache()
  if (options.log !== false) {
    const failures = errors.length > 0 ? `，跳过 ${errors.length} 项` : ''
    logLine(
      `已按 DiriDuzu ${DIRIDUZU_TARGET_VERSION} 重置飞书/微信通道状态，后续需要重新绑定。清理项 ${removedPaths.length} 个${failures}。`,
      errors.length > 0 ? 'stderr' : 'stdout',
    )
  }
  return { ...answer, skipped: false, removedPaths, errors }
}
