import { isRecord, readFirstText, readRecord, readText } from '#shared/values.ts'
import { messageOf } from '../core/failures.ts'

const REQUEST_FAILED = 'Gateway RPC 请求失败'

export type RequestFlags = {
  method?: string
  /** False when the frame never went out: the request had no effect, and any other way is safe. */
  requestSent?: boolean
  /** True when the frame went out and no reply will come: the request may or may not have had its effect. */
  outcomeUnknown?: boolean
  mutationRequestSent?: boolean
}

/** The failure of a host request to the gateway. */
export class GatewayControlRpcError extends Error {
  declare code?: string
  declare details?: unknown
  declare retryable?: true
  declare retryAfterMs?: number
  declare rpcMethod?: string
  declare rpcRequestSent?: boolean
  declare rpcOutcomeUnknown?: boolean
  declare gatewayMutationRequestSent?: boolean

  constructor(message: string, code = '') {
    super(message)
    this.name = 'GatewayControlRpcError'
    if (code !== '') this.code = code
  }
}

/** Any failure seen as one of these; what it lacks is absent. */
const asControlError = (error: unknown) => error as Partial<GatewayControlRpcError> | null | undefined

/** Builds the error from the reply that refused a request. */
export function createGatewayControlRpcError(reply: unknown, fallback = REQUEST_FAILED): GatewayControlRpcError {
  const frame = readRecord(reply)
  const refusal = readRecord(frame.error)
  const error = new GatewayControlRpcError(
    readFirstText(refusal.message, frame.message, fallback) || REQUEST_FAILED,
    readFirstText(refusal.code, frame.code),
  )
  if (refusal.details !== undefined) error.details = refusal.details
  if (refusal.retryable === true || frame.retryable === true) error.retryable = true
  const retryAfterMs = readText(refusal.retryAfterMs ?? frame.retryAfterMs)
  if (retryAfterMs !== '' && Number(retryAfterMs) >= 0 && Number.isFinite(Number(retryAfterMs)))
    error.retryAfterMs = Number(retryAfterMs)
  return error
}

/** Flags an error in place and answers it. */
export function decorateGatewayControlRpcError(error: unknown, flags: RequestFlags = {}): GatewayControlRpcError {
  const flagged = (
    error instanceof Error ? error : new GatewayControlRpcError(messageOf(error, REQUEST_FAILED))
  ) as GatewayControlRpcError
  const method = flags.method || flagged.rpcMethod
  if (method) flagged.rpcMethod = method
  if (typeof flags.requestSent === 'boolean') flagged.rpcRequestSent = flags.requestSent
  if (typeof flags.outcomeUnknown === 'boolean') flagged.rpcOutcomeUnknown = flags.outcomeUnknown
  if (typeof flags.mutationRequestSent === 'boolean') flagged.gatewayMutationRequestSent = flags.mutationRequestSent
  return flagged
}

/** Callers that share one failure each get a copy, so that none sees another's flags. */
export function cloneGatewayControlRpcError(error: unknown, flags: RequestFlags = {}): GatewayControlRpcError {
  const source = asControlError(error)
  const copy = new GatewayControlRpcError(messageOf(error, REQUEST_FAILED), codeOf(error))
  if (isRecord(source)) {
    if (source.details !== undefined) copy.details = source.details
    if (source.retryable === true) copy.retryable = true
    if (typeof source.retryAfterMs === 'number') copy.retryAfterMs = source.retryAfterMs
  }
  return decorateGatewayControlRpcError(copy, flags)
}

const codeOf = (error: unknown) => readText(asControlError(error)?.code)
const includesAny = (text: string, parts: readonly string[]) => parts.some((part) => text.includes(part))

const UNAVAILABLE_CODES = ['method_not_found', 'method-not-found', '-32601']
const UNAVAILABLE_TEXTS = ['method not found', 'unknown method', 'unsupported method', '方法不存在', '不支持的方法']

export const isGatewayRpcMethodUnavailableError = (error: unknown): boolean =>
  UNAVAILABLE_CODES.includes(codeOf(error).toLowerCase()) ||
  includesAny(messageOf(error).toLowerCase(), UNAVAILABLE_TEXTS)

const CLOSE_CODE = /(?:已断开|closed|closure)\D*(1005|1006|1012|1013)(?!\d)|\((1005|1006|1012|1013)[:)]/i

/** The code of a lost connection that is likely to come back, read from the error's text; else 0. */
export function getGatewayControlCloseCode(error: unknown): number {
  const found = CLOSE_CODE.exec(messageOf(error))
  return Number(found?.[1] ?? found?.[2] ?? 0)
}

const TRANSIENT_CODES = ['econnrefused', 'econnreset', 'etimedout', 'unavailable', 'gateway_rpc_timeout']
const TRANSIENT_TEXTS = [
  '握手超时',
  'handshake timeout',
  '控制连接尚未就绪',
  '控制连接失败',
  'connection refused',
  'connect failed',
  'connection failed',
  'closed before connect',
  'socket error',
  'abnormal closure',
  'service restart',
  'startup-sidecars',
]

/** Takes an error or its bare text. */
export const isTransientGatewayControlError = (error: unknown): boolean =>
  asControlError(error)?.retryable === true ||
  TRANSIENT_CODES.includes(codeOf(error).toLowerCase()) ||
  getGatewayControlCloseCode(error) !== 0 ||
  includesAny(messageOf(error).toLowerCase(), TRANSIENT_TEXTS)

export const isGatewayRpcOutcomeUnknownError = (error: unknown): boolean =>
  asControlError(error)?.rpcOutcomeUnknown === true

export const isExpectedGatewayServiceRestartError = (error: unknown): boolean =>
  getGatewayControlCloseCode(error) === 1012 ||
  includesAny(messageOf(error).toLowerCase(), ['service restart', 'gateway restarting'])
