/*
 * Ties a signing callback and a socket constructor to the reconnecting protocol client. After
 * start, an opened socket waits for the gateway's challenge; its nonce and time go to signConnect,
 * the signed device goes into the connect request, and the hello that answers it sets
 * authenticated. A failed signature or a refused connect becomes a verdict that closes the socket
 * and says how long to wait or whether to stop. Socket, timers and pending requests belong to the
 * inner client, while this class tracks whether it was stopped and whether a hello came.
 */
import { isRecord, readRecord, readText } from '../values.ts'
import { GatewayError } from './errors.ts'
import {
  createRequestId,
  DIRIDUZU_GATEWAY_PROTOCOL_VERSION,
  GATEWAY_CHAT_CLIENT_ID,
  GATEWAY_CHAT_CLIENT_MODE,
  GATEWAY_OPENING_TIMEOUT_MS,
  GATEWAY_OPERATOR_ROLE,
  GATEWAY_OPERATOR_SCOPES,
  GATEWAY_RECONNECT,
} from './protocol.ts'
import type {
  GatewayAuth,
  GatewayCloseInfo,
  GatewayConnectParams,
  GatewayEventFrame,
  GatewayRequestOptions,
  SignedGatewayDevice,
} from './protocol.ts'
import { GatewayProtocolClient } from './protocolClient.ts'
import type { GatewayChallenge, GatewayConnectVerdict } from './protocolClient.ts'
import { openGatewaySocket } from './socket.ts'
import type { WebSocketConstructor } from './socket.ts'

const TOOL_EVENTS_CAPABILITY = 'tool-events'
/** A device that cannot sign now may be able to in a moment. */
const SIGNATURE_RETRY_MS = 2_000

/**
 * Client id, mode, role, scopes and platform are sent again in the connect request, so both must
 * be filled from the same values.
 */
export interface GatewayConnectSignRequest {
  nonce: string
  challengeTs: number
  clientId: string
  clientMode: string
  role: string
  scopes: readonly string[]
  platform: string
  deviceFamily: string
}

/**
 * Without a device the attempt fails with `error` as its message. An `auth` given here replaces
 * the one made from the token; the two are not merged.
 */
export interface GatewayConnectSignature {
  device?: SignedGatewayDevice | null
  auth?: GatewayAuth | null
  error?: string
}

export interface GatewayClientOptions {
  url: string
  signConnect: (request: GatewayConnectSignRequest) => Promise<GatewayConnectSignature>
  /** The host passes the one of its socket library. */
  WebSocket?: WebSocketConstructor
  /**
   * Limits three waits separately: for the socket to open, for the challenge, and for the answer
   * to the connect request.
   */
  connectTimeoutMs?: number
  platform?: string
  clientId?: string
  clientMode?: string
  scopes?: readonly string[]
  version?: string
  displayName?: string
  /** Used when the signer gives no `auth`. */
  token?: string
  /**
   * Only an explicit false drops the capability; left out, it is announced.
   */
  toolEvents?: boolean
  instanceId?: string
  onHello?: (payload: unknown) => void
  onEvent?: (frame: GatewayEventFrame) => void
  onGap?: (gap: { expected: number; received: number }) => void
  onConnectError?: (error: unknown) => void
  /**
   * May return a promise; its rejection ends in onConnectError. Attempts go on while pairing is
   * needed, so this can be called once for each refused attempt.
   */
  onPairingRequired?: (error: unknown) => unknown
  onClose?: (info: GatewayCloseInfo) => void
}

/** A gateway connection that runs in the host as well as in a page. It never connects without a signed device. */
export class GatewayClient {
  readonly options: GatewayClientOptions
  readonly instanceId: string
  private readonly client: GatewayProtocolClient
  private stopped = true
  private authenticated = false

  constructor(options: GatewayClientOptions) {
    this.options = options
    // Chosen once, so that every reconnect of this object announces the same instance.
    this.instanceId = options.instanceId ?? createRequestId()
    const connectTimeoutMs = options.connectTimeoutMs ?? GATEWAY_OPENING_TIMEOUT_MS
    this.client = new GatewayProtocolClient({
      createSocket: (handlers) =>
        openGatewaySocket(
          options.WebSocket ?? (globalThis as unknown as { WebSocket: WebSocketConstructor }).WebSocket,
          options.url,
          {
            openingTimeoutMs: connectTimeoutMs,
            failure: { message: 'Gateway connection failed', reason: 'connection failed' },
            failOnError: true,
          },
          handlers,
        ),
      buildConnectParams: (challenge) => this.buildConnectPlan(challenge),
      // The flag is set first, so a callback that asks `connected` or sends a request already
      // finds the connection ready.
      onHello: (payload) => {
        this.authenticated = true
        options.onHello?.(payload)
      },
      onEvent: (frame) => options.onEvent?.(frame),
      onGap: (gap) => options.onGap?.(gap),
      onConnectError: (error) => options.onConnectError?.(error),
      // The signer gets at least 2000 ms before the next attempt, even where the back-off still
      // stands at 800 ms.
      onConnectPlanError: (error) => {
        options.onConnectError?.(error)
        return { closeCode: 4008, closeReason: 'device signature unavailable', reconnectDelayMs: SIGNATURE_RETRY_MS }
      },
      onConnectFailure: (error) => this.resolveConnectFailure(error),
      resolveClose: () => ({ retry: !this.stopped, notify: true }),
      onClose: (info) => {
        this.authenticated = false
        options.onClose?.(info)
      },
      challengeTimeoutMs: connectTimeoutMs,
      connectTimeoutMs,
      reconnect: GATEWAY_RECONNECT,
    })
  }

  /** True between a hello and the next close. */
  get connected(): boolean {
    return this.authenticated && this.client.connected
  }

  start(): void {
    // A second start would make the inner client drop its working socket. After a verdict that
    // stopped the attempts, this flag is still false, so it takes a stop and then a start to try
    // again.
    if (!this.stopped) return
    this.stopped = false
    this.client.start()
  }

  stop(): void {
    // Set before the inner client stops, because resolveClose reads it to decide about a retry.
    this.stopped = true
    this.authenticated = false
    this.client.stop()
  }

  /**
   * Needs an open socket but not a hello, and rejects at once instead of queueing; waiting for
   * `connected` is left to the caller.
   */
  request(method: string, params?: unknown, options?: GatewayRequestOptions): Promise<unknown> {
    return this.client.request(method, params, options)
  }

  private async buildConnectPlan({ nonce, challengeTs }: GatewayChallenge): Promise<GatewayConnectParams> {
    // The time must arrive as a number: 1700000000000 passes, the same digits as a string do not.
    // The error takes the same way as a missing signature, through onConnectPlanError.
    if (!nonce || !Number.isSafeInteger(challengeTs) || (challengeTs as number) < 0) {
      throw new GatewayError('invalid-challenge', 'Invalid Gateway challenge')
    }
    const {
      clientId = GATEWAY_CHAT_CLIENT_ID,
      clientMode = GATEWAY_CHAT_CLIENT_MODE,
      scopes = GATEWAY_OPERATOR_SCOPES,
      platform = 'web',
      displayName = 'quelvar',
      version = 'dev',
      token,
      toolEvents,
    } = this.options
    const { device, auth, error } = await this.options.signConnect({
      nonce,
      challengeTs: challengeTs as number,
      clientId,
      clientMode,
      role: GATEWAY_OPERATOR_ROLE,
      scopes,
      platform,
      deviceFamily: '',
    })
    if (!device) throw new GatewayError('signature-unavailable', error || 'Gateway device signature unavailable')
    return {
      minProtocol: DIRIDUZU_GATEWAY_PROTOCOL_VERSION,
      maxProtocol: DIRIDUZU_GATEWAY_PROTOCOL_VERSION,
      client: { id: clientId, displayName, version, platform, mode: clientMode, instanceId: this.instanceId },
      role: GATEWAY_OPERATOR_ROLE,
      scopes,
      caps: toolEvents === false ? [] : [TOOL_EVENTS_CAPABILITY],
      auth: auth ?? (token ? { token } : undefined),
      device,
      locale: 'zh-CN',
    }
  }

  /**
   * Started without being awaited. The one microtask lets the caller return its verdict and the
   * socket close, so the callback runs after onClose.
   */
  private async announcePairing(refusal: unknown): Promise<void> {
    // First the failed connection has to be closed.
    await Promise.resolve()
    try {
      await this.options.onPairingRequired?.(refusal)
    } catch (error) {
      this.options.onConnectError?.(error)
    }
  }

  private resolveConnectFailure(error: unknown): GatewayConnectVerdict {
    this.options.onConnectError?.(error)
    const refusal = error instanceof GatewayError ? error : undefined
    // The code in the details wins; the error's own gatewayCode counts only where that one is
    // empty.
    const code = readText(readRecord(refusal?.details).code) || refusal?.gatewayCode || ''
    const needsPairing = code.includes('PAIRING_REQUIRED')
    if (needsPairing) void this.announcePairing(error)
    // With retryAfterMs 5000 the wait is at least 5000 ms, without it at least 800 ms; a back-off
    // that has grown beyond that still wins. A needed pairing overrules the stop, so that an
    // approval is noticed by a later attempt.
    return {
      closeCode: 4008,
      closeReason: 'connect failed',
      reconnectDelayMs: Math.max(GATEWAY_RECONNECT.initialMs, refusal?.retryAfterMs ?? 0),
      stop: !needsPairing && shouldPauseGatewayReconnect(refusal?.details),
    }
  }
}

/** A gateway that speaks another protocol, or wants another client, will not change its mind. */
function shouldPauseGatewayReconnect(details: unknown): boolean {
  return isRecord(details) && /(?:PROTOCOL|CLIENT_VERSION)_MISMATCH/i.test(readText(details.code))
}
