import type { PackageImportRequest } from '#bridge/agents.ts'
import { isRecord, readRecord, type UnknownRecord } from '#shared/values.ts'
import { textOf } from '../config/values.ts'
import { machine } from '../core/machine.ts'
import { requestGatewayControlRpc } from '../gateway/controlConnection.ts'

type AgentUpdateErrorCode =
  | 'AGENT_UPDATE_BUSY'
  | 'AGENT_UPDATE_STATUS_UNAVAILABLE'
  | 'AGENT_UPDATE_WORKSPACE_UNAVAILABLE'

/** Why an installed agent was not updated. The page tells the kinds apart by their code. */
export class AgentUpdateError extends Error {
  readonly code: AgentUpdateErrorCode
  constructor(code: AgentUpdateErrorCode, message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}

const CHECK_BUDGET_MS = 10_000
const REQUEST_TIMEOUT_MS = 5000
const CONNECT_TIMEOUT_MS = 3000
const PAGE_SIZE = 200

type BusyQuestion = {
  method: string
  listField: string
  params: UnknownRecord
  isBusy: (entry: UnknownRecord) => boolean
  busyText: string
}

const isSessionBusy = ({ hasActiveRun, status, endedAt }: UnknownRecord) =>
  hasActiveRun === true || (status === 'running' && !endedAt)
const isJobBusy = ({ state }: UnknownRecord) => {
  const { runningAtMs } = readRecord(state)
  return typeof runningAtMs === 'number' && Number.isFinite(runningAtMs) && runningAtMs > 0
}

const buildQuestions = (agentId: string): BusyQuestion[] => [
  {
    method: 'sessions.list',
    listField: 'sessions',
    isBusy: isSessionBusy,
    params: { agentId, includeGlobal: true, includeDerivedTitles: false, includeLastMessage: false },
    busyText: '当前智能体正在运行，请先暂停智能体运行，等待任务结束后再执行升级。',
  },
  {
    method: 'cron.list',
    listField: 'jobs',
    isBusy: isJobBusy,
    params: { agentId, includeDisabled: true },
    busyText: '当前智能体的定时任务正在执行，请等待任务结束后再升级。暂停后续调度不会中止已经开始的任务。',
  },
]

async function refuseIfBusy(
  { method, listField, params, isBusy, busyText }: BusyQuestion,
  deadline: number,
): Promise<void> {
  for (let offset = 0; ;) {
    const timeLeft = deadline - machine().steadyNow()
    if (timeLeft <= 0) throw new Error('智能体运行状态检查超时')
    const page = readRecord(
      await requestGatewayControlRpc(
        method,
        { ...params, limit: PAGE_SIZE, offset },
        {
          timeoutMs: Math.min(REQUEST_TIMEOUT_MS, timeLeft),
          connectTimeoutMs: CONNECT_TIMEOUT_MS,
        },
      ),
    )
    const entries = page[listField]
    if (!Array.isArray(entries)) throw new Error(`${method} 返回的运行状态不可用`)
    if (entries.filter(isRecord).some(isBusy)) throw new AgentUpdateError('AGENT_UPDATE_BUSY', busyText)
    if (page.hasMore !== true) return
    const next = page.nextOffset
    if (typeof next !== 'number' || !Number.isInteger(next) || next <= offset)
      throw new Error(`${method} 返回的分页状态不可用`)
    offset = next
  }
}

/** An agent at work is not updated: its files would change under it. */
export async function assertMarketAgentIdleForUpdate(request: PackageImportRequest): Promise<void> {
  if (request.preserveAgentState !== true) return
  const agentId = textOf(request.targetAgentId)
  if (agentId === '') throw new Error('缺少待升级智能体的标识')
  const deadline = machine().steadyNow() + CHECK_BUDGET_MS
  try {
    for (const question of buildQuestions(agentId)) await refuseIfBusy(question, deadline)
  } catch (error) {
    if (error instanceof AgentUpdateError) throw error
    throw new AgentUpdateError(
      'AGENT_UPDATE_STATUS_UNAVAILABLE',
      '暂时无法确认智能体的运行状态，请等待后台服务连接正常后重试升级。',
      error,
    )
  }
}
