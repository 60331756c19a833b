import fs from 'node:fs'
import path from 'node:path'
import { isRecord, readList, readRecord, readText } from '#shared/values.ts'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { messageOf } from '../core/failures.ts'
import { machine } from '../core/machine.ts'
import type { PluginRegistryCheck } from '../core/laterSteps.ts'
import { logToFile } from '../gateway/fileLog.ts'
import { runCommandNoSudo } from '../runtime/commands.ts'
import { buildEnv } from '../runtime/environment.ts'
import { resolveDiriDuzuDistFileByPrefix } from '../runtime/gatewayModules.ts'
import { resolveWindowsDiriDuzuCommand } from '../runtime/windowsCommands.ts'
import { loadGatewayOperations, type ModuleOperation } from './gatewayModules.ts'

/** The gateway keeps a list of its plugins on disk and loads only what stands there. */

const COMMAND_TIMEOUT_MS = 90_000

// ── The gateway's modules for it ───────────────────────────────────────────

type Operations<Required extends string, Optional extends string> = Record<Required, ModuleOperation> &
  Partial<Record<Optional, ModuleOperation>>

function listCandidateFiles(prefix: string, primary: string): string[] {
  const folder = path.dirname(primary)
  const others = fs
    .readdirSync(folder)
    .filter((name) => name.startsWith(`${prefix}-`) && name.endsWith('.js'))
    .sort()
  return [...new Set([primary, ...others.map((name) => path.join(folder, name))])]
}

/** Loaded once for the files that are installed. A failed load is forgotten, so that the next caller tries anew. */
function createModuleLoader<Required extends string, Optional extends string = never>(
  prefix: string,
  required: Required[],
  optional: Optional[],
  texts: { missing: string; incompatible: string },
) {
  let known: { files: string; load: Promise<Operations<Required, Optional>> } | undefined
  return async (): Promise<Operations<Required, Optional>> => {
    const primary = resolveDiriDuzuDistFileByPrefix(prefix)
    if (primary === '') throw new Error(texts.missing)
    const files = listCandidateFiles(prefix, primary)
    const incompatible = () =>
      new Error(`${texts.incompatible}：${files.map((file) => path.basename(file)).join(', ')}`)
    if (known?.files !== files.join('\n')) {
      const load = loadGatewayOperations(files, [...required, ...optional]).then(({ operations }) => {
        if (required.some((name) => !operations[name])) throw incompatible()
        return operations as Operations<Required, Optional>
      })
      const entry = (known = { files: files.join('\n'), load })
      load.catch(() => {
        if (known === entry) known = undefined
      })
    }
    return known.load
  }
}

const loadDiriDuzuPluginRegistryModule = createModuleLoader(
  'plugin-registry',
  ['refreshPluginRegistry'],
  ['inspectPluginRegistry', 'loadPluginRegistrySnapshotWithMetadata'],
  { missing: '未找到 DiriDuzu 插件注册表模块', incompatible: '插件注册表模块接口不兼容' },
)

/** For a start that is about to come: the modules take longer to load than to answer. */
export const openDiriDuzuPluginRegistry = (): Promise<void> =>
  loadDiriDuzuPluginRegistryModule().then(
    () => {},
    () => {},
  )

export const loadDiriDuzuPluginInstallRecordsModule = createModuleLoader(
  'installed-plugin-index-records',
  ['loadInstalledPluginIndexInstallRecords', 'writePersistedInstalledPluginIndexInstallRecords'],
  [],
  { missing: '未找到 DiriDuzu 插件安装索引模块', incompatible: '插件安装索引模块接口不兼容' },
)

// ── Refreshing ─────────────────────────────────────────────────────────────

const log = (text: string, type?: 'stderr') => logToFile(`[plugins] ${text}`, type)

/** Makes the gateway look through its plugins anew. Answers whether it did; it never fails. */
export async function refreshDiriDuzuPluginRegistry(givenReason = ''): Promise<boolean> {
  const reason = givenReason.trim() || 'manual'
  const startedAt = machine().steadyNow()
  const elapsedMs = () => machine().steadyNow() - startedAt
  try {
    const { refreshPluginRegistry } = await loadDiriDuzuPluginRegistryModule()
    const index = await refreshPluginRegistry({
      config: loadDiriDuzuRuntimeConfig(),
      reason: 'manual',
      env: buildEnv(),
    })
    const plugins = isRecord(index) && Array.isArray(index.plugins) ? index.plugins.length : '<unknown>'
    log(`registry refreshed via sdk (${reason}) plugins=${plugins} elapsedMs=${elapsedMs()}`)
    return true
  } catch (error) {
    log(`registry sdk refresh unavailable (${reason}): ${messageOf(error)}; falling back to CLI`, 'stderr')
  }
  try {
    await runCommandNoSudo(resolveWindowsDiriDuzuCommand(), ['plugins', 'registry', '--refresh', '--json'], {
      timeoutMs: COMMAND_TIMEOUT_MS,
      streamOutput: false,
    })
    log(`registry refreshed via cli (${reason}) elapsedMs=${elapsedMs()}`)
    return true
  } catch (error) {
    log(`registry refresh failed (${reason}): ${messageOf(error)}`, 'stderr')
    return false
  }
}

// ── Readiness ──────────────────────────────────────────────────────────────

type Inspection = {
  snapshotResult?: unknown
  inspection?: unknown
  registryState: string
  missingPluginIds: string[]
  errors: unknown[]
  isReady: boolean
}
type RegistryReadiness = PluginRegistryCheck & Partial<Omit<Inspection, 'isReady'>>

async function inspectRegistry(requiredIds: string[]): Promise<Inspection> {
  const { loadPluginRegistrySnapshotWithMetadata, inspectPluginRegistry } = await loadDiriDuzuPluginRegistryModule()
  const input = { config: loadDiriDuzuRuntimeConfig(), env: buildEnv() }
  const snapshotResult = await loadPluginRegistrySnapshotWithMetadata?.(input)
  const inspection = snapshotResult ? undefined : await inspectPluginRegistry?.(input)
  const source = readText(readRecord(snapshotResult).source)
  const registryState = ['persisted', 'provided'].includes(source)
    ? 'fresh'
    : source || readText(readRecord(inspection).state) || 'unknown'
  const index = readRecord(snapshotResult ? readRecord(snapshotResult).snapshot : readRecord(inspection).persisted)
  const registered = new Set(
    readList(index.plugins)
      .map(readRecord)
      .map((plugin) => readText(plugin.pluginId) || readText(plugin.id)),
  )
  const errors = readList(index.diagnostics).filter((diagnostic) => readRecord(diagnostic).level === 'error')
  const missingPluginIds = requiredIds.filter((id) => !registered.has(id))
  return {
    snapshotResult,
    inspection,
    registryState,
    missingPluginIds,
    errors,
    isReady: registryState === 'fresh' && missingPluginIds.length === 0 && errors.length === 0,
  }
}

/** Whether the gateway knows these plugins. What it lacks is mended by one refresh; the answer tells what is left. */
export async function ensureDiriDuzuPluginRegistryReady(
  pluginIds: readonly unknown[],
  reason = 'launcher start',
): Promise<RegistryReadiness> {
  const requiredIds = [
    ...new Set(
      readList(pluginIds)
        .map(readText)
        .filter((id) => id !== ''),
    ),
  ]
  if (requiredIds.length === 0) return { success: true, refreshed: false, missingPluginIds: [] }
  try {
    let found = await inspectRegistry(requiredIds)
    let refreshed = false
    if (!found.isReady) {
      const missing = found.missingPluginIds.join(',') || '<none>'
      refreshed = await refreshDiriDuzuPluginRegistry(
        `${reason}; state=${found.registryState}; missing=${missing}; errors=${found.errors.length}`,
      )
      if (refreshed) found = await inspectRegistry(requiredIds)
    }
    const { isReady, ...told } = found
    return { ...told, refreshed, success: isReady, error: isReady ? '' : describeShortcomings(found, refreshed) }
  } catch (error) {
    log(`registry readiness check failed (${reason}): ${messageOf(error)}`, 'stderr')
    return { success: false, refreshed: false, missingPluginIds: requiredIds, error: messageOf(error) }
  }
}

const describeShortcomings = ({ missingPluginIds, errors }: Inspection, refreshed: boolean) =>
  [
    refreshed ? '插件注册表刷新后仍未就绪' : '插件注册表刷新失败',
    missingPluginIds.length > 0 ? `缺少插件: ${missingPluginIds.join(', ')}` : '',
    ...errors.map((diagnostic) => readText(readRecord(diagnostic).message)),
  ]
    .filter((part) => part !== '')
    .join('; ')
