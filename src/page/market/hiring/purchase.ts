/** Buying an agent: one request, and the certainty that nobody pays twice for it. */
import { readText, type UnknownRecord } from '#shared/values.ts'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { callOff, noteSession } from '../../look/act.ts'
import { closeDialogs } from '../../look/openDialog.ts'
import { toast } from '../../look/toast.ts'
import { payMarketOrder } from '../../payments/marketOrder.ts'
import type { PayChannel } from '../../payments/payments.ts'
import { withPointsOffer } from '../../payments/shortfall.ts'
import { refreshWallet } from '../../payments/wallet.ts'
import { RequestError } from '../../service/envelope.ts'
import { isCashAgentPurchase, resolveMarketAgentId, resolveMarketAgentSource } from '../agentIdentity.ts'
import { buyAgentMarketEntry, fetchAgentMarketDetail, fetchMyBoughtAgentEntries } from '../agentMarketApi.ts'
import type { BoughtAgent } from '../boughtAgents.ts'
import { describeOpenOrder, forgetOrder, noteOrder } from './openOrders.ts'
import { readPriceType } from '../recordUtils.ts'

/** The user has left: what was still to be done for them is not done for the next one. */
export function expectSession(): () => void {
  const isSameUser = noteSession()
  return () => { if (!isSameUser()) throw callOff(new Error('账号已切换')) }
}

async function sendPurchase(item: UnknownRecord, signal?: AbortSignal, payChannel?: PayChannel): Promise<UnknownRecord> {
  const expectSameUser = expectSession()
  const { macAddress } = await expectAnswer(launcher().deviceMacAddress?.(), '当前设备 MAC 地址不可用')
  if (!macAddress) throw new Error('当前设备 MAC 地址不可用')
  // Whoever has closed the code or signed out while the host was looking buys nothing.
  signal?.throwIfAborted()
  expectSameUser()
  const priceType = readPriceType(resolveMarketAgentSource(item).priceType ?? item.priceType)
  return buyAgentMarketEntry({ agentId: resolveMarketAgentId(item), priceType, macAddress, ...(payChannel && { payChannel }) })
}

/** What the purchase brought: where the package lies, and its version. Empty when the answer was lost, but not the agent. */
export async function buyAgent(item: UnknownRecord): Promise<UnknownRecord> {
  const marketAgentId = resolveMarketAgentId(item)
  if (!isCashAgentPurchase(item)) {
    const bought = await withPointsOffer(() => sendPurchase(item).catch((error: unknown) => makeSure(marketAgentId, error)), closeDialogs)
    refreshWallet(true).catch(() => undefined)
    return bought
  }
  const bought = await payMarketOrder(async (signal, payChannel) => {
    // The last code may have been paid after it was put away.
    const openOrder = await describeOpenOrder(marketAgentId, signal)
    if (openOrder) throw new Error(openOrder)
    const order = await sendPurchase(item, signal, payChannel)
    // Nobody sees its code any more, and the next account's notes are not the place for it.
    signal.throwIfAborted()
    noteOrder(marketAgentId, order.outTradeNo)
    return order
  })
  forgetOrder(marketAgentId)
  toast.success('支付成功，正在安装智能体')
  return bought
}

const LOOKS = 3
const BETWEEN_LOOKS_MS = 1500

/**
 * A failed purchase may have gone through: its answer was lost, or the network sent it twice and the second one was refused.
 * What the market tells of the agent counts. A service that did not refuse may still be at it, so it is asked more than once.
 */
async function makeSure(marketAgentId: string, failure: unknown): Promise<UnknownRecord> {
  if (!(failure instanceof RequestError)) throw failure // It was never sent.
  const isRefused = failure.status === undefined ? failure.code !== undefined : failure.status < 500
  const expectSameUser = expectSession()
  for (let look = 1; ; look++) {
    const detail = await fetchAgentMarketDetail(marketAgentId).catch(() => undefined)
    expectSameUser()
    if (detail?.isBuy === true) return {}
    if (isRefused || (detail && look >= LOOKS)) throw failure
    if (look >= LOOKS) throw new Error('暂时无法确认是否已购买，请稍后在购买记录中查看，请勿重复购买')
    await new Promise((resolve) => { setTimeout(resolve, BETWEEN_LOOKS_MS) })
  }
}

/** Nobody buys so many; a list that never ends does not hold anybody up. */
const MOST_PAGES = 100

/** The user's purchase of this agent, the one in force before those that were given back. */
export async function findBoughtRecord(isWanted: (bought: BoughtAgent) => boolean): Promise<BoughtAgent | undefined> {
  let ended: BoughtAgent | undefined
  for (let pageNum = 1; pageNum <= MOST_PAGES; pageNum++) {
    const { records, hasMore } = await fetchMyBoughtAgentEntries({ pageNum, pageSize: 50 })
    const found = records.filter(isWanted)
    const active = found.find((bought) => bought.active)
    if (active) return active
    ended ??= found[0]
    if (!hasMore || records.length === 0) break
  }
  return ended
}

/** Only the purchase may know where the package lies. */
export async function findInstallSource(item: UnknownRecord, hasPackage: boolean): Promise<UnknownRecord> {
  const marketAgentId = resolveMarketAgentId(item)
  return (hasPackage || !marketAgentId ? undefined : await findBoughtRecord((bought) => readText(bought.marketAgentId) === marketAgentId)) ?? item
}
