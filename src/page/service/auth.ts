import { isRecord, readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { resolveAppVersion } from '../launcher/buildValues.ts'
import { request } from './request.ts'
import { unwrapResult } from './envelope.ts'

/** The calls that sign a user in. A successful sign-in yields a login payload, which the user store reads. */

const WECHAT_OA_LOGIN_STATUS = {
  WAITING: 'WAITING',
  SUCCESS: 'SUCCESS',
  /** The WeChat identity has no phone number yet. */
  NEED_BIND: 'NEED_BIND',
  EXPIRED: 'EXPIRED',
  /** Whatever else the server says */
  UNKNOWN: 'UNKNOWN',
} as const
export type WechatOaLoginStatus = keyof typeof WECHAT_OA_LOGIN_STATUS

const KNOWN_STATUSES: ReadonlySet<string> = new Set(['WAITING', 'SUCCESS', 'NEED_BIND', 'EXPIRED'])

export type SmsLogin = { mobile: string; code: string; inviteCode?: string }
export type WechatBinding = SmsLogin & { openid: string; unionid?: string; sceneStr: string }

const withClientVersion = (payload: unknown): UnknownRecord => ({
  ...readRecord(payload),
  version: resolveAppVersion(),
})

export async function sendSmsCode(mobile: string): Promise<void> {
  unwrapResult(await request.post('/auth/send-sms', { mobile }), '验证码发送失败')
}

export const smsLogin = async (login: SmsLogin) =>
  unwrapResult(await request.post('/auth/sms-login', withClientVersion(login)), '登录失败')

export const getWechatQrcode = async () =>
  unwrapResult(await request.get('/auth/wechat/oa/qrcode'), '获取微信登录二维码失败')

export const checkWechatLoginStatus = async (sceneStr: string) =>
  unwrapResult(
    await request.get('/auth/wechat/oa/check-status', { params: { sceneStr: sceneStr.trim() } }),
    '获取微信扫码状态失败',
  )

export const wechatBindPhone = async (binding: WechatBinding) =>
  unwrapResult(await request.post('/auth/wechat/oa/bind-phone', withClientVersion(binding)), '微信绑定手机号登录失败')

export function normalizeWechatOaQrSession(data: unknown): { sceneStr: string; qrcodeUrl: string } {
  const { sceneStr, qrcodeUrl } = readRecord(data)
  return { sceneStr: readText(sceneStr), qrcodeUrl: readText(qrcodeUrl) }
}

export function normalizeWechatOaLoginStatus(status: unknown): WechatOaLoginStatus {
  const known = readText(status).toUpperCase()
  return KNOWN_STATUSES.has(known) ? (known as WechatOaLoginStatus) : 'UNKNOWN'
}

export function resolveWechatOaLoginPayload(data: unknown): UnknownRecord | undefined {
  const { loginData } = readRecord(data)
  return isRecord(loginData) ? loginData : undefined
}
