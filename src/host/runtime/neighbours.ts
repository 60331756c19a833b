import { resolveGatewayConnectionInfo } from '../gateway/connectionInfo.ts'
import { probeGatewayHandshake, waitForTcpPort } from '../gateway/probes.ts'
import { checkGatewayServiceStatus } from '../gateway/serviceStatus.ts'
import { forgetSetupStatusProbe } from '../gateway/setupProbe.ts'
import { ensureWindowsGatewayForegroundMigrationOnce } from '../gateway/windowsLegacy.ts'

export type GatewayServiceStatus = { installed: boolean; loaded: boolean; ready: boolean }
export type GatewayConnectionInfo = { port: number; url: string; token: string }

/**
 * What this folder takes from modules that are still being built. Each line becomes an import of that module as soon
 * as it is there; until then it answers as on a machine where that part was never set up.
 */
export type Neighbours = {
  // host/cron: the scheduler's edits of the installed gateway
  installCronRuntimeGuards(packageRoot: string): { changed: boolean; files: string[] }
  // host/gateway
  checkGatewayServiceStatus(): GatewayServiceStatus
  resolveGatewayConnectionInfo(): GatewayConnectionInfo
  waitForTcpPort(host: string, port: number, timeoutMs: number): Promise<boolean>
  probeGatewayHandshake(url: string, token: string, timeoutMs: number): Promise<{ success: boolean }>
  ensureWindowsGatewayForegroundMigrationOnce(options: { allowElevation: boolean; log: boolean }): Promise<unknown>
  forgetSetupStatusProbe(): void
  // host/channels
  migrateWeixinChannelAccountRuntimeConfigIfNeeded(options: { log: boolean }): unknown
  /** Empties the tables of running Feishu and Weixin bindings. */
  forgetChannelBindingSessions(): void
}

export const neighbours: Neighbours = {
  installCronRuntimeGuards: () => ({ changed: false, files: [] }),
  checkGatewayServiceStatus,
  resolveGatewayConnectionInfo,
  waitForTcpPort,
  probeGatewayHandshake,
  ensureWindowsGatewayForegroundMigrationOnce,
  forgetSetupStatusProbe,
  migrateWeixinChannelAccountRuntimeConfigIfNeeded: () => undefined,
  forgetChannelBindingSessions: () => {},
}
