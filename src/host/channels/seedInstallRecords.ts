import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { firstTextOf, memberOf, textOf, type JsonRecord } from '../config/values.ts'
import { machine } from '../core/machine.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { logToFile } from '../gateway/fileLog.ts'
import { buildEnv } from '../runtime/environment.ts'
import {
  isManagedBundledMessagingPluginInstallRecord,
  PLUGIN_SEED_MANAGER,
  resolveManagedNpmPackageDir,
} from '../runtime/pluginInstallRegistry.ts'
import { loadDiriDuzuPluginInstallRecordsModule } from './pluginRegistry.ts'
import { isPluginReady, type PluginSeed, type SeedPlugin } from './seedManifest.ts'

/** Plugins that the gateway takes for official only with an install record. */
const TRUSTED_SEEDED_OFFICIAL_PLUGIN_IDS = new Set(['feishu'])

const SEEDED_PLUGIN_INSTALL_RECORD_COMPARABLE_KEYS = [
  'source',
  'spec',
  'installPath',
  'version',
  'resolvedName',
  'resolvedVersion',
  'resolvedSpec',
  'managedBy',
]
const seededPluginInstallRecordMatches = (one: JsonRecord, other: unknown) =>
  SEEDED_PLUGIN_INSTALL_RECORD_COMPARABLE_KEYS.every((key) => textOf(one[key]) === textOf(memberOf(other, key)))

function buildSeededOfficialPluginInstallRecord(
  { packageName, version, spec }: SeedPlugin,
  existing: unknown,
): JsonRecord {
  return {
    ...(isPlainObject(existing) ? existing : {}),
    source: 'npm',
    spec,
    installPath: resolveManagedNpmPackageDir(packageName),
    version,
    resolvedName: packageName,
    resolvedVersion: version,
    resolvedSpec: spec,
    installedAt: firstTextOf(memberOf(existing, 'installedAt'), new Date(machine().now()).toISOString()),
    managedBy: PLUGIN_SEED_MANAGER,
  }
}

type RecordsOutcome = { changed: boolean; verified: boolean }

/** Tells the gateway that the trusted plugins were installed, and takes back what was told of one that is not there. */
export async function ensureSeededOfficialPluginInstallRecords(seed: PluginSeed): Promise<RecordsOutcome> {
  const trusted = seed.plugins.filter(({ id }) => TRUSTED_SEEDED_OFFICIAL_PLUGIN_IDS.has(id))
  if (trusted.length === 0) return { changed: false, verified: false }
  const { loadInstalledPluginIndexInstallRecords, writePersistedInstalledPluginIndexInstallRecords } =
    await loadDiriDuzuPluginInstallRecordsModule()
  const env = buildEnv()
  const stored = await loadInstalledPluginIndexInstallRecords({ env })
  const records: JsonRecord = isPlainObject(stored) ? { ...stored } : {}
  const changedIds: string[] = []
  let verified = true
  for (const plugin of trusted) {
    const current = memberOf(records, plugin.id)
    if (isPluginReady(plugin)) {
      const record = buildSeededOfficialPluginInstallRecord(plugin, current)
      if (seededPluginInstallRecordMatches(record, current)) continue
      records[plugin.id] = record
    } else {
      verified = false
      if (!isManagedBundledMessagingPluginInstallRecord(plugin.id, current)) continue
      delete records[plugin.id]
    }
    changedIds.push(plugin.id)
  }
  if (changedIds.length === 0) return { changed: false, verified }
  const startedAt = machine().steadyNow()
  await writePersistedInstalledPluginIndexInstallRecords(records, { config: loadDiriDuzuRuntimeConfig(), env })
  logToFile(
    `[plugins] persisted trusted official seed metadata via sdk ids=${changedIds.join(',')} elapsedMs=${machine().steadyNow() - startedAt}`,
  )
  return { changed: true, verified }
}
