import { readText, type UnknownRecord } from '#shared/values.ts'
import { PAYMENT_CHANNELS } from '../payments/payments.ts'

/** What the application market and the workbench both know of an application. */

/** As much of one as somebody knows: its id at least. */
export type ApplicationRecord = UnknownRecord

const APPLICATION_GRANT_LABELS: Readonly<Record<string, string>> = {
  FREE: '免费授权',
  TRIAL: '试用授权',
  PAID: '付费授权',
}

export function applicationPaymentChannels(application: ApplicationRecord) {
  return PAYMENT_CHANNELS.filter(({ value }) =>
    [true, 1, '1', 'true'].includes(application[`${value}PayEnabled`] as never),
  )
}

export const resolveApplicationAccessMode = (application: ApplicationRecord): 'FREE' | 'PAID' =>
  readText(application.accessMode).toUpperCase() === 'PAID' ? 'PAID' : 'FREE'
export const isPaidApplication = (application: ApplicationRecord): boolean =>
  resolveApplicationAccessMode(application) === 'PAID'
export const resolveApplicationGrantLabel = (grantType: unknown): string => {
  const type = readText(grantType).toUpperCase()
  return Object.hasOwn(APPLICATION_GRANT_LABELS, type) ? APPLICATION_GRANT_LABELS[type]! : ''
}
export const resolveApplicationId = (application: ApplicationRecord): string =>
  readText(application.appId) || readText(application.id)

/** The id that something is done with. */
export function expectApplicationId(application: unknown): string {
  const id =
    typeof application === 'object' && application
      ? resolveApplicationId(application as ApplicationRecord)
      : readText(application)
  if (!id) throw new Error('应用 ID 不能为空')
  return id
}

/** The server says only in words that a subscription has ended. */
export function isApplicationSubscriptionAccessError(error: unknown): boolean {
  const message = readText((error as { message?: unknown } | null | undefined)?.message)
  return /订阅[\s\S]*(?:过期|失效|无效)|未订阅|请先[\s\S]*(?:试用|支付|解锁)/.test(message)
}
