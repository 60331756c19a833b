import { decodeStrictly } from '../core/encodings.ts'
import { isWindows } from '../core/machine.ts'

/** The whole output of a child. Tools of a Chinese Windows write the console's code page instead of UTF-8. */
export function decodeChildProcessBuffer(bytes: Uint8Array | null | undefined): string {
  if (!bytes || bytes.length === 0) return ''
  return (
    decodeStrictly(bytes, 'utf-8') ??
    (isWindows() ? decodeStrictly(bytes, 'gbk') : undefined) ??
    new TextDecoder().decode(bytes)
  )
}

/** For the live log: a character that is split between two chunks comes out whole with the later one. */
export function createChildStreamTextDecoder(): (chunk: Uint8Array) => string {
  const decoder = new TextDecoder()
  return (chunk) => decoder.decode(chunk, { stream: true })
}
