import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
export type CommandName = keyof Commands
export type EventName = keyof Events

/** One end of the debugging pipe: the browser itself, or one target that was attached through it. */
export type ProtocolSession = {
  readonly id: string
  send<T extends CommandName>(method: T, ...params: Commands[T]['paramsType']): Promise<Commands[T]['returnType']>
  /** For what is asked without waiting; a target that is gone fails it, and that is no news. */
  tell<T extends CommandName>(method: T, ...params: Commands[T]['paramsType']): void
  on<T extends EventName>(event: T, listener: (...details: Events[T]) => void): void
}

export type ProtocolConnection = {
  browser: ProtocolSession
  session(id: string): ProtocolSession
  /** Forgets a session: what still waits for it fails. */
  drop(id: string): void
  onClosed(listener: () => void): void
  /** A second client of the browser, with sessions of its own; texts pass as the protocol writes them. */
  openRelay(receive: (text: string) => void): Promise<{ post(text: string): void; close(): void }>
}

type Waiting = { method: string; sessionId: string; resolve(result: unknown): void; reject(error: Error): void }
type Message = {
  id?: number
  result?: unknown
  error?: { message: string; code: number }
  method?: string
  params?: unknown
  sessionId?: string
}

/** Messages are JSON texts with a zero byte after each. */
export function connectPipe(output: Writable, input: Readable): ProtocolConnection {
  let lastId = 0
  let closed = false
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Map<string, Array<(details: unknown) => void>>>()
  const closeListeners: Array<() => void> = []
  let parts: Buffer[] = []

  const relays = new Set<(message: Message) => boolean>()

  const receive = (text: string) => {
    const message = JSON.parse(text) as Message
    for (const relay of relays) if (relay(message)) return
    if (message.id === undefined) {
      for (const listener of listeners.get(message.sessionId ?? '')?.get(message.method ?? '') ?? [])
        listener(message.params)
      return
    }
    const request = waiting.get(message.id)
    waiting.delete(message.id)
    if (message.error) request?.reject(new Error(`${request.method}: ${message.error.message}`))
    else request?.resolve(message.result)
  }

  input.on('data', (chunk: Buffer) => {
    let from = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, from)) {
      const last = chunk.subarray(from, end)
      const text = parts.length ? Buffer.concat([...parts, last]).toString() : last.toString()
      parts = []
      from = end + 1
      receive(text)
    }
    if (from < chunk.length) parts.push(chunk.subarray(from))
  })
  const end = () => {
    if (closed) return
    closed = true
    for (const { method, reject } of waiting.values()) reject(new Error(`${method}: the browser has ended`))
    waiting.clear()
    for (const listener of closeListeners) listener()
  }
  input.on('close', end)
  input.on('error', end)
  output.on('error', end)

  const session = (id: string): ProtocolSession => {
    const send = (method: string, params?: unknown) =>
      new Promise<unknown>((resolve, reject) => {
        if (closed) {
          reject(new Error(`${method}: the browser has ended`))
          return
        }
        const request = ++lastId
        waiting.set(request, { method, sessionId: id, resolve, reject })
        output.write(`${JSON.stringify({ id: request, method, params, ...(id ? { sessionId: id } : {}) })}\0`)
      })
    return {
      id,
      send: send as ProtocolSession['send'],
      tell: (method, ...params) => {
        send(method, params[0]).catch(() => undefined)
      },
      on: (event, listener) => {
        const own = listeners.get(id) ?? new Map<string, Array<(details: unknown) => void>>()
        listeners.set(id, own)
        own.set(event, [...(own.get(event) ?? []), listener as (details: unknown) => void])
      },
    }
  }

  return {
    browser: session(''),
    session,
    drop: (id) => {
      listeners.delete(id)
      for (const [request, { method, sessionId, reject }] of waiting) {
        if (sessionId !== id) continue
        waiting.delete(request)
        reject(new Error(`${method}: the page is gone`))
      }
    },
    onClosed: (listener) => {
      closeListeners.push(listener)
    },
    openRelay: async (forward) => {
      const { sessionId: root } = await session('').send('Target.attachToBrowserTarget')
      const own = new Set([root])
      const requests = new Map<number, number>()
      const relay = (message: Message): boolean => {
        const { id, sessionId } = message
        if (id === undefined ? !own.has(sessionId ?? '') : !requests.has(id)) return false
        if (message.method === 'Target.attachedToTarget') own.add((message.params as { sessionId: string }).sessionId)
        const { sessionId: _, ...rest } = message
        forward(
          JSON.stringify({
            ...rest,
            ...(id === undefined ? {} : { id: requests.get(id) }),
            ...(sessionId === root ? {} : { sessionId }),
          }),
        )
        if (id !== undefined) requests.delete(id)
        return true
      }
      relays.add(relay)
      return {
        post: (text) => {
          const message = JSON.parse(text) as Message
          const request = ++lastId
          requests.set(request, message.id ?? 0)
          output.write(`${JSON.stringify({ ...message, id: request, sessionId: message.sessionId ?? root })}\0`)
        },
        close: () => {
          relays.delete(relay)
          session('').tell('Target.detachFromTarget', { sessionId: root })
        },
      }
    },
  }
}
