import fs from 'node:fs'
import path from 'node:path'
import { firstTextOf, listOf, memberOf, textOf, type JsonRecord } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { pathsReferToSameLocation } from '../core/paths.ts'
import { isPlainObject, readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'

/** The messaging plugins that come with the client. */
export const DIRIDUZU_BUNDLED_MESSAGING_PLUGINS = [
  { id: 'feishu', packageName: '@diriduzu/feishu', version: '2026.6.1' },
  { id: 'diriduzu-weixin', packageName: '@tencent-weixin/diriduzu-weixin', version: '2.4.4' },
].map((plugin) => ({ ...plugin, spec: `${plugin.packageName}@${plugin.version}` }))

/** Marks the install records that the client wrote itself. */
export const PLUGIN_SEED_MANAGER = 'quelvar-plugin-seed'

export const resolveManagedNpmPackageDir = (packageName: string) =>
  path.join(clientPaths().DIRIDUZU_NPM_MODULES_DIR, ...packageName.split('/'))

/** The gateway's own list of installed plugins; a file that cannot be read counts as empty. */
function readDiriDuzuPluginInstallRegistry(): JsonRecord {
  const registry = readJsonFileSafe(clientPaths().DIRIDUZU_PLUGIN_INSTALLS_PATH, {})
  return isPlainObject(registry) ? registry : {}
}

function getDiriDuzuPluginInstallRecord(pluginId: string): JsonRecord | null {
  const record = memberOf(readDiriDuzuPluginInstallRegistry().installRecords, pluginId)
  return isPlainObject(record) ? record : null
}

export const getDiriDuzuPluginInstallPath = (pluginId: string) =>
  textOf(getDiriDuzuPluginInstallRecord(pluginId)?.installPath)

/** Whether the client itself made this record; what the user installed is not the client's to remove. */
export function isManagedBundledMessagingPluginInstallRecord(pluginId: string, record: unknown): boolean {
  const plugin = DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.find(({ id }) => id === pluginId)
  if (!plugin || !isPlainObject(record)) return false
  const installPath = firstTextOf(record.installPath, record.path)
  return (
    record.managedBy === PLUGIN_SEED_MANAGER ||
    (installPath === ''
      ? firstTextOf(record.spec, record.resolvedSpec) === plugin.spec &&
        firstTextOf(record.resolvedName, record.packageName) === plugin.packageName
      : pathsReferToSameLocation(installPath, resolveManagedNpmPackageDir(plugin.packageName)))
  )
}

const holdsKeys = (section: unknown) => isPlainObject(section) && Object.keys(section).length > 0

const shouldDeleteLegacyPluginInstallRegistry = (registry: unknown): boolean =>
  !['installRecords', 'records'].some((key) => holdsKeys(memberOf(registry, key))) &&
  !['plugins', 'diagnostics'].some((key) => listOf(memberOf(registry, key)).length > 0)

/** Takes the client's own records out of the gateway's list, and the list away when nothing else stands in it. */
export function cleanupBundledMessagingLegacyPluginInstallRegistry(): {
  changed: boolean
  removedCount: number
  deleted: boolean
} {
  const { DIRIDUZU_PLUGIN_INSTALLS_PATH } = clientPaths()
  const registry = readDiriDuzuPluginInstallRegistry()
  let removedCount = 0
  for (const section of [registry.installRecords, registry.records].filter(isPlainObject)) {
    for (const [id, record] of Object.entries(section)) {
      if (!isManagedBundledMessagingPluginInstallRecord(id, record)) continue
      delete section[id]
      removedCount += 1
    }
  }
  if (removedCount === 0) return { changed: false, removedCount, deleted: false }
  const deleted = shouldDeleteLegacyPluginInstallRegistry(registry)
  if (deleted) fs.rmSync(DIRIDUZU_PLUGIN_INSTALLS_PATH)
  else writeJsonFileWithTrailingNewline(DIRIDUZU_PLUGIN_INSTALLS_PATH, registry)
  return { changed: true, removedCount, deleted }
}
