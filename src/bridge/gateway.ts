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
  getGatewayConnection: request<[], Answer<Record<string, unknown>>>(0),
  primeGatewayConnect: request<[params: Record<string, unknown>], Answer<Record<string, unknown>>>(1),
  signGatewayConnect: request<[params: Record<string, unknown>], Answer<Record<string, unknown>>>(1),

  onDashboardUrl: hostEvent<[url: string]>(),
}
