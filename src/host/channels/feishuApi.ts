import { FEISHU_ACCOUNTS_URL, LARK_ACCOUNTS_URL } from '#shared/buildSettings.ts'
import { readNumber, type UnknownRecord } from '#shared/values.ts'
import { readSection, textOf, textsOf } from '../config/values.ts'
import { readSetting } from '../core/release.ts'
import { isGoodStatus, OutsideError, requestOutsideJson } from './outsideRequest.ts'

/** The services of Feishu and Lark that make an app for whoever scans a QR code. */

const FEISHU_APP_REGISTRATION_PATH = '/oauth/v1/app/registration'
const FEISHU_APP_REGISTRATION_TIMEOUT_MS = 10_000

/** A run of the client can name other services. */
function feishuAccountsBaseUrl(domain: string): string {
  const address =
    domain.trim().toLowerCase() === 'lark'
      ? readSetting('LARK_ACCOUNTS_URL') || LARK_ACCOUNTS_URL
      : readSetting('FEISHU_ACCOUNTS_URL') || FEISHU_ACCOUNTS_URL
  return address.replace(/\/+$/, '')
}

const ANSWER_KEYS = ['error', 'client_id', 'verification_uri_complete', 'supported_auth_methods']

/** An answer counts whatever its status, as long as it is one: "not yet" comes as an error too. */
async function postFeishuAppRegistration(domain: string, fields: Record<string, string>): Promise<UnknownRecord> {
  const { status, record, fail } = await requestOutsideJson(
    `${feishuAccountsBaseUrl(domain)}${FEISHU_APP_REGISTRATION_PATH}`,
    {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams(fields).toString(),
      timeoutMs: FEISHU_APP_REGISTRATION_TIMEOUT_MS,
      timeoutText: '飞书服务响应超时',
    },
  )
  if (!isGoodStatus(status) && !ANSWER_KEYS.some((key) => Boolean(record[key]))) throw fail()
  return record
}

type FeishuRegistration = { qrContent: string; deviceCode: string; interval: number; expireIn: number }

/** Opens a registration. Times are seconds. */
export async function beginFeishuAppRegistration(domain: string): Promise<FeishuRegistration> {
  const { supported_auth_methods: methods } = await postFeishuAppRegistration(domain, { action: 'init' })
  if (!textsOf(methods).includes('client_secret')) throw new Error('当前飞书环境不支持扫码创建机器人')
  const answer = await postFeishuAppRegistration(domain, {
    action: 'begin',
    archetype: 'PersonalAgent',
    auth_method: 'client_secret',
    request_user_info: 'open_id',
  })
  const address = textOf(answer.verification_uri_complete)
  if (address === '') throw new Error('飞书未返回扫码创建链接')
  const page = new URL(address)
  page.searchParams.set('from', 'oc_onboard')
  page.searchParams.set('tp', 'ob_cli_app')
  const deviceCode = textOf(answer.device_code)
  if (deviceCode === '') throw new Error('飞书未返回有效的扫码创建会话')
  return {
    qrContent: page.href,
    deviceCode,
    interval: Math.max(1, readNumber(answer.interval) || 5),
    expireIn: Math.max(60, readNumber(answer.expire_in) || 600),
  }
}

export type RegistrationPoll =
  | { state: 'pending' | 'slow-down' | 'denied' | 'expired' | 'is-lark' | 'offline' }
  | { state: 'created'; appId: string; appSecret: string; openId: string }
  | { state: 'failed'; message: string }

const STATES = {
  '': 'pending',
  authorization_pending: 'pending',
  slow_down: 'slow-down',
  access_denied: 'denied',
  expired_token: 'expired',
} as const

export async function pollFeishuAppRegistration(session: {
  domain: string
  domainSwitched: boolean
  deviceCode: string
}): Promise<RegistrationPoll> {
  const fields = { action: 'poll', device_code: session.deviceCode, tp: 'ob_app' }
  const answer = await postFeishuAppRegistration(session.domain, fields).catch((error: unknown) => {
    // The phone goes on while this machine sleeps, or its network is away for a moment.
    if (error instanceof OutsideError && error.code !== 'refused') return undefined
    throw error
  })
  if (!answer) return { state: 'offline' }
  const user = readSection(answer, 'user_info')
  if (!session.domainSwitched && textOf(user.tenant_brand) === 'lark') return { state: 'is-lark' }
  if (answer.client_id && answer.client_secret) {
    return {
      state: 'created',
      appId: textOf(answer.client_id),
      appSecret: textOf(answer.client_secret),
      openId: textOf(user.open_id),
    }
  }
  const error = textOf(answer.error)
  return Object.hasOwn(STATES, error)
    ? { state: STATES[error as keyof typeof STATES] }
    : { state: 'failed', message: `${error}: ${textOf(answer.error_description) || 'unknown'}` }
}
