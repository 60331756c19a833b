import type { cronChannels, RunAnswer } from '#bridge/cron.ts'
import type { Handlers } from '#bridge/table.ts'
import type { CronJob } from '#shared/cron/records.ts'
import { loadAgents } from '../agents/registry.ts'
import { answer } from '../core/answer.ts'
import { messageOf } from '../core/failures.ts'
import { isGatewayRpcOutcomeUnknownError } from '../gateway/controlConnection.ts'
import { hasUntoldRuns, readScheduledTaskResult, syncScheduledTaskResultsToClient } from './resultSync.ts'
import { installCronRuntimeGuards } from './schedulerEdits.ts'
import { normalizeCronJobId, normalizeCronRunLimit } from './taskFields.ts'
import {
  createScheduledTask,
  deleteScheduledTask,
  listScheduledTasks,
  loadScheduledTaskNotificationOptions,
  readFromScheduler,
  renewTaskNotifications,
  runScheduledTask,
  setScheduledTaskEnabled,
  sortOutLeavingTasks,
  updateScheduledTask,
} from './tasks.ts'

/** A write whose answer never came may have had its effect: the page then looks at the list instead of trying again. */
async function answerWrite<Data>(write: () => Promise<unknown>) {
  try {
    return { success: true, data: (await write()) as Data }
  } catch (error) {
    return { success: false, error: messageOf(error), outcomeUnknown: isGatewayRpcOutcomeUnknownError(error) }
  }
}

async function listTasks() {
  const [list, status] = await Promise.allSettled([listScheduledTasks(), readFromScheduler('cron.status')])
  if (list.status === 'rejected') throw list.reason
  const data = { jobs: sortOutLeavingTasks(list.value).staying }
  return status.status === 'fulfilled'
    ? { data, scheduler: status.value as { enabled?: boolean }, schedulerError: '' }
    : { data, scheduler: null, schedulerError: messageOf(status.reason) }
}

async function listNotificationOptions(givenId: unknown) {
  const agentId = normalizeCronJobId(givenId)
  if (!(await loadAgents()).some(({ id }) => id === agentId)) throw new Error('执行助手已不存在，请重新选择')
  return {
    options: loadScheduledTaskNotificationOptions(agentId).map(({ value, label, available, reason }) => ({
      value,
      label,
      available,
      reason,
    })),
  }
}

export const cronHandlers: Handlers<typeof cronChannels> = {
  scheduledTasksList: () => answer(listTasks, {}),
  scheduledTaskNotificationOptions: (agentId) => answer(() => listNotificationOptions(agentId), {}),
  scheduledTaskCreate: (task) => answerWrite<CronJob>(() => createScheduledTask(task)),
  scheduledTaskUpdate: (task) => answerWrite<CronJob>(() => updateScheduledTask(task)),
  scheduledTaskRun: (task) => answerWrite<RunAnswer>(() => runScheduledTask(task?.jobId)),
  scheduledTaskResult: (run) =>
    answer(async () => ({ data: { text: await readScheduledTaskResult(run?.jobId, run?.runKey) } }), {}),
  scheduledTaskRuns: (task) =>
    answer(
      async () => ({
        data: await readFromScheduler('cron.runs', {
          id: normalizeCronJobId(task?.jobId),
          limit: normalizeCronRunLimit(task?.limit),
        }),
      }),
      {},
    ),
  scheduledTaskSetEnabled: (task) =>
    answer(async () => ({ data: (await setScheduledTaskEnabled(task?.jobId, task?.enabled === true)) as CronJob }), {}),
  scheduledTaskDelete: (task) =>
    answer(async () => ({ data: await deleteScheduledTask(task?.jobId, hasUntoldRuns) }), {}),
  scheduledTaskSyncResults: () => answer(async () => ({ data: await syncScheduledTaskResultsToClient() }), {}),
}

export const cronSteps = { installCronRuntimeGuards, renewTaskNotifications: () => renewTaskNotifications() }
