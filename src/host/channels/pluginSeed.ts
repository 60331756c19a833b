import path from 'node:path'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { firstTextOf, memberOf, readSection, recordsOf, textOf, type JsonRecord } from '../config/values.ts'
import { DIRIDUZU_TARGET_VERSION } from '../config/versions.ts'
import { clientPaths, ensureBrimletHome, resolveBundledResourcePath } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import { machine } from '../core/machine.ts'
import { isPlainObject, readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import type { PluginHydration } from '../core/steps.ts'
import { logToFile } from '../gateway/fileLog.ts'
import { buildEnv } from '../runtime/environment.ts'
import {
  cleanupBundledMessagingLegacyPluginInstallRegistry, DIRIDUZU_BUNDLED_MESSAGING_PLUGINS, isManagedBundledMessagingPluginInstallRecord,
  PLUGIN_SEED_MANAGER, resolveManagedNpmPackageDir,
} from '../runtime/pluginInstallRegistry.ts'
import { normalizeManagedFeishuPluginCompatibility } from './feishuCompat.ts'
import { normalizeDiriDuzuManagedNpmManifest } from './managedManifest.ts'
import { copyNodeModulesContentsIntoManagedNpm, isSeededManagedPackageReady } from './managedPackages.ts'
import { ensureBundledMessagingPluginActivationConfig } from './pluginActivation.ts'
import { loadDiriDuzuPluginInstallRecordsModule, refreshDiriDuzuPluginRegistry } from './pluginRegistry.ts'

/** The messaging plugins come with the client: this puts them where the gateway loads them from, without a network. */

/** Raised when the edits of the Feishu plugin change: copies that were edited by an older client are edited anew. */
const FEISHU_PLUGIN_COMPATIBILITY_MIGRATION_VERSION = 'sdk-imports-v1'
const TRUSTED_SEEDED_OFFICIAL_PLUGIN_RECORD_MIGRATION_VERSION = 'sqlite-install-records-v1'
/** Plugins that the gateway takes for official only with an install record. */
const TRUSTED_SEEDED_OFFICIAL_PLUGIN_IDS = new Set(['feishu'])

const log = (text: string, type?: 'stderr') => logToFile(`[plugins] ${text}`, type)

// ── What comes with the client ─────────────────────────────────────────────

type SeedPlugin = { id: string; packageName: string; version: string; spec: string; packageJsonHash: string; manifestHash: string }
export type PluginSeed = { root: string; diriduzuVersion: string; plugins: SeedPlugin[]; dependencies: Record<string, string> }

const readSeedPlugin = (entry: JsonRecord): SeedPlugin => {
  const [id, packageName, version] = [textOf(entry.id), textOf(entry.packageName), textOf(entry.version)]
  return {
    id, packageName, version, spec: firstTextOf(entry.spec, `${packageName}@${version}`),
    packageJsonHash: textOf(entry.packageJsonHash), manifestHash: textOf(entry.manifestHash),
  }
}

/** None when the seed is missing, of another format, or without one of the plugins in the version that the client expects. */
export function readBundledDiriDuzuPluginSeedManifest(): PluginSeed | undefined {
  const file = resolveBundledResourcePath('diriduzu-plugin-seed', 'manifest.json')
  const manifest = readJsonFileSafe(file, null)
  if (!isPlainObject(manifest) || Number(manifest.formatVersion) !== 1) return undefined
  const plugins = recordsOf(manifest.plugins).map(readSeedPlugin)
  const isComplete = DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.every((wanted) => plugins.some((plugin) =>
    plugin.id === wanted.id && plugin.packageName === wanted.packageName && plugin.version === wanted.version))
  if (!isComplete) return undefined
  const dependencies = Object.fromEntries(Object.entries(readSection(manifest, 'dependencies')).map(([name, version]) => [name, textOf(version)]))
  return { root: path.dirname(file), diriduzuVersion: firstTextOf(manifest.diriduzuVersion, DIRIDUZU_TARGET_VERSION), plugins, dependencies }
}

/** Another text for every other set of plugin versions and contents. */
export function buildDiriDuzuPluginSeedFingerprint({ diriduzuVersion, plugins }: PluginSeed): string {
  const keys = plugins.map(({ id, packageName, version, packageJsonHash, manifestHash }) =>
    [id, packageName, version, packageJsonHash, manifestHash].join('@'))
  return `${diriduzuVersion}::${keys.sort().join('|')}`
}

const isPluginReady = ({ packageName, version, packageJsonHash, manifestHash }: SeedPlugin) =>
  isSeededManagedPackageReady(packageName, version, { packageJsonHash, manifestHash })

// ── Install records ────────────────────────────────────────────────────────

const SEEDED_PLUGIN_INSTALL_RECORD_COMPARABLE_KEYS = [
  'source', 'spec', 'installPath', 'version', 'resolvedName', 'resolvedVersion', 'resolvedSpec', 'managedBy',
]
const seededPluginInstallRecordMatches = (one: JsonRecord, other: unknown) =>
  SEEDED_PLUGIN_INSTALL_RECORD_COMPARABLE_KEYS.every((key) => textOf(one[key]) === textOf(memberOf(other, key)))

function buildSeededOfficialPluginInstallRecord({ packageName, version, spec }: SeedPlugin, existing: unknown): JsonRecord {
  return {
    ...(isPlainObject(existing) ? existing : {}),
    source: 'npm', spec, installPath: resolveManagedNpmPackageDir(packageName), version,
    resolvedName: packageName, resolvedVersion: version, resolvedSpec: spec,
    installedAt: firstTextOf(memberOf(existing, 'installedAt'), new Date(machine().now()).toISOString()),
    managedBy: PLUGIN_SEED_MANAGER,
  }
}

type RecordsOutcome = { changed: boolean; verified: boolean }

/** Tells the gateway that the trusted plugins were installed, and takes back what was told of one that is not there. */
export async function ensureSeededOfficialPluginInstallRecords(seed: PluginSeed): Promise<RecordsOutcome> {
  const trusted = seed.plugins.filter(({ id }) => TRUSTED_SEEDED_OFFICIAL_PLUGIN_IDS.has(id))
  if (trusted.length === 0) return { changed: false, verified: false }
  const { loadInstalledPluginIndexInstallRecords, writePersistedInstalledPluginIndexInstallRecords } = await loadDiriDuzuPluginInstallRecordsModule()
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
  const startedAt = machine().now()
  await writePersistedInstalledPluginIndexInstallRecords(records, { config: loadDiriDuzuRuntimeConfig(), env })
  log(`persisted trusted official seed metadata via sdk ids=${changedIds.join(',')} elapsedMs=${machine().now() - startedAt}`)
  return { changed: true, verified }
}

// ── One pass ───────────────────────────────────────────────────────────────

export type HydrationOptions = {
  reason?: string
  /** False leaves install records and the gateway's registry to the next pass. */
  refreshRegistry?: boolean
}
export type Hydration = PluginHydration & { registryRefreshed: boolean }

/**
 * Brings the managed packages, the configuration and the gateway's registry in line with the seed. When all is in line
 * already, only the state file is written. What a pass leaves undone is noted there for the next one.
 */
async function hydrate({ reason: givenReason = '', refreshRegistry = true }: HydrationOptions): Promise<Hydration> {
  const reason = givenReason.trim() || 'plugin seed'
  const seed = readBundledDiriDuzuPluginSeedManifest()
  if (!seed) return { available: false, hydrated: false, registryRefreshed: false }
  const { DIRIDUZU_PLUGIN_SEED_STATE_PATH } = clientPaths()
  const previous = readJsonFileSafe(DIRIDUZU_PLUGIN_SEED_STATE_PATH, {})
  const fingerprint = buildDiriDuzuPluginSeedFingerprint(seed)
  const isNewSeed = memberOf(previous, 'fingerprint') !== fingerprint

  const packageNames = DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.map(({ packageName }) => packageName)
  const ready = new Set(seed.plugins.filter(isPluginReady).map(({ packageName }) => packageName))
  // The gateway reaches the plugins through its load paths only, so they stay out of the manifest.
  const manifest = normalizeDiriDuzuManagedNpmManifest(seed.dependencies, { excludeDependencies: packageNames })
  let copiedPackages = 0
  const mustCopy = isNewSeed || packageNames.some((name) => !ready.has(name))
  if (mustCopy) {
    copiedPackages = await copyNodeModulesContentsIntoManagedNpm(path.join(seed.root, 'npm'), { skipPackageNames: ready })
    log(`hydrated bundled messaging plugin seed packages=${copiedPackages} skippedReady=${ready.size} reason=${reason}`)
  }
  const mustEditFeishu = mustCopy || memberOf(previous, 'feishuCompatibilityMigrationVersion') !== FEISHU_PLUGIN_COMPATIBILITY_MIGRATION_VERSION
  const feishuCompatibilityPatched = mustEditFeishu && normalizeManagedFeishuPluginCompatibility(resolveManagedNpmPackageDir('@diriduzu/feishu'))
  const { changed: legacyInstallRecordsChanged } = cleanupBundledMessagingLegacyPluginInstallRegistry()
  const { changed: activationConfigChanged } = ensureBundledMessagingPluginActivationConfig()
  const records = await syncTrustedRecords(seed, fingerprint, textOf(memberOf(previous, 'trustedOfficialInstallFingerprint')), refreshRegistry)

  const hydrated = copiedPackages > 0 || manifest.changed || legacyInstallRecordsChanged || records.installRecordsChanged
    || feishuCompatibilityPatched || activationConfigChanged
  const mustRefresh = hydrated || memberOf(previous, 'registryRefreshPending') === true
  // Writing the records brings the registry up to date too.
  const registryRefreshed = records.installRecordsChanged
    || (mustRefresh && refreshRegistry && await refreshDiriDuzuPluginRegistry(`bundled ${reason}`))
  ensureBrimletHome()
  writeJsonFileWithTrailingNewline(DIRIDUZU_PLUGIN_SEED_STATE_PATH, {
    fingerprint, diriduzuVersion: seed.diriduzuVersion, hydratedAt: machine().now(), npmRoot: manifest.npmRoot, copiedPackages,
    legacyInstallRecordsChanged, ...records,
    feishuCompatibilityPatched, feishuCompatibilityMigrationVersion: FEISHU_PLUGIN_COMPATIBILITY_MIGRATION_VERSION,
    activationConfigChanged, registryRefreshPending: mustRefresh && !registryRefreshed,
  })
  return { available: true, hydrated, registryRefreshed, activationConfigChanged }
}

type RecordsState = { installRecordsChanged: boolean; installRecordsError: string; trustedOfficialInstallFingerprint: string }

/** Runs once for each seed; what fails is tried again by the next pass that may refresh. */
async function syncTrustedRecords(seed: PluginSeed, fingerprint: string, known: string, isAllowed: boolean): Promise<RecordsState> {
  const target = `${TRUSTED_SEEDED_OFFICIAL_PLUGIN_RECORD_MIGRATION_VERSION}::${fingerprint}`
  const untouched = { installRecordsChanged: false, installRecordsError: '' }
  if (!isAllowed || known === target) return { ...untouched, trustedOfficialInstallFingerprint: known }
  try {
    const { changed, verified } = await ensureSeededOfficialPluginInstallRecords(seed)
    return { ...untouched, installRecordsChanged: changed, trustedOfficialInstallFingerprint: verified ? target : '' }
  } catch (error) {
    log(`trusted official seed metadata sync failed: ${messageOf(error)}`, 'stderr')
    return { ...untouched, installRecordsError: messageOf(error), trustedOfficialInstallFingerprint: '' }
  }
}

let runningPass: Promise<Hydration> | undefined

/** One pass at a time: whoever asks meanwhile gets the running pass's answer, whatever its options. */
export const hydrateBundledDiriDuzuMessagingPlugins = (options: HydrationOptions = {}): Promise<Hydration> =>
  runningPass ??= hydrate(options).finally(() => { runningPass = undefined })
