import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { listOf, readSection, textOf } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import { patiently } from '../core/heldFiles.ts'
import { isWindows } from '../core/machine.ts'
import { removeTree } from '../core/removeTree.ts'
import { isPlainObject, readJsonFileSafe } from '../core/stateFiles.ts'
import { DIRIDUZU_BUNDLED_MESSAGING_PLUGINS, resolveManagedNpmPackageDir } from '../runtime/pluginInstallRegistry.ts'

/** The folder in the client's home from which the gateway loads the messaging plugins, and what lies in it. */

export const PLUGIN_MANIFEST = 'diriduzu.plugin.json'
const FEISHU_PACKAGE = '@diriduzu/feishu'

const isBundledMessagingPluginPackageName = (name: string) =>
  DIRIDUZU_BUNDLED_MESSAGING_PLUGINS.some(({ packageName }) => packageName === name.trim())

// ── Leftovers ──────────────────────────────────────────────────────────────

const TRANSIENT_ARTIFACTS = [
  'package-lock.json',
  'npm-shrinkwrap.json',
  'yarn.lock',
  'pnpm-lock.yaml',
  ...['.package-lock.json', '.bin', 'diriduzu'].map((name) => path.join('node_modules', name)),
]

/** Lock files would pin what the client replaces, and a second gateway would be found before the real one. */
export function cleanupManagedNpmTransientArtifacts(
  npmRoot = path.dirname(clientPaths().DIRIDUZU_NPM_MODULES_DIR),
): number {
  return TRANSIENT_ARTIFACTS.map((name) => path.join(npmRoot, name)).filter((place) => {
    try {
      if (fs.lstatSync(place, { throwIfNoEntry: false }) === undefined) return false
      fs.rmSync(place, { recursive: true })
      return true
    } catch {
      return false
    }
  }).length
}

// ── What a package says of itself ──────────────────────────────────────────

/** SHA-256 of a file; empty when there is none to read. */
export function hashFileIfExists(file: string): string {
  try {
    return createHash('sha256').update(fs.readFileSync(file)).digest('hex')
  } catch {
    return ''
  }
}

const readManifest = (folder: string) => {
  const manifest = readJsonFileSafe(path.join(folder, 'package.json'), {})
  return isPlainObject(manifest) ? manifest : {}
}

const normalizeManagedPackageRelativeEntry = (entry: unknown) =>
  textOf(entry)
    .replaceAll('\\', '/')
    .replace(/^\.\/+/, '')
const leadsOut = (entry: string) => entry.includes('\0') || /^(?:\/|\.\.\/|[a-z]:\/)/i.test(entry)

/** The files that the gateway loads. What would lie outside the package is none of them. */
export function listManagedPackageRuntimeEntries(folder: string): string[] {
  const { runtimeExtensions, runtimeSetupEntry } = readSection(readManifest(folder), 'diriduzu')
  const entries = [...listOf(runtimeExtensions), runtimeSetupEntry].map(normalizeManagedPackageRelativeEntry)
  return [...new Set(entries.filter((entry) => entry !== '' && !leadsOut(entry)))]
}

const hasManagedPackageRuntimeEntries = (folder: string): boolean =>
  listManagedPackageRuntimeEntries(folder).every(
    (entry) => entry === '' || fs.statSync(path.join(folder, entry), { throwIfNoEntry: false })?.isFile() === true,
  )

type PackageHashes = { packageJsonHash?: string; manifestHash?: string }

/** On Windows the client takes the skills out of the Feishu plugin's manifest, so that file may differ there. */
const mayManifestDiffer = (packageName: string) => isWindows() && packageName === FEISHU_PACKAGE

export function isSeededManagedPackageReady(packageName: string, version: string, hashes: PackageHashes = {}): boolean {
  const folder = resolveManagedNpmPackageDir(packageName)
  const manifest = path.join(folder, PLUGIN_MANIFEST)
  const found = textOf(readManifest(folder).version)
  return (
    found !== '' &&
    found === version.trim() &&
    (!hashes.packageJsonHash || hashFileIfExists(path.join(folder, 'package.json')) === hashes.packageJsonHash) &&
    hasManagedPackageRuntimeEntries(folder) &&
    (!hashes.manifestHash ||
      (fs.existsSync(manifest) &&
        (mayManifestDiffer(packageName) || hashFileIfExists(manifest) === hashes.manifestHash)))
  )
}

// ── Copying ────────────────────────────────────────────────────────────────

/** Of a dependency only what the gateway can run: Windows takes long over many small files. */
const shouldCopyManagedNpmSeedFile = (packageName: string, file: string) =>
  isBundledMessagingPluginPackageName(packageName) || /\.(?:js|cjs|mjs|json)$/i.test(file)

/** What a copy brings. */
function listCopiedFiles(source: string, packageName: string): string[] {
  const inside = fs.readdirSync(source, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return inside
    .map((entry) => path.relative(source, path.join(entry.parentPath, entry.name)))
    .filter((file) => !isWindows() || shouldCopyManagedNpmSeedFile(packageName, file))
}

const readIfAny = (file: string) => {
  try {
    return fs.readFileSync(file)
  } catch {
    return undefined
  }
}

/** Whether every file of a package lies in its managed folder, as it came or as the client edits it. One that is missing keeps all bots silent. */
export function isPackageWhole(source: string, packageName: string, edit = (code: string) => code): boolean {
  const target = resolveManagedNpmPackageDir(packageName)
  return listCopiedFiles(source, packageName).every((file) => {
    const came = fs.readFileSync(path.join(source, file))
    const found = readIfAny(path.join(target, file))
    return (
      found !== undefined &&
      (found.equals(came) ||
        found.toString() === edit(came.toString()) ||
        (file === PLUGIN_MANIFEST && mayManifestDiffer(packageName)))
    )
  })
}

/** Windows keeps open files from being replaced with their folder, so each goes over its old self, and only when it differs. */
async function copyManagedNpmPackageTreeManually(source: string, target: string, packageName: string): Promise<void> {
  await fs.promises.mkdir(target, { recursive: true })
  // A package counts as there by its manifest, which comes last: a copy that was cut off is made anew.
  for (const relative of listCopiedFiles(source, packageName).sort(
    (one, other) => Number(one === 'package.json') - Number(other === 'package.json'),
  )) {
    try {
      const hash = hashFileIfExists(path.join(source, relative))
      if (hash !== '' && hash === hashFileIfExists(path.join(target, relative))) continue
      await fs.promises.mkdir(path.dirname(path.join(target, relative)), { recursive: true })
      const content = await patiently(() => fs.promises.readFile(path.join(source, relative)))
      await patiently(() => fs.promises.writeFile(path.join(target, relative), content))
    } catch (error) {
      throw new Error(`${relative.replaceAll('\\', '/')}: ${messageOf(error)}`, { cause: error })
    }
  }
}

/** Copies beside the old folder and changes places with it, so that a gateway that loads it meanwhile finds a whole one. */
async function replaceManagedPackageFolder(source: string, target: string): Promise<void> {
  const { fresh, old } = besides(target)
  await fs.promises.cp(source, fresh, { recursive: true, preserveTimestamps: true, verbatimSymlinks: true })
  if (fs.existsSync(target)) await patiently(() => fs.promises.rename(target, old))
  await patiently(() => fs.promises.rename(fresh, target))
  await removeTree(old)
}

const besides = (target: string) => {
  const beside = path.join(path.dirname(target), `.${path.basename(target)}`)
  return { fresh: `${beside}.copying`, old: `${beside}.replaced` }
}

/** A copy that was cut off leaves the old folder under its other name, or a half copied new one. */
async function clearCutOffCopy(target: string): Promise<void> {
  const { fresh, old } = besides(target)
  if (!fs.existsSync(target) && fs.existsSync(old)) await patiently(() => fs.promises.rename(old, target))
  for (const place of [fresh, old]) if (fs.existsSync(place)) await removeTree(place)
}

async function copyManagedNpmPackageIntoTarget(source: string, target: string, packageName: string): Promise<void> {
  try {
    if (isWindows()) await copyManagedNpmPackageTreeManually(source, target, packageName)
    else await replaceManagedPackageFolder(source, target)
  } catch (error) {
    throw new Error(`复制内置 DiriDuzu 插件依赖失败 (${packageName || path.basename(target)}): ${messageOf(error)}`, {
      cause: error,
    })
  }
}

/** The packages of a tree, those in scopes too. Links and the folder of commands are none. */
function listPackages(modules: string): string[] {
  const foldersIn = (folder: string) =>
    fs
      .readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => name)
  return foldersIn(modules)
    .filter((name) => name !== '.bin')
    .flatMap((name) =>
      name.startsWith('@') ? foldersIn(path.join(modules, name)).map((inner) => `${name}/${inner}`) : [name],
    )
}

/** Answers how many packages were copied. Those that are there unchanged stay. */
export async function copyNodeModulesContentsIntoManagedNpm(
  sourceRoot: string,
  options: { skipPackageNames?: ReadonlySet<string> } = {},
): Promise<number> {
  const modules = path.join(sourceRoot, 'node_modules')
  if (!fs.existsSync(modules)) throw new Error(`插件种子缺少 node_modules：${modules}`)
  let copied = 0
  for (const packageName of listPackages(modules)) {
    const source = path.join(modules, ...packageName.split('/'))
    const target = resolveManagedNpmPackageDir(packageName)
    await fs.promises.mkdir(path.dirname(target), { recursive: true })
    await clearCutOffCopy(target)
    if (options.skipPackageNames?.has(packageName) || isPackageWhole(source, packageName)) continue
    await copyManagedNpmPackageIntoTarget(source, target, packageName)
    copied += 1
  }
  cleanupManagedNpmTransientArtifacts()
  return copied
}
