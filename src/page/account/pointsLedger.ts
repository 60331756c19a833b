import { isRecord, readList, readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { chargedSources, formatPointsPurchaseText } from '../payments/purchaseText.ts'
import { formatPointsAmount } from '../text/amounts.ts'
import { formatBalanceAfterPointsDisplay } from '../text/points.ts'
import { formatBeijingDateTime } from '../text/times.ts'

/** How each change of the account's points is told. */

const NONE = '--'
const DAY_MS = 86_400_000
const DAYS_BACK = 29
export const LEDGER_PAGE_SIZE = 10

const BIZ_TYPE_LABEL_MAP: Record<string, string> = {
  INVITED_REGISTER_REWARD: '受邀注册奖励', INVITE_REWARD: '邀请成功奖励', DAILY_CHECK_IN_REWARD: '每日签到奖励', REGISTER_REWARD: '注册奖励',
  LLM_CONSUME: 'LLM消费', AGENT_BUY: 'Agent 购买积分支付', AGENT_SALE_REWARD: 'Agent 销售收入', AGENT_BUY_REFUND: 'Agent 购买退款返还',
  DEMAND_PUBLISH_HOLD: '需求发布冻结赏金', DEMAND_REWARD: '需求市场中标赏金', DEMAND_REFUND: '需求市场取消返还',
  INVITE_RECHARGE: '购买积分到账', POINT_GIFT: '积分礼包', POINT_EXPIRE: '活动积分过期', REGISTER_REWARD_EXPIRE: '注册积分过期',
  INVITED_REGISTER_REWARD_EXPIRE: '受邀注册积分过期', INVITE_REWARD_EXPIRE: '邀请积分过期', DAILY_CHECK_IN_REWARD_EXPIRE: '签到积分过期', POINT_GIFT_EXPIRE: '积分礼包过期',
}
/** Gifts can be small parts of a point. Compared with the code as the service writes it. */
const GIFT_TYPES: unknown[] = ['POINT_GIFT', 'POINT_GIFT_EXPIRE']

/** Today in Beijing and the 29 days before it. */
export function ledgerDates(now = Date.now()): { startDate: string; endDate: string } {
  const dateOf = (instant: number) => formatBeijingDateTime(new Date(instant).toISOString(), { withTime: false })
  return { startDate: dateOf(now - DAYS_BACK * DAY_MS), endDate: dateOf(now) }
}

/** Older answers write their fields in snake case. */
function readField(record: UnknownRecord, name: string): unknown {
  const older = name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
  return [record[name], record[older]].find((value) => value != null && value !== '')
}

function readTokens(value: unknown): number | undefined {
  const count = value === undefined ? Number.NaN : Number(value)
  return Number.isFinite(count) && count >= 0 ? Math.round(count) : undefined
}
const tokenText = (count: number | undefined): string => count?.toLocaleString('en-US') ?? NONE

function bizTypeText(record: UnknownRecord): string {
  const told = readText(readField(record, 'bizTypeText'))
  if (told) return formatPointsPurchaseText(told)
  const code = readText(record.bizType)
  return BIZ_TYPE_LABEL_MAP[code.toUpperCase()] ?? (code ? String(record.bizType) : NONE)
}

function changeText({ changePoints, bizType }: UnknownRecord): string {
  const change = Number(changePoints ?? 0)
  if (!Number.isFinite(change)) return NONE
  // "1e3" has no digits of its own to round.
  const written = /e/i.test(String(changePoints)) ? change.toLocaleString('en-US', { useGrouping: false, maximumFractionDigits: 20 }) : changePoints
  return `${change > 0 ? '+' : ''}${formatPointsAmount(written, { maxFractionDigits: GIFT_TYPES.includes(bizType) ? 6 : 2 })}`
}

/** The service adds how it reached the provider; that is for nobody. */
const remarkText = (remark: string): string => (/^模型调用消费[,，]\s*provider=/.test(remark) ? '模型调用消费' : formatPointsPurchaseText(remark) || NONE)

export type LedgerRow = ReturnType<typeof readLedgerRow>
function readLedgerRow(record: UnknownRecord) {
  const [uncached, cached, output, told] = ['uncachedPromptTokens', 'cachedPromptTokens', 'completionTokens', 'totalTokens'].map((name) => readTokens(readField(record, name)))
  const parts = [uncached, cached, output].filter((count) => count !== undefined)
  const total = told ?? (parts.length ? parts.reduce((sum, count) => sum + count, 0) : undefined)
  const flow = readText(record.pointFlow).toUpperCase()
  return {
    bizType: bizTypeText(record),
    change: changeText(record),
    tone: ({ IN: 'is-income', OUT: 'is-spending' })[flow] ?? '',
    sources: chargedSources(record.chargedByPool),
    balance: formatBalanceAfterPointsDisplay(readField(record, 'balanceAfterPoints')),
    model: readText(record.modelName),
    remark: remarkText(readText(record.remark)),
    uncached: tokenText(uncached), cached: tokenText(cached), output: tokenText(output), total: tokenText(total),
    time: formatBeijingDateTime(record.createTime, { withSeconds: true }) || '—',
  }
}

export function readLedgerPage(answer: unknown, asked: number) {
  const { records, pageNum, pageSize, total } = readRecord(answer)
  return {
    records: readList(records).filter(isRecord).map(readLedgerRow), pageNum: readNumber(pageNum) || asked, pageSize: readNumber(pageSize) || LEDGER_PAGE_SIZE, total: readNumber(total), hasMore: false,
  }
}
