/*
 * Repairs the `package.json` that lies beside the managed `node_modules` folder. The file is read,
 * a cleaned copy is built from it, and the copy is written back if its JSON text differs. Within
 * the copy the dependencies are settled first and the overrides last, because an override such as
 * `$axios` takes its version from the cleaned dependencies.
 */
import path from 'node:path'
import { listOf, memberOf, recordEntriesOf, textOf, textsOf, type JsonRecord } from '../config/values.ts'
import { clientPaths, ensureDirSync } from '../core/clientHome.ts'
import {
  cloneJsonObject,
  deleteEmptyObjectKey,
  isPlainObject,
  readJsonForUpdate,
  writeJsonFileWithTrailingNewline,
} from '../core/stateFiles.ts'
import { cleanupManagedNpmTransientArtifacts } from './managedPackages.ts'

/** What an override stands for when it refers to a package that is no dependency any more. */
const DIRIDUZU_MANAGED_NPM_OVERRIDE_FALLBACKS = new Map([
  ['@aws-sdk/client-bedrock-runtime', '3.1042.0'],
  ['axios', '1.16.0'],
  ['follow-redirects', '1.16.0'],
  ['node-domexception', 'npm:@nolyfill/domexception@1.0.28'],
  ['uuid', '14.0.0'],
])

/**
 * Matches a spec that names no usable place: `file:` or `link:` with nothing behind it, anything
 * that starts with `workspace:`, and an empty one. `file:../x` does not match.
 */
const isUnsafeManagedNpmSpec = (spec: unknown) => /^(?:(?:file|link):\s*$|workspace:|$)/i.test(textOf(spec))
/** Leftovers of broken installs, and the gateway itself, which must not be installed a second time. */
const shouldRemoveManagedNpmDependencyEntry = (name: string, spec: unknown) =>
  ['', 'undefined', 'null', 'diriduzu'].includes(name.trim()) || isUnsafeManagedNpmSpec(spec)

/**
 * Builds a new object and leaves the section as it was, so a caller can still compare the two.
 */
const withoutEntries = (section: JsonRecord, isDropped: (name: string, spec: unknown) => boolean): JsonRecord =>
  Object.fromEntries(Object.entries(section).filter(([name, spec]) => !isDropped(name, spec)))

/**
 * `$axios` gives `axios`. Plain versions and nested override objects give undefined, which later
 * means that they are kept as they are.
 */
const referenceOf = (value: unknown) =>
  typeof value === 'string' && value.startsWith('$') ? value.slice(1).trim() : undefined

/**
 * Changes the manifest in place and expects `dependencies` to be final.
 */
function resolveOverrides(manifest: JsonRecord, dependencies: JsonRecord): void {
  const { overrides } = manifest
  // With no reference among the top-level values nothing is touched, not even an empty
  // `overrides`.
  if (!isPlainObject(overrides) || !Object.values(overrides).some((value) => referenceOf(value) !== undefined)) return
  const resolved = Object.entries(overrides).map(([name, value]) => {
    const reference = referenceOf(value)
    // The dependency's own spec wins over the fallback table. With `kept: '^2'` among the
    // dependencies `$kept` becomes `^2`; `$axios` without such a dependency becomes `1.16.0`. A
    // name that neither knows becomes undefined and is dropped below.
    return [
      name,
      reference === undefined
        ? value
        : (memberOf(dependencies, reference) ?? DIRIDUZU_MANAGED_NPM_OVERRIDE_FALLBACKS.get(reference)),
    ] as const
  })
  manifest.overrides = Object.fromEntries(resolved.filter(([, value]) => value !== undefined))
  const { diriduzu } = manifest
  if (isPlainObject(diriduzu) && Array.isArray(diriduzu.managedOverrides)) {
    // Names whose override has just been dropped must leave this list too.
    diriduzu.managedOverrides = textsOf(diriduzu.managedOverrides).filter((name) =>
      Object.hasOwn(manifest.overrides as JsonRecord, name),
    )
    if (listOf(diriduzu.managedOverrides).length === 0) delete diriduzu.managedOverrides
    deleteEmptyObjectKey(manifest, 'diriduzu')
  }
  // Has to come last: the filter above still looks names up in `manifest.overrides`.
  deleteEmptyObjectKey(manifest, 'overrides')
}

/** The manifest as a package manager can work with it. A sound one comes out as it went in. */
function normalizeManagedManifest(
  source: JsonRecord,
  extraDependencies: Record<string, string>,
  excluded: readonly string[],
): JsonRecord {
  // Works on a clone, since the caller compares the result with the source.
  const manifest: JsonRecord = { ...cloneJsonObject(source), private: true }
  delete manifest.workspaces
  const isExcluded = (name: string) => excluded.includes(name)
  const dependencies = withoutEntries(
    isPlainObject(manifest.dependencies) ? manifest.dependencies : {},
    (name, spec) => isExcluded(name) || shouldRemoveManagedNpmDependencyEntry(name, spec),
  )
  // Added after the filter, so a version given here replaces the one in the file. Blank names or
  // versions are skipped, and an excluded name cannot come back this way.
  for (const [name, version] of Object.entries(extraDependencies).map(
    ([name, version]) => [name.trim(), version.trim()] as const,
  )) {
    if (name !== '' && version !== '' && !isExcluded(name)) dependencies[name] = version
  }
  // Set even when the file had no such section, so a manifest without `dependencies` counts as
  // changed.
  manifest.dependencies = dependencies
  for (const [key, section] of recordEntriesOf(manifest)) {
    if (!['optionalDependencies', 'devDependencies', 'peerDependencies'].includes(key)) continue
    const kept = withoutEntries(section, shouldRemoveManagedNpmDependencyEntry)
    // Entries are dropped but never altered, so equal counts mean an equal section. Exclusions do
    // not apply to these sections.
    if (Object.keys(kept).length === Object.keys(section).length) continue
    manifest[key] = kept
    deleteEmptyObjectKey(manifest, key)
  }
  resolveOverrides(manifest, dependencies)
  return manifest
}

/** Puts the manifest of the managed packages right, and takes away what package managers leave beside it. */
export function normalizeDiriDuzuManagedNpmManifest(
  extraDependencies: Record<string, string> = {},
  options: { excludeDependencies?: readonly string[] } = {},
): { changed: boolean; manifestPath: string; npmRoot: string } {
  const npmRoot = path.dirname(clientPaths().DIRIDUZU_NPM_MODULES_DIR)
  const manifestPath = path.join(npmRoot, 'package.json')
  ensureDirSync(npmRoot)
  const manifest = readJsonForUpdate(manifestPath)
  const normalized = normalizeManagedManifest(manifest, extraDependencies, textsOf(options.excludeDependencies))
  // The comparison sees key order as well. A second run over its own result gives the same text
  // and writes nothing.
  const changed = JSON.stringify(normalized) !== JSON.stringify(manifest)
  if (changed) writeJsonFileWithTrailingNewline(manifestPath, normalized)
  // Runs even when the manifest was fine, since lock files can turn up without any change to it.
  cleanupManagedNpmTransientArtifacts(npmRoot)
  return { changed, manifestPath, npmRoot }
}
