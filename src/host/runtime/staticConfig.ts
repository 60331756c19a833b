import { CLIENT_STATIC_CONFIG_URL } from '#shared/buildSettings.ts'
import { HttpError, requestJsonWithOptions } from '../core/httpClient.ts'
import { machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { readSetting } from '../core/release.ts'
import { isPlainObject } from '../core/stateFiles.ts'

export const NO_CACHE_HEADERS = { 'Cache-Control': 'no-cache', Pragma: 'no-cache' }
const STATIC_CONFIG_TIMEOUT_MS = 30_000

export type StaticConfigSnapshot = { staticConfigUrl: string; staticConfig: Record<string, unknown>; fetchedAt: number }

/** Storage in front of the maker's files keeps old copies; a new address never meets one. */
export function buildCacheBustedUrl(address: string): string {
  const url = new URL(address)
  url.searchParams.set('t', String(machine().now()))
  return url.href
}

let latestClientStaticConfigSnapshot: StaticConfigSnapshot | undefined

/** The text of a time limit that ended a request. */
export const timeoutAsText = (error: unknown): unknown =>
  error instanceof Error && ['TimeoutError', 'AbortError'].includes(error.name)
    ? new HttpError('timeout', '请求超时')
    : error

export async function fetchClientStaticConfig(): Promise<StaticConfigSnapshot> {
  const staticConfigUrl = buildCacheBustedUrl(readSetting('CLIENT_STATIC_CONFIG_URL') || CLIENT_STATIC_CONFIG_URL)
  const staticConfig = await requestJsonWithOptions(staticConfigUrl, {
    headers: NO_CACHE_HEADERS,
    timeoutMs: STATIC_CONFIG_TIMEOUT_MS,
    signal: AbortSignal.timeout(STATIC_CONFIG_TIMEOUT_MS),
  }).catch((error: unknown) => {
    if (error instanceof HttpError && error.code === 'parse') return undefined
    throw timeoutAsText(error)
  })
  if (!isPlainObject(staticConfig)) throw new Error('static_config.json 内容无效')
  return (latestClientStaticConfigSnapshot = { staticConfigUrl, staticConfig, fetchedAt: machine().now() })
}

const resolveClientStaticConfigSnapshot = async () => latestClientStaticConfigSnapshot ?? fetchClientStaticConfig()

export async function answerClientStaticConfig() {
  try {
    return { success: true as const, ...(await resolveClientStaticConfigSnapshot()) }
  } catch (error) {
    return { success: false as const, error: messageOf(error, '读取客户端静态配置失败'), staticConfig: {} }
  }
}
