import { isAddressSet, WEIXIN_DEFAULT_BASE_URL } from '#shared/buildSettings.ts'
import { buildQrCodeDataUrl } from '#shared/qrCode.ts'
import { textOf, textsOf } from '../config/values.ts'
import { messageOf } from '../core/failures.ts'
import { isWindows } from '../core/machine.ts'
import { readSetting } from '../core/release.ts'
import { sleep } from '../core/wait.ts'
import { isTransientGatewayControlError } from '../gateway/controlErrors.ts'
import { isGoodStatus, OutsideError, requestOutsideJson, type OutsideRequest } from './outsideRequest.ts'
import { getLocalWeixinBotTokenList } from './weixinAccounts.ts'

/** The service that signs Weixin bots in by QR code. */

const WEIXIN_DEFAULT_BOT_TYPE = '3'
const WEIXIN_QR_FETCH_TIMEOUT_MS = 20_000
const WEIXIN_QR_STATUS_TIMEOUT_MS = 35_000

/** A run of the client can name another service. */
export const weixinDefaultBaseUrl = (): string => readSetting('WEIXIN_DEFAULT_BASE_URL') || WEIXIN_DEFAULT_BASE_URL

export const isWeixinOpen = (): boolean => isAddressSet(weixinDefaultBaseUrl())

const resolveApiAddress = (baseUrl: string, reference: string) => {
  const base = baseUrl.trim() || weixinDefaultBaseUrl()
  return new URL(reference, base.endsWith('/') ? base : `${base}/`).href
}

const buildWeixinHeaders = (routeTag: string, headers: Record<string, string>) => ({
  ...headers,
  ...(routeTag.trim() === '' ? {} : { SKRouteTag: routeTag.trim() }),
})

async function requestWeixin(address: string, request: OutsideRequest) {
  const { status, record, fail } = await requestOutsideJson(address, request)
  if (!isGoodStatus(status)) throw fail()
  return record
}

type WeixinQrCode = { qrcode: string; qrcodeUrl: string }
type WeixinQrRequest = {
  baseUrl: string
  routeTag: string
  /** Tokens of bots that this client has; left out, those of its newest accounts. */
  localTokenList?: string[]
}

/** Undefined when the service gave none that can be shown and followed. */
export async function fetchWeixinQrCode({
  baseUrl,
  routeTag,
  localTokenList = getLocalWeixinBotTokenList(),
}: WeixinQrRequest): Promise<WeixinQrCode | undefined> {
  if (!isAddressSet(baseUrl.trim() || weixinDefaultBaseUrl())) throw new Error('微信机器人暂未开放，请留意后续版本')
  const address = resolveApiAddress(baseUrl, `ilink/bot/get_bot_qrcode?bot_type=${WEIXIN_DEFAULT_BOT_TYPE}`)
  const request = () =>
    requestWeixin(address, {
      method: 'POST',
      headers: buildWeixinHeaders(routeTag, { 'Content-Type': 'application/json' }),
      body: JSON.stringify({ local_token_list: textsOf(localTokenList) }),
      timeoutMs: WEIXIN_QR_FETCH_TIMEOUT_MS,
      timeoutText: `weixin qr fetch timed out after ${WEIXIN_QR_FETCH_TIMEOUT_MS / 1000}s`,
    })
  const answer = await request().catch(async (error: unknown) => {
    if (!isWindows() || !isRecoverableWeixinQrPollError(error)) throw error
    await sleep(1000)
    return request()
  })
  const code = { qrcode: textOf(answer.qrcode), qrcodeUrl: textOf(answer.qrcode_img_content) }
  return code.qrcode === '' || code.qrcodeUrl === '' ? undefined : code
}

export type WeixinQrStatus = {
  status: string
  botToken: string
  accountId: string
  baseUrl: string
  userId: string
  redirectHost: string
}

/** The service holds the request until something happens. When nothing does, the answer is to go on waiting. */
export async function pollWeixinQrStatus(baseUrl: string, qrcode: string, routeTag: string): Promise<WeixinQrStatus> {
  if (qrcode.trim() === '') throw new Error('微信二维码标识不能为空')
  const answer = (await requestWeixin(
    resolveApiAddress(baseUrl, `ilink/bot/get_qrcode_status?qrcode=${encodeURIComponent(qrcode.trim())}`),
    {
      headers: buildWeixinHeaders(routeTag, { 'iLink-App-ClientVersion': '1' }),
      timeoutMs: WEIXIN_QR_STATUS_TIMEOUT_MS,
      timeoutText: 'timeout',
    },
  ).catch((error: unknown) => {
    if (error instanceof OutsideError && error.code === 'timeout') return {}
    throw error
  })) as Record<string, unknown>
  return {
    status: textOf(answer.status) || 'wait',
    botToken: textOf(answer.bot_token),
    accountId: textOf(answer.ilink_bot_id),
    baseUrl: textOf(answer.baseurl),
    userId: textOf(answer.ilink_user_id),
    redirectHost: textOf(answer.redirect_host),
  }
}

const TRANSIENT_WORDS = [
  'fetch failed',
  'network',
  'timeout',
  'timed out',
  'econnreset',
  'enotfound',
  'eai_again',
  'socket hang up',
  'ecanceled',
  'terminated',
]

/** A failure that is likely to pass: of the line, or of a gateway that restarts. */
export function isRecoverableWeixinQrPollError(error: unknown): boolean {
  if (error instanceof OutsideError && error.code !== 'refused') return true
  const text = messageOf(error).toLowerCase()
  return text !== '' && (isTransientGatewayControlError(error) || TRANSIENT_WORDS.some((word) => text.includes(word)))
}

/** The picture to scan; empty when there is nothing to show or it cannot be drawn. */
export function buildQrDisplayDataUrl(content: string): string {
  const text = content.trim()
  if (text === '' || /^data:image\//i.test(text)) return text
  try {
    return buildQrCodeDataUrl(text)
  } catch {
    return ''
  }
}
