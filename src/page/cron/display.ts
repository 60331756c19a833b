import type { AgentRecord } from '#bridge/agents.ts'
import {
  isCompletedOnce,
  resolveCronRunStatus,
  type CronJob,
  type CronRun,
  type CronRunStatus,
  type CronSchedule,
} from '#shared/cron/records.ts'
import { cutText, readRecord, readText } from '#shared/values.ts'
import { resolveAgentName } from '../agents/agentFace.ts'
import { readBeijingFields } from '../text/times.ts'

/** How jobs and runs of the scheduler are told. Every clock is Beijing's; nothing here fails, whatever the gateway sent. */

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

function toFiniteNumber(value: unknown): number | undefined {
  const isReadable = value === null || ['number', 'string', 'boolean'].includes(typeof value)
  const number = isReadable ? Number(value) : Number.NaN
  return Number.isFinite(number) ? number : undefined
}

function firstFiniteNumber(...values: unknown[]): number | undefined {
  const number = values.map(toFiniteNumber).find((found) => found !== undefined)
  return number === undefined ? undefined : Math.max(0, number)
}

function normalizeTimestamp(value: unknown): number | undefined {
  if (value instanceof Date) return value.getTime()
  const number = typeof value === 'string' && value.trim() === '' ? undefined : toFiniteNumber(value)
  if (number !== undefined && number > 0) return number
  const instant = typeof value === 'string' && /^\s*\d{4}-\d{2}-\d{2}T/.test(value) ? Date.parse(value) : Number.NaN
  return Number.isNaN(instant) ? undefined : instant
}

export function formatDateTime(value: unknown, isFull = false): string {
  const time = normalizeTimestamp(value)
  if (time === undefined || Number.isNaN(new Date(time).getTime())) return '—'
  const { year, month, day, hour, minute, second } = readBeijingFields(time)
  return isFull ? `${year}/${month}/${day} ${hour}:${minute}:${second}` : `${month}/${day} ${hour}:${minute}`
}

const UNITS = [
  [DAY, '天'],
  [HOUR, '小时'],
  [MINUTE, '分钟'],
  [SECOND, '秒'],
] as const

export function formatRelativeTime(value: unknown, now = Date.now()): string {
  const time = normalizeTimestamp(value)
  if (time === undefined) return '—'
  const delta = time - now
  const distance = Math.abs(delta)
  if (distance < MINUTE) return delta >= 0 ? '即将执行' : '刚刚'
  const [unit, name] = UNITS.find(([size]) => distance >= size)!
  return `${Math.max(1, Math.round(distance / unit))}${name}${delta >= 0 ? '后' : '前'}`
}

export function formatDuration(value: unknown): string {
  const duration = toFiniteNumber(value)
  if (duration === undefined || duration < 0) return '—'
  if (duration < SECOND) return '<1 秒'
  if (duration < MINUTE) return `${Math.round(duration / SECOND)} 秒`
  const [unit, part, names] =
    duration < HOUR
      ? ([MINUTE, SECOND, ['分', '秒', '分钟']] as const)
      : ([HOUR, MINUTE, ['小时', '分', '小时']] as const)
  // Rounded first: 59.6 s beside a whole minute are the next minute, not "60 秒".
  const parts = Math.round(duration / part)
  const [whole, rest] = [Math.floor(parts / (unit / part)), parts % (unit / part)]
  return rest > 0 ? `${whole} ${names[0]} ${rest} ${names[1]}` : `${whole} ${names[2]}`
}

export function formatInterval(value: unknown): string {
  const interval = toFiniteNumber(value) ?? 0
  if (interval <= 0) return '未知间隔'
  const [unit, name] = UNITS.find(([size]) => interval % size === 0) ?? [1, '毫秒']
  return `${Math.round(interval / unit)} ${name}`
}

export function twoDigit(value: unknown): string {
  const number = Number.parseInt(String(value ?? ''), 10)
  return Number.isNaN(number) ? '' : String(number).padStart(2, '0')
}

const WEEKDAY_LABELS = ['周日', '周一', '周二', '周三', '周四', '周五', '周六', '周日']
const isDigits = (field: string) => /^\d+$/.test(field)
const stepOf = (field: string) => /^\*\/(\d+)$/.exec(field)?.[1]
const areAll = (fields: readonly string[]) => fields.every((field) => field === '*')

/** The wordings of everyday plans; empty for every other expression. */
export function describeCommonCron(expression: string): string {
  const fields = expression.trim().split(/\s+/)
  if (fields.length === 6) {
    const [second = '', ...rest] = fields
    const step = stepOf(second)
    if (areAll(rest) && (second === '*' || step)) return step ? `每 ${Number(step)} 秒` : '每秒'
    return second === '0' ? describeCommonCron(rest.join(' ')) : ''
  }
  const [minute = '', hour = '', day = '', month = '', weekday = ''] = fields
  if (fields.length !== 5) return ''
  const step = stepOf(minute)
  if (areAll(fields.slice(1)) && (minute === '*' || step)) return step ? `每 ${Number(step)} 分钟` : '每分钟'
  if (!isDigits(minute) || !isDigits(hour) || month !== '*') return ''
  const time = `${twoDigit(hour)}:${twoDigit(minute)}`
  if (isDigits(day) && weekday === '*') return `每月 ${Number(day)} 日 ${time}`
  if (day !== '*') return ''
  if (weekday === '*') return `每天 ${time}`
  if (weekday === '1-5') return `工作日 ${time}`
  return /^[0-7]$/.test(weekday) ? `每${WEEKDAY_LABELS[Number(weekday)]} ${time}` : ''
}

export function formatCronSchedule(schedule: CronSchedule | undefined): string {
  switch (schedule?.kind) {
    case 'at':
      return `单次 · ${formatDateTime(schedule.at, true)}`
    case 'every':
      return `每 ${formatInterval(schedule.everyMs)}`
    case 'cron': {
      const expression = readText(schedule.expr)
      const plan = describeCommonCron(expression) || (expression ? `Cron · ${expression}` : 'Cron 计划')
      return schedule.tz ? `${plan} · ${schedule.tz}` : plan
    }
    default:
      return '未识别的计划'
  }
}

export type CronJobStatus = 'disabled' | 'running' | 'ok' | 'error' | 'skipped' | 'idle'
const JOB_LABELS: Record<CronJobStatus, string> = {
  disabled: '已禁用',
  running: '运行中',
  ok: '成功',
  error: '失败',
  skipped: '已跳过',
  idle: '等待运行',
}
const RUN_LABELS: Record<CronRunStatus, string> = { ok: '成功', error: '失败', skipped: '已跳过', unknown: '未知' }

export function resolveCronJobStatus({ enabled, state, status }: CronJob): CronJobStatus {
  if (enabled === false) return 'disabled'
  if (normalizeTimestamp(state?.runningAtMs)) return 'running'
  const last = [status, state?.lastRunStatus, state?.lastStatus].map(readText).find(Boolean)?.toLowerCase()
  return last === 'ok' || last === 'error' || last === 'skipped' ? last : 'idle'
}

export const jobStatusLabel = (job: CronJob): string =>
  isCompletedOnce(job) ? '已完成' : JOB_LABELS[resolveCronJobStatus(job)]
export const runStatusLabel = (run: CronRun): string => RUN_LABELS[resolveCronRunStatus(run)]

const PREVIEW_LENGTH = 120

export function resolveCronTaskPreview({ payload, description }: CronJob): string {
  const text = (String(payload?.message || payload?.text || '').trim() || String(description ?? '').trim()).replace(
    /\s+/g,
    ' ',
  )
  if (text === '') return '未提供任务说明'
  return text.length > PREVIEW_LENGTH ? `${cutText(text, PREVIEW_LENGTH)}…` : text
}

export function resolveCronUsage({ usage }: CronRun) {
  const { input_tokens, inputTokens, input, prompt_tokens, output_tokens, outputTokens, output, completion_tokens } =
    readRecord(usage)
  const [inputCount, outputCount] = [
    firstFiniteNumber(input_tokens, inputTokens, input, prompt_tokens),
    firstFiniteNumber(output_tokens, outputTokens, output, completion_tokens),
  ]
  return {
    input: inputCount ?? 0,
    output: outputCount ?? 0,
    isReported: inputCount !== undefined || outputCount !== undefined,
  }
}

export function formatTokenCount(value: unknown, fallback = '—'): string {
  const count = toFiniteNumber(value)
  return count === undefined ? fallback : Math.max(0, Math.round(count)).toLocaleString('en-US')
}

export function summarizeCronRuns(runs: readonly CronRun[]) {
  const successfulRuns = runs.filter((run) => resolveCronRunStatus(run) === 'ok').length
  return {
    totalRuns: runs.length,
    successfulRuns,
    successRate: runs.length > 0 ? Math.round((successfulRuns / runs.length) * 100) : 0,
  }
}

export function formatCronDeliveryStatus({ deliveryStatus, delivered, deliveryError }: CronRun): string {
  if (deliveryStatus === 'not-requested') return '未开启通知'
  if (delivered === true || deliveryStatus === 'delivered') return '已送达'
  return deliveryStatus === 'not-delivered' || deliveryError ? '未送达' : '未记录'
}

/** Who does a task. The id of an agent that is gone says nothing to people, and neither does one whose name isn't read yet. */
export function describeTaskAgent({ agentId }: CronJob, agents: readonly AgentRecord[]): string {
  if (!agentId) return '默认助手'
  const agent = agents.find(({ id }) => id === agentId)
  if (agent) return `助手：${resolveAgentName(agent)}`
  return agents.length > 0 ? '原助手已不存在' : ''
}

const SESSION_LABELS = new Map([
  ['main', '主会话'],
  ['isolated', '独立会话'],
  ['current', '当前会话'],
])
export function formatSessionTarget(value: unknown): string {
  const target = readText(value)
  return SESSION_LABELS.get(target) ?? (target.startsWith('session:') ? '指定会话' : '默认会话')
}

/** Empty for a task that tells nobody. */
export function formatNotification({ delivery }: CronJob): string {
  if (delivery?.mode !== 'announce') return ''
  return delivery.channel === 'diriduzu-weixin' ? '微信通知' : delivery.channel === 'feishu' ? '飞书通知' : '消息通知'
}

export function describeScheduler(
  scheduler: { enabled?: boolean } | undefined,
  error: string,
): { label: string; tone: 'success' | 'warning' | 'neutral' } {
  if (scheduler?.enabled === true) return { label: '运行中', tone: 'success' }
  if (scheduler?.enabled === false) return { label: '未启用', tone: 'warning' }
  return { label: error ? '状态未知' : '检测中', tone: 'neutral' }
}
