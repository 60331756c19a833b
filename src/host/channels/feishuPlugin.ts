import fs from 'node:fs'
import path from 'node:path'
import { loadDiriDuzuRuntimeConfig, repairRuntimeConfig } from '../config/runtimeConfig.ts'
import { createEdit, listOf, readSection, textOf, type RuntimeConfig } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import { logLine } from '../core/launcherLog.ts'
import { machine } from '../core/machine.ts'
import { pathsReferToSameLocation } from '../core/paths.ts'
import { deleteEmptyObjectKey, isPlainObject } from '../core/stateFiles.ts'
import { logToFile } from '../gateway/fileLog.ts'
import { isUpgradeResetPluginPath } from '../runtime/oneTimeCleanups.ts'
import {
  DIRIDUZU_BUNDLED_MESSAGING_PLUGINS,
  getDiriDuzuPluginInstallPath,
  resolveManagedNpmPackageDir,
} from '../runtime/pluginInstallRegistry.ts'
import { FEISHU_CHANNEL_ID } from './bindings.ts'
import { getPluginState, isPluginLoaded } from './pluginState.ts'
import { normalizeManagedFeishuPluginCompatibility, resolveBundledFeishuPluginPath } from './feishuCompat.ts'
import { PLUGIN_MANIFEST } from './managedPackages.ts'
import { installDiriDuzuPluginViaManagedNpmFallback } from './npmFallback.ts'
import {
  activateMessagingPlugins,
  allowPlugins,
  ensureBundledMessagingPluginActivationConfig,
  readPluginLoadPaths,
  setPluginLoadPaths,
} from './pluginActivation.ts'
import { refreshDiriDuzuPluginRegistry } from './pluginRegistry.ts'
import { hydrateBundledDiriDuzuMessagingPlugins } from './pluginSeed.ts'

/** The gateway may bring the Feishu plugin itself; else a copy beside it serves. Only one of them may be loaded. */

const PLUGIN = DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.find(({ id }) => id === FEISHU_CHANNEL_ID)!

/** Where older clients installed the plugin. */
const legacyFolder = () => path.join(clientPaths().DIRIDUZU_EXTENSIONS_DIR, 'feishu')
const configuredInstallPath = (config: RuntimeConfig) =>
  textOf(readSection(config, 'plugins', 'installs', FEISHU_CHANNEL_ID).installPath)
const holdsPlugin = (folder: string) =>
  [PLUGIN_MANIFEST, 'index.ts'].some((name) => fs.existsSync(path.join(folder, name)))

/** A place that a record names counts only while the plugin lies there. */
function findManagedCopy(): string {
  const managed = resolveManagedNpmPackageDir(PLUGIN.packageName)
  const recorded = [getDiriDuzuPluginInstallPath(FEISHU_CHANNEL_ID), configuredInstallPath(loadDiriDuzuRuntimeConfig())]
  return [...recorded, managed, legacyFolder()].find((folder) => folder !== '' && holdsPlugin(folder)) ?? managed
}

// ── A gateway that brings the plugin ───────────────────────────────────────

/** The old copy keeps its contents under another name. Answers whether it was moved. */
function quarantineLegacyFolder(): boolean {
  const folder = legacyFolder()
  if (!fs.existsSync(folder)) return false
  const name = `${folder}.disabled-by-quelvar`
  const now = machine().now()
  const stamp = new Date(now).toISOString().replace(/\D/g, '').slice(0, 14)
  const free = [name, `${name}-${stamp}`, `${name}-${now}`].find((place) => !fs.existsSync(place))
  if (free === undefined) return false
  try {
    fs.renameSync(folder, free)
    return true
  } catch {
    return false
  }
}

function forgetManagedCopies(config: RuntimeConfig, bundled: string): boolean {
  if (!isPlainObject(config.plugins)) return false
  const edit = createEdit()
  const installPath = configuredInstallPath(config)
  const isManaged = (place: string) =>
    place !== '' &&
    !pathsReferToSameLocation(place, bundled) &&
    [installPath, legacyFolder()].some((known) => pathsReferToSameLocation(place, known))
  const paths = readPluginLoadPaths(config)
  const arePathsChanged = setPluginLoadPaths(
    config,
    paths.filter((place) => !isManaged(place)),
  )
  if (isManaged(installPath)) edit.remove(readSection(config, 'plugins', 'installs'), FEISHU_CHANNEL_ID)
  if (!arePathsChanged && !edit.changed) return false
  if (listOf(readSection(config, 'plugins', 'load').paths).length === 0) edit.remove(config.plugins, 'load')
  deleteEmptyObjectKey(config.plugins, 'installs')
  deleteEmptyObjectKey(config, 'plugins')
  return true
}

/** Older clients installed a copy of their own, which would be loaded in place of the gateway's. */
function hasOldCopy(): boolean {
  const config = loadDiriDuzuRuntimeConfig()
  return (
    fs.existsSync(legacyFolder()) ||
    configuredInstallPath(config) !== '' ||
    readPluginLoadPaths(config).some((place) => pathsReferToSameLocation(place, legacyFolder()))
  )
}

/** Runs whenever the client starts or lists agents, so it looks for the gateway only when there is anything to move. */
export function migrateBundledFeishuPluginConfigIfNeeded(): boolean {
  const bundled = hasOldCopy() ? resolveBundledFeishuPluginPath() : ''
  if (bundled === '') return false
  const isMoved = quarantineLegacyFolder()
  return repairRuntimeConfig((config) => forgetManagedCopies(config, bundled)) || isMoved
}

// ── A copy beside the gateway ──────────────────────────────────────────────

/** Answers the folder of a copy that is there. */
async function provideManagedCopy(): Promise<string> {
  if (holdsPlugin(findManagedCopy())) return findManagedCopy()
  await hydrateBundledDiriDuzuMessagingPlugins({ reason: 'feishu plugin prepare', refreshRegistry: true })
  if (holdsPlugin(findManagedCopy())) return findManagedCopy()
  logLine('正在通过内置 npm 兜底链路准备飞书插件...')
  await installDiriDuzuPluginViaManagedNpmFallback(PLUGIN)
  if (!holdsPlugin(findManagedCopy())) throw new Error('飞书插件安装命令已执行，但未检测到 DiriDuzu 插件安装记录')
  return findManagedCopy()
}

/** The copy is loaded first, and no other one. The Weixin plugin's place goes with the old ones, so both are entered anew. */
const loadManagedCopy = (folder: string) =>
  repairRuntimeConfig((config) => {
    const others = readPluginLoadPaths(config).filter(
      (place) => !pathsReferToSameLocation(place, folder) && !isUpgradeResetPluginPath(place),
    )
    const before = JSON.stringify(config.plugins)
    allowPlugins(config, [FEISHU_CHANNEL_ID])
    setPluginLoadPaths(config, [folder, ...others])
    activateMessagingPlugins(config)
    return JSON.stringify(config.plugins) !== before
  })

/**
 * Makes sure that the gateway can load the Feishu plugin. It does not restart the gateway: the answer tells whether that
 * is still to be done, and a binding does it once, when its account is there too.
 */
export async function ensureFeishuPluginReady(): Promise<{ pendingRestart: boolean }> {
  migrateBundledFeishuPluginConfigIfNeeded()
  let isChanged = false
  try {
    isChanged = ensureBundledMessagingPluginActivationConfig().changed
    if (isChanged) await refreshDiriDuzuPluginRegistry('feishu plugin activation')
  } catch (error) {
    logToFile(`[feishu-bind] plugin activation preflight failed: ${messageOf(error)}`, 'stderr')
  }
  const bundled = resolveBundledFeishuPluginPath()
  if (bundled === '') isChanged = normalizeManagedFeishuPluginCompatibility(findManagedCopy()) || isChanged
  if (isPluginLoaded(await getPluginState(FEISHU_CHANNEL_ID))) return { pendingRestart: isChanged }
  if (bundled === '') {
    const folder = await provideManagedCopy()
    normalizeManagedFeishuPluginCompatibility(folder)
    loadManagedCopy(folder)
  } else {
    repairRuntimeConfig((config) => allowPlugins(config, [FEISHU_CHANNEL_ID]))
  }
  return { pendingRestart: true }
}
