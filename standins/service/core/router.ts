import type { IncomingMessage, ServerResponse } from 'node:http'
import { toJson } from './json.ts'
import type { World } from './world.ts'
import type { User } from '../account/users.ts'

export type Fields = Record<string, unknown>

export interface Call {
  world: World
  request: IncomingMessage
  /** Texts that the pattern's ":names" matched. */
  params: Record<string, string>
  query: URLSearchParams
  /** The JSON body; an empty record when there is none. */
  body: Fields
  token: string
  /** The signed-in user. Only routes for anyone may meet the empty case: see `visitor`. */
  user: User
  visitor: User | undefined
}

export interface Route {
  method: string
  path: string
  /** Routes are for signed-in users unless they say otherwise. */
  anyone?: boolean
  /** The route reads the request's body itself. */
  raw?: boolean
  answer(call: Call): unknown
}

export type RouteOptions = Pick<Route, 'anyone' | 'raw'>

export const route = (line: string, answer: Route['answer'], options: RouteOptions = {}): Route => {
  const [method = '', path = ''] = line.split(' ')
  return { method, path, answer, ...options }
}

/** A refusal that the client shows: the envelope's code and message, and sometimes data. */
export class Refusal extends Error {
  readonly code: number
  readonly status: number
  readonly data: unknown
  constructor(message: string, code = 500, { status = 200, data = null }: { status?: number; data?: unknown } = {}) {
    super(message)
    this.code = code
    this.status = status
    this.data = data
  }
}

/** An answer that is no envelope: a picture, a bare list, a stream of its own. */
export class Plain {
  readonly write: (response: ServerResponse) => void | Promise<void>
  constructor(write: (response: ServerResponse) => void | Promise<void>) {
    this.write = write
  }
}

export const plain = (type: string, body: string | Buffer, status = 200): Plain =>
  new Plain((response) => void response.writeHead(status, { 'content-type': type }).end(body))

/** What a request asks for. Read as a relative address, a path like "//" would be no address at all. */
export const addressOf = (path = '/'): URL => URL.parse(`http://service${path}`) ?? new URL('http://service/')

export interface Match {
  route: Route
  params: Record<string, string>
}

export function matchRoute(routes: Route[], method: string, path: string): Match | 'other-method' | undefined {
  const parts = path.split('/')
  let otherMethod = false
  let best: Match | undefined
  for (const route of routes) {
    const params = matchPath(route.path.split('/'), parts)
    if (!params) continue
    if (route.method !== method) otherMethod = true
    // A written-out path wins over one with names in it: /agent-market/list over /agent-market/:id.
    else if (!best || Object.keys(params).length < Object.keys(best.params).length) best = { route, params }
  }
  return best ?? (otherMethod ? 'other-method' : undefined)
}

function matchPath(pattern: string[], parts: string[]): Record<string, string> | undefined {
  if (pattern.length !== parts.length) return undefined
  const params: Record<string, string> = {}
  for (const [index, name] of pattern.entries()) {
    const part = parts[index] ?? ''
    if (!name.startsWith(':')) {
      if (name !== part) return undefined
    } else if (part) {
      try {
        params[name.slice(1)] = decodeURIComponent(part)
      } catch {
        return undefined
      }
    } else return undefined
  }
  return params
}

/** The real service answers a desktop client, whose page has an origin of its own. */
export function allowOrigin(world: World, request: IncomingMessage, response: ServerResponse): void {
  if (world.pageOrigin && request.headers.origin !== world.pageOrigin) return
  response.setHeader('access-control-allow-origin', request.headers.origin ?? '*')
  response.setHeader('access-control-allow-credentials', 'true')
  response.setHeader('access-control-expose-headers', '*')
  response.setHeader('vary', 'origin')
  if (request.method !== 'OPTIONS') return
  response.setHeader('access-control-allow-methods', 'GET, POST, PUT, DELETE, HEAD, OPTIONS')
  const asked = request.headers['access-control-request-headers']
  response.setHeader('access-control-allow-headers', asked ?? 'accept, authorization, content-type, satoken')
  if (request.headers['access-control-request-private-network']) {
    response.setHeader('access-control-allow-private-network', 'true')
  }
  response.setHeader('access-control-max-age', '600')
}

export function sendEnvelope(
  response: ServerResponse,
  code: number,
  message: string,
  data: unknown,
  status = 200,
): void {
  if (response.headersSent || response.destroyed) return
  response
    .writeHead(status, { 'content-type': 'application/json;charset=utf-8', 'cache-control': 'no-store' })
    .end(toJson({ code, message, msg: message, data: data ?? null }))
}

export function tokenOf(request: IncomingMessage): string {
  const own = request.headers.satoken
  if (typeof own === 'string' && own.trim()) return own.trim()
  return /^Bearer\s+(\S+)/i.exec(request.headers.authorization ?? '')?.[1] ?? ''
}

const BODY_LIMIT = 64 * 1024 * 1024

export async function readBody(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > BODY_LIMIT) throw new Refusal('请求内容过大', 413, { status: 413 })
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

// Reading outside fields

export const text = (value: unknown): string => (value === undefined || value === null ? '' : String(value).trim())

export const wholeNumber = (value: unknown, fallback: number, least = 0, most = Number.MAX_SAFE_INTEGER): number => {
  const number = Math.floor(Number(value ?? fallback))
  return Number.isFinite(number) ? Math.min(most, Math.max(least, number)) : fallback
}

export const required = (value: unknown, message: string): string => {
  const result = text(value)
  if (!result) throw new Refusal(message, 400)
  return result
}

/** One page of a list, in the shape that every list of the service shares. */
export function page<T>(
  records: T[],
  from: { pageNum?: unknown; pageSize?: unknown } | URLSearchParams,
  usualSize = 10,
) {
  const asked =
    from instanceof URLSearchParams ? { pageNum: from.get('pageNum'), pageSize: from.get('pageSize') } : from
  const pageNum = wholeNumber(asked.pageNum ?? 1, 1, 1)
  const pageSize = wholeNumber(asked.pageSize ?? usualSize, usualSize, 1, 200)
  const start = (pageNum - 1) * pageSize
  return {
    records: records.slice(start, start + pageSize),
    total: records.length,
    totalPages: Math.ceil(records.length / pageSize),
    pageNum,
    pageSize,
  }
}
