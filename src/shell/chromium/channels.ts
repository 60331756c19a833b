import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { Channels, Sender } from '../index.ts'
import { encodeMessage, messageReader } from './messages.ts'
import { createNotice } from './notices.ts'
import { acceptSocket } from './socketFrames.ts'

const INVOKE = 0
const ANSWER = 0
const FAILURE = 1
const EVENT = 2

type Handler = (sender: Sender, ...args: unknown[]) => unknown

export type MessageRoad = Channels & {
  accept(request: IncomingMessage, socket: Duplex, head: Buffer, pageAddress: string): void
  /** To the document that stands in the main window now; dropped when there is none. */
  send(channel: string, payload: unknown[]): void
}

export function createMessageRoad(): MessageRoad {
  const handlers = new Map<string, Handler>()
  const listeners = new Map<string, Set<{ listener: Handler }>>()
  let lastSender = 0
  let current: Sender | undefined

  const accept: MessageRoad['accept'] = (request, socket, head, pageAddress) => {
    const destroyed = createNotice()
    let isDestroyed = false
    const post = (message: unknown[]) => {
      if (isDestroyed) return
      for (const frame of encodeMessage(message)) connection.send(frame)
    }
    const sender: Sender = {
      id: ++lastSender,
      url: pageAddress,
      // Only the script of the client's entry document knows the address that leads here.
      isClientPage: true,
      isDestroyed: () => isDestroyed,
      onDestroyed: destroyed.on,
      send: (channel, ...payload) => post([EVENT, channel, payload]),
    }
    const answer = async (id: number, channel: string, args: unknown[]) => {
      try {
        const handler = handlers.get(channel)
        if (!handler) throw new Error(`No handler registered for '${channel}'`)
        const value = await handler(sender, ...args)
        post(value === undefined ? [ANSWER, id] : [ANSWER, id, value])
      } catch (error) {
        const { message, code } =
          error instanceof Error ? (error as Error & { code?: unknown }) : { message: String(error), code: undefined }
        post([FAILURE, id, { message, code: typeof code === 'string' || typeof code === 'number' ? code : undefined }])
      }
    }
    const receive = ([kind, id, channel, args]: [kind: number, id: number, channel: string, args: unknown[]]) => {
      if (kind === INVOKE) {
        void answer(id, channel, args)
        return
      }
      for (const { listener } of listeners.get(channel) ?? []) {
        try {
          listener(sender, ...args)
        } catch (error) {
          // The page expects no answer, so nobody but the process could hear of it.
          setImmediate(() => {
            throw error
          })
        }
      }
    }
    const connection = acceptSocket(request, socket, head, {
      onMessage: messageReader((message) => receive(message as Parameters<typeof receive>[0])),
      onClosed: () => {
        isDestroyed = true
        if (current === sender) current = undefined
        destroyed.give()
      },
    })
    current = sender
  }

  return {
    accept,
    send: (channel, payload) => current?.send(channel, ...payload),
    handle: (channel, handler) => {
      if (handlers.has(channel)) throw new Error(`'${channel}' has a handler already`)
      handlers.set(channel, handler as Handler)
      return () => {
        handlers.delete(channel)
      }
    },
    on: (channel, listener) => {
      const entry = { listener: listener as Handler }
      const own = listeners.get(channel) ?? new Set()
      listeners.set(channel, own.add(entry))
      return () => {
        own.delete(entry)
      }
    },
  }
}
