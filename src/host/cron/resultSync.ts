import fs from 'node:fs'
import path from 'node:path'
import type { ResultSync } from '#bridge/cron.ts'
import { singleFlight } from '#shared/async.ts'
import { cronRunKey, unwrapCronRuns, type CronJob, type CronRun } from '#shared/cron/records.ts'
import { isRecord, readList, readRecord } from '#shared/values.ts'
import { ensureRuntimeAgentsList, loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { recordsOf, textOf } from '../config/values.ts'
import { clientPaths, DEFAULT_MAIN_AGENT_ID, ensureBrimletHome } from '../core/clientHome.ts'
import { writeStateFile } from '../core/stateFiles.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { requestGatewayMutationRpc } from '../gateway/mutations.ts'
import { resolveAgentMainSessionKey } from '../gateway/sessionStore.ts'
import {
  cronResultText,
  isCronRunSessionKey,
  resolveCronRunAgentId,
  syncCronResults,
  type ResultLedger,
} from './results.ts'
import { MAX_CRON_RUN_LIMIT, normalizeCronJobId } from './taskFields.ts'
import {
  listScheduledTasks,
  readFromScheduler,
  removeLeavingTasks,
  renewTaskNotifications,
  sortOutLeavingTasks,
} from './tasks.ts'

const WRITE_TIMEOUT_MS = 30_000
const ledgerPath = () => path.join(clientPaths().BRIMLET_HOME, 'cron-client-results.json')

const readScheduledRuns = async (jobId: string): Promise<CronRun[]> =>
  unwrapCronRuns(await readFromScheduler('cron.runs', { id: jobId, limit: MAX_CRON_RUN_LIMIT }))

async function readScheduledRunMessages(job: CronJob, run: CronRun, agentId: string): Promise<unknown[]> {
  const { sessionKey = '' } = run
  if (!isCronRunSessionKey(sessionKey, agentId, job.id ?? '')) return []
  return readList(
    readRecord(await readFromScheduler('chat.history', { sessionKey, agentId, limit: 200, maxChars: 500_000 }))
      .messages,
  )
}

/** What one run said, for whoever opens it in the history. */
export async function readScheduledTaskResult(givenId: unknown, runKey: unknown): Promise<string> {
  const jobId = normalizeCronJobId(givenId)
  const job = (await listScheduledTasks()).find(({ id }) => id === jobId)
  if (!job) throw new Error('任务已不存在，请刷新后重试')
  const run = (await readScheduledRuns(jobId)).find((entry) => cronRunKey(jobId, entry) === runKey && runKey !== '')
  if (!run) throw new Error('未找到这次运行的结果，请刷新后重试')
  const messages = await readScheduledRunMessages(job, run, resolveCronRunAgentId(job, run)).catch(() => [])
  return cronResultText(job, run, messages) || '本次运行没有返回文本内容'
}

/** A file that is kept from us stops this sync. A damaged one is begun anew: the gateway writes each result once, and without a ledger none would ever come again. */
function readLedger(): ResultLedger {
  let stored: unknown
  try {
    stored = JSON.parse(fs.readFileSync(ledgerPath(), 'utf8'))
  } catch (error) {
    if (error instanceof SyntaxError || (error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw error
  }
  return Object.fromEntries(
    Object.entries(readRecord(stored))
      .filter(([, record]) => isRecord(record))
      .map(([id, record]) => [id, { seen: readList(readRecord(record).seen).map(String) }]),
  )
}

function saveLedger(ledger: ResultLedger): void {
  ensureBrimletHome()
  writeStateFile(ledgerPath(), JSON.stringify(ledger))
}

/** Whether the ledger lacks one of a task's runs. */
export async function hasUntoldRuns(jobId: string): Promise<boolean> {
  const runs = await readScheduledRuns(jobId)
  const seen = readLedger()[jobId]?.seen ?? []
  return runs.some((run) => !seen.includes(cronRunKey(jobId, run)))
}

/** Asked anew for each run: a pass takes its time, and agents come and go meanwhile. */
const listAgents = () => recordsOf(ensureRuntimeAgentsList(loadDiriDuzuRuntimeConfig()).agents.list)
const isHere = (agentId: string) => listAgents().some(({ id }) => textOf(id) === agentId)

/** The gateway writes one message for each key, so a sync that was cut short tells nothing twice. */
async function inject({ agentId, text, key }: { agentId: string; text: string; key: string }): Promise<void> {
  if (!isHere(agentId)) throw new Error(`未找到智能体：${agentId}`)
  const sessionKey = resolveAgentMainSessionKey(agentId)
  await requestGatewayMutationRpc(
    'sessions.patch',
    { key: sessionKey, agentId },
    { timeoutMs: WRITE_TIMEOUT_MS, retryOnOutcomeUnknown: true },
  )
  await requestGatewayMutationRpc(
    'chat.inject',
    { sessionKey, agentId, message: text, idempotencyKey: key },
    { timeoutMs: WRITE_TIMEOUT_MS },
  )
  laterSteps.invalidateAgentChatCache(agentId)
}

/** Brings what finished runs said into the chats of their agents. Callers that ask meanwhile share the pass. */
export const syncScheduledTaskResultsToClient: () => Promise<ResultSync> = singleFlight(async () => {
  const ledger = readLedger()
  const defaultAgentId = textOf(listAgents().find((agent) => agent.default === true)?.id) || DEFAULT_MAIN_AGENT_ID
  const jobs = await listScheduledTasks()
  // What is deleted from here on may have begun to run after this list was made.
  const { leaving } = sortOutLeavingTasks(jobs)
  await renewTaskNotifications(jobs)
  const told = await syncCronResults(jobs, ledger, {
    resolveAgentId(job, run) {
      const agentId = resolveCronRunAgentId(job, run, defaultAgentId)
      return isHere(agentId) ? agentId : ''
    },
    listRuns: readScheduledRuns,
    loadMessages: readScheduledRunMessages,
    save: saveLedger,
    inject,
  })
  // What stays is removed by the next pass.
  await removeLeavingTasks(leaving.filter(({ id }) => !told.errors.some(({ jobId }) => jobId === id))).catch(() => {})
  return told
})
