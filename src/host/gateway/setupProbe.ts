/*
 * Works out how far the machine is set up: runtime, configuration, gateway service, whether the
 * gateway answers, and from these whether the console can be used. A full probe goes through a
 * cache that keeps its report for three seconds, while a call that skips the gateway neither reads
 * nor fills that cache. Both ways run the channel cleanup first and then compute the report.
 */
import type { EnvironmentReport } from '#bridge/runtime.ts'
import { repairDiriDuzuRuntimeConfigVersionMeta } from '../config/runtimeConfig.ts'
import { resolveDiriDuzuSetupState } from '../config/setupState.ts'
import { machine } from '../core/machine.ts'
import { buildRuntimeReport } from './detectEnv.ts'
import { cleanupDiriDuzuChannelStateForUpgradeOnce } from '../runtime/oneTimeCleanups.ts'
import { getEmbeddedNodeRuntimeInfoSync, resolveEffectiveDiriDuzuRuntimeInfoSync } from '../runtime/packagedRuntime.ts'
import { createReportCache } from '../core/reportCache.ts'
import { isGatewayReachable } from './probes.ts'
import { checkGatewayServiceStatus, type GatewayServiceStatus } from './serviceStatus.ts'

const PROBE_SETUP_STATUS_CACHE_TTL_MS = 3000

export type SetupProbeOptions = { skipGatewayProbe?: boolean }

/**
 * The cached way takes no options, so a shortened report, in which gatewayReachable is false by
 * definition, cannot reach a caller who asked for the full one.
 */
const probeWhole = createReportCache(PROBE_SETUP_STATUS_CACHE_TTL_MS, () => cleanUpAndProbe({}))

/** How far this machine is set up, for the setup screen. Without the gateway's probe it only looks at files. */
export const probeSetupStatus = (options: SetupProbeOptions = {}): Promise<EnvironmentReport> =>
  options.skipGatewayProbe ? cleanUpAndProbe(options) : probeWhole()

async function cleanUpAndProbe(options: SetupProbeOptions): Promise<EnvironmentReport> {
  cleanupDiriDuzuChannelStateForUpgradeOnce({ log: false })
  return computeProbeSetupStatus(options)
}

async function computeProbeSetupStatus({
  skipGatewayProbe = false,
}: SetupProbeOptions = {}): Promise<EnvironmentReport> {
  const { platform } = machine()
  // On Windows and macOS no service is asked: its fields stay false there, and only the gateway's
  // own answer decides gatewayReachable. Elsewhere a service that is not ready settles the matter
  // without a probe of the port.
  const runsGatewayItself = platform === 'win32' || platform === 'darwin'
  const node = getEmbeddedNodeRuntimeInfoSync()
  const runtime = resolveEffectiveDiriDuzuRuntimeInfoSync()
  repairDiriDuzuRuntimeConfigVersionMeta({ log: false })
  const { configured, initialized, runtimeModelCoreReady } = resolveDiriDuzuSetupState()
  const service =
    skipGatewayProbe || runsGatewayItself
      ? { installed: false, loaded: false, ready: false }
      : checkGatewayServiceStatus()
  const report = {
    ...buildRuntimeReport(node, runtime),
    configured,
    initialized,
    runtimeModelCoreReady,
    gatewayServiceInstalled: service.installed,
    gatewayServiceLoaded: service.loaded,
    gatewayReachable: !skipGatewayProbe && (runsGatewayItself || service.ready) && (await isGatewayReachable()),
  }
  return { ...report, readyForConsole: isReadyForConsole(platform, report, service) }
}

/**
 * The platforms differ in what they need beyond a fitting version and a finished setup. macOS
 * needs only Node, so it can be ready while gatewayReachable is false; Windows needs an answering
 * gateway; Linux needs that and a ready service.
 */
function isReadyForConsole(platform: string, report: EnvironmentReport, service: GatewayServiceStatus): boolean {
  if (!report.diriduzuVersionSatisfied || !report.initialized) return false
  if (platform === 'darwin') return report.nodeReady
  return report.gatewayReachable && (platform === 'win32' || service.ready)
}
