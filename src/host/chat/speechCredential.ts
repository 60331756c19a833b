import { createHash } from 'node:crypto'
import { singleFlightByKey } from '#shared/async.ts'
import { isRecord, readFirstText, readNumber, readRecord, readText } from '#shared/values.ts'
import { resolveRuntimeAuthToken } from '../core/homeAuth.ts'
import { requestJsonWithOptions } from '../core/httpClient.ts'
import { machine } from '../core/machine.ts'
import { buildApiAuthHeaders, resolveApiAddress, resolveRemoteApiBaseUrl } from '../core/makerService.ts'
import { rememberSecret } from '../core/redact.ts'

/** What the speech service lets an account in with. */
export type SpeechCredential = { token: string; appKey: string; /** Seconds since the epoch. */ expireTime: number }

const ALIYUN_NLS_TOKEN_REFRESH_SKEW_SECONDS = 120
const REQUEST_TIMEOUT_MS = 10_000
/** Larger numbers are milliseconds. */
const MOST_SECONDS = 100_000_000_000

/** The last one fetched, and for whom. */
let cached: { key: string; credential: SpeechCredential } | undefined
const shareFetch = singleFlightByKey<SpeechCredential>()

const isUsable = ({ expireTime }: SpeechCredential) =>
  expireTime - ALIYUN_NLS_TOKEN_REFRESH_SKEW_SECONDS > Math.floor(machine().now() / 1000)

export function readSpeechCredential(answer: unknown): SpeechCredential {
  const { code, data, msg, message } = readRecord(answer)
  if (readNumber(code) !== 200 || !isRecord(data))
    throw new Error(readFirstText(msg, message) || '获取语音识别授权失败')
  const { token, appKey, appkey, expireTime } = data
  const expiry = readNumber(expireTime)
  const credential = {
    token: readText(token),
    appKey: readFirstText(appKey, appkey),
    expireTime: Math.max(0, Math.floor(expiry > MOST_SECONDS ? expiry / 1000 : expiry)),
  }
  if (!credential.token || !credential.appKey || !credential.expireTime) throw new Error('语音识别授权信息不完整')
  if (!isUsable(credential)) throw new Error('获取语音识别授权失败，请稍后重试')
  return credential
}

/** The service refused it, so nobody gets it again. */
export function dropSpeechCredential({ token }: SpeechCredential): void {
  if (cached?.credential.token === token) cached = undefined
}

/** Fetched once for an account and used until shortly before it expires. */
export async function fetchAliyunNlsCredential(given: {
  apiBaseUrl?: unknown
  token?: unknown
}): Promise<SpeechCredential> {
  const baseUrl = resolveRemoteApiBaseUrl(given.apiBaseUrl)
  if (!baseUrl) throw new Error('缺少远程 API 地址')
  const login = resolveRuntimeAuthToken(given.token)
  if (!login) throw new Error('当前登录信息已失效，请重新登录后再使用语音输入')

  const key = createHash('sha256').update(`${baseUrl}\n${login}`).digest('hex')
  if (cached?.key === key && isUsable(cached.credential)) return cached.credential
  return shareFetch(key, async () => {
    const answer = await requestJsonWithOptions(resolveApiAddress(baseUrl, '/api/aliyun/nls/token').href, {
      headers: { 'Content-Type': 'application/json', ...buildApiAuthHeaders(login) },
      timeoutMs: REQUEST_TIMEOUT_MS,
    })
    const credential = readSpeechCredential(answer)
    rememberSecret(credential.token)
    cached = { key, credential }
    return credential
  })
}
