import type { gatewayChannels } from '#bridge/gateway.ts'
import type { runtimeChannels } from '#bridge/runtime.ts'
import type { Handlers } from '#bridge/table.ts'
import {
  checkService,
  onboard,
  openGatewayConsole,
  runDoctorFix,
  runTypedCommand,
  stopGateway,
} from './commandRequests.ts'
import { detectEnv, readDiriDuzuVersion } from './detectEnv.ts'
import { getGatewayConnection, primeGatewayConnect, signGatewayConnect } from './pageConnection.ts'
import { probeSetupStatus } from './setupProbe.ts'
import { startGateway } from './startRequest.ts'

export const gatewayHandlers: Handlers<
  typeof gatewayChannels & Pick<typeof runtimeChannels, 'detectEnv' | 'diriDuzuVersion'>
> = {
  detectEnv: () => detectEnv(),
  diriDuzuVersion: () => readDiriDuzuVersion(),
  // What the page leaves out can arrive as null.
  probeSetupStatus: (options) => probeSetupStatus(options ?? {}),
  onboard,
  start: startGateway,
  stop: stopGateway,
  checkService,
  diriDuzuDashboard: openGatewayConsole,
  diriDuzuDoctorFix: runDoctorFix,
  diriDuzuExec: runTypedCommand,
  getGatewayConnection,
  primeGatewayConnect,
  signGatewayConnect,
}
