import type { gatewayChannels } from '#bridge/gateway.ts'
import type { Handlers } from '#bridge/table.ts'
import { getGatewayConnection, primeGatewayConnect, signGatewayConnect } from './pageConnection.ts'

/** The rest of the slice follows with starting, stopping and the console's commands. */
export const gatewayHandlers = {
  getGatewayConnection,
  primeGatewayConnect,
  signGatewayConnect,
} satisfies Partial<Handlers<typeof gatewayChannels>>
