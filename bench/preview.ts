/*
 * Measures how soon the first megabyte of a 200 MB video arrives from the preview server, beside a
 * plain server that streams the same file. Both are read by the same function, in turns, so the
 * two medians differ by the servers alone as far as possible. The preview's figure also includes
 * the call that hands out its address.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { closePreviewServer, serveResolvedLocalPreviewFile } from '#host/desktop/previewServer.ts'
import { createHostFixture } from '../test/hostFixture.ts'
import { median } from './support/client.ts'

const VIDEO_BYTES = 200 * 1024 * 1024
/** About what a player needs before it shows the first picture. */
const OPENING_BYTES = 1024 * 1024
const ROUNDS = 60

/** Asks as a player does, reads the beginning, and hangs up. */
async function readOpening(address: string): Promise<number> {
  const startedAt = performance.now()
  // The open range asks for the whole file from its first byte. Without a shared agent each
  // request opens a connection of its own.
  const request = http.get(address, { headers: { range: 'bytes=0-' }, agent: false })
  const [response] = (await once(request, 'response')) as [http.IncomingMessage]
  let bytes = 0
  for await (const chunk of response) {
    bytes += (chunk as Buffer).length
    // Leaving the loop destroys the response, so the rest of the 200 MB is not read.
    if (bytes >= OPENING_BYTES) break
  }
  return performance.now() - startedAt
}

/** How soon a large video from an agent's folder plays. */
export async function run() {
  const host = createHostFixture()
  const video = path.join(host.home, 'film.mp4')
  fs.writeFileSync(video, Buffer.alloc(VIDEO_BYTES, 'video'))
  const plain = http
    .createServer((_request, response) =>
      fs
        .createReadStream(video)
        .on('error', () => undefined)
        .pipe(response),
    )
    .listen(0, '127.0.0.1')
  await once(plain, 'listening')
  try {
    const own: number[] = []
    const others: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      const startedAt = performance.now()
      const { url } = await serveResolvedLocalPreviewFile(video)
      // If serving takes 2 ms and reading 6 ms, this round counts as 8 ms.
      own.push(performance.now() - startedAt + (await readOpening(url)))
      others.push(await readOpening(`http://127.0.0.1:${(plain.address() as AddressInfo).port}/`))
    }
    return [
      {
        name: 'a video of 200 MB is shown, until its first MB is there',
        value: median(own),
        unit: 'ms',
        yardstick: { name: 'a plain static file server', value: median(others) },
        aim: 'as fast',
      },
    ]
  } finally {
    closePreviewServer()
    // Closing alone just refuses new connections; those still open are ended by the next call.
    plain.close()
    plain.closeAllConnections()
    host.release()
  }
}
