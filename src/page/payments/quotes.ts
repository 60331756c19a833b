import { readList, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { validAmount } from '../text/amounts.ts'
import type { WalletRequest } from './wallet.ts'

/** What points cost and bring, as the service reckons it before they are paid. Amounts come in figures or as text. */
export interface RechargeQuote extends UnknownRecord {
  amountYuan: unknown
  cashPayableYuan: unknown
  principalPoints: unknown
  estimatedGiftPoints: unknown
  estimatedTotalPoints: unknown
}

/** A package, or a whole amount of yuan. */
export type RechargeSelection = { packageId: unknown } | { amount: unknown }

const AMOUNTS = [
  'amountYuan',
  'principalPoints',
  'estimatedGiftPoints',
  'estimatedTotalPoints',
  'cashPayableYuan',
] as const

const hasAmounts = (quote: UnknownRecord): quote is RechargeQuote =>
  AMOUNTS.every((name) => {
    const text = readText(quote[name])
    return text !== '' && Number.isFinite(Number(text)) && Number(text) >= 0
  })

/** Points are sold for cash alone: the whole price goes through the payment channel. */
export const isFullPriceQuote = ({
  amountYuan,
  cashPayableYuan,
}: Pick<RechargeQuote, 'amountYuan' | 'cashPayableYuan'>): boolean =>
  Number.isFinite(Number(amountYuan)) &&
  Number(amountYuan) > 0 &&
  readText(cashPayableYuan) !== '' &&
  Number(cashPayableYuan) === Number(amountYuan)

/** A quote that the user can rely on. `published`: the rules of the running promotions are known, so its lines must be there. */
export async function previewRecharge(
  request: WalletRequest,
  selection: RechargeSelection,
  published = false,
  expectedAmount: unknown = 'amount' in selection ? selection.amount : undefined,
): Promise<RechargeQuote> {
  const isCustom = 'amount' in selection && selection.amount != null
  if (isCustom && validAmount(selection.amount) === undefined) throw new Error('自定义金额须为整数元')
  const quote = readRecord(await request('/payment-order/preview', { method: 'POST', data: selection }))
  if (!hasAmounts(quote)) throw new Error('购买报价尚未确认，请重新查询')
  if (expectedAmount != null && Number(quote.amountYuan) !== Number(expectedAmount)) {
    throw new Error(
      'packageId' in selection && selection.packageId != null
        ? '积分包价格已更新，请刷新后重新选择'
        : '报价与输入金额不一致，请重新查询',
    )
  }
  if (published && !readList(readRecord(quote.promotion).lines).some((line) => readRecord(line).kind === 'PRINCIPAL'))
    throw new Error('本档的活动明细暂未返回，请重新获取报价')
  if (!isFullPriceQuote(quote)) throw new Error('支付金额与所选金额不一致，请重新查询报价')
  return quote
}
