/*
 * Lists, creates, edits, runs and deletes the gateway's scheduled jobs over its RPC. A change to
 * an existing job begins with its normalized id; edits and runs then look the job up in a freshly
 * read list and check it before any write goes out. The jobs themselves live in the gateway. What
 * is kept here is one file with the ids of deleted jobs whose results the chats may still lack:
 * deleting adds an id, sorting splits a job list by it, and the later removal takes the job from
 * the gateway first and the id from the file second.
 */
import path from 'node:path'
import type { TaskRequest } from '#bridge/cron.ts'
import { unwrapCronJobs, type CronJob } from '#shared/cron/records.ts'
import { isRecord, readList } from '#shared/values.ts'
import { loadAgents } from '../agents/registry.ts'
import { readChannelAllowFrom } from '../channels/credentials.ts'
import { loadChannelOverview } from '../channels/overview.ts'
import { loadWeixinAccountData } from '../channels/weixinAccounts.ts'
import { clientPaths } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import { logLine } from '../core/launcherLog.ts'
import { readJsonFileSafe, writeStateFile } from '../core/stateFiles.ts'
import { requestGatewayControlRpc } from '../gateway/controlConnection.ts'
import { requestGatewayMutationRpc, resolveGatewayWriteRpcTimeoutMs } from '../gateway/mutations.ts'
import {
  buildCronNotificationOptions,
  buildScheduledTaskFields,
  changeCronPlan,
  normalizeCronJobId,
  normalizeCronScheduleInput,
  renewCronDelivery,
  type NotificationOptionWithDelivery,
} from './taskFields.ts'

/**
 * Writes start from the same figure, but resolveGatewayWriteRpcTimeoutMs settles what they really
 * wait.
 */
const READ_TIMEOUT_MS = 30_000

export const readFromScheduler = (method: string, params: object = {}): Promise<unknown> =>
  requestGatewayControlRpc(method, params, { timeoutMs: READ_TIMEOUT_MS })
/**
 * `options` is spread last. A caller should set `retryOnOutcomeUnknown` only where sending the
 * write twice ends as sending it once does.
 */
export const writeToScheduler = (
  method: string,
  params: object,
  options: { retryOnOutcomeUnknown?: boolean } = {},
): Promise<unknown> =>
  requestGatewayMutationRpc(method, params, { timeoutMs: resolveGatewayWriteRpcTimeoutMs(READ_TIMEOUT_MS), ...options })

/**
 * Paused jobs are asked for too: the look-up by id searches this list, and a paused task must be
 * found there to be enabled again.
 */
export const listScheduledTasks = async (): Promise<CronJob[]> =>
  unwrapCronJobs(await readFromScheduler('cron.list', { includeDisabled: true }))

/**
 * Checks only that the job exists. A paused or running one is returned as well, so callers look at
 * `state.runningAtMs` themselves.
 */
async function loadRunnableScheduledTask(jobId: string): Promise<CronJob> {
  const job = (await listScheduledTasks()).find(({ id }) => id === jobId)
  if (!job) throw new Error('定时任务已不存在，请刷新后重试')
  return job
}

/** On which phones an agent can tell its results. */
export function loadScheduledTaskNotificationOptions(agentId: string): NotificationOptionWithDelivery[] {
  const { feishu, weixin } = loadChannelOverview(agentId)
  const weixinAccount = weixin.accountId
  // Feishu recipients are read only if the account is bound to this very agent, Weixin ones only
  // if there is an account id. Otherwise the list is empty.
  return buildCronNotificationOptions({
    agentId,
    overview: { feishu, weixin },
    recipients: {
      feishu: feishu.boundToCurrentAgent ? readChannelAllowFrom('feishu', feishu.accountId) : [],
      weixin: weixinAccount ? readChannelAllowFrom('diriduzu-weixin', weixinAccount) : [],
    },
    weixinUserId: (weixinAccount && loadWeixinAccountData(weixinAccount)?.userId) || '',
  })
}

/** It never fails: the next one begins anew. */
export async function renewTaskNotifications(known?: readonly CronJob[]): Promise<void> {
  // One `try` spans the whole loop, so the first failure ends the pass and the jobs after it wait
  // for the next call.
  try {
    for (const job of known ?? (await listScheduledTasks())) {
      const { id, agentId = '', delivery, state } = job
      // A running job is left alone, as is one without an agent or a delivery channel.
      if (!agentId || !delivery?.channel || state?.runningAtMs) continue
      const renewed = renewCronDelivery(
        job,
        readChannelAllowFrom(delivery.channel, delivery.accountId),
        loadScheduledTaskNotificationOptions(agentId),
      )
      // Nothing is written for a job whose delivery needs no change.
      if (renewed) await writeToScheduler('cron.update', { id, patch: { delivery: renewed } })
    }
  } catch (error) {
    logLine(`定时任务的通知对象未能更新：${messageOf(error)}`, 'stderr')
  }
}

const dependencies = {
  loadAgents: () => loadAgents(true),
  loadNotificationOptions: loadScheduledTaskNotificationOptions,
}
/**
 * The type holds only at compile time. Anything but a record becomes `{}`, so reading a field
 * gives undefined instead of throwing on null.
 */
const toRequest = (request: unknown) => (isRecord(request) ? request : {}) as TaskRequest

export async function createScheduledTask(given: TaskRequest): Promise<unknown> {
  const request = toRequest(given)
  const fields = await buildScheduledTaskFields(request, dependencies)
  // The fixed values stand after the spread and win over fields of the same name. `isolated` is
  // also what updateScheduledTask demands later, so a task made here stays editable.
  return writeToScheduler('cron.add', {
    ...fields,
    enabled: true,
    deleteAfterRun: false,
    schedule: normalizeCronScheduleInput(request.schedule),
    sessionTarget: 'isolated',
    wakeMode: 'now',
  })
}

export async function updateScheduledTask(given: TaskRequest): Promise<unknown> {
  const request = toRequest(given)
  const id = normalizeCronJobId(request.jobId)
  const job = await loadRunnableScheduledTask(id)
  if (job.state?.runningAtMs) throw new Error('任务正在执行，请在执行结束后编辑')
  // Refused before any field is built, so an edit cannot lay an agent's turn over a payload of
  // another kind.
  if (job.sessionTarget !== 'isolated' || job.payload?.kind !== 'agentTurn')
    throw new Error('此任务使用了其他执行方式，请通过助手修改')
  const fields = await buildScheduledTaskFields(request, dependencies)
  // The plan is worked out from the stored job and the new schedule together, and overrides equal
  // names in `fields` when the patch is put together.
  const plan = changeCronPlan(job, request.schedule)
  return writeToScheduler('cron.update', { id, patch: { ...fields, ...plan } })
}

/** Its agent may be gone: the gateway would take the run and let it fail. */
async function loadTaskWithAgent(jobId: string): Promise<CronJob> {
  const job = await loadRunnableScheduledTask(jobId)
  // A job that names no agent passes without the agents being read.
  if (job.agentId && !(await loadAgents()).some(({ id }) => id === job.agentId))
    throw new Error('执行助手已不存在，请编辑任务并选择其他助手')
  return job
}

/** A job that waits in the gateway's queue looks idle here; the gateway itself refuses its second run. */
export async function runScheduledTask(givenId: unknown): Promise<unknown> {
  const id = normalizeCronJobId(givenId)
  const job = await loadTaskWithAgent(id)
  // A run already under way is an ordinary answer, not an error.
  return job.state?.runningAtMs
    ? { ran: false, reason: 'already-running' }
    : writeToScheduler('cron.run', { id, mode: 'force' })
}

/** Deleted before the chats had what their runs say, and kept until then, also by the next client: the gateway would forget it with them. */
const leavingFile = () => path.join(clientPaths().BRIMLET_HOME, 'leaving-tasks.json')
const readLeaving = () => readList(readJsonFileSafe(leavingFile(), [])).map(String)
/**
 * Replaces the whole file, so callers read the list right before writing, with no await in
 * between.
 */
const writeLeaving = (ids: readonly string[]) => writeStateFile(leavingFile(), JSON.stringify(ids))

/** `staying`: those that a user still has. */
export function sortOutLeavingTasks(jobs: readonly CronJob[]): { staying: CronJob[]; leaving: CronJob[] } {
  const ids = readLeaving()
  const isLeaving = ({ id = '' }: CronJob) => ids.includes(id)
  return { staying: jobs.filter((job) => !isLeaving(job)), leaving: jobs.filter(isLeaving) }
}

/** `owesResult`: whether the chats still lack something that it said. */
export async function deleteScheduledTask(
  givenId: unknown,
  owesResult: (jobId: string) => Promise<boolean>,
): Promise<unknown> {
  const id = normalizeCronJobId(givenId)
  const isRunning = (await listScheduledTasks()).some((job) => job.id === id && job.state?.runningAtMs)
  // Removed at once only if it is idle and owes nothing. If `owesResult` fails, the job counts as
  // owing: in doubt it is kept, and no result is lost.
  if (!isRunning && !(await owesResult(id).catch(() => true))) return writeToScheduler('cron.remove', { id })
  // Paused before its id is noted. If pausing fails, the error goes to the caller and the task
  // stays in the user's list.
  const answer = await setScheduledTaskEnabled(id, false)
  writeLeaving([...readLeaving(), id])
  return answer
}

/** Once what they said stands in the chats. */
export async function removeLeavingTasks(jobs: readonly CronJob[]): Promise<void> {
  for (const { id = '', state } of jobs) {
    // Stays in the file and has its turn in a later call.
    if (state?.runningAtMs) continue
    // The order matters: if the removal fails, the id is still in the file, so the job stays
    // hidden and can be tried again.
    await writeToScheduler('cron.remove', { id })
    // Read anew for each job, since another deletion may have added an id during the await. The
    // filter also drops duplicates: a, b, a without a leaves b.
    writeLeaving(readLeaving().filter((other) => other !== id))
  }
}

export async function setScheduledTaskEnabled(givenId: unknown, enabled: boolean): Promise<unknown> {
  const id = normalizeCronJobId(givenId)
  // Only enabling needs the agent. Pausing must also work for a job whose agent is gone, as
  // deleteScheduledTask relies on it.
  if (enabled) await loadTaskWithAgent(id)
  // Setting the same value twice changes nothing more, so a write with an unknown outcome may be
  // repeated.
  return writeToScheduler('cron.update', { id, patch: { enabled } }, { retryOnOutcomeUnknown: true })
}
