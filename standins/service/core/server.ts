/*
 * Takes a request from its raw form to an answer: origin headers, route lookup, body, scripted
 * fault, then the route itself. A fault may delay, replace or cut the answer early, or travel on
 * to `answerRoute` and alter what the route returned. Routes return plain data, which is wrapped
 * in the envelope here, or a `Plain` that writes its own response. They refuse by throwing, and
 * the catch in `answerRoute` turns that into an envelope.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { userOfToken } from '../account/users.ts'
import { fromJson } from './json.ts'
import {
  addressOf,
  allowOrigin,
  matchRoute,
  Plain,
  readBody,
  Refusal,
  sendEnvelope,
  tokenOf,
  type Call,
  type Fields,
  type Match,
  type Route,
} from './router.ts'
import { takeFault, withoutSecrets, type Fault } from './script.ts'
import type { World } from './world.ts'

const SEEN_LIMIT = 1000

/** Answers the REST API: what a test scripted first, then the table of routes. */
export function apiHandler(world: World, routes: Route[]) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const url = addressOf(request.url)
    const method = request.method ?? 'GET'
    // A web site whose name was made to lead here is no client of this service.
    if (!/^(127\.0\.0\.1|([\w-]+\.)*localhost)(:\d+)?$/.test(request.headers.host ?? ''))
      return void response.writeHead(421).end()
    allowOrigin(world, request, response)
    // Preflights end here, so they neither use up a scripted fault nor show up among the seen
    // requests.
    if (method === 'OPTIONS') return void response.writeHead(204).end()
    const match = matchRoute(routes, method, url.pathname)
    // A raw route gets its stream untouched, because a stream can be read just once. A failed read
    // is kept as a value here and thrown in `answerRoute`, where it becomes an envelope.
    const body =
      match && match !== 'other-method' && match.route.raw
        ? {}
        : await readFields(request).catch((error: unknown) => error as Refusal)
    // Waiting for the close gives the final status and also records connections that a fault cuts.
    // The list is looked up at that moment because a reset of the script replaces it.
    response.once('close', () => {
      const { seen } = world.script
      seen.push({
        at: Date.now(),
        method,
        path: url.pathname,
        query: url.search,
        status: response.statusCode,
        ...(body instanceof Error ? {} : { body: withoutSecrets(body) }),
      })
      // Drops the oldest half at once: entry 1001 leaves the newest 501.
      if (seen.length > SEEN_LIMIT) seen.splice(0, SEEN_LIMIT / 2)
    })
    // Taken before the route is looked up, so a fault can also answer for a path that no route
    // serves. Each call uses up one of the fault's `times`.
    const fault = takeFault(world.script, method, url.pathname)
    if (fault) {
      if (fault.delayMs) await wait(fault.delayMs)
      if (fault.drop) return void request.socket.destroy()
      // Code 0 with status 200 means no refusal: the route still runs, and the fault goes along
      // for `loses` and `answer`. Code 0 with status 503 sends 503 as the envelope's code too.
      if (fault.code || fault.status !== 200) {
        return sendEnvelope(response, fault.code || fault.status, fault.message, null, fault.status)
      }
    }
    if (match === 'other-method') return sendEnvelope(response, 405, `${url.pathname} 不支持 ${method} 请求`, null, 405)
    if (!match) return sendEnvelope(response, 404, `本机演示服务没有接口 ${method} ${url.pathname}`, null, 404)
    await answerRoute(world, match, request, response, url.searchParams, body, fault)
  }
}

export async function answerRoute(
  world: World,
  match: Match,
  request: IncomingMessage,
  response: ServerResponse,
  query: URLSearchParams,
  read?: Fields | Error,
  fault?: Fault,
): Promise<void> {
  try {
    const token = tokenOf(request)
    const visitor = userOfToken(world, token)
    if (!visitor && !match.route.anyone) throw new Refusal(token ? '登录已失效，请重新登录' : '请先登录', 401)
    // Thrown after the sign-in check, so a signed-out caller with a broken body hears 401 first.
    if (read instanceof Error) throw read
    const call: Call = {
      world,
      request,
      query,
      token,
      visitor,
      params: match.params,
      body: read ?? (match.route.raw ? {} : await readFields(request)),
      // A getter, so a route for anyone fails with 401 only once it touches `user`; `visitor` can
      // be read without that.
      get user() {
        if (!visitor) throw new Refusal('请先登录', 401)
        return visitor
      },
    }
    const own = await match.route.answer(call)
    // In the middle of the answer: before its first byte, the browser would send the request once more by itself.
    if (fault?.loses)
      return void response.writeHead(200, { 'content-length': 2 }).write('{', () => request.socket.destroy())
    const data = fault?.answer ? { ...(own as Fields | undefined), ...fault.answer } : own
    if (data instanceof Plain) await data.write(response)
    else sendEnvelope(response, 200, 'success', data)
  } catch (error) {
    if (error instanceof Refusal) return sendEnvelope(response, error.code, error.message, error.data, error.status)
    if (response.destroyed) return
    world.log(
      `${request.method} ${request.url?.split('?')[0]} failed: ${error instanceof Error ? error.stack : String(error)}`,
    )
    // After the headers are out no envelope can follow, so cutting the connection is what tells
    // the client that the answer is incomplete.
    if (response.headersSent) response.destroy()
    else sendEnvelope(response, 500, '服务内部错误', null, 500)
  }
}

async function readFields(request: IncomingMessage): Promise<Fields> {
  if (request.method === 'GET' || request.method === 'HEAD') return {}
  const body = (await readBody(request)).toString('utf8')
  if (!body.trim()) return {}
  let value: unknown
  try {
    value = fromJson(body)
  } catch {
    throw new Refusal('请求内容不是有效的 JSON', 400, { status: 400 })
  }
  // Routes read named fields, so an array or a bare value such as `[1,2]` counts as an empty
  // record.
  return value && typeof value === 'object' && !Array.isArray(value) ? (value as Fields) : {}
}
