import type { LossReason } from '../index.ts'

/**
 * A message is one JSON text, a list. When it holds byte buffers or long texts, these are left out and follow as frames
 * of their own, untouched, and the JSON text is `{ message, parts }` with the path of each. So what is large is neither
 * searched for quotes nor copied. `page/transport.js` has the page's half of the same rules.
 */
export type Frame = string | Uint8Array
type Path = Array<string | number>

const LONG_TEXT = 8192
const isBytes = (value: unknown): value is ArrayBuffer | ArrayBufferView =>
  value instanceof ArrayBuffer || ArrayBuffer.isView(value)
// Half a character would not survive a frame of its own; inside JSON it does.
const isPart = (value: unknown) =>
  typeof value === 'string' ? value.length > LONG_TEXT && value.isWellFormed() : isBytes(value)

function hasParts(value: unknown): boolean {
  if (typeof value !== 'object' || value === null || isBytes(value)) return isPart(value)
  if (Array.isArray(value)) return value.some(hasParts)
  for (const key in value) if (hasParts((value as Record<string, unknown>)[key])) return true
  return false
}

export function encodeMessage(message: unknown[]): Frame[] {
  if (!hasParts(message)) return [JSON.stringify(message)]
  const parts: Path[] = []
  const frames: Frame[] = []
  const strip = (value: unknown, path: Path): unknown => {
    if (isPart(value)) {
      parts.push(path)
      frames.push(
        typeof value === 'string'
          ? value
          : value instanceof ArrayBuffer
            ? new Uint8Array(value)
            : new Uint8Array(
                (value as ArrayBufferView).buffer,
                (value as ArrayBufferView).byteOffset,
                (value as ArrayBufferView).byteLength,
              ),
      )
      return null
    }
    if (typeof value !== 'object' || value === null) return value
    if (Array.isArray(value)) return value.map((item, at) => strip(item, [...path, at]))
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, strip(item, [...path, key])]))
  }
  return [JSON.stringify({ message: strip(message, []), parts }), ...frames]
}

/** Takes frames as they come and gives whole messages. */
export function messageReader(onMessage: (message: unknown[]) => void): (frame: Frame) => void {
  let open: { message: unknown[]; parts: Path[]; next: number } | undefined
  return (frame) => {
    if (open) {
      const path = open.parts[open.next++]!
      const parent = path
        .slice(0, -1)
        .reduce<unknown>((value, key) => (value as Record<string | number, unknown>)[key], open.message)
      ;(parent as Record<string | number, unknown>)[path.at(-1)!] = frame
    } else {
      const opening = JSON.parse(frame as string) as unknown[] | { message: unknown[]; parts: Path[] }
      if (Array.isArray(opening)) {
        onMessage(opening)
        return
      }
      open = { ...opening, next: 0 }
    }
    if (open.next < open.parts.length) return
    const { message } = open
    open = undefined
    onMessage(message)
  }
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
