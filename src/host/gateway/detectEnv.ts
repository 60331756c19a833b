import fs from 'node:fs'
import type { DiriDuzuVersionAnswer, EnvironmentReport } from '#bridge/runtime.ts'
import { repairDiriDuzuRuntimeConfigVersionMeta } from '../config/runtimeConfig.ts'
import { resolveDiriDuzuSetupState } from '../config/setupState.ts'
import { clientPaths } from '../core/clientHome.ts'
import { logLine } from '../core/launcherLog.ts'
import { isWindows, machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { isGatewayReachable } from './probes.ts'
import { checkGatewayServiceStatus, type GatewayServiceStatus } from './serviceStatus.ts'
import { ensureWindowsGatewayForegroundMigrationOnce } from './windowsLegacy.ts'
import { runStrictManagedDiriDuzu } from '../runtime/commands.ts'
import { invalidatePathCache } from '../runtime/environment.ts'
import { cleanupDiriDuzuChannelStateForUpgradeOnce } from '../runtime/oneTimeCleanups.ts'
import {
  describeEffectiveDiriDuzuRuntimeSource,
  getEmbeddedNodeRuntimeInfoSync,
  resolveEffectiveDiriDuzuRuntimeInfoSync,
  type DiriDuzuRuntimeInfo,
  type EmbeddedNodeRuntimeInfo,
} from '../runtime/packagedRuntime.ts'
import { createReportCache } from '../core/reportCache.ts'
import {
  DIRIDUZU_TARGET_VERSION,
  NODE_MIN_MAJOR,
  NODE_MIN_MINOR,
  diriDuzuVersionMatchesTarget,
  nodeVersionMeetsRequirement,
} from '../config/versions.ts'

const DETECT_ENV_CACHE_TTL_MS = 1200

/** A look at this machine, with the repairs that a client upgrade needs. */
export const detectEnv = createReportCache(DETECT_ENV_CACHE_TTL_MS, inspectEnvironment)

/** What an environment report and the setup probe say alike of the client's script runtime and its gateway. */
export function buildRuntimeReport(
  node: EmbeddedNodeRuntimeInfo | null,
  runtime: DiriDuzuRuntimeInfo | null,
): EnvironmentReport {
  const nodeReady = nodeVersionMeetsRequirement(node?.version)
  return {
    node: node?.version ?? null,
    diriduzu: runtime && `DiriDuzu ${runtime.raw}`,
    diriduzuVersion: runtime && runtime.version,
    diriduzuVersionRequired: DIRIDUZU_TARGET_VERSION,
    diriduzuVersionSatisfied: diriDuzuVersionMatchesTarget(runtime?.version),
    diriduzuCommandReady: nodeReady && Boolean(runtime?.cliPath),
    diriduzuRuntimeSourceLabel: runtime ? describeEffectiveDiriDuzuRuntimeSource(runtime) : '',
    diriduzuHomeExists: fs.existsSync(clientPaths().DIRIDUZU_HOME),
    nodePath: node?.command ?? '',
    nodeReady,
    configured: false,
    initialized: false,
    gatewayServiceInstalled: false,
    gatewayServiceLoaded: false,
    gatewayReachable: false,
    readyForConsole: false,
    runtimeModelCoreReady: false,
  }
}

/** Repairs that a client upgrade needs. Once done they find nothing to do. */
async function repairAfterUpgrade(): Promise<void> {
  repairDiriDuzuRuntimeConfigVersionMeta({ log: true })
  const reset = cleanupDiriDuzuChannelStateForUpgradeOnce({ log: false })
  if (!reset.skipped) {
    const text = `已按 DiriDuzu ${DIRIDUZU_TARGET_VERSION} 重置飞书/微信旧通道状态，后续请重新绑定（清理 ${reset.removedPaths.length} 项）。`
    logLine(text, reset.errors.length > 0 ? 'stderr' : 'stdout')
  }
  laterSteps.migrateWeixinChannelAccountRuntimeConfigIfNeeded({ log: true })
  if (isWindows()) await ensureWindowsGatewayForegroundMigrationOnce({ allowElevation: true, log: true })
}

async function inspectEnvironment(): Promise<EnvironmentReport> {
  logLine('\n--- 环境检测 ---')
  await repairAfterUpgrade()
  const node = getEmbeddedNodeRuntimeInfoSync()
  const runtime = resolveEffectiveDiriDuzuRuntimeInfoSync()
  if (isWindows()) await invalidatePathCache()
  const report = buildRuntimeReport(node, runtime)
  logNode(node, report.nodeReady)
  logRuntime(runtime, report)

  const setup = resolveDiriDuzuSetupState()
  const service = hasGatewayService() ? checkGatewayServiceStatus() : { installed: false, loaded: false, ready: false }
  Object.assign(report, {
    configured: setup.configured,
    initialized: setup.initialized,
    runtimeModelCoreReady: setup.runtimeModelCoreReady,
    gatewayServiceInstalled: service.installed,
    gatewayServiceLoaded: service.loaded,
    gatewayReachable: !hasGatewayService() || service.ready ? await isGatewayReachable() : false,
  })
  report.readyForConsole = isReadyForConsole(machine().platform, report, service)
  logState(report)
  return report
}

/** On Windows and macOS the client runs the gateway itself. */
const hasGatewayService = () => !['win32', 'darwin'].includes(machine().platform)

export function isReadyForConsole(platform: string, report: EnvironmentReport, service: GatewayServiceStatus): boolean {
  if (!report.diriduzuVersionSatisfied || !report.initialized) return false
  if (platform === 'win32') return report.diriduzuCommandReady
  return report.nodeReady && (platform === 'darwin' || (service.ready && report.gatewayReachable))
}

// ── What the setup screen shows of it ──────────────────────────────────────

function logNode(node: EmbeddedNodeRuntimeInfo | null, ready: boolean): void {
  if (!node) {
    logLine('内置 Node.js 版本不可用', 'stderr')
    return
  }
  logLine(`Node.js 路径: ${node.command}`)
  logLine(`内置 Node.js: ${node.raw} ${ready ? '✓' : `(需要 Node ${NODE_MIN_MAJOR}.${NODE_MIN_MINOR}+)`}`)
}

function logRuntime(runtime: DiriDuzuRuntimeInfo | null, report: EnvironmentReport): void {
  if (!runtime) {
    logLine(`未检测到 ${DIRIDUZU_TARGET_VERSION} 的内置/托管 DiriDuzu runtime，请先部署内置 runtime。`, 'stderr')
    return
  }
  logLine(`DiriDuzu 运行时来源: ${report.diriduzuRuntimeSourceLabel.replace('DiriDuzu ', '')}`)
  logLine(`DiriDuzu CLI 入口: ${runtime.cliPath}`)
  logLine(`DiriDuzu 包目录: ${runtime.packageRoot}`)
  logLine(
    `DiriDuzu: ${report.diriduzu} ${report.diriduzuVersionSatisfied ? '✓' : `(需要 = ${DIRIDUZU_TARGET_VERSION})`}`,
  )
}

function logState(report: EnvironmentReport): void {
  logLine(`状态: ${report.configured ? '已配置模型' : '未配置模型'} / ${report.initialized ? '已初始化' : '未初始化'}`)
  const { platform } = machine()
  if (platform === 'darwin') {
    logLine(
      `Gateway 运行模式: 按需临时拉起 / 当前${report.gatewayReachable ? '在线 / 握手成功' : '离线 / 握手失败或端口未在线'}`,
    )
  } else if (platform === 'win32') {
    logLine('Gateway 服务: 未安装')
  }
  logLine('--- 检测完成 ---')
}

export async function readDiriDuzuVersion(): Promise<DiriDuzuVersionAnswer> {
  try {
    const { stdout, stderr } = await runStrictManagedDiriDuzu(['--version'], {
      label: 'DiriDuzu --version',
      timeoutMs: 30_000,
    })
    return { success: true, stdout: stdout.trim(), stderr: stderr.trim() }
  } catch (error) {
    return { success: false, error: messageOf(error, 'unknown_error') }
  }
}
