import type { UnknownRecord } from '#shared/values.ts'
import { PAYMENT_CHANNELS } from '../payments/payments.ts'
import { unwrapResult } from '../service/envelope.ts'
import { request } from '../service/request.ts'

/** What the application market and the workbench both know of an application. */

export type ApplicationRecord = UnknownRecord

export const APPLICATION_BASE = '/app'
export const MAX_APPLICATION_PAGE_SIZE = 100
export const SUPPLIER_SETTLED_DURATION_MODES = ['DAY', 'MONTH_DAY', 'YEAR_MONTH'] as const
export const APPLICATION_ACCESS_MODE = { FREE: 'FREE', PAID: 'PAID' } as const

export const APPLICATION_CATEGORY_FALLBACK: Readonly<Record<string, string>> = {
  chat: '对话助手', image: '图像创作', video: '视频创作', audio: '音频语音', writing: '写作办公',
  coding: '编程开发', productivity: '效率工具', education: '教育学习', life: '生活娱乐', other: '其他',
}
export const APPLICATION_GRANT_LABELS: Readonly<Record<string, string>> = { FREE: '免费授权', TRIAL: '试用授权', PAID: '付费授权' }

const textOf = (value: unknown) => String(value ?? '').trim()
const lookUp = (table: Readonly<Record<string, unknown>>, key: string) => (Object.hasOwn(table, key) ? textOf(table[key]) : '')

export function applicationPaymentChannels(application: ApplicationRecord) {
  return PAYMENT_CHANNELS.filter(({ value }) => [true, 1, '1', 'true'].includes(application[`${value}PayEnabled`] as never))
}

const readInteger = (value: unknown) => Number.parseInt(textOf(value), 10)

export function normalizePositiveInteger(value: unknown, fallback = 1): number {
  const number = readInteger(value)
  return number > 0 ? number : fallback
}

export function normalizeNonNegativeInteger(value: unknown): number {
  const number = readInteger(value)
  return number > 0 ? number : 0
}

export function firstText(record: UnknownRecord, fields: readonly string[]): string {
  return fields.map((field) => textOf(record[field])).find(Boolean) ?? ''
}

export function resolveCategoryLabel(code: unknown, record: UnknownRecord = {}, labels: Readonly<Record<string, unknown>> = {}): string {
  const category = textOf(code)
  return textOf(record.categoryLabel) || lookUp(labels, category) || lookUp(APPLICATION_CATEGORY_FALLBACK, category) || '其他'
}

function readId(value: unknown): string {
  const id = textOf(value)
  if (!id) throw new Error('应用 ID 不能为空')
  return id
}

export async function unsubscribeApplication(appId: unknown): Promise<unknown> {
  return unwrapResult(await request.post(`${APPLICATION_BASE}/unsubscribe`, { appId: readId(appId) }), '取消订阅失败')
}

/** Likes the application, or takes the like back. */
export async function toggleApplicationLike(appId: unknown): Promise<unknown> {
  return unwrapResult(await request.post(`${APPLICATION_BASE}/${encodeURIComponent(readId(appId))}/like`), '操作失败')
}

export const resolveApplicationAccessMode = (application: ApplicationRecord): 'FREE' | 'PAID' =>
  textOf(application.accessMode).toUpperCase() === 'PAID' ? 'PAID' : 'FREE'
export const isPaidApplication = (application: ApplicationRecord): boolean => resolveApplicationAccessMode(application) === 'PAID'
export const resolveApplicationGrantLabel = (grantType: unknown): string => lookUp(APPLICATION_GRANT_LABELS, textOf(grantType).toUpperCase())
export const resolveApplicationId = (application: ApplicationRecord): string => firstText(application, ['appId', 'id'])

export function formatApplicationDuration(days: unknown): string {
  const number = Number(days ?? 0)
  return number > 0 ? `${Math.round(number)} 天` : ''
}

/** The server says only in words that a subscription has ended. */
export function isApplicationSubscriptionAccessError(error: unknown): boolean {
  const message = textOf((error as { message?: unknown } | null | undefined)?.message)
  return /订阅[\s\S]*(?:过期|失效|无效)|未订阅|请先[\s\S]*(?:试用|支付)/.test(message)
}
