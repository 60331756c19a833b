import type { EnvironmentReport } from '#bridge/runtime.ts'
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

const cache = {
  /** Grows whenever something changed: a probe that began before may not leave its record. */
  epoch: 0,
  flight: undefined as Promise<EnvironmentReport> | undefined,
  finished: undefined as { report: EnvironmentReport; at: number } | undefined,
}

export function forgetSetupStatusProbe(): void {
  cache.epoch += 1
  cache.flight = undefined
  cache.finished = undefined
}

/** How far this machine is set up, for the setup screen. Without the gateway's probe it only looks at files. */
export function probeSetupStatus(options: SetupProbeOptions = {}): Promise<EnvironmentReport> {
  if (options.skipGatewayProbe) return cleanUpAndProbe(options)
  if (cache.flight) return cache.flight
  if (cache.finished && machine().now() - cache.finished.at < PROBE_SETUP_STATUS_CACHE_TTL_MS) return Promise.resolve(cache.finished.report)
  const probe = cleanUpAndProbe({})
  // The repairs at its beginning forget earlier probes. They are done by now, so only others' changes count from here.
  const { epoch } = cache
  const flight: Promise<EnvironmentReport> = probe.then((report) => {
    if (cache.epoch === epoch) cache.finished = { report, at: machine().now() }
    return report
  }).finally(() => { if (cache.flight === flight) cache.flight = undefined })
  cache.flight = flight
  return flight
}

async function cleanUpAndProbe(options: SetupProbeOptions): Promise<EnvironmentReport> {
  cleanupDiriDuzuChannelStateForUpgradeOnce({ log: false })
  return computeProbeSetupStatus(options)
}

export async function computeProbeSetupStatus({ skipGatewayProbe = false }: SetupProbeOptions = {}): Promise<EnvironmentReport> {
  const { platform } = machine()
  const runsGatewayItself = platform === 'win32' || platform === 'darwin'
  const node = getEmbeddedNodeRuntimeInfoSync()
  const runtime = resolveEffectiveDiriDuzuRuntimeInfoSync()
  repairDiriDuzuRuntimeConfigVersionMeta({ log: false })
  const { configured, initialized, runtimeModelCoreReady } = resolveDiriDuzuSetupState()
  const service = skipGatewayProbe || runsGatewayItself ? { installed: false, loaded: false, ready: false } : checkGatewayServiceStatus()
  const report = {
    ...buildRuntimeReport(node, runtime),
    configured, initialized, runtimeModelCoreReady,
    gatewayServiceInstalled: service.installed,
    gatewayServiceLoaded: service.loaded,
    gatewayReachable: !skipGatewayProbe && (runsGatewayItself || service.ready) && await isGatewayReachable(),
  }
  return { ...report, readyForConsole: isReadyForConsole(platform, report, service) }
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
