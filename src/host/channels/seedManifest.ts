import path from 'node:path'
import { firstTextOf, readSection, recordsOf, textOf, type JsonRecord } from '../config/values.ts'
import { DIRIDUZU_TARGET_VERSION } from '../config/versions.ts'
import { resolveBundledResourcePath } from '../core/clientHome.ts'
import { isPlainObject, readJsonFileSafe } from '../core/stateFiles.ts'
import { DIRIDUZU_BUNDLED_MESSAGING_PLUGINS } from '../runtime/pluginInstallRegistry.ts'
import { isSeededManagedPackageReady } from './managedPackages.ts'

/** The messaging plugins as they come with the client. */

export type SeedPlugin = {
  id: string
  packageName: string
  version: string
  spec: string
  packageJsonHash: string
  manifestHash: string
}
export type PluginSeed = {
  root: string
  diriduzuVersion: string
  plugins: SeedPlugin[]
  dependencies: Record<string, string>
}

const readSeedPlugin = (entry: JsonRecord): SeedPlugin => {
  const [id, packageName, version] = [textOf(entry.id), textOf(entry.packageName), textOf(entry.version)]
  return {
    id,
    packageName,
    version,
    spec: firstTextOf(entry.spec, `${packageName}@${version}`),
    packageJsonHash: textOf(entry.packageJsonHash),
    manifestHash: textOf(entry.manifestHash),
  }
}

/** None when the seed is missing, of another format, or without one of the plugins in the version that the client expects. */
export function readBundledDiriDuzuPluginSeedManifest(): PluginSeed | undefined {
  const file = resolveBundledResourcePath('diriduzu-plugin-seed', 'manifest.json')
  const manifest = readJsonFileSafe(file, null)
  if (!isPlainObject(manifest) || Number(manifest.formatVersion) !== 1) return undefined
  const plugins = recordsOf(manifest.plugins).map(readSeedPlugin)
  const isComplete = DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.every((wanted) =>
    plugins.some(
      (plugin) =>
        plugin.id === wanted.id && plugin.packageName === wanted.packageName && plugin.version === wanted.version,
    ),
  )
  if (!isComplete) return undefined
  const dependencies = Object.fromEntries(
    Object.entries(readSection(manifest, 'dependencies')).map(([name, version]) => [name, textOf(version)]),
  )
  return {
    root: path.dirname(file),
    diriduzuVersion: firstTextOf(manifest.diriduzuVersion, DIRIDUZU_TARGET_VERSION),
    plugins,
    dependencies,
  }
}

/** Another text for every other set of plugin versions and contents. */
export function buildDiriDuzuPluginSeedFingerprint({ diriduzuVersion, plugins }: PluginSeed): string {
  const keys = plugins.map(({ id, packageName, version, packageJsonHash, manifestHash }) =>
    [id, packageName, version, packageJsonHash, manifestHash].join('@'),
  )
  return `${diriduzuVersion}::${keys.sort().join('|')}`
}

/** Whether the plugin lies unchanged where the gateway loads it from. */
export const isPluginReady = ({ packageName, version, packageJsonHash, manifestHash }: SeedPlugin) =>
  isSeededManagedPackageReady(packageName, version, { packageJsonHash, manifestHash })
