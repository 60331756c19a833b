/** The words and small rules that the collaboration panel and the tracking of its tasks share. */
import { formatLocalTime } from '../text/times.ts'
import { normalizeChatTimestamp } from '#shared/chat/time.ts'
import { readFirstText, readRecord } from '#shared/values.ts'

const COLLABORATION_ACTIVE_STATUSES: readonly string[] = ['queued', 'running']
export const COLLABORATION_TERMINAL_RETENTION_MS = 6 * 60 * 60_000
export const COLLABORATION_TASK_LIMIT = 8
/** `clientSource` of a task that the page made itself from the events of a child session. */
export const COLLABORATION_RUNTIME_TASK_SOURCE = 'child-session-runtime'
export const COLLABORATION_DETAIL_MESSAGE_LIMIT = 16
const ACTIVITY_TAIL_LENGTH = 180

export interface TaskStatusMeta {
  label: string
  tone: 'pending' | 'running' | 'success' | 'danger' | 'muted'
}

const TASK_STATUS_META: Readonly<Record<string, TaskStatusMeta>> = {
  queued: { label: '等待中', tone: 'pending' },
  running: { label: '协作中', tone: 'running' },
  completed: { label: '已完成', tone: 'success' },
  failed: { label: '未完成', tone: 'danger' },
  cancelled: { label: '已取消', tone: 'muted' },
  timed_out: { label: '已超时', tone: 'danger' },
}
export const describeTaskStatus = (status: string): TaskStatusMeta =>
  Object.hasOwn(TASK_STATUS_META, status) ? TASK_STATUS_META[status]! : { label: '状态未知', tone: 'muted' }

const STATUS_SYNONYMS: ReadonlyMap<string, string> = new Map([
  ['', 'queued'],
  ['pending', 'queued'],
  ['in_progress', 'running'],
  ['in-progress', 'running'],
  ['succeeded', 'completed'],
  ['success', 'completed'],
  ['canceled', 'cancelled'],
  ['timeout', 'timed_out'],
])

/** One line of text: every run of white space becomes one blank. */
export function collapseText(value: unknown): string {
  return value == null || typeof value === 'object' ? '' : String(value).replace(/\s+/g, ' ').trim()
}

/** The first of the values that holds text, as one line. */
export const firstCollapsed = (...values: unknown[]) => values.map(collapseText).find(Boolean) ?? ''

export function normalizeStatus(value: unknown): string {
  const status = collapseText(value).toLowerCase()
  return STATUS_SYNONYMS.get(status) ?? status
}

export function normalizeCollaborationTimestamp(value: unknown): number {
  return normalizeChatTimestamp(value instanceof Date ? value.getTime() : value)
}

type TaskLike = object

export function isCollaborationTaskActive(task: TaskLike): boolean {
  return COLLABORATION_ACTIVE_STATUSES.includes(normalizeStatus(readRecord(task).status))
}

export function isRuntimeCollaborationTask(task: TaskLike): boolean {
  return collapseText(readRecord(task).clientSource) === COLLABORATION_RUNTIME_TASK_SOURCE
}

/** Two lists with one signature need no new drawing. */
export function buildCollaborationTaskSignature(tasks: readonly TaskLike[]): string {
  return tasks
    .flatMap((task) => {
      const { id, taskId, status, updatedAt } = readRecord(task)
      const key = firstCollapsed(id, taskId)
      return key ? `${key}:${normalizeStatus(status)}:${normalizeCollaborationTimestamp(updatedAt)}` : []
    })
    .join('|')
}

// ---- live activity

export interface CollaborationActivityIdentity {
  taskId?: string
  runId?: string
  sessionKey?: string
}

/** Activity is filed under every key, so that a look-up by any of them finds it. */
export function buildCollaborationActivityKeys({ taskId, runId, sessionKey }: CollaborationActivityIdentity): string[] {
  return [...new Set([taskId, runId, sessionKey].map((key) => key?.trim() ?? '').filter(Boolean))]
}

export function resolveCollaborationActivityTailKey({
  taskId,
  runId,
  sessionKey,
}: CollaborationActivityIdentity): string {
  return readFirstText(sessionKey, runId, taskId)
}

export function normalizeCollaborationActivityTail(text: string, limit = ACTIVITY_TAIL_LENGTH): string {
  const length = limit > 0 ? limit : ACTIVITY_TAIL_LENGTH
  const tail = collapseText(text.slice(-4 * length))
  // A sign that takes two units is never cut in half.
  return tail.length <= length ? tail : `…${tail.slice(tail.length - length + 1).replace(/^[\uDC00-\uDFFF]/, '')}`
}

export function mergeCollaborationActivityTail(previous: string, delta: string, limit?: number): string {
  return normalizeCollaborationActivityTail(previous + delta, limit)
}

// ---- the panel

export const formatCollaborationTime = (timestamp: unknown): string =>
  formatLocalTime(normalizeCollaborationTimestamp(timestamp))
