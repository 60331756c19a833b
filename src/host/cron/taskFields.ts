import type { NotificationChannel, NotificationOption, ScheduleInput, TaskRequest } from '#bridge/cron.ts'
import {
  isCompletedOnce,
  LONGEST_TASK_INTERVAL,
  LONGEST_TASK_MESSAGE,
  LONGEST_TASK_NAME,
  type CronJob,
  type CronSchedule,
} from '#shared/cron/records.ts'
import { readRecord } from '#shared/values.ts'
import { textOf } from '../config/values.ts'

/** What the gateway's scheduler is given for a task. Nothing here asks anybody: the rules take values and give values, or fail with a sentence for the user. */

const MAX_CRON_JOB_ID_LENGTH = 256
const DEFAULT_CRON_RUN_LIMIT = 50
export const MAX_CRON_RUN_LIMIT = 100
export const CRON_TIME_ZONE = 'Asia/Shanghai'
const CRON_ZONE_OFFSET_MS = 8 * 3_600_000

const MOBILE_CHANNELS = [
  { value: 'weixin', label: '微信', channel: 'diriduzu-weixin' },
  { value: 'feishu', label: '飞书', channel: 'feishu' },
] as const satisfies readonly { value: NotificationChannel; label: string; channel: string }[]

export function normalizeCronJobId(value: unknown): string {
  const id = textOf(value)
  if (id === '') throw new Error('缺少定时任务 ID')
  // eslint-disable-next-line no-control-regex
  if (id.length > MAX_CRON_JOB_ID_LENGTH || /[\u0000-\u001f\u007f]/.test(id)) throw new Error('定时任务 ID 无效')
  return id
}

export function normalizeCronRunLimit(value: unknown = DEFAULT_CRON_RUN_LIMIT): number {
  const limit = Number.parseInt(textOf(value), 10)
  return limit > 0 ? Math.min(limit, MAX_CRON_RUN_LIMIT) : DEFAULT_CRON_RUN_LIMIT
}

const CLOCK = '(?:[01]\\d|2[0-3]):[0-5]\\d'
const DAILY = new RegExp(`^${CLOCK}$`)
const ONCE = new RegExp(`^\\d{4}-\\d{2}-\\d{2}T${CLOCK}$`)
const UNITS = new Map([
  ['minutes', 60_000],
  ['hours', 3_600_000],
])

export function normalizeCronScheduleInput(input: unknown, now = Date.now()): CronSchedule {
  const { type, time, amount, unit, at } = readRecord(input) as Partial<
    Record<'type' | 'time' | 'amount' | 'unit' | 'at', unknown>
  >
  switch (type as ScheduleInput['type'] | undefined) {
    case 'daily': {
      if (!DAILY.test(String(time ?? ''))) throw new Error('请选择每天执行的时分')
      const [hour, minute] = String(time).split(':').map(Number)
      // Without a stagger of 0 the gateway spreads what falls on the full hour over several minutes.
      return { kind: 'cron', expr: `${minute} ${hour} * * *`, tz: CRON_TIME_ZONE, staggerMs: 0 }
    }
    case 'interval': {
      const count = Number(amount)
      if (!Number.isSafeInteger(count) || count < 1 || count > LONGEST_TASK_INTERVAL)
        throw new Error(`执行间隔需为 1 到 ${LONGEST_TASK_INTERVAL} 的整数`)
      const unitMs = UNITS.get(String(unit))
      if (unitMs === undefined) throw new Error('执行间隔单位无效')
      return { kind: 'every', everyMs: count * unitMs, anchorMs: now }
    }
    case 'once': {
      const text = String(at ?? '')
      if (!ONCE.test(text)) throw new Error('请选择单次执行的日期和时分')
      const instant = Date.parse(`${text}:00+08:00`)
      // Written back, because February 30 would quietly become a day in March.
      if (Number.isNaN(instant) || !new Date(instant + CRON_ZONE_OFFSET_MS).toISOString().startsWith(text))
        throw new Error('单次执行日期无效')
      if (instant <= now) throw new Error('单次执行时间必须晚于当前时间')
      return { kind: 'at', at: new Date(instant).toISOString() }
    }
    default:
      throw new Error('请选择执行时间类型')
  }
}

/** What an edit changes of when a task runs; none for a plan that stays. */
export function changeCronPlan(job: CronJob, input: unknown, now = Date.now()): Pick<CronJob, 'schedule' | 'enabled'> {
  if (input === undefined) return {}
  const schedule = normalizeCronScheduleInput(input, now)
  // The same interval keeps its anchor, so that an edited text does not move the next run.
  if (schedule.kind === 'every' && job.schedule?.kind === 'every' && schedule.everyMs === job.schedule.everyMs)
    return {}
  // The scheduler has switched off what is done, not its owner: with another time it runs again.
  return { schedule, ...(isCompletedOnce(job) && { enabled: true }) }
}

/** How one messaging channel of an agent stands. */
export type ChannelReach = {
  boundToCurrentAgent?: boolean
  boundAgentId?: string
  configured?: boolean
  paired?: boolean
  accountId?: string
  enabled?: boolean
  pluginEnabled?: boolean
}
export type NotificationOptionWithDelivery = NotificationOption & { delivery?: NonNullable<CronJob['delivery']> }

/** Why an agent can tell nobody over a channel; empty when it can. */
function findObstacle(
  reach: ChannelReach,
  { agentId, label, users, recipient }: { agentId: string; label: string; users: number; recipient?: string },
): string {
  const isBound = reach.boundToCurrentAgent === true && reach.boundAgentId === agentId
  if (!isBound || !reach.configured || !reach.paired || !reach.accountId) return `尚未关联${label}`
  if (reach.enabled !== true || reach.pluginEnabled !== true) return `${label}通道未启用，请重新关联手机`
  if (recipient !== undefined) return ''
  return users > 1
    ? `${label}关联了多个接收人，请重新关联手机以确认通知接收人`
    : `请先在${label}中向助手发送一条消息，完成关联`
}

type Reaches = {
  agentId: string
  overview: Record<NotificationChannel, ChannelReach>
  /** Who may write to the agent's bot. */
  recipients: Record<NotificationChannel, readonly string[]>
  /** The Weixin user who bound the bot. */
  weixinUserId: string
}

export function buildCronNotificationOptions({
  agentId,
  overview,
  recipients,
  weixinUserId,
}: Reaches): NotificationOptionWithDelivery[] {
  return MOBILE_CHANNELS.map(({ value, label, channel }) => {
    const reach = overview[value]
    const users = [...new Set(recipients[value].map(textOf))].filter((id) => id !== '' && id !== '*')
    const [only] = users.length === 1 ? users : []
    const recipient = value === 'weixin' && weixinUserId !== '' ? users.find((id) => id === weixinUserId) : only
    const reason = findObstacle(reach, { agentId, label, users: users.length, recipient })
    if (reason !== '' || recipient === undefined) return { value, label, available: false, reason }
    const to = value === 'feishu' ? `user:${recipient.replace(/^user:/, '')}` : recipient
    return {
      value,
      label,
      available: true,
      reason: '',
      delivery: { mode: 'announce', channel, accountId: reach.accountId, to, bestEffort: false },
    }
  })
}

/**
 * A bot that is bound anew has another account, or knows its people by other ids. What a task told whoever had it goes to
 * whoever has it now. `mayWrite` are the people of the task's account; what others than this client set up stays as it is.
 */
export function renewCronDelivery(
  { delivery }: CronJob,
  mayWrite: readonly string[],
  options: readonly NotificationOptionWithDelivery[],
): CronJob['delivery'] {
  const to = textOf(delivery?.to)
  const isOurs =
    delivery?.mode === 'announce' &&
    delivery.bestEffort === false &&
    (delivery.channel !== 'feishu' || to.startsWith('user:'))
  const current = options.find((option) => option.delivery?.channel === delivery?.channel)?.delivery
  // A bot that was exchanged still names the person before, but it is silent.
  const mayHear =
    current?.accountId === delivery?.accountId &&
    mayWrite.some((id) => id === '*' || id.replace(/^user:/, '') === to.replace(/^user:/, ''))
  return isOurs && !mayHear ? current : undefined
}

export type TaskAgent = { id: string; displayName?: string; name?: string }
export type TaskDependencies = {
  loadAgents(): Promise<readonly TaskAgent[]>
  loadNotificationOptions(agentId: string): Promise<NotificationOptionWithDelivery[]> | NotificationOptionWithDelivery[]
}

const isWithin = (text: string, most: number) => text !== '' && text.length <= most

/** The fields that every save writes anew. The checks stand in the order of the form, so the user hears of the first fault. */
export async function buildScheduledTaskFields(
  request: TaskRequest,
  { loadAgents, loadNotificationOptions }: TaskDependencies,
) {
  const { notification = '' } = request
  const [name, message, agentId] = [request.name, request.message, request.agentId].map(textOf) as [
    string,
    string,
    string,
  ]
  if (!isWithin(name, LONGEST_TASK_NAME)) throw new Error(`请填写 1 到 ${LONGEST_TASK_NAME} 字的任务名称`)
  if (!isWithin(message, LONGEST_TASK_MESSAGE)) throw new Error(`请填写 1 到 ${LONGEST_TASK_MESSAGE} 字的任务指令`)
  if (agentId === '') throw new Error('请选择执行助手')
  const isKnownChannel = notification === '' || MOBILE_CHANNELS.some(({ value }) => value === notification)
  if ('notifications' in request || !isKnownChannel) throw new Error('手机通知通道无效，请选择一个通知渠道')
  const agent = (await loadAgents()).find(({ id }) => id === agentId)
  if (!agent) throw new Error('执行助手已不存在，请重新选择')
  const fields = { name, agentId, payload: { kind: 'agentTurn', message } }
  if (notification === '') return { ...fields, delivery: { mode: 'none' } }
  const option = (await loadNotificationOptions(agentId)).find(({ value }) => value === notification)
  if (!option?.available || !option.delivery) {
    throw new Error(
      `${option?.reason || '手机通知不可用'}。请先去${agent.displayName || agent.name || agent.id}助手顶部操作栏选择“关联手机”`,
    )
  }
  return { ...fields, delivery: option.delivery }
}
