/*
 * Turns a socket into a request and event channel that restores itself. An opened socket starts
 * the challenge timer, the challenge leads to the connect request, and its answer is the hello
 * that resets the back-off. Connect and ordinary requests share one map of pending answers, which
 * is emptied whenever the socket is given up or closes. Hooks supply the socket and the connect
 * parameters and judge failures; their verdict is stored before the socket is closed, because
 * closing schedules the next attempt at once.
 */
import { isRecord, readRecord, readText } from '../values.ts'
import type { UnknownRecord } from '../values.ts'
import { GatewayError } from './errors.ts'
import {
  clearTimer,
  createRequestId,
  GATEWAY_REQUEST_TIMEOUT_MS,
  resolveGatewayRequestTimeoutMs,
  startTimer,
} from './protocol.ts'
import type {
  GatewayCloseInfo,
  GatewayConnectParams,
  GatewayEventFrame,
  GatewayRequestFrame,
  GatewayRequestOptions,
  Timer,
} from './protocol.ts'
import type { GatewaySocket, GatewaySocketHandlers } from './socket.ts'

/**
 * The nonce arrives trimmed, or empty if it was no text; the time is passed on unchecked, so
 * buildConnectParams has to judge both.
 */
export interface GatewayChallenge {
  nonce: string
  challengeTs: unknown
}

/** How a connection that failed before its hello is closed, and what follows. */
export interface GatewayConnectVerdict {
  closeCode: number
  closeReason: string
  /** At least this long until the next attempt. */
  reconnectDelayMs?: number
  /** No further attempt until the next start. */
  stop?: boolean
}

export interface GatewayProtocolHooks {
  createSocket(handlers: GatewaySocketHandlers): GatewaySocket
  /** For a client whose request ids tell in the gateway's log who asked. */
  createRequestId?(method: string): string
  buildConnectParams(challenge: GatewayChallenge): Promise<GatewayConnectParams>
  onHello(payload: unknown): void
  onEvent(frame: GatewayEventFrame): void
  /** Events of this connection went missing. */
  onGap?(gap: { expected: number; received: number }): void
  /** The socket could not be opened, or no challenge came. */
  onConnectError(error: unknown): void
  /** The connect parameters could not be built. */
  onConnectPlanError(error: unknown): GatewayConnectVerdict
  /** The gateway refused the connect request or did not answer it. */
  onConnectFailure(error: unknown): GatewayConnectVerdict
  /**
   * Asked before onClose. A wish to retry still yields to a stopped or paused client, and stop()
   * reads only `notify`.
   */
  resolveClose(info: GatewayCloseInfo): { retry: boolean; notify: boolean }
  onClose(info: GatewayCloseInfo): void
  challengeTimeoutMs: number
  /**
   * Left out, the connect request gets the default limit of ordinary requests.
   */
  connectTimeoutMs?: number
  reconnect: { initialMs: number; multiplier: number; maxMs: number }
}

/**
 * Plain callbacks rather than a promise, so that the handshake reacts within the same call that
 * handles the frame.
 */
interface RequestAnswer {
  resolve(payload: unknown): void
  reject(error: GatewayError): void
}

interface PendingRequest extends RequestAnswer {
  timer: Timer | undefined
}

/**
 * One connection to the gateway: handshake, requests with their answers, and reconnecting with a growing back-off.
 * A socket that was replaced is never listened to again, and every step after a wait asks whether its socket is
 * still the current one.
 */
export class GatewayProtocolClient {
  private readonly hooks: GatewayProtocolHooks
  /**
   * By request id. Whoever removes an entry settles it, so answer, timeout and lost connection
   * cannot settle a request twice.
   */
  private readonly pending = new Map<string, PendingRequest>()
  private stopped = true
  private socket: GatewaySocket | undefined
  /**
   * Allows one connect request per socket; a repeated challenge is ignored.
   */
  private connectSent = false
  private challengeTimer: Timer | undefined
  private reconnectTimer: Timer | undefined
  /**
   * The next wait. With 800, 1.7 and 15000 it runs 800, 1360, 2312 and so on up to 15000, until a
   * hello sets it back.
   */
  private backoffMs: number
  /**
   * A lower limit for the next wait alone; scheduling uses it up.
   */
  private reconnectDelayMs = 0
  private paused = false
  private lastEventSeq: number | undefined
  /** Frames so far. */
  private heard = 0

  constructor(hooks: GatewayProtocolHooks) {
    this.hooks = hooks
    this.backoffMs = hooks.reconnect.initialMs
  }

  /** The socket is open; the hello may still be missing. */
  get connected(): boolean {
    return this.socket?.isOpen === true
  }

  /**
   * On a running client this replaces the socket and rejects what is pending. The back-off keeps
   * its value.
   */
  start(): void {
    this.stopped = false
    this.paused = false
    this.connect()
  }

  stop(): void {
    this.stopped = true
    clearTimer(this.reconnectTimer)
    // Kept because releasing clears the field; it tells below whether there was a connection whose
    // end must be reported.
    const socket = this.socket
    // A released socket calls no close handler, so the pending requests and onClose are dealt with
    // here.
    this.releaseSocket()
    this.flushPending(new GatewayError('client-stopped', 'gateway client stopped'))
    const info = { code: 1000, reason: 'client stopped', intentional: true }
    if (socket && this.hooks.resolveClose(info).notify) this.hooks.onClose(info)
  }

  request(method: string, params?: unknown, options?: GatewayRequestOptions): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.sendRequest(this.socket, method, params, options, { resolve, reject })
    })
  }

  /**
   * While a socket is still being created both sides are undefined, and equality alone would take
   * that for a match.
   */
  private isCurrentSocket(socket: GatewaySocket | undefined): socket is GatewaySocket {
    return socket !== undefined && socket === this.socket
  }

  private connect(): void {
    if (this.stopped) return
    clearTimer(this.reconnectTimer)
    this.releaseSocket()
    // Their answers can only come over the socket that was just given up.
    this.flushPending(new GatewayError('connection-lost', '服务通道已断开（1000）: 未提供原因'))
    // Each connection counts afresh. With 5 kept from the old one, a first event numbered 9 would
    // be reported as a gap.
    this.lastEventSeq = undefined

    let socket: GatewaySocket | undefined
    const ifCurrent = (run: (socket: GatewaySocket) => void) => {
      if (this.isCurrentSocket(socket)) run(socket)
    }
    try {
      socket = this.hooks.createSocket({
        open: () => ifCurrent((current) => this.queueConnect(current)),
        message: (text) => ifCurrent((current) => this.handleMessage(current, text)),
        error: (message) => ifCurrent(() => this.hooks.onConnectError(new GatewayError('connection-failed', message))),
        close: (code, reason) => ifCurrent(() => this.handleClose(code, reason)),
      })
      this.socket = socket
    } catch (error) {
      this.hooks.onConnectError(error)
      // Where no socket came into being, no close will follow to schedule the next attempt.
      this.scheduleReconnect()
    }
  }

  private releaseSocket(): void {
    const socket = this.socket
    this.socket = undefined
    this.connectSent = false
    clearTimer(this.challengeTimer)
    socket?.release()
  }

  private scheduleReconnect(): void {
    // The owner may have started or stopped the client from inside a callback.
    if (this.stopped || this.paused || this.socket) return
    clearTimer(this.reconnectTimer)
    const { multiplier, maxMs } = this.hooks.reconnect
    // With a back-off of 800 and a verdict of 2000 this waits 2000 ms; the back-off still grows to
    // 1360 for the attempt after it.
    this.reconnectTimer = startTimer(() => this.connect(), Math.max(this.backoffMs, this.reconnectDelayMs))
    this.reconnectDelayMs = 0
    this.backoffMs = Math.min(this.backoffMs * multiplier, maxMs)
  }

  /**
   * Callers clear the current socket first. A pending connect request then finds its socket
   * replaced and asks for no verdict on a connection that is gone already.
   */
  private flushPending(error: GatewayError): void {
    const requests = [...this.pending.values()]
    this.pending.clear()
    for (const request of requests) {
      clearTimer(request.timer)
      request.reject(error)
    }
  }

  /**
   * Sends nothing yet: the gateway speaks first, and this only limits the wait for its challenge.
   */
  private queueConnect(socket: GatewaySocket): void {
    this.connectSent = false
    clearTimer(this.challengeTimer)
    this.challengeTimer = startTimer(() => {
      if (this.connectSent || !this.isCurrentSocket(socket) || !socket.isOpen) return
      this.hooks.onConnectError(new GatewayError('challenge-timeout', 'gateway connect challenge timeout'))
      socket.close(1008, 'connect challenge timeout')
    }, this.hooks.challengeTimeoutMs)
  }

  private async sendConnect(socket: GatewaySocket, challenge: GatewayChallenge): Promise<void> {
    if (this.connectSent || !this.isCurrentSocket(socket) || !socket.isOpen) return
    // Set before the wait for the signature, or a second challenge meanwhile would start a second
    // request.
    this.connectSent = true
    clearTimer(this.challengeTimer)

    let params: GatewayConnectParams
    try {
      params = await this.hooks.buildConnectParams(challenge)
    } catch (error) {
      // The socket may have closed during the wait; its error would then be charged to the next
      // connection.
      if (this.isCurrentSocket(socket) && socket.isOpen) this.giveUp(socket, this.hooks.onConnectPlanError(error))
      return
    }
    if (!this.isCurrentSocket(socket) || !socket.isOpen) return

    // Not awaited: events that come together with the hello must not overtake it.
    this.sendRequest(
      socket,
      'connect',
      params,
      { timeoutMs: this.hooks.connectTimeoutMs },
      {
        resolve: (hello) => {
          if (!this.isCurrentSocket(socket)) return
          // Reset by the hello and not by the opening, so a gateway that accepts sockets but
          // refuses to connect is tried ever more slowly.
          this.backoffMs = this.hooks.reconnect.initialMs
          this.hooks.onHello(hello)
        },
        reject: (error) => {
          if (this.isCurrentSocket(socket)) this.giveUp(socket, this.hooks.onConnectFailure(error))
        },
      },
    )
  }

  private giveUp(socket: GatewaySocket, verdict: GatewayConnectVerdict): void {
    // Both fields must be set before the close, which runs handleClose and scheduleReconnect
    // before it returns.
    this.reconnectDelayMs = verdict.reconnectDelayMs ?? 0
    this.paused = verdict.stop === true
    socket.close(verdict.closeCode, verdict.closeReason)
  }

  private handleMessage(socket: GatewaySocket, text: string): void {
    // Unreadable frames count as well: they show that the gateway is alive.
    this.heard += 1
    const frame = parseFrame(text)
    if (frame.type === 'event') {
      if (frame.event === 'connect.challenge') {
        const payload = readRecord(frame.payload)
        void this.sendConnect(socket, {
          nonce: typeof payload.nonce === 'string' ? payload.nonce.trim() : '',
          challengeTs: payload.challengeTs ?? payload.ts,
        })
        return
      }
      this.noteEventSeq(frame.seq)
      this.hooks.onEvent(frame as unknown as GatewayEventFrame)
    } else if (frame.type === 'res') {
      const id = String(frame.id)
      const request = this.pending.get(id)
      // The answer to a request that has timed out finds no entry and is dropped.
      if (!request) return
      this.pending.delete(id)
      clearTimer(request.timer)
      if (frame.ok === true) request.resolve(frame.payload)
      else {
        const message = readText(readRecord(frame.error).message) || 'request failed'
        request.reject(new GatewayError('request-refused', message, frame.error, frame))
      }
    }
  }

  private noteEventSeq(seq: unknown): void {
    if (!Number.isSafeInteger(seq)) return
    const received = seq as number
    // After 4, a 7 gives expected 5 and reports a gap from 5 to 7. The first number of a
    // connection is its own expectation, and a repeated or lower one reports nothing but becomes
    // the new base.
    const expected = (this.lastEventSeq ?? received - 1) + 1
    this.lastEventSeq = received
    if (received > expected) this.hooks.onGap?.({ expected, received })
  }

  private handleClose(code: number, reason: string): void {
    this.socket = undefined
    this.connectSent = false
    clearTimer(this.challengeTimer)
    // The socket is cleared by now, so a request made in answer to this rejection fails at once
    // instead of going to the dead socket.
    this.flushPending(new GatewayError('connection-lost', `服务通道已断开（${code}）: ${reason || '未提供原因'}`))
    const info = { code, reason, intentional: this.stopped }
    const { retry, notify } = this.hooks.resolveClose(info)
    if (notify) this.hooks.onClose(info)
    if (retry) this.scheduleReconnect()
  }

  private sendRequest(
    socket: GatewaySocket | undefined,
    method: string,
    params: unknown,
    options: GatewayRequestOptions | undefined,
    answer: RequestAnswer,
  ): void {
    if (!this.isCurrentSocket(socket) || !socket.isOpen) {
      answer.reject(new GatewayError('not-connected', 'gateway not connected'))
      return
    }
    const frame: GatewayRequestFrame = {
      type: 'req',
      id: (this.hooks.createRequestId ?? createRequestId)(method),
      method,
      params,
    }
    const timeoutMs = resolveGatewayRequestTimeoutMs(options)
    // Removing the entry decides: if the answer was quicker, nothing is rejected.
    const settle = (error: GatewayError) => {
      clearTimer(timer)
      if (this.pending.delete(frame.id)) answer.reject(error)
    }
    // Remembered to see at the timeout whether any frame came in meanwhile. A limit of 5000 ms
    // fails the request alone; only a silence of 20000 ms or more also closes the socket.
    const { heard } = this
    const giveUp = () => {
      settle(new GatewayError('request-timeout', `gateway request timeout: ${method}`))
      // Not a word in all that time: the gateway hangs, and what waits here without a limit would wait for ever.
      if (heard === this.heard && timeoutMs >= GATEWAY_REQUEST_TIMEOUT_MS && this.isCurrentSocket(socket))
        socket.close(4000, '后台服务没有响应')
    }
    const timer = timeoutMs > 0 ? startTimer(giveUp, timeoutMs) : undefined
    // Entered before sending, because settle rejects only what it finds here; a failed send would
    // otherwise leave the caller waiting.
    this.pending.set(frame.id, { ...answer, timer })
    try {
      socket.send(JSON.stringify(frame))
    } catch (error) {
      settle(new GatewayError('send-failed', error instanceof Error ? error.message : String(error)))
    }
  }
}

/**
 * Text that is no JSON object becomes an empty frame, whose missing type makes handleMessage pass
 * over it.
 */
function parseFrame(text: string): UnknownRecord {
  try {
    const frame: unknown = JSON.parse(text)
    return isRecord(frame) ? frame : {}
  } catch {
    return {}
  }
}
