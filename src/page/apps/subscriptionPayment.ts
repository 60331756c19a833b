/** Pays for an application: a first subscription, or more time. */
import { readText } from '#shared/values.ts'
import { noteSession } from '../look/act.ts'
import { toast } from '../look/toast.ts'
import { describeOpenOrder, forgetOrder, noteOrder } from '../market/hiring/openOrders.ts'
import { resolveDateTimestamp } from '../market/recordUtils.ts'
import { pay } from '../payments/pay.ts'
import { normalizePayChannel, PAYMENT_POLL_INTERVAL_MS } from '../payments/payments.ts'
import { createApplicationSubscribePayOrder, fetchApplicationMarketDetail } from './applicationApi.ts'
import { applicationPaymentChannels, expectApplicationId, type ApplicationRecord } from './definitions.ts'
import type { ApplicationDetail } from './records.ts'
import { useApplicationWorkspaceStore } from './workspaceStore.ts'

/** The service may book what nobody waits for any more a while after it was paid. */
const BOOKING_LOOKS = 48

/** What the user may do and until when. Lists and details write the same end in different ways. */
const readEntitlement = ({ subscribed, expireAt, grantType }: ApplicationRecord) => ({
  subscribed: subscribed === true, end: resolveDateTimestamp(expireAt) || readText(expireAt), grant: readText(grantType).toUpperCase(),
})

/** An order that is paid has brought nothing yet: only a new entitlement tells that it is booked. */
export function hasPaidEntitlementChanged(before: ApplicationRecord, now: ApplicationRecord): boolean {
  const [old, fresh] = [readEntitlement(before), readEntitlement(now)]
  return fresh.subscribed && (!old.subscribed || old.end !== fresh.end || (fresh.grant === 'PAID' && old.grant !== 'PAID'))
}

/** Names the application among the orders that may be paid but not booked. */
export const applicationOrderId = (appId: string): string => `app:${appId}`

export const describePaidSubscription = (before: ApplicationRecord): string => (before.subscribed ? '续费成功' : '支付成功，应用已开通')

/** Answers the application with what was paid for, once it is there. Every list of applications hears of it, also when the code was put away meanwhile. */
export async function payForApplication(application: ApplicationRecord, payChannel?: unknown): Promise<ApplicationDetail> {
  const appId = expectApplicationId(application)
  const channels = applicationPaymentChannels(application).map(({ value }) => value)
  const chosen = payChannel == null ? undefined : normalizePayChannel(payChannel)
  if (chosen && !channels.includes(chosen)) throw new Error('该应用未开启所选支付方式')
  const workspace = useApplicationWorkspaceStore()
  const isSameUser = noteSession()

  async function look(signal?: AbortSignal): Promise<ApplicationDetail | undefined> {
    const detail = await fetchApplicationMarketDetail(appId, signal)
    return hasPaidEntitlementChanged(application, detail) ? detail : undefined
  }
  function tellBooked(): void {
    forgetOrder(applicationOrderId(appId))
    workspace.markSubscriptionsChanged(appId)
  }
  async function followToTheEnd(): Promise<void> {
    for (let looks = 0; looks < BOOKING_LOOKS && isSameUser(); looks++) {
      const isBooked = await look().catch(() => undefined)
      if (isBooked && isSameUser()) {
        tellBooked()
        toast.success(describePaidSubscription(application))
        return
      }
      await new Promise((resolve) => { setTimeout(resolve, PAYMENT_POLL_INTERVAL_MS) })
    }
  }

  let isPaid = false
  try {
    const detail = await pay<object, ApplicationDetail>({
      payChannel: chosen, channels, onPaidAfterAll: followToTheEnd,
      async createOrder(signal, channel) {
        // The last code may have been paid after it was put away.
        const now = await fetchApplicationMarketDetail(appId, signal).catch(() => undefined)
        if (now?.grantType === 'PAID' && hasPaidEntitlementChanged(application, now)) return { result: now }
        const before = JSON.stringify(readEntitlement(now ?? application))
        const openOrder = await describeOpenOrder(applicationOrderId(appId), signal, before)
        if (openOrder) throw new Error(openOrder)
        const order = await createApplicationSubscribePayOrder(appId, channel, signal)
        // Nobody sees its code any more, and the next account's notes are not the place for it.
        signal.throwIfAborted()
        noteOrder(applicationOrderId(appId), order.outTradeNo, before)
        return { order }
      },
      settle(_order, signal) {
        isPaid = true
        return look(signal)
      },
    })
    tellBooked()
    return detail
  } catch (error) {
    if (isPaid) void followToTheEnd()
    throw error
  }
}
