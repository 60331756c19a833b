import type { ResultSync } from '#bridge/cron.ts'
import { cronRunKey, resolveCronRunStatus, startOfCronRun, type CronJob, type CronRun } from '#shared/cron/records.ts'
import { explainTechnicalText } from '#shared/failureText.ts'
import { isRecord, readList, readRecord } from '#shared/values.ts'
import { textOf } from '../config/values.ts'
import { DEFAULT_MAIN_AGENT_ID } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import { CRON_TIME_ZONE } from './taskFields.ts'

/** What became of a run, as one message in its agent's chat. */

export function isCronRunSessionKey(sessionKey: string, agentId: string, jobId: string): boolean {
  const own = `agent:${agentId}:cron:${jobId}`
  return sessionKey === own || sessionKey.startsWith(`${own}:run:`)
}

/** The agent whose session ran it, also when the task belongs to another one by now. Empty for a run of another job. */
export function resolveCronRunAgentId(job: CronJob, run: CronRun, defaultAgentId = DEFAULT_MAIN_AGENT_ID): string {
  if (!run.sessionKey) return job.agentId || defaultAgentId
  const agentId = /^agent:([^:]*):cron:/.exec(run.sessionKey)?.[1] ?? ''
  return isCronRunSessionKey(run.sessionKey, agentId, job.id ?? '') ? agentId : ''
}

function textOfMessage(message: unknown): string {
  const { role, content } = readRecord(message)
  if (role !== 'assistant') return ''
  const texts =
    typeof content === 'string'
      ? [content]
      : readList(content)
          .filter(isRecord)
          .filter(({ type }) => type === 'text')
          .map(({ text }) => String(text ?? ''))
  return texts.some((text) => text.trim() !== '') ? texts.join('\n') : ''
}

const startFormat = new Intl.DateTimeFormat('zh-CN', {
  timeZone: CRON_TIME_ZONE,
  hourCycle: 'h23',
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
})

/** Empty when the run has nothing to say. */
export function cronResultText(job: CronJob, run: CronRun, messages: readonly unknown[]): string {
  const content = (messages.map(textOfMessage).findLast((text) => text !== '') ?? '').trim() || textOf(run.summary)
  const status = resolveCronRunStatus(run)
  const opening =
    status === 'error'
      ? `执行失败：${explainTechnicalText(run.error || '暂无详情')}`
      : status === 'skipped'
        ? `执行已跳过：${run.error || '暂无详情'}`
        : ''
  const body = [opening, content].filter((part) => part !== '').join('\n\n')
  if (body === '') return ''
  const start = startOfCronRun(run)
  return [
    `定时任务：${(job.name || '未命名任务').replace(/[\r\n]+/g, ' ')}`,
    ...(start > 0 ? [`执行时间：${startFormat.format(start)}`] : []),
    '',
    body,
  ].join('\n')
}

/** Runs already told, by job: the newest ones, oldest first. */
export type ResultLedger = Record<string, { seen: string[] }>
const MOST_SEEN = 200

type SyncDependencies = {
  /** The agent of a run; empty when there is no such agent here. */
  resolveAgentId(job: CronJob, run: CronRun): string
  listRuns(jobId: string): Promise<CronRun[]>
  loadMessages(job: CronJob, run: CronRun, agentId: string): Promise<readonly unknown[]>
  save(ledger: ResultLedger): void
  inject(message: { agentId: string; text: string; key: string }): Promise<void>
}

/** Tells each finished run once. A job that is seen for the first time tells its newest run only, not its whole past. */
export async function syncCronResults(
  jobs: readonly CronJob[],
  ledger: ResultLedger,
  work: SyncDependencies,
): Promise<ResultSync> {
  const told = new Set<string>()
  const errors: ResultSync['errors'] = []

  async function syncJob(job: CronJob, jobId: string): Promise<void> {
    const finished = (await work.listRuns(jobId))
      .filter((run) => resolveCronRunStatus(run) !== 'unknown' && cronRunKey(jobId, run) !== '')
      .sort((one, other) => startOfCronRun(one) - startOfCronRun(other))
    const keys = finished.map((run) => cronRunKey(jobId, run))
    const remember = (seen: string[]) => {
      Object.defineProperty(ledger, jobId, {
        value: { seen: seen.slice(-MOST_SEEN) },
        writable: true,
        enumerable: true,
        configurable: true,
      })
      work.save(ledger)
    }
    const isNew = !Object.hasOwn(ledger, jobId)
    if (isNew) remember(keys.slice(0, -1))
    for (const run of isNew ? finished.slice(-1) : finished) {
      const key = cronRunKey(jobId, run)
      const { seen } = ledger[jobId]!
      const agentId = seen.includes(key) ? '' : work.resolveAgentId(job, run)
      if (agentId === '') continue
      const messages = await work.loadMessages(job, run, agentId).catch(() => undefined)
      const text = cronResultText(job, run, messages ?? [])
      // What it said could not be read, and nothing else tells of it: the next pass looks again.
      if (text === '' && !messages) continue
      if (text !== '') {
        await work.inject({ agentId, text, key })
        told.add(agentId)
      }
      remember([...seen, key])
    }
  }

  for (const job of jobs) {
    const jobId = textOf(job.id)
    if (jobId === '') continue
    await syncJob(job, jobId).catch((error: unknown) => {
      errors.push({ jobId, error: messageOf(error) })
    })
  }
  return { agentIds: [...told], errors }
}
