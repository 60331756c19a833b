import type { SignedGatewayDevice } from '#shared/gateway/protocol.ts'
import { hostEvent, request, shapedRequest, type Answer } from './table.ts'

export type GatewayStartAnswer = Answer<{
  url: string
  serviceAccessible?: boolean
  gatewayHandshakeReady?: boolean
  alreadyRunning?: boolean
  reusedRecentStart?: boolean
  gatewayReadyDegraded?: boolean
  deferred?: boolean
  reason?: string
  [field: string]: unknown
}>
export type ServiceReport = { accessible: boolean; statusCode?: number; url: string; probeUrl: string; error?: string }

/** Empty fields when the request failed. */
export type GatewayConnectionAnswer = Answer<{
  url: string
  token: string
  authMode: string
  port: number
  tlsEnabled: boolean
  bindMode: string
  dashboardUrl: string
}>

/** What is absent takes the values of the page's own gateway client. */
export type GatewayPrimeRequest = {
  clientId?: string
  clientMode?: string
  displayName?: string
  role?: string
  scopes?: string[]
  platform?: string
  deviceFamily?: string
}
export type GatewayPrimeAnswer = Answer<{
  repaired?: boolean
  deviceId?: string
  scopes?: string[]
  requestId?: string
  reason?: string
  identityCreated?: boolean
  identityRepaired?: boolean
  identity: { deviceId: string; publicKeyPem: string } | null
}>

/** The same values as in the connect request that the signature goes into. */
export type GatewaySignRequest = GatewayPrimeRequest & { nonce: string }
export type GatewaySignAnswer = Answer<{ auth: { token?: string }; device: SignedGatewayDevice | null }>

export const gatewayChannels = {
  /** The report itself, without `success`. */
  probeSetupStatus: request<[options: { skipGatewayProbe?: boolean }], Record<string, unknown>>(1),
  onboard: request<[settings: Record<string, unknown>], Answer>(1),
  start: request<[options: { reason?: string }], GatewayStartAnswer>(1),
  stop: request<[], Answer>(0),
  checkService: request<[address?: string], ServiceReport>(1),
  diriDuzuDashboard: request<[], Answer<Record<string, unknown>>>(0),
  diriDuzuDoctorFix: request<[], Answer<Record<string, unknown>>>(0),
  diriDuzuExec: shapedRequest<[command: string], [request: { command: string } | string], Answer<{ command?: string; args?: string[]; stdout?: string; stderr?: string }>>(
    1, (command) => [{ command }],
  ),
  getGatewayConnection: request<[], GatewayConnectionAnswer>(0),
  primeGatewayConnect: request<[params?: GatewayPrimeRequest], GatewayPrimeAnswer>(1),
  signGatewayConnect: request<[params: GatewaySignRequest], GatewaySignAnswer>(1),

  onDashboardUrl: hostEvent<[url: string]>(),
}
