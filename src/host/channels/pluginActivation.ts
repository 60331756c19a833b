import fs from 'node:fs'
import path from 'node:path'
import { repairRuntimeConfig } from '../config/runtimeConfig.ts'
import { createEdit, readSection, textsOf, type RuntimeConfig } from '../config/values.ts'
import { pathsReferToSameLocation } from '../core/paths.ts'
import { deleteEmptyObjectKey } from '../core/stateFiles.ts'
import { isUpgradeResetPluginPath } from '../runtime/oneTimeCleanups.ts'
import { DIRIDUZU_BUNDLED_MESSAGING_PLUGINS, resolveManagedNpmPackageDir } from '../runtime/pluginInstallRegistry.ts'
import { PLUGIN_MANIFEST } from './managedPackages.ts'

/** Which messaging plugins the gateway may load, and from where. */

const listManagedPluginFolders = () =>
  DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.map(({ packageName }) => resolveManagedNpmPackageDir(packageName)).filter(
    (folder) => fs.existsSync(path.join(folder, PLUGIN_MANIFEST)),
  )

const sameTexts = (left: unknown, right: string[]) => JSON.stringify(textsOf(left)) === JSON.stringify(right)

/** Allows and enables a plugin in a configuration. Answers whether anything was missing. */
export function allowPlugins(config: RuntimeConfig, pluginIds: readonly string[]): boolean {
  const edit = createEdit()
  const plugins = edit.section(config, 'plugins')
  for (const id of pluginIds) edit.set(edit.section(plugins, 'entries', id), 'enabled', true)
  const allow = [...new Set([...textsOf(plugins.allow), ...pluginIds])]
  if (!Array.isArray(plugins.allow) || !sameTexts(plugins.allow, allow)) edit.set(plugins, 'allow', allow)
  return edit.changed
}

/** Puts these folders first among those from which plugins are loaded; an empty list disappears. */
export function setPluginLoadPaths(config: RuntimeConfig, paths: string[]): boolean {
  if (sameTexts(readSection(config, 'plugins', 'load').paths, paths)) return false
  const edit = createEdit()
  const plugins = edit.section(config, 'plugins')
  const load = edit.section(plugins, 'load')
  if (paths.length > 0) edit.set(load, 'paths', paths)
  else edit.remove(load, 'paths')
  deleteEmptyObjectKey(plugins, 'load')
  return true
}

export const readPluginLoadPaths = (config: RuntimeConfig): string[] =>
  textsOf(readSection(config, 'plugins', 'load').paths)

/** The managed folders first, then what others put there. Other places of the same plugins would be loaded in their stead. */
function listLoadPaths(config: RuntimeConfig, managed: string[]): string[] {
  const paths = [...managed]
  for (const place of readPluginLoadPaths(config)) {
    const isOldPlace = managed.length > 0 && isUpgradeResetPluginPath(place)
    if (!isOldPlace && !paths.some((known) => pathsReferToSameLocation(known, place))) paths.push(place)
  }
  return paths
}

/** Both plugins are allowed whether or not they are there yet; only those that are there are loaded. */
export function activateMessagingPlugins(config: RuntimeConfig): boolean {
  const isNewlyAllowed = allowPlugins(
    config,
    DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.map(({ id }) => id),
  )
  return setPluginLoadPaths(config, listLoadPaths(config, listManagedPluginFolders())) || isNewlyAllowed
}

export const ensureBundledMessagingPluginActivationConfig = (): { changed: boolean } => ({
  changed: repairRuntimeConfig(activateMessagingPlugins),
})
