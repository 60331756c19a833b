import fs from 'node:fs'
import http from 'node:http'
import https from 'node:https'
import { pipeline } from 'node:stream/promises'
import type { Readable } from 'node:stream'
import { parseExactJson } from '#shared/values.ts'
import { messageOf } from './failures.ts'
import { patiently } from './heldFiles.ts'
import { partialPathOf } from './stateFiles.ts'

const MOST_REDIRECTS = 5
const DEFAULT_IDLE_TIMEOUT_MS = 15_000
/** Headers that name an account: they stay with the address they were meant for. */
const CREDENTIAL_HEADERS = new Set(['authorization', 'satoken', 'cookie'])

export type HttpErrorCode = 'timeout' | 'redirect' | 'status' | 'parse' | 'incomplete' | 'too-large'

export class HttpError extends Error {
  readonly code: HttpErrorCode
  readonly status: number | undefined
  constructor(code: HttpErrorCode, message: string, status?: number) {
    super(message)
    this.code = code
    this.status = status
  }
}

export type HttpRequest = {
  method?: string
  headers?: Record<string, string>
  body?: string | Buffer | undefined
  /** Longest time without a byte in either direction. */
  idleTimeoutMs?: number
  /** Text of the error when that time has passed. */
  timeoutText?: string
  /** Text of the error when an address leads on and on. */
  redirectText?: string
  /** Whole files may not come over an open line once they were asked for over a closed one; other requests neither. */
  followRedirects?: boolean
  signal?: AbortSignal
}

export type HttpAnswer = { status: number; headers: http.IncomingHttpHeaders; url: string; body: Readable }

/**
 * One request, redirects followed: credentials never go to another origin, and nothing that began encrypted goes on in the clear.
 * The caller reads or destroys the body.
 */
export async function httpRequest(address: string, request: HttpRequest = {}): Promise<HttpAnswer> {
  let url = new URL(address)
  let headers = request.headers ?? {}
  for (let redirects = 0; ; redirects++) {
    const answer = await sendOnce(url, { ...request, headers })
    const location = answer.headers.location
    if (request.followRedirects === false || answer.status < 300 || answer.status > 399 || !location) {
      return { ...answer, url: url.href }
    }
    answer.body.resume()
    if (redirects === MOST_REDIRECTS) throw new HttpError('redirect', request.redirectText ?? '重定向次数过多')
    const next = new URL(location, url)
    if (url.protocol === 'https:' && next.protocol !== 'https:')
      throw new HttpError('redirect', '已拒绝从加密连接跳转到未加密地址')
    if (next.origin !== url.origin) headers = withoutCredentials(headers)
    url = next
  }
}

const withoutCredentials = (headers: Record<string, string>) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !CREDENTIAL_HEADERS.has(name.toLowerCase())))

function sendOnce(url: URL, request: HttpRequest): Promise<Omit<HttpAnswer, 'url'>> {
  const {
    method = 'GET',
    headers = {},
    body,
    signal,
    idleTimeoutMs = DEFAULT_IDLE_TIMEOUT_MS,
    timeoutText = '请求超时',
  } = request
  return new Promise((resolve, reject) => {
    const client = url.protocol === 'https:' ? https : http
    const sent = client.request(url, { method, headers, ...(signal ? { signal } : {}) }, (answer) => {
      resolve({ status: answer.statusCode ?? 500, headers: answer.headers, body: answer })
    })
    endWhenIdle(sent, idleTimeoutMs, timeoutText)
    sent.on('error', reject)
    sent.end(body)
  })
}

/** Ends an exchange in which nothing has moved for too long. Whoever waits, for the answer or for the rest of its body, hears the text. */
export function endWhenIdle(sent: http.ClientRequest, idleTimeoutMs: number, text: string): void {
  let answer: http.IncomingMessage | undefined
  sent.once('response', (message) => {
    answer = message
  })
  sent.setTimeout(idleTimeoutMs, () => {
    const error = new HttpError('timeout', text)
    answer?.destroy(error)
    sent.destroy(error)
  })
}

/** No sound answer comes near this, and one without end would fill the memory. */
const MOST_TEXT_BYTES = 64 * 2 ** 20

export async function readText(body: Readable): Promise<string> {
  const chunks: Buffer[] = []
  let bytes = 0
  for await (const chunk of body) {
    bytes += (chunk as Buffer).length
    if (bytes > MOST_TEXT_BYTES) throw new HttpError('too-large', '服务返回的内容过大')
    chunks.push(chunk as Buffer)
  }
  return Buffer.concat(chunks).toString('utf8')
}

/** What a body ends with when the other side, or the network, has gone. */
const LOST_LINE: ReadonlySet<string> = new Set(['ECONNRESET', 'ERR_STREAM_PREMATURE_CLOSE'])

const isGood = (status: number) => status >= 200 && status <= 299

export type JsonRequest = {
  method?: string
  headers?: Record<string, string>
  body?: unknown
  timeoutMs?: number
  signal?: AbortSignal
}

const hasHeader = (headers: Record<string, string>, name: string) =>
  Object.keys(headers).some((key) => key.toLowerCase() === name)

/** A request to the maker's API, or another that speaks JSON. An empty answer gives null; the envelope is the caller's to check. */
export async function requestJsonWithOptions(url: string, options: JsonRequest = {}): Promise<unknown> {
  const headers: Record<string, string> = { Accept: 'application/json', ...options.headers }
  const body =
    options.body == null || options.body === ''
      ? undefined
      : typeof options.body === 'string'
        ? options.body
        : JSON.stringify(options.body)
  if (body !== undefined) {
    if (!hasHeader(headers, 'content-type')) headers['Content-Type'] = 'application/json'
    headers['Content-Length'] = String(Buffer.byteLength(body))
  }
  const answer = await httpRequest(url, {
    method: (options.method ?? 'GET').trim().toUpperCase(),
    headers,
    body,
    idleTimeoutMs: Number(options.timeoutMs) || DEFAULT_IDLE_TIMEOUT_MS,
    ...(options.signal ? { signal: options.signal } : {}),
  })
  const text = await readText(answer.body)
  const parsed = parseJson(text)
  if (!isGood(answer.status)) {
    const { msg, message } = (parsed.value ?? {}) as { msg?: unknown; message?: unknown }
    throw new HttpError('status', String(msg || message || text || `HTTP ${answer.status}`), answer.status)
  }
  if (parsed.error !== undefined) throw new HttpError('parse', 'JSON 解析失败')
  return parsed.value
}

/** A plain JSON document, asked for without any account. */
export async function fetchJson(url: string): Promise<unknown> {
  const answer = await httpRequest(url, { headers: { Accept: 'application/json' } })
  const text = await readText(answer.body)
  if (!isGood(answer.status)) throw new HttpError('status', text || `HTTP ${answer.status}`, answer.status)
  const parsed = parseJson(text)
  if (parsed.error !== undefined) throw new HttpError('parse', `JSON 解析失败: ${parsed.error}`)
  return parsed.value
}

function parseJson(text: string): { value: unknown; error?: string } {
  if (text === '') return { value: null }
  try {
    return { value: parseExactJson(text) }
  } catch (error) {
    return { value: undefined, error: messageOf(error) }
  }
}

export type Download = {
  idleTimeoutMs?: number
  headers?: Record<string, string>
  signal?: AbortSignal
  maxBytes?: number
  /** Called once before the first byte, and then for every piece that arrives. */
  onProgress?: (transferredBytes: number, totalBytes: number) => void
}

/**
 * Streams an address into a file. The file appears under its name only when it is whole:
 * after any failure, a body shorter than announced included, nothing is left.
 */
export async function downloadToFile(
  url: string,
  filePath: string,
  options: Download = {},
): Promise<{ bytes: number; contentType: string }> {
  const partial = partialPathOf(filePath)
  try {
    const answer = await httpRequest(url, {
      headers: options.headers ?? {},
      idleTimeoutMs: options.idleTimeoutMs ?? 30_000,
      timeoutText: '下载超时',
      redirectText: '下载重定向次数过多',
      ...(options.signal ? { signal: options.signal } : {}),
    })
    if (!isGood(answer.status)) {
      answer.body.resume()
      throw new HttpError('status', `下载失败，HTTP ${answer.status}`, answer.status)
    }
    const announced = Number(answer.headers['content-length']) || 0
    let bytes = 0
    options.onProgress?.(0, announced)
    answer.body.on('data', (chunk: Buffer) => {
      bytes += chunk.length
      if (bytes > (options.maxBytes ?? Infinity))
        answer.body.destroy(new HttpError('too-large', '文件过大，已停止下载'))
      options.onProgress?.(bytes, announced)
    })
    await pipeline(answer.body, fs.createWriteStream(partial)).catch((error: NodeJS.ErrnoException) => {
      throw LOST_LINE.has(error.code ?? '') ? new HttpError('incomplete', '下载中断，请检查网络后重试') : error
    })
    if (announced > 0 && bytes !== announced) throw new HttpError('incomplete', '下载不完整，请重试')
    await patiently(() => fs.promises.rename(partial, filePath))
    return { bytes, contentType: answer.headers['content-type'] ?? '' }
  } catch (error) {
    fs.rmSync(partial, { force: true })
    throw error
  }
}
