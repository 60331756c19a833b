import { isRecord, parseExactJson, readText } from '#shared/values.ts'
import { resolveApiBaseUrl } from '../launcher/buildValues.ts'
import { launcher } from '../launcher/launcher.ts'
import { endSession } from '../session/signOut.ts'
import { useUserStore } from '../session/user.ts'
import { noteServiceDate } from '../text/serviceClock.ts'
import { RequestError } from './envelope.ts'

/** The one way to the maker's service. Answers the REST envelope; envelope.ts opens it. */

const DEFAULT_TIMEOUT_MS = 15_000
const LATCH_RELEASE_MS = 300
const INVALID_TOKEN_CODE = 401

export type RequestOptions = {
  /** Query parameters; missing and null ones are left out. */
  params?: Record<string, unknown>
  headers?: Record<string, string>
  /** 0 for none */
  timeoutMs?: number
  signal?: AbortSignal
}

export const request = {
  get: (path: string, options?: RequestOptions) => send('GET', path, undefined, options),
  post: (path: string, body?: unknown, options?: RequestOptions) => send('POST', path, body, options),
  put: (path: string, body?: unknown, options?: RequestOptions) => send('PUT', path, body, options),
  delete: (path: string, options?: RequestOptions) => send('DELETE', path, undefined, options),
}

export const hasApiBaseUrl = (): boolean => resolveApiBaseUrl() !== ''

async function send(method: string, path: string, body: unknown, options: RequestOptions = {}): Promise<unknown> {
  const headers = buildHeaders(body, options.headers)
  const sentToken = headers.get('satoken') ?? ''
  const answer = await exchange(method, path, body, headers, options)
  const content = isRecord(answer.content) ? answer.content : {}
  const isTokenRefused = Number(content.code) === INVALID_TOKEN_CODE

  if (answer.ok) {
    if (!isTokenRefused) return answer.content
    await handleInvalidToken(sentToken)
    throw new RequestError(readText(content.message) || '令牌无效')
  }
  if (answer.status === INVALID_TOKEN_CODE || isTokenRefused) void handleInvalidToken(sentToken)
  throw new RequestError(describeRefusal(answer.status, readText(content.message) || readText(content.error)), {
    status: answer.status,
    data: content.data,
    code: content.code,
  })
}

/** A service that fell says what its programs think; in this form the screens tell people what it means to them. */
export const describeRefusal = (status: number, text: string): string =>
  status >= 500 && !/\p{Script=Han}/u.test(text) ? `HTTP ${status}: ${text}` : text || `请求失败（${status}）`

function buildHeaders(body: unknown, own: Record<string, string> = {}): Headers {
  const headers = new Headers({ Accept: 'application/json' })
  if (body !== undefined) headers.set('Content-Type', 'application/json')
  const token = useUserStore().token.trim()
  if (token !== '') {
    headers.set('satoken', token)
    headers.set('Authorization', `Bearer ${token}`)
  }
  for (const [name, value] of Object.entries(own)) headers.set(name, value)
  return headers
}

async function exchange(method: string, path: string, body: unknown, headers: Headers, options: RequestOptions) {
  const { params = {}, timeoutMs = DEFAULT_TIMEOUT_MS, signal } = options
  const signals = [signal, timeoutMs > 0 ? AbortSignal.timeout(timeoutMs) : undefined].filter(
    (one) => one !== undefined,
  )
  try {
    const response = await fetch(buildAddress(path, params), {
      method,
      headers,
      body: body === undefined ? null : JSON.stringify(body),
      signal: AbortSignal.any(signals),
    })
    noteServiceDate(response.headers.get('date'))
    return { ok: response.ok, status: response.status, content: parseBody(await readLimited(response)) }
  } catch (error) {
    const cause = isLostLine(error)
      ? await launcher()
          .explainLostService?.()
          .catch(() => '')
      : ''
    throw new RequestError(cause || describeTransportError(error))
  }
}

/** No screen has a use for more, and one that tried to show it would stand still. */
const MOST_BYTES = 4 * 1024 * 1024

async function readLimited(response: Response): Promise<string> {
  const decoder = new TextDecoder()
  let [text, size] = ['', 0]
  for await (const bytes of response.body ?? []) {
    size += bytes.length
    if (size > MOST_BYTES) throw new Error('服务返回的内容过多，无法显示')
    text += decoder.decode(bytes, { stream: true })
  }
  return text + decoder.decode()
}

function buildAddress(path: string, params: Record<string, unknown>): string {
  const query = new URLSearchParams()
  for (const [name, value] of Object.entries(params)) if (value != null) query.append(name, String(value))
  const text = query.toString()
  return `${resolveApiBaseUrl()}${path}${text && (path.includes('?') ? '&' : '?')}${text}`
}

/** The browser's own text for a lost connection names nothing that helps anyone. */
const isLostLine = (error: unknown) => error instanceof Error && error.name === 'TypeError'

/** Also for requests that do not go to the maker's service. */
export function describeTransportError(error: unknown): string {
  const { name, message } = error instanceof Error ? error : { name: '', message: '' }
  if (name === 'TimeoutError') return '请求超时，请检查网络后重试'
  if (name === 'AbortError') return '请求已取消'
  return isLostLine(error) ? '网络连接失败，请检查网络后重试' : message || '请求失败'
}

/** JSON, its longest integers as their digits; text that is no JSON stays as it is. */
export function parseBody(text: string): unknown {
  if (text.trim() === '') return text
  try {
    return parseExactJson(text)
  } catch {
    return text
  }
}

let redirectingToLoginForInvalidToken = false

/** Signs out and shows the login screen, once for a burst of refusals. */
async function handleInvalidToken(sentToken: string): Promise<void> {
  const user = useUserStore()
  // Sent under an earlier token, or before this sign-in: the answer says nothing about the current session.
  if (sentToken !== user.token.trim() || redirectingToLoginForInvalidToken) return
  redirectingToLoginForInvalidToken = true
  try {
    await endSession('token-invalid')
  } finally {
    setTimeout(() => {
      redirectingToLoginForInvalidToken = false
    }, LATCH_RELEASE_MS)
  }
}
