import { readRecord, readText } from '#shared/values.ts'
import { units } from '../text/amounts.ts'

/** The client sells 积分包 and says 购买, where the service's older texts speak of 充值 and 套餐. In this order: each step reads what the one before it left. */
const REWORDINGS: readonly [RegExp, string][] = [
  [/(?:积分)?(?:充值|直充)(?:积分)?(?:套餐|档位)|积分套餐/g, '积分包'],
  [/(^|选择|返回|原|该)套餐/g, '$1积分包'],
  [/套餐/g, '包'],
  [/(?:积分)?充值本金/g, '基础积分'],
  [/(?:积分)?充值(记录|金额|订单|成功|失败|报价)/g, '购买$1'],
  [/自定义(?:积分)?(?:充值|直充)(?:金额)?/g, '自定义金额'],
  [/(确认|重新)充值/g, '$1购买'],
  [/(?:积分)?(?:充值|直充)(?:积分)?/g, '购买积分'],
]

export const formatPointsPurchaseText = (text: unknown): string =>
  REWORDINGS.reduce((words, [old, now]) => words.replace(old, now), readText(text))

const POOL_LABELS: Record<string, string> = { GIFT: '赠分', PRINCIPAL: '本金', LEGACY: '历史积分', DEBT: '欠额' }

/** Which points something was paid with: "赠分 1.5 · 本金 3" */
export const chargedSources = (pools: unknown): string =>
  Object.entries(readRecord(pools))
    .map(([pool, amount]) => `${POOL_LABELS[pool] ?? pool} ${units(amount)}`)
    .join(' · ') || '—'

const TENDERS: Record<string, string> = { withdrawable_points: '可提现积分', alipay: '支付宝', wechat: '微信' }

/** What a purchase was paid with, from its channel and the breakdown of its price. */
export function tenderLabel(channel: unknown, split?: unknown): string {
  const { cashYuan, withdrawablePointsUsed } = readRecord(split)
  const isWithoutCash = readText(cashYuan) !== '' && Number(cashYuan) === 0 && Number(withdrawablePointsUsed) > 0
  return isWithoutCash ? TENDERS.withdrawable_points! : (TENDERS[readText(channel)] ?? '历史订单')
}
