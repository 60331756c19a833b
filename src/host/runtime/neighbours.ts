import { resolveGatewayConnectionInfo } from '../gateway/connectionInfo.ts'
import { probeGatewayHandshake, waitForTcpPort } from '../gateway/probes.ts'
import { checkGatewayServiceStatus } from '../gateway/serviceStatus.ts'
import { forgetSetupStatusProbe } from '../gateway/setupProbe.ts'
import { ensureWindowsGatewayForegroundMigrationOnce } from '../gateway/windowsLegacy.ts'
import type { DiriDuzuRuntimeInfo } from './packagedRuntime.ts'

export type GatewayServiceStatus = { installed: boolean; loaded: boolean; ready: boolean }
export type GatewayConnectionInfo = { port: number; url: string; token: string }
export type ChannelReset = { success: boolean; skipped?: boolean; removedPaths?: string[]; errors?: string[] }

/**
 * What this folder takes from modules that are still being built. Each line becomes an import of that module as soon
 * as it is there; until then it answers as on a machine where that part was never set up.
 */
export type Neighbours = {
  // host/runtime/gatewayEdits.ts
  ensureDiriDuzuRuntimePatchesSync(runtime: DiriDuzuRuntimeInfo): unknown
  clearDiriDuzuRuntimePatchCache(): void
  // host/runtime/oneTimeCleanups.ts
  cleanupDiriDuzuChannelStateForUpgradeOnce(options: { log: boolean }): ChannelReset
  removeUpgradeResetEntriesInDirectory(folder: string): unknown
  // host/gateway
  checkGatewayServiceStatus(): GatewayServiceStatus
  resolveGatewayConnectionInfo(): GatewayConnectionInfo
  waitForTcpPort(host: string, port: number, timeoutMs: number): Promise<boolean>
  probeGatewayHandshake(url: string, token: string, timeoutMs: number): Promise<{ success: boolean }>
  ensureWindowsGatewayForegroundMigrationOnce(options: { allowElevation: boolean; log: boolean }): Promise<unknown>
  forgetSetupStatusProbe(): void
  // host/channels
  migrateWeixinChannelAccountRuntimeConfigIfNeeded(options: { log: boolean }): unknown
}

export const neighbours: Neighbours = {
  ensureDiriDuzuRuntimePatchesSync: () => undefined,
  clearDiriDuzuRuntimePatchCache: () => {},
  cleanupDiriDuzuChannelStateForUpgradeOnce: () => ({ success: true, skipped: true }),
  removeUpgradeResetEntriesInDirectory: () => undefined,
  checkGatewayServiceStatus,
  resolveGatewayConnectionInfo,
  waitForTcpPort,
  probeGatewayHandshake,
  ensureWindowsGatewayForegroundMigrationOnce,
  forgetSetupStatusProbe,
  migrateWeixinChannelAccountRuntimeConfigIfNeeded: () => undefined,
}
