import { once } from 'node:events'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import { isLoopbackHostname } from '#shared/url.ts'

/** A server for frames, pictures and players of the page, which may not load files of this machine by themselves. */

export class Refusal extends Error {
  readonly status: number
  constructor(status: number, text: string) {
    super(text)
    this.status = status
  }
}

export const NO_STORE = { 'Cache-Control': 'no-store' }

/** A web site can give its own name this machine's address. The browser then still sends that name. */
const isFromThisMachine = ({ socket, headers }: IncomingMessage) =>
  isLoopbackHostname(socket.remoteAddress?.replace(/^::ffff:/i, '') ?? '') &&
  isLoopbackHostname(URL.parse(`http://${headers.host}`)?.hostname ?? '')

type AnswerRequest = (request: IncomingMessage, response: ServerResponse) => Promise<void>

async function handleRequest(
  request: IncomingMessage,
  response: ServerResponse,
  answerRequest: AnswerRequest,
): Promise<void> {
  try {
    if (request.method !== 'GET' && request.method !== 'HEAD') throw new Refusal(405, 'Method Not Allowed')
    if (!isFromThisMachine(request)) throw new Refusal(403, 'Forbidden')
    await answerRequest(request, response)
  } catch (error) {
    const { status, message } = error instanceof Refusal ? error : new Refusal(500, 'Internal Server Error')
    if (response.headersSent) response.destroy()
    else response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8', ...NO_STORE }).end(message)
  }
}

/** Another program may have the wished port: then it is one that the system picks. */
export async function startFileServer(
  answerRequest: AnswerRequest,
  onError: () => void,
  wishedPort = 0,
): Promise<http.Server> {
  const server = http.createServer((request, response) => void handleRequest(request, response, answerRequest))
  const listen = (port: number) => once(server.listen(port, '127.0.0.1'), 'listening')
  await listen(wishedPort).catch(() => listen(0))
  server.on('error', onError)
  return server
}
