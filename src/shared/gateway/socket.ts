import { clearTimer, startTimer } from './protocol.ts'

/** What the page's WebSocket and the host's socket library have in common. */
export interface WebSocketLike {
  readonly readyState: number
  send(data: string): void
  close(code?: number, reason?: string): void
}

export type WebSocketConstructor = new (url: string) => WebSocketLike

// Both have these too, but each types its listeners in its own way.
interface EventSource {
  addEventListener(type: string, listener: (event: never) => void): void
  removeEventListener(type: string, listener: (event: never) => void): void
}

export interface GatewaySocket {
  readonly isOpen: boolean
  send(text: string): void
  /** Tells the close handler at once: a gateway that hangs would take a minute to confirm it. */
  close(code: number, reason: string): void
  /** Closes the socket without a further word to the handlers. */
  release(): void
}

export interface GatewaySocketHandlers {
  open(): void
  message(text: string): void
  error(message: string): void
  close(code: number, reason: string): void
}

export interface GatewaySocketOptions {
  /** A gateway that accepts the connection but never upgrades it would otherwise block for ever. */
  openingTimeoutMs: number
  failure: { message: string; reason: string }
  /** Ends the socket at an error event at once; otherwise the close that follows it tells. */
  failOnError: boolean
  /** Hands on what the socket library says of an error; a page's socket never says anything. */
  tellErrors?: boolean
}

const OPEN = 1

export function openGatewaySocket(
  WebSocketType: WebSocketConstructor,
  url: string,
  options: GatewaySocketOptions,
  handlers: GatewaySocketHandlers,
): GatewaySocket {
  const socket = new WebSocketType(url) as WebSocketLike & EventSource
  let ended = false
  const openingTimer = startTimer(() => fail(options.failure.message), options.openingTimeoutMs)

  function end(): boolean {
    if (ended) return false
    ended = true
    clearTimer(openingTimer)
    socket.removeEventListener('open', onOpen)
    socket.removeEventListener('message', onMessage)
    socket.removeEventListener('close', onClose)
    // The error listener stays: the host's socket library throws an error event that nobody hears.
    return true
  }
  function onOpen() {
    clearTimer(openingTimer)
    handlers.open()
  }
  function onMessage(event: { data: unknown }) {
    handlers.message(String(event.data))
  }
  function onClose(event: { code: number; reason?: string }) {
    if (end()) handlers.close(event.code, event.reason ?? '')
  }
  function onError(event: { message?: string }) {
    if (options.failOnError) fail((options.tellErrors && event.message) || options.failure.message)
  }
  function fail(message: string) {
    if (ended) return
    handlers.error(message)
    if (!end()) return
    closeWebSocket(socket)
    handlers.close(1006, options.failure.reason)
  }

  socket.addEventListener('open', onOpen)
  socket.addEventListener('message', onMessage)
  socket.addEventListener('close', onClose)
  socket.addEventListener('error', onError)

  return {
    get isOpen() {
      return !ended && socket.readyState === OPEN
    },
    send: (text) => socket.send(text),
    close(code, reason) {
      if (!end()) return
      closeWebSocket(socket, code, reason)
      handlers.close(code, reason)
    },
    release() {
      end()
      closeWebSocket(socket)
    },
  }
}

/** A page's socket refuses every code below 3000 but 1000, and would stay open: 4008 stands in for the refused code. */
function closeWebSocket(socket: WebSocketLike, code?: number, reason?: string): void {
  try {
    socket.close(code, reason)
  } catch {
    try {
      socket.close(4008, reason)
    } catch {
      // It is closed already.
    }
  }
}
