import { isRecord, readNumber, readText } from '../values.ts'

export type GatewayErrorCode =
  | 'not-connected'
  | 'connection-failed'
  | 'connection-lost'
  | 'client-stopped'
  | 'request-timeout'
  | 'request-refused'
  | 'send-failed'
  | 'challenge-timeout'
  | 'invalid-challenge'
  | 'signature-unavailable'

/** People read the message, in whatever words the gateway chose; code tests `code`. */
export class GatewayError extends Error {
  readonly code: GatewayErrorCode
  /** What the gateway itself said, when it refused a request. */
  readonly gatewayCode: string = ''
  readonly details: unknown
  readonly retryAfterMs: number = 0
  /** The whole reply that refused a request, for who reads more of it. */
  readonly reply: unknown

  constructor(code: GatewayErrorCode, message: string, refusal?: unknown, reply?: unknown) {
    super(message)
    this.name = 'GatewayError'
    this.code = code
    this.reply = reply
    if (!isRecord(refusal)) return
    this.gatewayCode = readText(refusal.code)
    this.details = refusal.details
    this.retryAfterMs = readNumber(refusal.retryAfterMs)
  }
}

const CONNECTION_CODES: ReadonlySet<GatewayErrorCode> = new Set([
  'not-connected',
  'connection-failed',
  'connection-lost',
  'client-stopped',
])

/** True when the request never got its answer because the connection was missing or broke under it. */
export function isGatewayConnectionError(error: unknown): boolean {
  return error instanceof GatewayError && CONNECTION_CODES.has(error.code)
}
