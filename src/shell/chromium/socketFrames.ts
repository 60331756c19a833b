import { createHash } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'

/**
 * The server's half of a WebSocket to the client's own page. It exists beside the `ws` library because every call of
 * the bridge passes here: each frame is unmasked while it is gathered, and small answers leave in a single write.
 */
export type PageSocket = { send(message: string | Buffer): void; close(): void }
export type PageSocketEvents = { onMessage(message: string | Buffer): void; onClosed(): void }

const TEXT = 1
const BINARY = 2
const CLOSE = 8
const PING = 9
const PONG = 10
const LARGEST_MESSAGE = 512 * 1024 * 1024
const SINGLE_WRITE = 64 * 1024

export function acceptSocket(request: IncomingMessage, socket: Duplex & { setNoDelay?(on: boolean): void }, head: Buffer, events: PageSocketEvents): PageSocket {
  const accept = createHash('sha1').update(`${request.headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`).digest('base64')
  socket.setNoDelay?.(true)
  socket.write(`HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept}\r\n\r\n`)

  let open = true
  const end = () => {
    if (!open) return
    open = false
    socket.destroy()
    events.onClosed()
  }
  const write = (kind: number, body: string | Buffer) => { if (open) writeFrame(socket, kind, body) }

  const read = frameReader((kind, body) => {
    if (kind === TEXT) events.onMessage(body.toString())
    else if (kind === BINARY) events.onMessage(body)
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

function writeFrame(socket: Duplex, kind: number, body: string | Buffer): void {
  const length = typeof body === 'string' ? Buffer.byteLength(body) : body.length
  const headLength = length < 126 ? 2 : length < 65_536 ? 4 : 10
  const isSingleWrite = typeof body === 'string' || length <= SINGLE_WRITE
  const frame = Buffer.allocUnsafe(headLength + (isSingleWrite ? length : 0))
  frame[0] = 0x80 | kind
  if (headLength === 2) frame[1] = length
  else if (headLength === 4) {
    frame[1] = 126
    frame.writeUInt16BE(length, 2)
  } else {
    frame[1] = 127
    frame.writeBigUInt64BE(BigInt(length), 2)
  }
  if (typeof body === 'string') frame.write(body, headLength)
  else if (isSingleWrite) body.copy(frame, headLength)
  socket.write(frame)
  if (!isSingleWrite) socket.write(body)
}

/** Takes chunks as they come and gives whole messages, their fragments joined. */
export function frameReader(onMessage: (kind: number, body: Buffer) => void): (chunk: Buffer) => void {
  const head = Buffer.alloc(14)
  let headHave = 0
  let body: Buffer | undefined
  let have = 0
  let fragments: Buffer[] = []
  let fragmentsLength = 0
  let messageKind = 0

  const finish = () => {
    const frame = body!
    const kind = head[0]! & 15
    const isLast = (head[0]! & 0x80) !== 0
    unmask(frame, head.subarray(headHave - 4, headHave))
    body = undefined
    headHave = 0
    if (kind >= CLOSE) {
      onMessage(kind, frame)
      return
    }
    if (kind !== 0) messageKind = kind
    if (isLast && fragments.length === 0) {
      onMessage(messageKind, frame)
      return
    }
    fragments.push(frame)
    fragmentsLength += frame.length
    if (fragmentsLength > LARGEST_MESSAGE) throw new Error('The message is too large')
    if (!isLast) return
    const whole = Buffer.concat(fragments, fragmentsLength)
    fragments = []
    fragmentsLength = 0
    onMessage(messageKind, whole)
  }

  return (chunk) => {
    let at = 0
    while (at < chunk.length) {
      if (!body) {
        head[headHave++] = chunk[at++]!
        const short = head[1]! & 127
        if (headHave < 2 || headHave < (short === 127 ? 14 : short === 126 ? 8 : 6)) continue
        const length = short === 127 ? Number(head.readBigUInt64BE(2)) : short === 126 ? head.readUInt16BE(2) : short
        if (length > LARGEST_MESSAGE || (head[1]! & 0x80) === 0) throw new Error('Not a frame of a page')
        // A buffer of its own starts on a word boundary, which unmasking by words needs.
        body = Buffer.allocUnsafeSlow(length)
        have = 0
      }
      const taken = Math.min(body.length - have, chunk.length - at)
      chunk.copy(body, have, at, at + taken)
      have += taken
      at += taken
      if (have === body.length) finish()
    }
  }
}

function unmask(frame: Buffer, mask: Buffer): void {
  const words = new Uint32Array(frame.buffer, 0, frame.length >> 2)
  const key = new Uint32Array(Uint8Array.from(mask).buffer)[0]!
  for (let at = 0; at < words.length; at++) words[at]! ^= key
  for (let at = frame.length & ~3; at < frame.length; at++) frame[at]! ^= mask[at & 3]!
}
