/** What screens say of an application's price, end and age. */
import { readNumber, readText } from '#shared/values.ts'
import { tellAge } from '../cases/comments/comments.ts'
import { resolveDateTimestamp } from '../market/recordUtils.ts'
import { paymentChannelName, type PayChannel } from '../payments/payments.ts'
import { formatBeijingDateTime } from '../text/times.ts'
import { isPaidApplication, resolveApplicationGrantLabel, type ApplicationRecord } from './definitions.ts'

/** "1,299", "9.9"; a price in words stays as it is. */
export function formatApplicationPrice(price: unknown): string {
  const text = readText(price)
  const number = Number(text)
  return text && Number.isFinite(number)
    ? number.toLocaleString('zh-CN', {
        minimumFractionDigits: Number.isInteger(number) ? 0 : 1,
        maximumFractionDigits: 2,
      })
    : text
}

/** "30 天" */
export function formatApplicationDuration(days: unknown): string {
  const number = readNumber(days)
  return number > 0 ? `${Math.round(number)} 天` : ''
}

/** "¥39.9 / 30 天", as far as it is known. */
export function formatApplicationOffer({ price, subscribeDurationDays }: ApplicationRecord): string {
  const parts = [price == null ? '' : formatApplicationPrice(price), formatApplicationDuration(subscribeDurationDays)]
  return parts
    .filter(Boolean)
    .map((part, index) => (index === 0 && parts[0] ? `¥${part}` : part))
    .join(' / ')
}

/** "微信支付 ¥39.9 / 30 天" */
export function formatPaymentOffer(application: ApplicationRecord, channel: PayChannel): string {
  return formatApplicationPrice(application.price)
    ? `${paymentChannelName(channel)}支付 ${formatApplicationOffer(application)}`
    : `${paymentChannelName(channel)}支付开通`
}

function formatApplicationExpireAt(value: unknown, { includeTime = false } = {}): string {
  const instant = resolveDateTimestamp(value)
  return instant ? formatBeijingDateTime(new Date(instant).toISOString(), { withTime: includeTime }) : readText(value)
}

/** What the user may do with the application, and until when. */
export function resolveApplicationEntitlementLabel(
  application: ApplicationRecord,
  options?: { includeTime?: boolean },
): string {
  const [end, grant] = [
    formatApplicationExpireAt(application.expireAt, options),
    resolveApplicationGrantLabel(application.grantType),
  ]
  if (application.subscribed) return end ? [grant, `有效期至 ${end}`].filter(Boolean).join(' · ') : grant || '永久有效'
  if (end)
    return resolveDateTimestamp(application.expireAt) > Date.now() ? `已取消 · 原有效期至 ${end}` : `已于 ${end} 到期`
  return isPaidApplication(application) ? '尚未开通' : '免费使用'
}

/** Elsewhere "取消订阅" only stops the next payment. Here every payment is made by hand, and what ends is the time that is paid for. */
export function warnOfPaidTime({ grantType, expireAt }: ApplicationRecord): string {
  const isLeft = readText(grantType).toUpperCase() === 'PAID' && resolveDateTimestamp(expireAt) > Date.now()
  return isLeft
    ? `你已付费到 ${formatApplicationExpireAt(expireAt)}，到期不会自动扣费；现在取消，剩下的时间就不能用了。`
    : ''
}

/** The same in a row of a list. */
export function formatSubscription(application: ApplicationRecord): string {
  const [end, grant] = [
    formatApplicationExpireAt(application.expireAt),
    resolveApplicationGrantLabel(application.grantType),
  ]
  return end ? `${grant || '已订阅'} · ${end} 到期` : grant || '永久有效'
}

const WEEK = 7 * 86_400_000

/** When somebody said something about an application: within a week how long ago, then the date. */
export function formatReviewTime(value: unknown): string {
  const age = Date.now() - resolveDateTimestamp(value)
  return (age >= 0 && tellAge(age, WEEK, ' ')) || formatApplicationExpireAt(value)
}
