/** What the client sends: one JSON text for each request. The answer carries the same id. */
export interface GatewayRequestFrame {
  type: 'req'
  id: string
  method: string
  params?: unknown
}

export interface GatewayEventFrame {
  type: 'event'
  event: string
  payload?: unknown
  /** Counts per connection, not per run. */
  seq?: number
}

/** The device part of a connect request, as the holder of the device key signed it. */
export interface SignedGatewayDevice {
  id: string
  publicKey: string
  signature: string
  signedAt: number
  nonce: string
}

export interface GatewayAuth {
  token?: string
}

export interface GatewayConnectParams {
  minProtocol: number
  maxProtocol: number
  client: {
    id: string
    displayName: string
    version: string
    platform: string
    mode: string
    instanceId: string
  }
  role: string
  scopes: readonly string[]
  caps: readonly string[]
  auth?: GatewayAuth
  device?: SignedGatewayDevice
  userAgent?: string
  locale: string
}

export interface GatewayRequestOptions {
  /** `false`, 0 and infinity wait without limit; anything that is no positive number means the default. */
  timeoutMs?: unknown
}

export interface GatewayCloseInfo {
  code: number
  reason: string
  intentional: boolean
}

export const DIRIDUZU_GATEWAY_PROTOCOL_VERSION = 4
export const DEFAULT_GATEWAY_PORT = 18789
export const GATEWAY_REQUEST_TIMEOUT_MS = 20_000
export const GATEWAY_OPENING_TIMEOUT_MS = 10_000
export const GATEWAY_RECONNECT = { initialMs: 800, multiplier: 1.7, maxMs: 15_000 } as const

export const GATEWAY_CHAT_CLIENT_ID = 'webchat-ui'
export const GATEWAY_CHAT_CLIENT_MODE = 'webchat'
export const GATEWAY_OPERATOR_ROLE = 'operator'
export const GATEWAY_OPERATOR_SCOPES: readonly string[] = ['operator.read', 'operator.write', 'operator.admin']

export function resolveGatewayRequestTimeoutMs(options: GatewayRequestOptions = {}): number {
  const { timeoutMs } = options
  if (timeoutMs === false || timeoutMs === 0 || timeoutMs === Infinity) return 0
  const limit = typeof timeoutMs === 'number' || typeof timeoutMs === 'string' ? Number(timeoutMs) : Number.NaN
  return Number.isFinite(limit) && limit > 0 ? limit : GATEWAY_REQUEST_TIMEOUT_MS
}

// Host and page both have these; this room is checked with the types of neither.
const runtime = globalThis as unknown as {
  crypto?: { randomUUID?: () => string }
  setTimeout(run: () => void, ms: number): Timer
  clearTimeout(timer: Timer | undefined): void
}

export type Timer = number | object
export const startTimer = (run: () => void, ms: number): Timer => runtime.setTimeout(run, ms)
export const clearTimer = (timer: Timer | undefined): void => runtime.clearTimeout(timer)

/** A fresh id for a request, a chat run or an attachment. */
export function createRequestId(): string {
  // A page that was not served over a secure address has no random UUIDs.
  return runtime.crypto?.randomUUID?.() ?? `req-${Date.now()}-${Math.random().toString(16).slice(2)}`
}
