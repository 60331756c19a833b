import type { EnvironmentReport } from '#bridge/runtime.ts'
import { briefMemory } from '#shared/async.ts'
import { repairDiriDuzuRuntimeConfigVersionMeta } from '../config/runtimeConfig.ts'
import { resolveDiriDuzuSetupState } from '../config/setupState.ts'
import { machine } from '../core/machine.ts'
import { buildRuntimeReport } from '../runtime/detectEnv.ts'
import { cleanupDiriDuzuChannelStateForUpgradeOnce } from '../runtime/oneTimeCleanups.ts'
import { getEmbeddedNodeRuntimeInfoSync, resolveEffectiveDiriDuzuRuntimeInfoSync } from '../runtime/packagedRuntime.ts'
import { resolveGatewayConnectionInfo } from './connectionInfo.ts'
import { probeGatewayHandshake, waitForTcpPort } from './probes.ts'
import { checkGatewayServiceStatus, type GatewayServiceStatus } from './serviceStatus.ts'

export const PROBE_SETUP_STATUS_CACHE_TTL_MS = 3000

export type SetupProbeOptions = { skipGatewayProbe?: boolean }

const fullProbe = briefMemory((changesDone) => {
  const probe = cleanUpAndProbe({})
  // The repairs at its beginning are through before it first waits.
  changesDone()
  return probe
}, PROBE_SETUP_STATUS_CACHE_TTL_MS, () => machine().now())

export const forgetSetupStatusProbe = (): void => fullProbe.forget()

/** How far this machine is set up, for the setup screen. Without the gateway's probe it only looks at files. */
export const probeSetupStatus = (options: SetupProbeOptions = {}): Promise<EnvironmentReport> =>
  (options.skipGatewayProbe ? cleanUpAndProbe(options) : fullProbe.ask())

async function cleanUpAndProbe(options: SetupProbeOptions): Promise<EnvironmentReport> {
  cleanupDiriDuzuChannelStateForUpgradeOnce({ log: false })
  return computeProbeSetupStatus(options)
}

export async function computeProbeSetupStatus(options: SetupProbeOptions = {}): Promise<EnvironmentReport> {
  const node = getEmbeddedNodeRuntimeInfoSync()
  const runtime = resolveEffectiveDiriDuzuRuntimeInfoSync()
  repairDiriDuzuRuntimeConfigVersionMeta({ log: false })
  const { service, ...state } = await readSetupProgress(options)
  const report = { ...buildRuntimeReport(node, runtime), ...state }
  return { ...report, readyForConsole: isReadyForConsole(machine().platform, report, service) }
}

/**
 * How far the configuration is, and whether the gateway answers. On Windows and macOS the client runs it itself;
 * elsewhere it is a service, and without one nobody asks its port.
 */
export async function readSetupProgress({ skipGatewayProbe = false }: SetupProbeOptions = {}) {
  const { configured, initialized, runtimeModelCoreReady } = resolveDiriDuzuSetupState()
  const runsGatewayItself = ['win32', 'darwin'].includes(machine().platform)
  const service = skipGatewayProbe || runsGatewayItself ? { installed: false, loaded: false, ready: false } : checkGatewayServiceStatus()
  return {
    configured, initialized, runtimeModelCoreReady, service,
    gatewayServiceInstalled: service.installed,
    gatewayServiceLoaded: service.loaded,
    gatewayReachable: !skipGatewayProbe && (runsGatewayItself || service.ready) && await isGatewayReachable(),
  }
}

async function isGatewayReachable(): Promise<boolean> {
  const { port, url, token } = resolveGatewayConnectionInfo()
  return await waitForTcpPort('127.0.0.1', port, 1200) && (await probeGatewayHandshake(url, token, 2500)).success
}

function isReadyForConsole(platform: string, report: EnvironmentReport, service: GatewayServiceStatus): boolean {
  if (!report.diriduzuVersionSatisfied || !report.initialized) return false
  if (platform === 'darwin') return report.nodeReady
  return report.gatewayReachable && (platform === 'win32' || service.ready)
}
