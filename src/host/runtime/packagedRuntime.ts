import fs from 'node:fs'
import path from 'node:path'
import { clientPaths, resolveBundledResourcePath } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { shellIfAny } from '../core/shellAccess.ts'
import { isPlainObject, readJsonFileSafe } from '../core/stateFiles.ts'
import { resolveEmbeddedNodeCommandSync } from './scriptRuntimeScan.ts'
import {
  DIRIDUZU_TARGET_VERSION,
  diriDuzuVersionMatchesTarget,
  parseDiriDuzuVersion,
  parseNodeVersion,
  type DiriDuzuVersion,
  type NodeVersion,
} from '../config/versions.ts'
import { resolveDiriDuzuCliEntryFromPackageRoot } from './gatewayPackage.ts'

/** Modules of the plugin SDK without which a gateway package is incomplete. */
const DIRIDUZU_REQUIRED_PLUGIN_SDK_FILES = ['channel-entry-contract']

export type EmbeddedNodeRuntimeInfo = { command: string; raw: string; version: NodeVersion }

/** An installed gateway: a folder whose `node_modules/diriduzu` is the package. */
export type DiriDuzuRuntimeInfo = {
  runtimeRoot: string
  nodeModulesPath: string
  packageRoot: string
  packageJsonPath: string
  cliPath: string
  /** The version as the package writes it; it may carry a prefix or suffix. */
  raw: string
  version: DiriDuzuVersion
  runtimeSource?: 'managed' | 'bundled'
  descriptor?: BundledRuntimeDescriptor
}

type ManifestEntry = {
  platform: string
  arch: string
  version: string
  directory: string
  archive: string
  extractor: string
  sha256: string
  sourceLabel: string
}

/** The gateway that ships with the client: a tree to run in place, or an archive to install. `extractorPath` is 7-Zip's, if that ships too. */
export type BundledRuntimeDescriptor = ManifestEntry & { extractorPath: string } & (
    | { sourceType: 'directory'; sourceRoot: string }
    | { sourceType: 'archive'; archivePath: string }
  )

type LookupOptions = { allowAnyVersion?: boolean }

/** The client's own executable, run as a plain script runtime. */
export function getEmbeddedNodeRuntimeInfoSync(): EmbeddedNodeRuntimeInfo | null {
  const raw = `v${(shellIfAny()?.scriptRuntime.version || process.versions.node).replace(/^v/, '')}`
  const version = parseNodeVersion(raw)
  return version && { command: resolveEmbeddedNodeCommandSync(), raw, version }
}

export function inspectDiriDuzuRuntimeRootSync(
  root: string,
  { allowAnyVersion = false }: LookupOptions = {},
): DiriDuzuRuntimeInfo | null {
  const runtimeRoot = root.trim()
  if (runtimeRoot === '') return null
  const nodeModulesPath = path.join(runtimeRoot, 'node_modules')
  const packageRoot = path.join(nodeModulesPath, 'diriduzu')
  const packageJsonPath = path.join(packageRoot, 'package.json')
  const content = readJsonFileSafe(packageJsonPath, null)
  const raw = isPlainObject(content) && typeof content.version === 'string' ? content.version.trim() : ''
  const version = parseDiriDuzuVersion(raw)
  if (!version || !(allowAnyVersion || diriDuzuVersionMatchesTarget(version))) return null
  const cliPath = resolveDiriDuzuCliEntryFromPackageRoot(packageRoot)
  const hasSdk = DIRIDUZU_REQUIRED_PLUGIN_SDK_FILES.every((name) =>
    fs.existsSync(path.join(packageRoot, 'dist', 'plugin-sdk', `${name}.js`)),
  )
  return cliPath !== '' && hasSdk
    ? { runtimeRoot, nodeModulesPath, packageRoot, packageJsonPath, cliPath, raw, version }
    : null
}

export const resolveManagedDiriDuzuRuntimeInfoSync = (options: LookupOptions = {}) =>
  inspectDiriDuzuRuntimeRootSync(clientPaths().BRIMLET_NODE_RUNTIME_HOME, options)

// ── What ships with the client ─────────────────────────────────────────────

const resolveBundledDiriDuzuRuntimeManifestPath = () => resolveBundledResourcePath('diriduzu-runtime', 'manifest.json')

function loadBundledDiriDuzuRuntimeManifestSync(): { runtimes: unknown[] } | null {
  const manifest = readJsonFileSafe(resolveBundledDiriDuzuRuntimeManifestPath(), null)
  return isPlainObject(manifest) && Array.isArray(manifest.runtimes)
    ? { ...manifest, runtimes: manifest.runtimes }
    : null
}

function readManifestEntry(entry: unknown): ManifestEntry | null {
  if (!isPlainObject(entry)) return null
  const text = (...names: string[]) =>
    names
      .map((name) => entry[name])
      .map((value) => (typeof value === 'string' ? value.trim() : ''))
      .find(Boolean) ?? ''
  return {
    platform: text('platform'),
    arch: text('arch'),
    version: text('version'),
    directory: text('directory', 'runtimeDir'),
    archive: text('archive'),
    extractor: text('extractor'),
    sha256: text('sha256'),
    sourceLabel: text('sourceLabel', 'source'),
  }
}

/** The first entry for this machine decides, even when its files are missing. */
export function resolveBundledDiriDuzuRuntimeDescriptorSync(
  options: LookupOptions & { platform?: string; arch?: string } = {},
): BundledRuntimeDescriptor | null {
  const { platform = machine().platform, arch = machine().arch } = options
  const entry = loadBundledDiriDuzuRuntimeManifestSync()
    ?.runtimes.map(readManifestEntry)
    .find(
      (candidate) =>
        candidate?.platform === platform && candidate.arch === arch && candidate.version === DIRIDUZU_TARGET_VERSION,
    )
  if (!entry) return null

  const resources = path.dirname(resolveBundledDiriDuzuRuntimeManifestPath())
  const segmentsOf = (relative: string) => relative.split('/').filter((segment) => segment !== '')
  const archive = segmentsOf(entry.archive)
  const extractor = segmentsOf(entry.extractor)
  const extractorPath = extractor.length > 0 ? path.join(resources, ...extractor) : ''
  const trees = [
    { segments: segmentsOf(entry.directory), sourceLabel: 'bundled-runtime' },
    {
      segments: archive.length > 1 ? [...archive.slice(0, -1), 'runtime'] : [],
      sourceLabel: 'bundled-runtime-extracted',
    },
  ]
  for (const { segments, sourceLabel } of trees) {
    const sourceRoot = path.join(resources, ...segments)
    if (segments.length > 0 && inspectDiriDuzuRuntimeRootSync(sourceRoot, options))
      return { ...entry, extractorPath, sourceType: 'directory', sourceLabel, sourceRoot }
  }
  const archivePath = path.join(resources, ...archive)
  if (archive.length === 0 || !fs.existsSync(archivePath)) return null
  return { ...entry, extractorPath, sourceType: 'archive', archivePath }
}

/** An archive is no usable runtime by itself; only an unpacked tree is. */
function resolveBundledDiriDuzuRuntimeInfoSync(
  options: LookupOptions & { platform?: string; arch?: string } = {},
): DiriDuzuRuntimeInfo | null {
  const descriptor = resolveBundledDiriDuzuRuntimeDescriptorSync(options)
  if (descriptor?.sourceType !== 'directory') return null
  const info = inspectDiriDuzuRuntimeRootSync(descriptor.sourceRoot, options)
  return info && { ...info, runtimeSource: 'bundled', descriptor }
}

// ── The runtime in use ─────────────────────────────────────────────────────

/** The managed copy, else the packaged tree. Without options only the target version counts. */
export function resolveEffectiveDiriDuzuRuntimeInfoSync(
  options: LookupOptions & { platform?: string; arch?: string } = {},
): DiriDuzuRuntimeInfo | null {
  const managed = resolveManagedDiriDuzuRuntimeInfoSync(options)
  return managed ? { ...managed, runtimeSource: 'managed' } : resolveBundledDiriDuzuRuntimeInfoSync(options)
}

export function describeEffectiveDiriDuzuRuntimeSource(info: DiriDuzuRuntimeInfo | null): string {
  if (info?.runtimeSource === 'managed') return '托管 DiriDuzu runtime'
  if (info?.runtimeSource !== 'bundled') return 'DiriDuzu runtime'
  return info.descriptor?.sourceLabel === 'bundled-runtime-extracted'
    ? '安装目录已解压 DiriDuzu runtime'
    : '包内 DiriDuzu runtime'
}
