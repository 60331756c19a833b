import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

/** A small JSON service on a port that the system chooses; it remembers who asked for what. */
export async function startTestApi(reply: (url: string) => unknown) {
  const requests: Array<{ url: string; authorization: string | undefined }> = []
  const server = createServer((request, response) => {
    const url = request.url ?? ''
    requests.push({ url, authorization: request.headers.authorization })
    response.setHeader('connection', 'close')
    response.end(JSON.stringify(reply(url)))
  })
  await new Promise<void>((resolve) => {
    server.listen(0, '127.0.0.1', resolve)
  })
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    close: () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve())
      }),
  }
}
