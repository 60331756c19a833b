import type { LossReason } from '../index.ts'

/**
 * A message is a JSON text. When it holds byte buffers, it becomes one binary message: the length of the JSON text
 * (4 bytes), the text as `[message, [[path, length], …]]`, then the buffers in that order. `page/transport.js` has
 * the page's half of the same rules.
 */
type BufferPlaces = Array<[path: Array<string | number>, length: number]>

const isBytes = (value: object): value is ArrayBuffer | ArrayBufferView => value instanceof ArrayBuffer || ArrayBuffer.isView(value)

function holdsBytes(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (isBytes(value)) return true
  if (Array.isArray(value)) return value.some(holdsBytes)
  for (const key in value) if (holdsBytes((value as Record<string, unknown>)[key])) return true
  return false
}

export function encodeMessage(message: unknown): string | Buffer {
  if (!holdsBytes(message)) return JSON.stringify(message)
  const places: BufferPlaces = []
  const buffers: Buffer[] = []
  const strip = (value: unknown, path: Array<string | number>): unknown => {
    if (typeof value !== 'object' || value === null) return value
    if (isBytes(value)) {
      const bytes = value instanceof ArrayBuffer ? Buffer.from(value) : Buffer.from(value.buffer, value.byteOffset, value.byteLength)
      places.push([path, bytes.length])
      buffers.push(bytes)
      return null
    }
    if (Array.isArray(value)) return value.map((item, at) => strip(item, [...path, at]))
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, strip(item, [...path, key])]))
  }
  const text = Buffer.from(JSON.stringify([strip(message, []), places]))
  const length = Buffer.alloc(4)
  length.writeUInt32LE(text.length)
  return Buffer.concat([length, text, ...buffers])
}

export function decodeMessage(data: string | Buffer): unknown {
  if (typeof data === 'string') return JSON.parse(data)
  let at = 4 + data.readUInt32LE(0)
  const holder = JSON.parse(data.toString('utf8', 4, at)) as [unknown, BufferPlaces]
  for (const [path, length] of holder[1]) {
    const parent = path.slice(0, -1).reduce<unknown>((value, key) => (value as Record<string | number, unknown>)[key], holder[0])
    // A copy of its own, so that keeping a small buffer does not keep the whole message.
    ;(parent as Record<string | number, unknown>)[path.at(-1)!] = new Uint8Array(data.subarray(at, at + length))
    at += length
  }
  return holder[0]
}

/** The browser tells how a process ended in its own words. */
export function readLossReason(status: string): LossReason {
  if (/oom|memory/i.test(status)) return 'out-of-memory'
  if (/kill/i.test(status)) return 'killed'
  if (/launch/i.test(status)) return 'launch-failed'
  if (/abnormal/i.test(status)) return 'abnormal-exit'
  if (/normal/i.test(status)) return 'clean-exit'
  return 'crashed'
}
