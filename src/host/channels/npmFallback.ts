import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { MESSAGING_PLUGIN_SOURCE } from '#shared/buildSettings.ts'
import { readSection, textOf } from '../config/values.ts'
import { clientPaths, ensureDirSync } from '../core/clientHome.ts'
import { logLine } from '../core/launcherLog.ts'
import { readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import { withTemporaryFolder } from '../core/temporaryFolder.ts'
import { logToFile } from '../gateway/fileLog.ts'
import { runCommandNoSudo } from '../runtime/commands.ts'
import {
  cleanupBundledMessagingLegacyPluginInstallRegistry,
  resolveManagedNpmPackageDir,
  type DIRIDUZU_BUNDLED_MESSAGING_PLUGINS,
} from '../runtime/pluginInstallRegistry.ts'
import { ensureDiriDuzuPluginStorageWritable } from '../runtime/pluginStorage.ts'
import { normalizeDiriDuzuManagedNpmManifest } from './managedManifest.ts'
import { cleanupManagedNpmTransientArtifacts, copyNodeModulesContentsIntoManagedNpm } from './managedPackages.ts'
import { ensureBundledMessagingPluginActivationConfig } from './pluginActivation.ts'
import { refreshDiriDuzuPluginRegistry } from './pluginRegistry.ts'

type BundledPlugin = (typeof DIRIDUZU_BUNDLED_MESSAGING_PLUGINS)[number]

const INSTALL_TIMEOUT_MS = 300_000
const INSTALL_ARGS = [
  'install',
  '--omit=dev',
  '--omit=peer',
  '--legacy-peer-deps',
  '--loglevel=error',
  '--ignore-scripts',
  '--no-audit',
  '--no-fund',
  '--package-lock=false',
  '--workspaces=false',
  '--registry',
]

const buildNpmEnv = (registry: string) => {
  const { BRIMLET_NPM_CACHE } = clientPaths()
  return {
    npm_config_cache: BRIMLET_NPM_CACHE,
    NPM_CONFIG_CACHE: BRIMLET_NPM_CACHE,
    npm_config_registry: registry,
    NPM_CONFIG_REGISTRY: registry,
    npm_config_ignore_scripts: 'true',
    NPM_CONFIG_IGNORE_SCRIPTS: 'true',
    npm_config_legacy_peer_deps: 'true',
    npm_config_strict_peer_deps: 'false',
    npm_config_audit: 'false',
    npm_config_fund: 'false',
    npm_config_package_lock: 'false',
    npm_config_loglevel: 'error',
    npm_config_progress: 'false',
    COREPACK_ENABLE_DOWNLOAD_PROMPT: '0',
  }
}

/** SHA-256 over the names and contents of all files in a folder. A link counts by where it leads. */
export function digestTree(folder: string): string {
  const digest = createHash('sha256')
  const entries = fs
    .readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map((entry) => path.join(entry.parentPath, entry.name))
    .sort()
  for (const file of entries) {
    const content = fs.lstatSync(file).isFile() ? fs.readFileSync(file) : Buffer.from(fs.readlinkSync(file))
    digest.update(`${path.relative(folder, file).replaceAll('\\', '/')}\0${content.length}\0`).update(content)
  }
  return digest.digest('hex')
}

/** The gateway runs what it finds, so nothing gets to it that is not exactly what the release was built for. */
function checkInstalledPlugin(
  modules: string,
  { packageName, version, spec }: BundledPlugin,
  digest: string | undefined,
): void {
  const { name, version: installed } = readSection(
    readJsonFileSafe(path.join(modules, ...packageName.split('/'), 'package.json'), {}),
  )
  if (textOf(name) !== packageName || textOf(installed) !== version || !digest || digestTree(modules) !== digest) {
    throw new Error(`下载的插件 ${spec} 未通过完整性校验，已停止安装`)
  }
}

/**
 * The way to a messaging plugin when the client's own copy is missing: installed in a folder of its own, checked, and only
 * then put beside the others. Answers the plugin's folder.
 */
export async function installDiriDuzuPluginViaManagedNpmFallback(
  plugin: BundledPlugin,
  source = MESSAGING_PLUGIN_SOURCE,
): Promise<string> {
  const { id, packageName, version, spec } = plugin
  if (source.registry === '') throw new Error('客户端内置的消息通道插件缺失或已损坏，请重新安装客户端后再试')
  await ensureDiriDuzuPluginStorageWritable()
  ensureDirSync(clientPaths().BRIMLET_NPM_CACHE)
  const { changed } = normalizeDiriDuzuManagedNpmManifest(
    { [packageName]: version },
    { excludeDependencies: [packageName] },
  )
  logToFile(`[plugins] using isolated npm fallback for ${id}: ${spec}${changed ? ' (manifest normalized)' : ''}`)
  logLine(`DiriDuzu 插件安装器失败，正在使用干净临时目录兜底准备 ${spec}...`)
  await withTemporaryFolder('diriduzu-plugin-install-', async (folder) => {
    const npmRoot = path.join(folder, 'npm')
    ensureDirSync(npmRoot)
    writeJsonFileWithTrailingNewline(path.join(npmRoot, 'package.json'), {
      private: true,
      dependencies: { [packageName]: version },
    })
    await runCommandNoSudo('npm', [...INSTALL_ARGS, source.registry], {
      cwd: npmRoot,
      env: buildNpmEnv(source.registry),
      timeoutMs: INSTALL_TIMEOUT_MS,
      heartbeatMs: 4000,
      heartbeatText: `正在兜底准备 ${id} 插件，请稍候...`,
    })
    cleanupManagedNpmTransientArtifacts(npmRoot)
    checkInstalledPlugin(path.join(npmRoot, 'node_modules'), plugin, source.digests[packageName])
    await copyNodeModulesContentsIntoManagedNpm(npmRoot)
  })
  const installPath = resolveManagedNpmPackageDir(packageName)
  if (!fs.existsSync(path.join(installPath, 'package.json')))
    throw new Error(`插件 npm 兜底安装完成，但未检测到安装目录：${installPath}`)
  cleanupBundledMessagingLegacyPluginInstallRegistry()
  ensureBundledMessagingPluginActivationConfig()
  await refreshDiriDuzuPluginRegistry(`${id} isolated npm fallback`)
  return installPath
}
