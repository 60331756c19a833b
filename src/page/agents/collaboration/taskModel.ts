/** The work that the main agent has given to others: what the gateway lists and what the page has heard of, made into one list. */
import type { AgentRecord } from '#bridge/agents.ts'
import { readRecord } from '#shared/values.ts'
import {
  buildCollaborationActivityKeys,
  COLLABORATION_RUNTIME_TASK_SOURCE,
  COLLABORATION_TASK_LIMIT,
  COLLABORATION_TERMINAL_RETENTION_MS,
  collapseText,
  describeTaskStatus,
  firstCollapsed,
  isCollaborationTaskActive,
  isRuntimeCollaborationTask,
  normalizeCollaborationTimestamp,
  normalizeStatus,
} from '../../gateway/collaboration.ts'
import type { CollaborationActivityIdentity, TaskStatusMeta } from '../../gateway/collaboration.ts'
import { getNameInitial, resolveAgentName, resolveAgentPicture } from '../agentFace.ts'

/** As it came: listed by the gateway, or made here from the events of a child session. Only `CollaborationTask` is fit to be shown. */
export type TaskEntry = Readonly<Record<string, unknown>>
/** By task id, run id and session key: what the run is doing now. */
export type LiveActivities = ReadonlyMap<string, string>

/** Whatever else the gateway says of the task is still there, though not named here. */
export type CollaborationTask = Readonly<{
  id: string
  taskId: string
  runtime: string
  status: string
  statusLabel: string
  statusTone: TaskStatusMeta['tone']
  active: boolean
  visible: boolean
  cancellable: boolean
  agentId: string
  agentName: string
  agentAvatar: string
  agentInitial: string
  title: string
  sessionKey: string
  childSessionKey: string
  runId: string
  createdAt: number
  startedAt: number
  updatedAt: number
  endedAt: number
  progressSummary: string
  terminalSummary: string
  error: string
  activity: string
  durationMs: number
}>

const readEntryId = (entry: TaskEntry) => firstCollapsed(entry.id, entry.taskId)
const isSubagentTask = ({ runtime, kind }: TaskEntry) =>
  ['subagent', 'sub-agent'].includes(firstCollapsed(runtime, kind).toLowerCase())
export const isSubagentSession = (sessionKey: string): boolean => sessionKey.includes(':subagent:')

/** The session in which an agent works knows best whose work it is. */
const readAgentOfSession = (sessionKey: string) => /^agent:([^:]+):subagent(?::|$)/i.exec(sessionKey)?.[1] ?? ''
const resolveCollaborationAgentId = ({ childSessionKey, targetAgentId, subagentId, agentId }: TaskEntry) =>
  firstCollapsed(readAgentOfSession(collapseText(childSessionKey)), targetAgentId, subagentId, agentId)

export interface TaskContext {
  agents: readonly AgentRecord[]
  activities: LiveActivities
  now: number
}

function normalizeCollaborationTask(
  entry: TaskEntry,
  { agents, activities, now }: TaskContext,
): CollaborationTask | undefined {
  const id = readEntryId(entry)
  if (!id) return undefined
  const taskId = firstCollapsed(entry.taskId, entry.id)
  const status = normalizeStatus(entry.status)
  const active = isCollaborationTaskActive({ status })
  const [childSessionKey = '', runId = '', progressSummary = '', terminalSummary = '', error = ''] = [
    entry.childSessionKey,
    entry.runId,
    entry.progressSummary,
    entry.terminalSummary,
    entry.error,
  ].map(collapseText)
  const [createdAt = 0, startedAt = 0, endedAt = 0] = [entry.createdAt, entry.startedAt, entry.endedAt].map(
    normalizeCollaborationTimestamp,
  )
  const updatedAt = normalizeCollaborationTimestamp(entry.updatedAt) || startedAt || createdAt

  const agentId = resolveCollaborationAgentId(entry)
  const agent = agents.findLast((each) => collapseText(each.id) === agentId)
  const agentName = collapseText(resolveAgentName(agent)) || agentId || '协作智能体'
  const { label, tone } = describeTaskStatus(status)
  const live = [id, taskId, runId, childSessionKey].map((key) => activities.get(key)).find(Boolean)
  return {
    ...entry,
    id,
    taskId,
    runtime: firstCollapsed(entry.runtime, entry.kind),
    status,
    statusLabel: label,
    statusTone: tone,
    active,
    visible: active,
    cancellable: active && entry.cancellable !== false,
    agentId,
    agentName,
    agentAvatar: resolveAgentPicture(agent),
    agentInitial: getNameInitial(agentName),
    title: collapseText(entry.title) || `${agentName}协作任务`,
    sessionKey: collapseText(entry.sessionKey),
    childSessionKey,
    runId,
    createdAt,
    startedAt,
    updatedAt,
    endedAt,
    progressSummary,
    terminalSummary,
    error,
    activity: active
      ? live || progressSummary || (status === 'queued' ? '等待主智能体分配执行资源' : '正在处理任务')
      : terminalSummary || error || label,
    durationMs: Math.max(0, (endedAt || now) - (startedAt || createdAt || updatedAt || now)),
  }
}

export interface ViewOptions {
  terminalRetentionMs?: number
  limit?: number
}

/** What can be shown: tasks under way first, then those that ended lately. */
export function buildCollaborationTaskView(
  entries: readonly TaskEntry[],
  context: TaskContext,
  { terminalRetentionMs = COLLABORATION_TERMINAL_RETENTION_MS, limit = COLLABORATION_TASK_LIMIT }: ViewOptions = {},
): CollaborationTask[] {
  return entries
    .filter(isSubagentTask)
    .flatMap((entry) => normalizeCollaborationTask(entry, context) ?? [])
    .filter(({ visible, updatedAt }) => visible || !updatedAt || context.now - updatedAt <= terminalRetentionMs)
    .toSorted((one, other) => Number(other.visible) - Number(one.visible) || other.updatedAt - one.updatedAt)
    .slice(0, limit)
}

const readNewest = ({ updatedAt, startedAt, createdAt }: TaskEntry) =>
  [updatedAt, startedAt, createdAt].map(normalizeCollaborationTimestamp).find(Boolean) ?? 0

/** The tasks under way, one for each child session. A listed task stands for the heard one of the same run; a newer run stands for itself. */
export function mergeActiveCollaborationTasks(
  listed: readonly TaskEntry[],
  runtimeTasks: readonly TaskEntry[],
): TaskEntry[] {
  const kept = new Map<string, TaskEntry>()
  const heard = new Set(runtimeTasks)
  for (const task of [...listed, ...runtimeTasks]) {
    const session = collapseText(task.childSessionKey)
    const key = session ? `session:${session}` : readEntryId(task) && `task:${readEntryId(task)}`
    if (!key || !isCollaborationTaskActive(task) || !isSubagentTask(task)) continue
    const known = kept.get(key)
    const runId = collapseText(task.runId)
    const replaces =
      !known ||
      (heard.has(task)
        ? !(runId && runId === collapseText(known.runId))
        : normalizeCollaborationTimestamp(task.updatedAt) > normalizeCollaborationTimestamp(known.updatedAt))
    if (replaces) kept.set(key, task)
  }
  return [...kept.values()]
    .toSorted((one, other) => readNewest(other) - readNewest(one))
    .slice(0, COLLABORATION_TASK_LIMIT)
}

/** Names a child's run; what is not known is empty. */
export type RunIdentity = Required<CollaborationActivityIdentity>
export const identify = ({ id, taskId, runId, childSessionKey }: TaskEntry): RunIdentity => ({
  taskId: firstCollapsed(id, taskId),
  runId: collapseText(runId),
  sessionKey: collapseText(childSessionKey),
})

export interface HeardRun {
  sessionKey: string
  runId: string
  parentSessionKey: string
  activity?: string | undefined
}

/** A task that the gateway has not listed yet: its agent is already at work. */
export function buildRuntimeCollaborationTask(run: HeardRun, previous: TaskEntry | undefined, now: number): TaskEntry {
  const { sessionKey, runId, parentSessionKey, activity } = run
  const earlier = previous?.runId === runId ? previous : undefined
  const id = `${COLLABORATION_RUNTIME_TASK_SOURCE}:${runId}`
  return {
    id,
    taskId: id,
    nativeTaskId: '',
    runtime: 'subagent',
    status: 'running',
    clientSource: COLLABORATION_RUNTIME_TASK_SOURCE,
    sessionKey: parentSessionKey,
    requesterSessionKey: parentSessionKey,
    childSessionKey: sessionKey,
    runId,
    targetAgentId: readAgentOfSession(sessionKey),
    title: earlier?.title ?? '',
    progressSummary: activity || '正在继续处理任务',
    createdAt: earlier?.createdAt || now,
    startedAt: earlier?.startedAt || now,
    updatedAt: now,
    cancellable: true,
  }
}

export function resolveCollaborationTaskByRuntimeIdentity<Task extends TaskEntry>(
  tasks: readonly Task[],
  { taskId, runId, sessionKey }: CollaborationActivityIdentity,
): Task | undefined {
  const names = (wanted: string | undefined, ...own: unknown[]) =>
    Boolean(wanted) && own.map(collapseText).includes(wanted!)
  return tasks.find(
    (task) =>
      names(taskId, task.id, task.taskId) || names(runId, task.runId) || names(sessionKey, task.childSessionKey),
  )
}

/** Every key under which something may be kept for one of these tasks. */
export const collectTaskKeys = (tasks: readonly TaskEntry[]): Set<string> =>
  new Set(tasks.flatMap((task) => [...buildCollaborationActivityKeys(identify(task)), collapseText(task.taskId)]))

/** The id by which the gateway knows the task; empty for one that it has not listed. */
export const readGatewayTaskId = (task: TaskEntry): string =>
  isRuntimeCollaborationTask(task) ? '' : firstCollapsed(task.nativeTaskId, task.taskId, task.id)

export type CancelOutcome = 'cancelled' | 'terminal' | 'unconfirmed' | 'failed'
const TERMINAL_STATUSES = ['completed', 'failed', 'cancelled', 'timed_out', 'lost']

export function resolveCollaborationCancelOutcome(result: unknown, taskId: string): CancelOutcome {
  const { cancelled, task, reason } = readRecord(result)
  const answered = readRecord(task)
  if (cancelled === true) return 'cancelled'
  if (
    firstCollapsed(answered.taskId, answered.id) === taskId &&
    TERMINAL_STATUSES.includes(normalizeStatus(answered.status))
  )
    return 'terminal'
  return reason === 'Subagent task not found.' || reason === 'Subagent was not running.' ? 'unconfirmed' : 'failed'
}

export function formatCollaborationDuration(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000) || 0)
  if (seconds < 60) return seconds <= 5 ? '刚刚' : `${seconds} 秒`
  const minutes = Math.floor(seconds / 60)
  if (minutes < 60) return `${minutes} 分钟`
  return `${Math.floor(minutes / 60)} 小时${minutes % 60 ? ` ${minutes % 60} 分钟` : ''}`
}
