/** What a creator has earned, read from the service's records. Cash is in yuan and stays the text that it came as. */
import { isRecord, readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { addAmounts } from '../text/amounts.ts'

const INCOME_STAT_FIELDS = {
  total: ['totalIncome', 'cumulativeIncome', 'totalAmount', 'incomeTotal', 'totalBeans'],
  pending: ['pendingCash', 'pendingIncome', 'pendingAmount', 'pendingCreatorShare', 'pendingBeans'],
  withdrawable: [
    'withdrawableCash',
    'withdrawableIncome',
    'withdrawableAmount',
    'availableIncome',
    'availableAmount',
    'availableBalance',
    'withdrawableBeans',
  ],
  arrived: ['settledIncome', 'settledAmount', 'arrivedIncome', 'receivedIncome', 'paidIncome', 'settledBeans'],
}

/** The first of the group that holds a figure. */
const pickIncomeValue = (record: UnknownRecord, group: keyof typeof INCOME_STAT_FIELDS): string | undefined =>
  INCOME_STAT_FIELDS[group]
    .map((field) => readText(record[field]))
    .find((text) => text !== '' && Number.isFinite(Number(text)))

export interface IncomeStats {
  quelSettled: string
  quelPending: string
  quelWithdrawable: string
  pointsSettled: unknown
  pointsPending: unknown
}

export function readIncomeStats(answer: unknown): IncomeStats {
  const record = readRecord(answer)
  const arrived = pickIncomeValue(record, 'arrived') ?? '0'
  const withdrawable = pickIncomeValue(record, 'withdrawable')
  return {
    quelSettled: pickIncomeValue(record, 'total') ?? String(addAmounts(arrived, withdrawable ?? '0')),
    quelPending: pickIncomeValue(record, 'pending') ?? '0',
    quelWithdrawable: withdrawable ?? arrived,
    pointsSettled: record.settledPoints ?? '0',
    pointsPending: record.pendingPoints ?? '0',
  }
}

const figure = new Intl.NumberFormat('zh-CN', { maximumFractionDigits: 3 })
/** "18,406.5"; what is no figure stays as it came. */
export function formatFigure(value: unknown): string {
  const text = readText(value)
  return text !== '' && Number.isFinite(Number(text)) ? figure.format(text as `${number}`) : text
}

const STATUS: Record<number, { label: string; tone: 'primary' | 'warning' | 'success' | 'info' }> = {
  0: { label: '待支付', tone: 'primary' },
  1: { label: '已支付', tone: 'warning' },
  2: { label: '已分账确权', tone: 'success' },
  3: { label: '退款中', tone: 'warning' },
  4: { label: '已退款', tone: 'info' },
  5: { label: '已取消', tone: 'info' },
}

export interface CashReward {
  id: string
  orderId: string
  agentName: string
  buyerNickname: string
  amount: string
  isLoss: boolean
  status: (typeof STATUS)[number]
  createTime: string
}

function normalizeCashReward(record: UnknownRecord, at: number, pageNum: number): CashReward {
  const known = (...values: unknown[]) =>
    values.map((value) => (value === 0 ? '' : readText(value))).find(Boolean) ?? ''
  const share = record.creatorShare ?? record.amount ?? 0
  const { label, tone } = STATUS[Number(readText(record.status) || Number.NaN)] ?? {
    label: '未知',
    tone: 'info' as const,
  }
  return {
    id: known(record.orderId, record.id) || `cash-reward-${pageNum}-${at}`,
    orderId: known(record.orderId, record.id),
    agentName: readText(record.agentName),
    buyerNickname: readText(record.buyerNickname),
    amount: `${readNumber(share) > 0 ? '+' : ''}${formatFigure(share)}`.replace(/^-/, '−'),
    isLoss: readNumber(share) < 0,
    status: { label: readText(record.statusDesc) || label, tone },
    createTime: known(record.createTime, record.createdAt),
  }
}

export const normalizeCashRewardRows = (records: unknown, pageNum: number): CashReward[] =>
  (Array.isArray(records) ? records.filter(isRecord) : []).map((record, at) => normalizeCashReward(record, at, pageNum))
