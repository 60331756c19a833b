import { isRecord, readList, readRecord, readText, type UnknownRecord } from '../values.ts'

/** Jobs and runs of the gateway's scheduler, as page and host both read them. Their values are the gateway's, so every field may be missing. */

/** What a task that is written in the client may have: signs of its name and its message, minutes or hours between two runs. */
export const LONGEST_TASK_NAME = 100
export const LONGEST_TASK_MESSAGE = 20_000
export const LONGEST_TASK_INTERVAL = 999_999

export interface CronSchedule {
  kind?: string
  /** "cron": five fields, or six with the seconds first */
  expr?: string
  tz?: string
  staggerMs?: number
  /** "every" */
  everyMs?: number
  anchorMs?: number
  /** "at": an instant as text */
  at?: string
}

export interface CronJob {
  id?: string
  name?: string
  description?: string
  agentId?: string
  enabled?: boolean
  deleteAfterRun?: boolean
  schedule?: CronSchedule
  sessionTarget?: string
  payload?: { kind?: string; message?: string; text?: string }
  delivery?: { mode?: string; channel?: string; accountId?: string; to?: string; bestEffort?: boolean }
  status?: string
  state?: {
    runningAtMs?: number
    nextRunAtMs?: number
    lastRunAtMs?: number
    lastRunStatus?: string
    lastStatus?: string
  }
}

export interface CronRun {
  runId?: string
  sessionId?: string
  sessionKey?: string
  jobId?: string
  runAtMs?: number
  ts?: number
  status?: string
  completionStatus?: string
  durationMs?: number
  summary?: string
  error?: string
  model?: string
  provider?: string
  usage?: UnknownRecord
  deliveryStatus?: string
  delivered?: boolean
  deliveryError?: string
}

/** A task for one time that is done. The scheduler has switched it off, and it cannot be switched on again. */
export function isCompletedOnce({ schedule, enabled, state }: CronJob): boolean {
  const planned =
    schedule?.kind === 'at' && enabled === false && state?.lastRunStatus === 'ok'
      ? Date.parse(schedule.at ?? '')
      : Number.NaN
  return planned <= Number(state?.lastRunAtMs ?? Number.NaN)
}

const firstList = (...candidates: unknown[]): unknown[] => readList(candidates.find(Array.isArray))

export function unwrapCronJobs(data: unknown): CronJob[] {
  const { jobs, data: inner } = readRecord(data)
  return firstList(data, jobs, readRecord(inner).jobs).filter(isRecord) as CronJob[]
}

export function unwrapCronRuns(data: unknown): CronRun[] {
  const { entries, runs, data: inner } = readRecord(data)
  return firstList(data, entries, runs, readRecord(inner).entries).filter(isRecord) as CronRun[]
}

export type CronRunStatus = 'ok' | 'error' | 'skipped' | 'unknown'
const RUN_STATUSES = new Map<string, CronRunStatus>([
  ['succeeded', 'ok'],
  ['success', 'ok'],
  ['ok', 'ok'],
  ['failed', 'error'],
  ['timed_out', 'error'],
  ['cancelled', 'error'],
  ['error', 'error'],
  ['skipped', 'skipped'],
])

/** "unknown" also stands for a run that is still under way. */
export const resolveCronRunStatus = (run: CronRun): CronRunStatus =>
  RUN_STATUSES.get((readText(run.completionStatus) || readText(run.status)).toLowerCase()) ?? 'unknown'

/** When a run began, in milliseconds; 0 when it does not say. */
export const startOfCronRun = ({ runAtMs, ts }: CronRun): number =>
  [runAtMs, ts].map(Number).find((time) => time > 0) ?? 0

/** Names a run for good: its result carries this key into the chat, so that it arrives there once. Empty when nothing tells the run apart. */
export function cronRunKey(jobId: string, { runId, sessionId, runAtMs, ts }: CronRun): string {
  const identity = [runId, sessionId, runAtMs].find(Boolean) ?? ts
  return identity == null || identity === '' ? '' : `cron:${jobId}:${identity}`
}
