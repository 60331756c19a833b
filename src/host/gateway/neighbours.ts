import type { Variables } from '../runtime/environment.ts'
import type { GatewayConnectionInfo } from './connectionInfo.ts'
import type { GatewayLockState } from './lockFile.ts'
import type { GatewayProcess } from './processDiscovery.ts'
import type { GatewayReadyResult } from './readiness.ts'

export type GatewayStopResult = {
  success: boolean
  released: boolean
  killedPids: number[]
  remainingProcesses: GatewayProcess[]
  trackedPid?: number | null
  skipped?: boolean
  stopped?: boolean
  stopCommandAttempted?: boolean
  stopCommandFailed?: string
  lockReleased?: boolean
  lockState?: GatewayLockState
  removedStaleLock?: boolean
  error?: string
}

export type ManagedRunStart = {
  success: boolean
  alreadyRunning?: boolean
  ready?: GatewayReadyResult
  runResult?: unknown
  /** Windows: the latest attempt after the first. */
  retryResult?: unknown
  serviceAccessible?: boolean
  url?: string
  error?: string
  skipped?: boolean
}

type StopOptions = { phase: string; timeoutMs: number; log: boolean }
type StartOptions = { runtime: GatewayConnectionInfo; env: Variables; diriduzuCommand: string; phase: string; timeoutMs: number }

/**
 * What the reload takes from modules that are still being built. Each line becomes an import of that module as soon as
 * it is there; until then a start fails with a text, and there is no plugin to prepare.
 */
export type Neighbours = {
  // stop.ts
  stopPosixManagedGatewayRun(info: GatewayConnectionInfo, options: StopOptions): Promise<GatewayStopResult>
  stopWindowsManagedGatewayRun(info: GatewayConnectionInfo, options: StopOptions): Promise<GatewayStopResult>
  // posixRun.ts, windowsRun.ts
  startPosixManagedGatewayRun(options: StartOptions): Promise<ManagedRunStart>
  startWindowsManagedGatewayRun(options: StartOptions & {
    forceRelaunch: boolean; useOperationLock: boolean; prepareMessagingPlugins: boolean
  }): Promise<ManagedRunStart>
  // host/channels
  hydrateBundledDiriDuzuMessagingPlugins(options: { reason: string; refreshRegistry: boolean }): Promise<{
    available: boolean; hydrated?: boolean; activationConfigChanged?: boolean
  }>
  ensureBundledMessagingPluginActivationConfig(): { changed: boolean }
  refreshDiriDuzuPluginRegistry(reason: string): Promise<boolean>
}

const nothingStopped = async (): Promise<GatewayStopResult> => ({ success: true, skipped: true, released: false, killedPids: [], remainingProcesses: [] })
const notStarted = async (): Promise<ManagedRunStart> => ({ success: false, error: '当前版本还不能启动网关' })

export const neighbours: Neighbours = {
  stopPosixManagedGatewayRun: nothingStopped,
  stopWindowsManagedGatewayRun: nothingStopped,
  startPosixManagedGatewayRun: notStarted,
  startWindowsManagedGatewayRun: notStarted,
  hydrateBundledDiriDuzuMessagingPlugins: async () => ({ available: false }),
  ensureBundledMessagingPluginActivationConfig: () => ({ changed: false }),
  refreshDiriDuzuPluginRegistry: async () => true,
}
