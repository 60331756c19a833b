import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import http from 'node:http'
import type { IncomingMessage, ServerResponse } from 'node:http'
import net from 'node:net'
import type { Duplex } from 'node:stream'
import { fileURLToPath } from 'node:url'
import type { Door } from './door.ts'
import { typeOf } from './fileTypes.ts'
import type { OfficeProxy } from './officeProxy.ts'
import { PAGE_HOST, PAGE_ORIGIN } from './pageAddress.ts'
import { createPageFiles } from './pageFiles.ts'

/**
 * The browser sends everything that it asks of this machine through this one road, and nothing else: the client's own
 * page comes from here, the bridge's socket ends here, and handshakes to other loopback sockets get their headers here.
 * Where an office lets programs out through its proxy alone, what goes there comes this way, too.
 */
export type Road = {
  pageOrigin: string
  /** The browser asks for the page as soon as it runs; the answer waits until this says which page it is. */
  servePage(folder: string, entry: string): void
  /** From now on the page needs none of its files on the disk. */
  holdPage(): Promise<void>
  /** Local pictures and sounds, for who knows the key. */
  localFileRoot: string
  onPageSocket(accept: (request: IncomingMessage, socket: Duplex, head: Buffer) => void): void
  rewriteSocketHeaders(rewrite: SocketHeaderRewrite | undefined): void
  close(): void
}
export type SocketHeaderRewrite = (address: string, headers: Record<string, string>) => Record<string, string>

const LARGEST_HANDSHAKE = 64 * 1024

/** Browsers know that every name under localhost means this machine; a system's resolver may not. */
const isNameOfThisMachine = (host: string) => /\.localhost$/i.test(host)
const isLoopbackHost = (host: string) =>
  isNameOfThisMachine(host) || ['localhost', '127.0.0.1', '[::1]', '::1'].includes(host.toLowerCase())
const addressOf = ({ hostname }: URL) =>
  isNameOfThisMachine(hostname) ? '127.0.0.1' : hostname.replace(/^\[|\]$/g, '')

export function openRoad(door: Door, fileKey: string, proxy?: OfficeProxy): Road {
  const pageFiles = createPageFiles()
  let rewrite: SocketHeaderRewrite | undefined
  let acceptPageSocket: ((request: IncomingMessage, socket: Duplex, head: Buffer) => void) | undefined
  const localFilePath = `/local-file/${fileKey}/`
  const agent = new http.Agent({ keepAlive: true })
  const connections = new Set<Duplex>()

  /** The road leads to every port of this machine but its own: a request would go round and round until the files run out. */
  const leadsOn = ({ hostname, port }: URL) =>
    isLoopbackHost(hostname) ? Number(port) !== door.port : proxy !== undefined
  const proxyFor = ({ hostname }: URL, scheme: 'http' | 'https') =>
    proxy?.[scheme] && !isLoopbackHost(hostname) ? new URL(proxy[scheme]) : undefined

  const server = http.createServer({ requestTimeout: 0 }, (request, response) => {
    const target = readTarget(request)
    if (target?.hostname === PAGE_HOST) void servePageRequest(request, response, target.pathname)
    else if (target && leadsOn(target)) forward(request, response, target, agent, proxyFor(target, 'http'))
    else refuse(response, 403)
  })
  const servePageRequest = async (request: IncomingMessage, response: ServerResponse, pathname: string) => {
    try {
      if (pathname.startsWith(localFilePath)) {
        // Only as part of the client's page: no frame and no other site may read files here.
        if (
          request.headers['sec-fetch-site'] !== 'same-origin' ||
          !['image', 'audio', 'video'].includes(String(request.headers['sec-fetch-dest']))
        )
          refuse(response, 403)
        else await serveFile(request, response, fileURLToPath(decodeURIComponent(pathname.slice(localFilePath.length))))
      } else {
        await pageFiles.answer(response, pathname)
      }
    } catch {
      if (response.headersSent) response.destroy()
      else refuse(response, 404)
    }
  }

  server.on('connect', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on('error', () => socket.destroy())
    const target = URL.parse(`http://${request.url}`)
    if (target?.hostname === PAGE_HOST) {
      socket.write('HTTP/1.1 200 OK\r\n\r\n')
      if (head.length) socket.unshift(head)
      server.emit('connection', socket)
    } else if (target && leadsOn(target)) {
      const outward = proxyFor(target, target.port ? 'https' : 'http')
      if (outward) openTunnelThrough(outward, socket, head, request.url!)
      else openTunnel(socket, head, target, () => rewrite)
    } else socket.destroy()
  })
  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    if (acceptPageSocket && request.headers.host === PAGE_HOST) acceptPageSocket(request, socket, head)
    else socket.destroy()
  })
  server.on('clientError', (_error, socket) => socket.destroy())

  door.open((socket) => {
    connections.add(socket)
    socket.on('close', () => connections.delete(socket))
    server.emit('connection', socket)
    socket.resume()
  })
  return {
    pageOrigin: PAGE_ORIGIN,
    localFileRoot: `http://${PAGE_HOST}${localFilePath}`,
    servePage: pageFiles.serve,
    holdPage: pageFiles.hold,
    onPageSocket: (accept) => {
      acceptPageSocket = accept
    },
    rewriteSocketHeaders: (next) => {
      rewrite = next
    },
    close: () => {
      door.close()
      for (const connection of connections) connection.destroy()
      agent.destroy()
    },
  }
}

/**
 * A browser that uses a proxy writes the whole address; inside a tunnel, which leads only to the page, it writes the path
 * alone. So do other programs and other browsers that find this port: nothing here is meant for them.
 */
function readTarget({ url = '', headers }: IncomingMessage): URL | null {
  if (!url.startsWith('/')) return URL.parse(url)
  return headers.host === PAGE_HOST ? URL.parse(`${PAGE_ORIGIN}${url}`) : null
}

function refuse(response: ServerResponse, status: number): void {
  response.writeHead(status, { 'content-length': 0 })
  response.end()
}

async function serveFile(request: IncomingMessage, response: ServerResponse, file: string): Promise<void> {
  const { size, mtimeMs } = await stat(file).then((found) =>
    found.isFile() ? found : Promise.reject(new Error('Not a file')),
  )
  const etag = `"${size.toString(36)}-${Math.floor(mtimeMs).toString(36)}"`
  const headers = {
    'content-type': typeOf(file),
    'cache-control': 'no-cache',
    etag,
    'accept-ranges': 'bytes',
    'x-content-type-options': 'nosniff',
  }
  if (request.headers['if-none-match'] === etag) {
    response.writeHead(304, headers)
    response.end()
    return
  }
  const range = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '')
  const start = range ? Number(range[1]) : 0
  const end = Math.min(range?.[2] ? Number(range[2]) : size - 1, size - 1)
  if (range && start > end) {
    response.writeHead(416, { 'content-range': `bytes */${size}`, 'content-length': 0 })
    response.end()
    return
  }
  response.writeHead(range ? 206 : 200, {
    ...headers,
    'content-length': end - start + 1,
    ...(range ? { 'content-range': `bytes ${start}-${end}/${size}` } : {}),
  })
  if (request.method === 'HEAD' || size === 0) response.end()
  else
    createReadStream(file, { start, end })
      .on('error', () => response.destroy())
      .pipe(response)
}

/** Passes a request on as it is. A server that isn't there must look to the page like one that isn't there. */
function forward(
  request: IncomingMessage,
  response: ServerResponse,
  target: URL,
  agent: http.Agent,
  proxy: URL | undefined,
): void {
  const { 'proxy-connection': _, ...headers } = request.headers
  const next = proxy ?? target
  const onward = http.request(
    {
      agent,
      host: addressOf(next),
      port: next.port || 80,
      method: request.method,
      path: proxy ? target.href : target.pathname + target.search,
      headers: proxy ? { ...headers, ...introduce(proxy) } : headers,
    },
    (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.statusMessage, answer.headers)
      answer.on('error', () => response.destroy())
      answer.pipe(response)
    },
  )
  onward.on('error', () => response.destroy())
  response.on('close', () => onward.destroy())
  request.pipe(onward)
}

/** Some proxies know their users; the setting then names one. */
const introduce = ({ username, password }: URL) =>
  username && {
    'proxy-authorization': `Basic ${Buffer.from(decodeURIComponent(`${username}:${password}`)).toString('base64')}`,
  }

function openTunnelThrough(proxy: URL, client: Duplex, head: Buffer, address: string): void {
  const asked = http.request({
    agent: false,
    host: addressOf(proxy),
    port: proxy.port || 80,
    method: 'CONNECT',
    path: address,
    headers: { host: address, ...introduce(proxy) },
  })
  client.on('close', () => asked.destroy())
  asked.on('error', () => client.destroy())
  asked.on('connect', ({ statusCode, statusMessage }, server, first) => {
    client.write(`HTTP/1.1 ${statusCode} ${statusMessage}\r\n\r\n`)
    if (statusCode !== 200) {
      server.destroy()
      client.end()
      return
    }
    server.on('error', () => client.destroy())
    server.on('close', () => client.destroy())
    client.on('close', () => server.destroy())
    server.write(head)
    client.write(first)
    client.pipe(server)
    server.pipe(client)
  })
  asked.end()
}

/** Sockets come through a tunnel. A plain handshake gets its headers; everything else passes untouched. */
function openTunnel(client: Duplex, head: Buffer, target: URL, rewrite: () => SocketHeaderRewrite | undefined): void {
  const server = net.connect({ host: addressOf(target), port: Number(target.port || 80), noDelay: true })
  const end = () => {
    client.destroy()
    server.destroy()
  }
  server.on('error', end)
  server.on('close', end)
  client.on('close', end)
  server.once('connect', () => {
    client.write('HTTP/1.1 200 OK\r\n\r\n')
    let opening = head
    const look = (chunk: Buffer) => {
      opening = Buffer.concat([opening, chunk])
      const isPlain = opening.subarray(0, 4).toString('latin1') === 'GET '.slice(0, opening.length)
      const headEnd = opening.indexOf('\r\n\r\n')
      if (isPlain && headEnd === -1 && opening.length < LARGEST_HANDSHAKE) return
      client.off('data', look)
      client.pause()
      server.write(isPlain && headEnd !== -1 ? rewriteHandshake(opening, headEnd, rewrite()) : opening)
      client.pipe(server)
      server.pipe(client)
    }
    client.on('data', look)
  })
}

function rewriteHandshake(opening: Buffer, headEnd: number, rewrite: SocketHeaderRewrite | undefined): Buffer {
  const [start = '', ...lines] = opening.subarray(0, headEnd).toString('latin1').split('\r\n')
  const headers = Object.fromEntries(
    lines.map((line) => {
      const colon = line.indexOf(':')
      return [line.slice(0, colon).toLowerCase(), line.slice(colon + 1).trim()]
    }),
  )
  // A frame in the client's page is a stranger to the gateway like any other.
  if (!rewrite || headers['origin'] !== PAGE_ORIGIN || headers['upgrade']?.toLowerCase() !== 'websocket') return opening
  const address = `ws://${headers['host']}${start.split(' ')[1]}`
  const sent = Object.entries(rewrite(address, headers)).map(([name, value]) => `${name}: ${value}`)
  return Buffer.concat([Buffer.from([start, ...sent, '', ''].join('\r\n'), 'latin1'), opening.subarray(headEnd + 4)])
}
