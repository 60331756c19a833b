import { randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, rename, rm, stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { Busboy } from '@fastify/busboy'
import { addressOf, allowOrigin } from '../core/router.ts'
import { takeFault } from '../core/script.ts'
import type { World } from '../core/world.ts'
import { LARGEST_OBJECT, refusalOfForm } from './signature.ts'
import { typeOf } from './types.ts'

interface StoredObject {
  /** The object's key. */
  id: string
  /** Files carry names of our own, so that no key decides about a path. */
  file: string
  type: string
  size: number
}

/** Something that is made when it is asked for: pictures, packages, configuration files. */
export type Made = (
  world: World,
  key: string,
  query: URLSearchParams,
) => Promise<{ body: Buffer; type: string } | undefined>

const objects = (world: World) => world.store.of<StoredObject>('object')
const folderOf = (world: World) => path.join(world.stateFolder, 'objects')

const escapeXml = (text: string) => text.replace(/[<>&]/g, (sign) => `&#${sign.charCodeAt(0)};`)

function fail(response: ServerResponse, status: number, code: string): void {
  if (response.headersSent || response.destroyed) return
  const [name = code, message = code] = code.split(': ')
  response
    .writeHead(status, { 'content-type': 'application/xml', connection: 'close' })
    .end(
      `<?xml version="1.0" encoding="UTF-8"?>\n<Error><Code>${escapeXml(name)}</Code><Message>${escapeXml(message)}</Message></Error>\n`,
    )
}

export function storageHandler(world: World, made: Made) {
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    allowOrigin(world, request, response)
    if (request.method === 'OPTIONS') return void response.writeHead(204).end()
    try {
      if (request.method === 'POST') await receive(world, request, response)
      else if (request.method === 'GET' || request.method === 'HEAD') await serve(world, made, request, response)
      else fail(response, 405, 'MethodNotAllowed')
    } catch (error) {
      if (!response.destroyed) world.log(`storage: ${String(error)}`)
      fail(response, 500, 'InternalError')
    }
  }
}

/** Stores one signed form post. The signed fields come before the file, as the service asks. */
async function receive(world: World, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const fault = takeFault(world.script, 'POST', '/upload')
  if (fault?.drop) return void request.once('data', () => request.socket.destroy())
  if (fault?.delayMs) await pause(fault.delayMs)
  if (fault && !(fault.delayMs && fault.status === 200))
    return fail(response, fault.status === 200 ? 503 : fault.status, `ServiceUnavailable: ${fault.message}`)
  if (!request.headers['content-type']?.startsWith('multipart/form-data'))
    return fail(response, 400, 'MalformedPOSTRequest')

  const form: Record<string, string> = {}
  const folder = folderOf(world)
  await mkdir(folder, { recursive: true })
  const name = randomUUID()
  const draft = path.join(folder, `${name}.part`)
  let refusal: string | undefined
  let type = ''
  let writing: Promise<void> | undefined
  let whole = true

  const reader = new Busboy({
    headers: request.headers as { 'content-type': string },
    limits: { fileSize: LARGEST_OBJECT, files: 1, fieldSize: 64 * 1024, fields: 30 },
  })
  reader.on('field', (field: string, value: string) => void (form[field] = value))
  reader.on(
    'file',
    (_field: string, file: Readable & { truncated?: boolean }, _name: string, _encoding: string, mimeType: string) => {
      refusal = refusalOfForm(world, form)
      if (refusal) return void file.resume()
      type = mimeType
      writing = pipeline(file, createWriteStream(draft)).then(() => void (whole = file.truncated !== true))
    },
  )
  try {
    await pipeline(request, reader)
    await writing
    if (refusal) return fail(response, 403, refusal)
    if (!writing) return fail(response, 400, 'IncorrectNumberOfFilesInPOSTRequest')
    if (!whole) return fail(response, 400, 'EntityTooLarge')
    const key = form.key ?? ''
    await rename(draft, path.join(folder, name))
    const old = objects(world).get(key)
    const { size } = await stat(path.join(folder, name))
    objects(world).put({ id: key, file: name, type: bestType(key, type), size })
    if (old) await rm(path.join(folder, old.file), { force: true })
    const status = Number(form.success_action_status)
    response.writeHead(status === 200 || status === 201 ? status : 204).end()
  } catch (error) {
    if (!request.destroyed) throw error
  } finally {
    await rm(draft, { force: true })
  }
}

const bestType = (key: string, given: string): string => {
  const known = typeOf(key)
  return known === 'application/octet-stream' && given ? given : known
}

async function serve(world: World, made: Made, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const url = addressOf(request.url)
  let key: string
  try {
    key = decodeURIComponent(url.pathname.slice(1))
  } catch {
    return fail(response, 400, 'InvalidObjectName')
  }
  const fault = takeFault(world.script, 'GET', `/${key}`)
  if (fault?.delayMs) await pause(fault.delayMs)
  if (fault?.drop) return void request.socket.destroy()
  if (fault && !(fault.delayMs && fault.status === 200))
    return fail(response, fault.status === 200 ? 503 : fault.status, `ServiceUnavailable: ${fault.message}`)
  const ready = await made(world, key, url.searchParams)
  const object = ready ? { type: ready.type, size: ready.body.length } : objects(world).get(key)
  if (!object) return fail(response, 404, 'NoSuchKey: The specified key does not exist.')

  const range = /^bytes=(\d*)-(\d*)$/.exec(request.headers.range ?? '')
  const { start, end } = range ? spanOf(range, object.size) : { start: 0, end: object.size - 1 }
  if (range && start > end) {
    return void response.writeHead(416, { 'content-range': `bytes */${object.size}` }).end()
  }
  response.writeHead(range ? 206 : 200, {
    'content-type': object.type,
    'content-length': end - start + 1,
    'accept-ranges': 'bytes',
    'cache-control': 'no-cache',
    ...(range ? { 'content-range': `bytes ${start}-${end}/${object.size}` } : {}),
  })
  if (request.method === 'HEAD' || object.size === 0) return void response.end()
  if (ready) return void response.end(ready.body.subarray(start, end + 1))
  const { file } = object as StoredObject
  // A viewer may leave in the middle of a film: that is no failure.
  await pipeline(createReadStream(path.join(folderOf(world), file), { start, end }), response).catch(() =>
    response.destroy(),
  )
}

function spanOf([, from, to]: RegExpExecArray, size: number): { start: number; end: number } {
  if (!from) return { start: Math.max(0, size - Number(to)), end: size - 1 }
  return { start: Number(from), end: to ? Math.min(Number(to), size - 1) : size - 1 }
}
