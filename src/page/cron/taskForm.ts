import type { ScheduleInput } from '#bridge/cron.ts'
import type { CronJob, CronSchedule } from '#shared/cron/records.ts'
import { formatBeijingDateTime, parseBeijingTime } from '../text/times.ts'
import { twoDigit } from './display.ts'

/** Between a job of the scheduler and what the form shows of it. */

export type ScheduleFields = {
  /** "preserve": a plan that the form has no fields for, and keeps as it is. */
  scheduleType: ScheduleInput['type'] | 'preserve'
  dailyTime: string
  intervalAmount: number
  intervalUnit: 'minutes' | 'hours'
  /** Beijing time */
  onceAt: string
}
export type TaskForm = ScheduleFields & {
  name: string
  message: string
  agentId: string
  /** "unsupported": a notification that the form cannot show. */
  notification: '' | 'weixin' | 'feishu' | 'unsupported'
}

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAILY = /^(?:0\s+)?(\d{1,2})\s+(\d{1,2})\s+\*\s+\*\s+\*$/

const toFormTime = (instant: number) => formatBeijingDateTime(new Date(instant).toISOString()).replace(' ', 'T')

export const createTaskForm = (now = Date.now()): TaskForm => ({
  name: '', message: '', agentId: '', scheduleType: 'daily', dailyTime: '09:00', intervalAmount: 1, intervalUnit: 'minutes', onceAt: toFormTime(now + MINUTE), notification: '',
})

export function cronScheduleToForm(schedule: CronSchedule | undefined): Partial<ScheduleFields> {
  const instant = schedule?.kind === 'at' ? Date.parse(schedule.at ?? '') : Number.NaN
  if (!Number.isNaN(instant)) return { scheduleType: 'once', onceAt: toFormTime(instant) }
  const everyMs = Number(schedule?.kind === 'every' ? schedule.everyMs : Number.NaN)
  if (Number.isSafeInteger(everyMs) && everyMs > 0) {
    const [unitMs, intervalUnit] = everyMs % HOUR === 0 ? [HOUR, 'hours'] as const : [MINUTE, 'minutes'] as const
    const intervalAmount = everyMs / unitMs
    if (Number.isInteger(intervalAmount) && intervalAmount <= 999_999) return { scheduleType: 'interval', intervalAmount, intervalUnit }
  }
  const [, minute, hour] = (schedule?.kind === 'cron' && schedule.tz === 'Asia/Shanghai' && DAILY.exec((schedule.expr ?? '').trim())) || []
  if (minute !== undefined && Number(minute) < 60 && Number(hour) < 24) return { scheduleType: 'daily', dailyTime: `${twoDigit(hour)}:${twoDigit(minute)}` }
  return { scheduleType: 'preserve' }
}

export function taskFormSchedule(form: ScheduleFields): ScheduleInput | undefined {
  switch (form.scheduleType) {
    case 'daily': return { type: 'daily', time: form.dailyTime }
    case 'interval': return { type: 'interval', amount: form.intervalAmount, unit: form.intervalUnit }
    case 'once': return { type: 'once', at: form.onceAt }
    default: return undefined
  }
}

function readNotification({ delivery }: CronJob): TaskForm['notification'] {
  if (delivery?.mode === 'webhook') return 'unsupported'
  if (delivery?.mode !== 'announce') return ''
  return delivery.channel === 'diriduzu-weixin' ? 'weixin' : delivery.channel === 'feishu' ? 'feishu' : 'unsupported'
}

export const readTaskForm = (job: CronJob, defaultAgentId: string): TaskForm => ({
  ...createTaskForm(),
  name: job.name ?? '', message: job.payload?.message ?? '', agentId: job.agentId || defaultAgentId,
  ...cronScheduleToForm(job.schedule),
  notification: readNotification(job),
})

export const isLaterThanNow = (onceAt: string): boolean => parseBeijingTime(onceAt) > Date.now()
