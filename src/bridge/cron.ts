import type { CronJob } from '#shared/cron/records.ts'
import { request, type Answer } from './table.ts'

/** When a task shall run, as the user says it; all times are Beijing's. */
export type ScheduleInput =
  | { type: 'daily'; /** "HH:mm" */ time: string }
  | { type: 'interval'; amount: number; unit: 'minutes' | 'hours' }
  | { type: 'once'; /** "YYYY-MM-DDTHH:mm" */ at: string }

export type NotificationChannel = 'weixin' | 'feishu'
export type NotificationOption = {
  value: NotificationChannel
  label: string
  available: boolean
  /** Why not; empty when it is available. */ reason: string
}

export type TaskRequest = {
  /** Only when a task is changed. */
  jobId?: string
  name: string
  agentId: string
  message: string
  /** Left out, a changed task keeps its plan. */
  schedule?: ScheduleInput
  /** Empty for none. */
  notification?: string
}

type JobAnswer = CronJob | { job: CronJob }
/** `outcomeUnknown`: the write may or may not have reached the gateway. */
type WriteAnswer<Data> = Answer<{ data?: Data; outcomeUnknown?: boolean }>
export type RunAnswer = { ran?: boolean; enqueued?: boolean; reason?: string }
export type ResultSync = { agentIds: string[]; errors: { jobId: string; error: string }[] }

export const cronChannels = {
  /** `unwrapCronJobs` reads `data`; `scheduler` is the gateway's own answer. */
  scheduledTasksList: request<
    [],
    Answer<{ data?: unknown; scheduler?: { enabled?: boolean } | null; schedulerError?: string }>
  >(0),
  scheduledTaskNotificationOptions: request<[agentId: string], Answer<{ options?: NotificationOption[] }>>(1),
  scheduledTaskCreate: request<[task: TaskRequest], WriteAnswer<JobAnswer>>(1),
  scheduledTaskUpdate: request<[task: TaskRequest], WriteAnswer<JobAnswer>>(1),
  scheduledTaskRun: request<[task: { jobId: string }], WriteAnswer<RunAnswer>>(1),
  scheduledTaskResult: request<[run: { jobId: string; runKey: string }], Answer<{ data?: { text: string } }>>(1),
  scheduledTaskRuns: request<[task: { jobId: string; limit?: number }], Answer<{ data?: unknown }>>(1),
  scheduledTaskSetEnabled: request<[task: { jobId: string; enabled: boolean }], Answer<{ data?: CronJob }>>(1),
  scheduledTaskDelete: request<[task: { jobId: string }], Answer<{ data?: unknown }>>(1),
  scheduledTaskSyncResults: request<[], Answer<{ data?: ResultSync }>>(0),
}
