// The gateway's one port: sockets for clients, the console page and media over HTTP.
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import net from 'node:net'
import { WebSocketServer } from 'ws'
import { authorizeConnect } from './connect-auth.js'
import { loadConfig } from './config-store.js'
import { serveHttp } from './console-http.js'
import { scopesCover } from './device-pairing-store.js'
import { GatewayError, isRecord, list, record, text } from './values.js'
import { PROTOCOL_VERSION, VERSION } from './version.js'

// Importing this module by name would also load the HTTP client behind fetch, a fifth of the start time.
const http = process.getBuiltinModule('node:http')

const HANDSHAKE_TIMEOUT_MS = 15_000
const CLOSE_GRACE_MS = 500
const MAX_FRAME_BYTES = 64 * 1024 * 1024
const MAX_UNSENT_BYTES = 64 * 1024 * 1024

/** @typedef {{ scope?: string, run: (request: { params: Record<string, any>, connection: any, gateway: any }) => any }} Method */

/** Where the gateway listens, as the configuration says it. */
export function resolveEndpoint(config = loadConfig(), portOverride = undefined) {
  const gateway = record(config.gateway)
  const mode = text(gateway.bind).toLowerCase() || 'loopback'
  const customHost = text(gateway.customBindHost)
  const host = mode === 'lan' ? customHost || '0.0.0.0' : mode === 'custom' && customHost ? customHost : '127.0.0.1'
  const port = portOverride ?? (gateway.port === undefined || gateway.port === '' ? 18_789 : Number(gateway.port))
  const secure = gateway.tls?.enabled === true
  return { host, port, secure, token: text(gateway.auth?.token), scheme: secure ? 'https' : 'http' }
}

/** Opens the port. `methods` is the table of everything that a client can ask for. */
export async function openGatewayServer({ methods, endpoint, scenes, onError }) {
  const connections = new Set()
  const startedAt = Date.now()
  const server = endpoint.secure ? process.getBuiltinModule('node:https').createServer(readCertificate()) : http.createServer()
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES })
  const gateway = {
    startedAt, connections, methods, endpoint, scenes,
    /** Sends an event to every connection that may read; `wants` can narrow them down. */
    broadcast(event, payload, wants = () => true) {
      for (const connection of connections) if (connection.allows('operator.read') && wants(connection)) connection.emit(event, payload)
    },
    async close(code = 1001, reason = 'gateway stopping') {
      for (const connection of connections) connection.end(code, reason)
      const closed = new Promise((resolve) => { server.close(resolve) })
      server.closeAllConnections()
      // A client that does not answer the close must not hold up a restart.
      const timer = setTimeout(() => { for (const socket of sockets.clients) socket.terminate() }, CLOSE_GRACE_MS)
      await closed
      clearTimeout(timer)
    },
  }

  server.on('request', (request, response) => {
    if (!isExpectedHost(request, endpoint)) return void response.writeHead(403).end('unexpected host')
    serveHttp(request, response)
  })
  server.on('upgrade', (request, socket, head) => {
    if (!isExpectedHost(request, endpoint) || !isAllowedOrigin(request)) return void socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n')
    sockets.handleUpgrade(request, socket, head, (accepted) => {
      greet(accepted, gateway)
    })
  })
  await new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(endpoint.port, endpoint.host, () => { server.off('error', reject); resolve() })
  })
  server.on('error', onError)
  gateway.port = server.address().port
  return gateway
}

function readCertificate() {
  const tls = record(loadConfig().gateway?.tls)
  if (!text(tls.certPath) || !text(tls.keyPath)) throw new Error('gateway.tls.enabled needs gateway.tls.certPath and gateway.tls.keyPath')
  return { cert: fs.readFileSync(text(tls.certPath)), key: fs.readFileSync(text(tls.keyPath)) }
}

const isLoopbackName = (name) => name === 'localhost' || name.endsWith('.localhost') || name === '[::1]' || (net.isIPv4(name) && name.startsWith('127.'))

/** A page of a foreign site can point its own name at this machine; its requests then carry that name. */
function isExpectedHost(request, endpoint) {
  const name = hostName(`http://${request.headers.host ?? ''}`)
  return isLoopbackName(name) || name === endpoint.host || (endpoint.host !== '127.0.0.1' && (net.isIPv4(name) || name.startsWith('[')))
}

/** Programs send no Origin. Pages may connect from this machine, or from the address that they connect to. */
function isAllowedOrigin(request) {
  const origin = request.headers.origin
  if (origin === undefined) return true
  const allowed = list(loadConfig().gateway?.controlUi?.allowedOrigins)
  if (allowed.includes(origin)) return true
  const name = hostName(origin)
  return /^https?:/.test(origin) && (isLoopbackName(name) || name === hostName(`http://${request.headers.host ?? ''}`))
}

function hostName(address) {
  try {
    return new URL(address).hostname
  } catch {
    return ''
  }
}

/** One client from its first frame to its last. */
function greet(socket, gateway) {
  const nonce = randomUUID()
  let seq = 0
  let grant = null
  let connecting = false
  const connection = {
    id: randomUUID(),
    client: {},
    /** Session keys whose messages this client follows. */
    followed: new Set(),
    followsSessions: false,
    allows: (scope) => grant !== null && scopesCover('operator', [scope], grant.scopes),
    get scopes() { return grant?.scopes ?? [] },
    emit(event, payload) {
      seq += 1
      send({ type: 'event', event, payload, seq })
    },
    end: (code, reason) => socket.close(code, reason),
  }
  const send = (frame) => {
    if (socket.readyState !== socket.OPEN) return
    // A client that stopped reading must not fill this process's memory.
    if (socket.bufferedAmount > MAX_UNSENT_BYTES) return void socket.close(1013, 'client reads too slowly')
    socket.send(JSON.stringify(frame))
  }
  const answer = (id, payload) => send({ type: 'res', id, ok: true, payload })
  const refuse = (id, error) => send({ type: 'res', id, ok: false, error: describeError(error) })

  const timer = setTimeout(() => socket.close(1008, 'handshake timeout'), HANDSHAKE_TIMEOUT_MS)
  timer.unref()
  send({ type: 'event', event: 'connect.challenge', payload: { nonce, ts: Date.now(), challengeTs: Date.now() } })

  socket.on('error', () => {})
  socket.on('close', () => {
    clearTimeout(timer)
    gateway.connections.delete(connection)
  })
  socket.on('message', async (data) => {
    let frame
    try {
      frame = JSON.parse(String(data))
    } catch {
      return void socket.close(1007, 'frames are JSON')
    }
    if (!isRecord(frame) || frame.type !== 'req' || !text(frame.id) || !text(frame.method)) return void socket.close(1008, 'invalid request frame')
    const params = record(frame.params)
    if (grant === null) {
      if (connecting || frame.method !== 'connect') return void refuse(frame.id, new GatewayError('INVALID_REQUEST', 'the first request must be connect'))
      connecting = true
      try {
        const { token } = resolveEndpoint()
        grant = await authorizeConnect({ params, nonce, token })
      } catch (error) {
        refuse(frame.id, error)
        return void socket.close(1008, clip(error.message))
      }
      clearTimeout(timer)
      connection.client = record(params.client)
      gateway.connections.add(connection)
      return void answer(frame.id, describeHello(gateway, connection, grant))
    }
    const method = gateway.methods[frame.method]
    if (!method) return void refuse(frame.id, new GatewayError('METHOD_NOT_FOUND', `unknown method: ${frame.method}`))
    if (method.scope && !connection.allows(method.scope)) return void refuse(frame.id, new GatewayError('FORBIDDEN', `missing scope: ${method.scope}`))
    try {
      if (await gateway.scenes?.atRequest(frame, socket)) return
      answer(frame.id, (await method.run({ params, connection, gateway })) ?? {})
    } catch (error) {
      refuse(frame.id, error)
    }
  })
}

const describeHello = (gateway, connection, grant) => ({
  type: 'hello-ok', protocol: PROTOCOL_VERSION,
  server: { version: VERSION, connId: connection.id },
  features: { methods: Object.keys(gateway.methods), events: ['connect.challenge', 'chat', 'agent', 'sessions.changed', 'cron', 'tasks'] },
  auth: { role: grant.role, scopes: grant.scopes },
  snapshot: { uptimeMs: Date.now() - gateway.startedAt },
  policy: { maxPayload: MAX_FRAME_BYTES },
})

function describeError(error) {
  const known = error instanceof GatewayError
  return {
    code: known ? error.code : 'INTERNAL',
    message: error instanceof Error ? error.message : String(error),
    ...(known && error.details !== undefined && { details: error.details }),
    ...(known && error.retryable !== undefined && { retryable: error.retryable }),
    ...(known && error.retryAfterMs !== undefined && { retryAfterMs: error.retryAfterMs }),
  }
}

/** A close reason holds at most 123 bytes. */
const clip = (reason) => Buffer.from(reason).subarray(0, 120).toString().replace(/\uFFFD+$/, '')
