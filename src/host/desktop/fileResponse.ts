import fs from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'

/** Larger pieces than usual: a film begins sooner, and fewer of them have to be passed on. */
const PIECE_BYTES = 256 * 1024

type ByteRange = { start: number; end: number }

/** One range, as players ask for it. Undefined: the whole file; "none": nothing of it lies in the file. */
function readByteRange(header: string | undefined, size: number): ByteRange | 'none' | undefined {
  const range = /^bytes=(\d*)-(\d*)$/i.exec(header?.trim() ?? '')
  if (!range || size === 0) return undefined
  const [, first = '', last = ''] = range
  if (first === '' && last === '') return 'none'
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first)
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1)
  return start >= size || end < start ? 'none' : { start, end }
}

/** Sends a file, or the part of it that was asked for, as fast as the other side takes it. */
export async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  file: string,
  size: number,
  headers: Record<string, string>,
): Promise<void> {
  const range = readByteRange(request.headers.range, size)
  if (range === 'none') {
    response.writeHead(416, { ...headers, 'Content-Range': `bytes */${size}`, 'Content-Length': 0 }).end()
    return
  }
  const { start, end } = range ?? { start: 0, end: size - 1 }
  // Opened before anything is sent, so that a file that cannot be read still gets an answer.
  const opened = request.method === 'HEAD' || size === 0 ? undefined : await fs.promises.open(file)
  response.writeHead(range ? 206 : 200, {
    ...headers,
    'Content-Length': end - start + 1,
    'Accept-Ranges': 'bytes',
    ...(range ? { 'Content-Range': `bytes ${start}-${end}/${size}` } : {}),
  })
  if (opened) await pipeline(opened.createReadStream({ start, end, highWaterMark: PIECE_BYTES }), response)
  else response.end()
}
