import path from 'node:path'
import { memberOf, textOf } from '../config/values.ts'
import { clientPaths, ensureBrimletHome } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import { machine } from '../core/machine.ts'
import { readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import type { PluginHydration } from '../core/laterSteps.ts'
import { logToFile } from '../gateway/fileLog.ts'
import {
  cleanupBundledMessagingLegacyPluginInstallRegistry,
  DIRIDUZU_BUNDLED_MESSAGING_PLUGINS,
  resolveManagedNpmPackageDir,
} from '../runtime/pluginInstallRegistry.ts'
import { normalizeManagedFeishuPluginCompatibility, pointToInstalledSdk } from './feishuCompat.ts'
import { normalizeDiriDuzuManagedNpmManifest } from './managedManifest.ts'
import { copyNodeModulesContentsIntoManagedNpm, isPackageWhole } from './managedPackages.ts'
import { ensureBundledMessagingPluginActivationConfig } from './pluginActivation.ts'
import { refreshDiriDuzuPluginRegistry } from './pluginRegistry.ts'
import { ensureSeededOfficialPluginInstallRecords } from './seedInstallRecords.ts'
import {
  buildDiriDuzuPluginSeedFingerprint,
  isPluginReady,
  readBundledDiriDuzuPluginSeedManifest,
  type PluginSeed,
} from './seedManifest.ts'

/** The messaging plugins come with the client: this puts them where the gateway loads them from, without a network. */

/** Raised when the edits of the Feishu plugin change: copies that were edited by an older client are edited anew. */
const FEISHU_PLUGIN_COMPATIBILITY_MIGRATION_VERSION = 'sdk-imports-v1'
const TRUSTED_SEEDED_OFFICIAL_PLUGIN_RECORD_MIGRATION_VERSION = 'sqlite-install-records-v1'

const log = (text: string, type?: 'stderr') => logToFile(`[plugins] ${text}`, type)

type HydrationOptions = {
  reason?: string
  /** False leaves install records and the gateway's registry to the next pass. */
  refreshRegistry?: boolean
}
type Hydration = PluginHydration & { registryRefreshed: boolean }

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
  const isWhole = (name: string) =>
    isPackageWhole(path.join(seed.root, 'npm', 'node_modules', name), name, pointToInstalledSdk)
  const ready = new Set(
    [
      ...seed.plugins.filter(isPluginReady).map(({ packageName }) => packageName),
      ...Object.keys(seed.dependencies),
    ].filter(isWhole),
  )
  // The gateway reaches the plugins through its load paths only, so they stay out of the manifest.
  const manifest = normalizeDiriDuzuManagedNpmManifest(seed.dependencies, { excludeDependencies: packageNames })
  let copiedPackages = 0
  const mustCopy = isNewSeed || [...packageNames, ...Object.keys(seed.dependencies)].some((name) => !ready.has(name))
  if (mustCopy) {
    // The plugins count as ready before everything is done. A pass that is cut off begins anew without this mark.
    if (!isNewSeed)
      writeJsonFileWithTrailingNewline(DIRIDUZU_PLUGIN_SEED_STATE_PATH, { ...(previous as object), fingerprint: '' })
    copiedPackages = await copyNodeModulesContentsIntoManagedNpm(path.join(seed.root, 'npm'), {
      skipPackageNames: ready,
    })
    log(`hydrated bundled messaging plugin seed packages=${copiedPackages} skippedReady=${ready.size} reason=${reason}`)
  }
  const mustEditFeishu =
    mustCopy ||
    memberOf(previous, 'feishuCompatibilityMigrationVersion') !== FEISHU_PLUGIN_COMPATIBILITY_MIGRATION_VERSION
  const feishuCompatibilityPatched =
    mustEditFeishu && normalizeManagedFeishuPluginCompatibility(resolveManagedNpmPackageDir('@diriduzu/feishu'))
  const { changed: legacyInstallRecordsChanged } = cleanupBundledMessagingLegacyPluginInstallRegistry()
  const { changed: activationConfigChanged } = ensureBundledMessagingPluginActivationConfig()
  const records = await syncTrustedRecords(
    seed,
    fingerprint,
    textOf(memberOf(previous, 'trustedOfficialInstallFingerprint')),
    refreshRegistry,
  )

  const hydrated =
    copiedPackages > 0 ||
    manifest.changed ||
    legacyInstallRecordsChanged ||
    records.installRecordsChanged ||
    feishuCompatibilityPatched ||
    activationConfigChanged
  const mustRefresh = hydrated || memberOf(previous, 'registryRefreshPending') === true
  // Writing the records brings the registry up to date too.
  const registryRefreshed =
    records.installRecordsChanged ||
    (mustRefresh && refreshRegistry && (await refreshDiriDuzuPluginRegistry(`bundled ${reason}`)))
  ensureBrimletHome()
  writeJsonFileWithTrailingNewline(DIRIDUZU_PLUGIN_SEED_STATE_PATH, {
    fingerprint,
    diriduzuVersion: seed.diriduzuVersion,
    hydratedAt: machine().now(),
    npmRoot: manifest.npmRoot,
    copiedPackages,
    legacyInstallRecordsChanged,
    ...records,
    feishuCompatibilityPatched,
    feishuCompatibilityMigrationVersion: FEISHU_PLUGIN_COMPATIBILITY_MIGRATION_VERSION,
    activationConfigChanged,
    registryRefreshPending: mustRefresh && !registryRefreshed,
  })
  return { available: true, hydrated, registryRefreshed, activationConfigChanged }
}

type RecordsState = {
  installRecordsChanged: boolean
  installRecordsError: string
  trustedOfficialInstallFingerprint: string
}

/** Runs once for each seed; what fails is tried again by the next pass that may refresh. */
async function syncTrustedRecords(
  seed: PluginSeed,
  fingerprint: string,
  known: string,
  isAllowed: boolean,
): Promise<RecordsState> {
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
  (runningPass ??= hydrate(options).finally(() => {
    runningPass = undefined
  }))
