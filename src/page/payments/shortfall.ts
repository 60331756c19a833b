import { readRecord, readText } from '#shared/values.ts'
import { pageRouter } from '../launcher/pageRouter.ts'
import { callOff } from '../look/act.ts'
import { askToConfirm } from '../look/confirm.ts'
import { units } from '../text/amounts.ts'

/** What the user hears when they have too few points for a purchase; undefined for any other failure. */
export function readPointsShortfall(error: unknown): string | undefined {
  const { errorCode, shortfallPoints } = readRecord((error as { data?: unknown } | null | undefined)?.data)
  if (errorCode !== 'INSUFFICIENT_PURCHASE_POINTS') return undefined
  return readText(shortfallPoints) ? `还差 ${units(shortfallPoints)} 积分` : '可用于购买的积分不足'
}

/**
 * Runs something that is paid with points. Who has too few is offered the way to more; the act that this belongs to then says nothing further.
 * `leave` takes off the screen what would stand over the place where points are sold.
 */
export async function withPointsOffer<Result>(
  buy: () => Promise<Result>,
  leave: () => void = () => undefined,
): Promise<Result> {
  try {
    return await buy()
  } catch (error) {
    const text = readPointsShortfall(error)
    if (text === undefined) throw error
    if (await askToConfirm({ title: '积分不足', text, confirmText: '买积分', cancelText: '返回' })) {
      leave()
      await pageRouter().push('/dashboard/billing')
    }
    throw callOff(error as Error)
  }
}
