import type { SignedGatewayDevice } from '#shared/gateway/protocol.ts'
import type { EnvironmentReport } from './runtime.ts'
import { hostEvent, request, shapedRequest, type Answer } from './table.ts'

/** Which fields are there depends on how the gateway came to run. */
export type GatewayStartAnswer = Answer<{
  /** The console's address; empty after a failure, absent when the start was put off. */
  url?: string
  serviceAccessible?: boolean
  gatewayHandshakeReady?: boolean
  /** The gateway runs, but has not answered a signed request. */
  gatewayReadyDegraded?: boolean
  alreadyRunning?: boolean
  reusedExistingGateway?: boolean
  reusedRecentStart?: boolean
  reusedExistingForegroundGateway?: boolean
  skippedGatewayRestartForDevelopment?: boolean
  /** Nothing was started, because a messaging channel is being bound. */
  deferred?: boolean
  reason?: 'active-channel-binding'
  stdout?: string
  stderr?: string
  /** Somebody else holds the gateway's port. A start with `port` moves the gateway to another one, for good. */
  portConflict?: {
    port: number
    /** Its name and process number; empty when the system does not tell. */
    program: string
    /** One that is free now; 0 when none was found. */
    freePort: number
  }
  /** What the gateway itself said, for whoever looks into a failure. */
  detail?: string
}>
export type GatewayStartRequest = {
  reason?: string
  /** The gateway listens there from now on. */
  port?: number
}
export type CommandOutput = { stdout?: string; stderr?: string }
export type OnboardRequest = {
  apiKey?: string
  apiBaseUrl?: string
  modelName?: string
  modelInput?: string[]
  supportsImage?: boolean
  contextWindow?: number
  maxTokens?: number
}
export type DoctorAnswer = Answer<
  CommandOutput & {
    referenceRewrite?: { updatedFiles: number; replacements: number; errors: unknown[] }
    workspaceInjectionRefresh?: { updatedFiles: number; errors: unknown[] }
  }
>
export type ServiceReport = { accessible: boolean; statusCode?: number; url: string; probeUrl: string; error?: string }

/** Where the local gateway listens, and which token it expects. */
export type GatewayConnectionInfo = {
  url: string
  token: string
  authMode: string
  port: number
  tlsEnabled: boolean
  bindMode: string
  dashboardUrl: string
}
/** Empty fields when the request failed. */
export type GatewayConnectionAnswer = Answer<GatewayConnectionInfo>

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
export type GatewaySignRequest = GatewayPrimeRequest & {
  nonce: string
  /** Where the page is connected. */
  url?: string
}
export type GatewaySignAnswer = Answer<{
  auth: { token?: string }
  device: SignedGatewayDevice | null
  /** It is not this user's gateway that answers there: nothing may be said to it. */
  isRefused?: true
}>

export const gatewayChannels = {
  /** The report itself, without `success`. */
  probeSetupStatus: request<[options?: { skipGatewayProbe?: boolean }], EnvironmentReport>(1),
  /** Rejects when the gateway's files cannot be set up. */
  onboard: request<[settings: OnboardRequest], Answer>(1),
  start: request<[options?: GatewayStartRequest], GatewayStartAnswer>(1),
  stop: request<[], Answer>(0),
  checkService: request<[address?: string], ServiceReport>(1),
  diriDuzuDashboard: request<[], Answer<CommandOutput & { url: string }>>(0),
  diriDuzuDoctorFix: request<[], DoctorAnswer>(0),
  diriDuzuExec: shapedRequest<
    [command: string],
    [request: { command: string } | string],
    Answer<CommandOutput & { command?: string; args?: string[] }>
  >(1, (command) => [{ command }]),
  getGatewayConnection: request<[], GatewayConnectionAnswer>(0),
  primeGatewayConnect: request<[params?: GatewayPrimeRequest], GatewayPrimeAnswer>(1),
  signGatewayConnect: request<[params: GatewaySignRequest], GatewaySignAnswer>(1),

  onDashboardUrl: hostEvent<[url: string]>(),
}
