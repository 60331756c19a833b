/**
 * Agents, applications and requirements for which a code was shown: whoever paid it, and then lost the client or its connection, must not pay again.
 * The service books what is paid a moment later; until then only the order tells.
 */
import { isRecord, readRecord, readText } from '#shared/values.ts'
import { isPaidState, queryPaymentOrder } from '../../payments/orders.ts'
import { resolveAccountId } from '../../session/accountId.ts'
import { useUserStore } from '../../session/user.ts'

const KEPT_MS = 24 * 3_600_000
const storageKey = () => `quelvar:agent-orders:${resolveAccountId(useUserStore())}`

/** `before` tells how things stood, for what can be paid for again and again. */
type Orders = Record<string, { outTradeNo: string; at: number; before?: string }>

function readOrders(): Orders {
  try {
    const stored = Object.entries(readRecord(JSON.parse(localStorage.getItem(storageKey()) ?? '{}')))
    return Object.fromEntries(stored.filter(([, order]) => isRecord(order) && Date.now() - Number(order.at) < KEPT_MS)) as Orders
  } catch {
    return {}
  }
}
function writeOrders(orders: Orders): void {
  try {
    if (Object.keys(orders).length > 0) localStorage.setItem(storageKey(), JSON.stringify(orders))
    else localStorage.removeItem(storageKey())
  } catch {
    // The detail itself tells once the purchase is booked.
  }
}

export function noteOrder(id: string, outTradeNo: unknown, before = ''): void {
  // Without a number there was no code to pay, and nobody could ever tell how it ended.
  if (readText(outTradeNo)) writeOrders({ ...readOrders(), [id]: { outTradeNo: readText(outTradeNo), at: Date.now(), before } })
}

export function forgetOrder(id: string): void {
  const { [id]: settled, ...others } = readOrders()
  if (settled) writeOrders(others)
}

/** Why it cannot be paid for now, though the last payment has brought nothing yet; empty when nothing stands in the way. */
export async function describeOpenOrder(id: string, signal?: AbortSignal, now = ''): Promise<string> {
  const order = readOrders()[id]
  if (!order || (order.before ?? '') !== now) return ''
  const { querySuccess, tradeState } = await queryPaymentOrder(order.outTradeNo, signal).catch(() => ({ querySuccess: false, tradeState: undefined }))
  if (querySuccess === false) return '暂时无法确认上次的支付结果，请勿重复支付'
  if (tradeState === 'CLOSED' || tradeState === 'REFUND') forgetOrder(id)
  return isPaidState(tradeState) ? '支付已成功，业务数据仍在同步，请勿重复支付' : ''
}
