import { createHash } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'

/**
 * The server's half of a WebSocket to the client's own page. It exists beside the `ws` library because every call of
 * the bridge passes here: each frame is unmasked while it is gathered, and small answers leave in a single write.
 */
export type PageSocket = { send(message: string | Uint8Array): void; close(): void }
export type PageSocketEvents = { onMessage(message: string | Uint8Array): void; onClosed(): void }

const TEXT = 1
const BINARY = 2
const CLOSE = 8
const PING = 9
const PONG = 10
const LARGEST_MESSAGE = 512 * 1024 * 1024
const USUAL_MEMORY = 64 * 1024
const KEPT_MEMORY = 4 * 1024 * 1024

export function acceptSocket(
  request: IncomingMessage,
  socket: Duplex & { setNoDelay?(on: boolean): void },
  head: Buffer,
  events: PageSocketEvents,
): PageSocket {
  const accept = createHash('sha1')
    .update(`${request.headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`)
    .digest('base64')
  socket.setNoDelay?.(true)
  socket.write(
    `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept}\r\n\r\n`,
  )

  let open = true
  const end = () => {
    if (!open) return
    open = false
    socket.destroy()
    events.onClosed()
  }
  const writeFrame = frameWriter(socket)
  const write = (kind: number, body: string | Uint8Array) => {
    if (open) writeFrame(kind, body)
  }

  const read = frameReader((kind, body) => {
    if (kind === TEXT) events.onMessage(body.toString())
    else if (kind === BINARY) events.onMessage(Uint8Array.from(body))
    else if (kind === PING) write(PONG, body)
    else if (kind === CLOSE) {
      write(CLOSE, body.subarray(0, 2))
      end()
    }
  })
  const receive = (chunk: Buffer) => {
    try {
      read(chunk)
    } catch {
      end()
    }
  }
  socket.on('data', receive)
  socket.on('close', end)
  socket.on('end', end)
  socket.on('error', end)
  if (head.length) receive(head)

  return {
    send: (message) => write(typeof message === 'string' ? TEXT : BINARY, message),
    close: () => {
      write(CLOSE, Buffer.from([3, 232]))
      end()
    },
  }
}

/** Large frames are written from memory that goes from one to the next, as soon as it has left. */
function frameWriter(socket: Duplex): (kind: number, body: string | Uint8Array) => void {
  let spare: Buffer | undefined
  return (kind, body) => {
    const length = typeof body === 'string' ? Buffer.byteLength(body) : body.length
    const headLength = length < 126 ? 2 : length < 65_536 ? 4 : 10
    const size = headLength + length
    const isLarge = size > USUAL_MEMORY
    const memory = !isLarge
      ? Buffer.allocUnsafe(size)
      : spare && spare.length >= size
        ? spare
        : Buffer.allocUnsafeSlow(size)
    if (memory === spare) spare = undefined
    memory[0] = 0x80 | kind
    if (headLength === 2) memory[1] = length
    else if (headLength === 4) {
      memory[1] = 126
      memory.writeUInt16BE(length, 2)
    } else {
      memory[1] = 127
      memory.writeBigUInt64BE(BigInt(length), 2)
    }
    if (typeof body === 'string') memory.write(body, headLength)
    else memory.set(body, headLength)
    socket.write(memory.subarray(0, size), () => {
      if (isLarge && memory.length <= KEPT_MEMORY) spare = memory
    })
  }
}

/**
 * Takes chunks as they come and gives whole messages, their fragments joined. Everything is gathered in one buffer that
 * is used again and again, because fresh memory costs more than the copying; the receiver takes out what it keeps.
 */
export function frameReader(onMessage: (kind: number, body: Buffer) => void): (chunk: Buffer) => void {
  const head = Buffer.alloc(14)
  let headHave = 0
  let headNeeds = 2
  let memory = Buffer.allocUnsafeSlow(USUAL_MEMORY)
  /** Where the earlier fragments end, and how much of the present frame has come. */
  let start = 0
  let have = 0
  let length = 0
  let messageKind = 0

  const openFrame = () => {
    const short = head[1]! & 127
    if (headHave === 2) {
      if ((head[1]! & 0x80) === 0) throw new Error('Not a frame of a page')
      headNeeds = short === 127 ? 14 : short === 126 ? 8 : 6
      return
    }
    length = short === 127 ? Number(head.readBigUInt64BE(2)) : short === 126 ? head.readUInt16BE(2) : short
    if (start + length > LARGEST_MESSAGE) throw new Error('The message is too large')
    have = 0
    if (start + length <= memory.length) return
    const larger = Buffer.allocUnsafeSlow(Math.max(start + length, memory.length * 2))
    memory.copy(larger, 0, 0, start)
    memory = larger
  }
  const closeFrame = () => {
    unmask(memory, start, start + length, head.subarray(headNeeds - 4, headNeeds))
    const kind = head[0]! & 15
    const isLast = (head[0]! & 0x80) !== 0
    headHave = 0
    headNeeds = 2
    // Control frames may come between the fragments of a message.
    if (kind >= CLOSE) {
      onMessage(kind, memory.subarray(start, start + length))
      return
    }
    if (kind !== 0) messageKind = kind
    start += length
    if (!isLast) return
    const end = start
    start = 0
    onMessage(messageKind, memory.subarray(0, end))
    if (memory.length > KEPT_MEMORY) memory = Buffer.allocUnsafeSlow(USUAL_MEMORY)
  }

  return (chunk) => {
    let at = 0
    while (at < chunk.length) {
      if (headHave < headNeeds) {
        head[headHave++] = chunk[at++]!
        if (headHave < headNeeds) continue
        openFrame()
        if (headHave < headNeeds || length > 0) continue
      } else {
        const taken = Math.min(length - have, chunk.length - at)
        chunk.copy(memory, start + have, at, at + taken)
        have += taken
        at += taken
      }
      if (have === length) closeFrame()
    }
  }
}

/** By words where they are whole, which takes a quarter of the time. */
function unmask(memory: Buffer, from: number, to: number, mask: Buffer): void {
  const firstWord = Math.min((from + 3) & ~3, to)
  for (let at = from; at < firstWord; at++) memory[at]! ^= mask[(at - from) & 3]!
  const turned = Uint8Array.from([0, 1, 2, 3], (at) => mask[(at + firstWord - from) & 3]!)
  const key = new Uint32Array(turned.buffer)[0]!
  const words = new Uint32Array(memory.buffer, firstWord, (to - firstWord) >> 2)
  for (let at = 0; at < words.length; at++) words[at]! ^= key
  for (let at = firstWord + words.length * 4; at < to; at++) memory[at]! ^= mask[(at - from) & 3]!
}
