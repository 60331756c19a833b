// The ledger of work that one agent gave to another.
import { randomUUID } from 'node:crypto'
import { emitAgentEvent } from './agent-events-runs.js'
import { openDiriDuzuStateDatabase } from './diriduzu-state-db-tables.js'
import { abortRuns } from './runs-embedded.js'
import { subagentRuns } from './subagent-registry-state-runs.js'
import { text } from './values.js'

const TERMINAL = new Set(['completed', 'failed', 'cancelled', 'timed_out', 'lost'])
const KEPT_TASKS = 500
const tasks = new Map()

export const isTerminalTaskStatus = (status) => TERMINAL.has(status)
export const getTaskById = (taskId) => tasks.get(text(taskId))

/** Newest first. */
export function listTasks({ sessionKey, limit = 100 } = {}) {
  const key = text(sessionKey).toLowerCase()
  return [...tasks.values()].filter((task) => !key || task.sessionKey === key).sort((left, right) => right.createdAt - left.createdAt).slice(0, limit)
}

export function restoreTasks() {
  tasks.clear()
  for (const row of openDiriDuzuStateDatabase().prepare('SELECT record FROM task_runs ORDER BY created_at').all()) {
    const task = JSON.parse(row.record)
    tasks.set(task.taskId, task)
  }
}

export function createTask(details) {
  const now = Date.now()
  const taskId = randomUUID()
  const finished = [...tasks.values()].filter((task) => isTerminalTaskStatus(task.status))
  for (const task of finished.slice(0, Math.max(0, tasks.size - KEPT_TASKS))) removeTask(task.taskId)
  return save({ taskId, id: taskId, status: 'queued', createdAt: now, updatedAt: now, lastEventAt: now, cancellable: true, ...details })
}

export function updateTask(taskId, patch) {
  const task = getTaskById(taskId)
  if (!task) return undefined
  const now = Date.now()
  const ended = isTerminalTaskStatus(patch.status)
  return save({ ...task, ...patch, updatedAt: now, lastEventAt: now, ...(ended && { endedAt: patch.endedAt ?? now, cancellable: false }) })
}

export const markTaskLostById = ({ taskId, endedAt, error }) => updateTask(taskId, { status: 'lost', endedAt, error })

function save(task) {
  tasks.set(task.taskId, task)
  openDiriDuzuStateDatabase()
    .prepare('INSERT OR REPLACE INTO task_runs (task_id, runtime, status, run_id, child_session_key, created_at, started_at, last_event_at, record) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)')
    .run(task.taskId, task.runtime, task.status, task.runId ?? null, task.childSessionKey ?? null, task.createdAt, task.startedAt ?? null, task.lastEventAt ?? null, JSON.stringify(task))
  emitAgentEvent('tasks', { action: 'changed', taskId: task.taskId, status: task.status, sessionKey: task.sessionKey })
  return task
}

function removeTask(taskId) {
  tasks.delete(taskId)
  openDiriDuzuStateDatabase().prepare('DELETE FROM task_runs WHERE task_id = ?').run(taskId)
}

/** Stops the run behind a task, when it is one of this process. */
function killSubagentRun({ runId, childSessionKey }) {
  const found = subagentRuns.has(runId)
  return { found, killed: found && abortRuns({ sessionKey: childSessionKey, runId }, 'task cancelled').length > 0 }
}

export async function cancelTaskById({ taskId, reason }) {
  const task = getTaskById(taskId)
  if (!task) return { found: false, cancelled: false, reason: 'Task not found.' }
  if (isTerminalTaskStatus(task.status)) return { found: true, cancelled: false, reason: 'Task is already terminal.', task: { ...task } }
  const killed = killSubagentRun(task)
  if (!killed.found || !killed.killed) {
    return { found: true, cancelled: false, reason: killed.found ? 'Subagent was not running.' : 'Subagent task not found.', task: { ...task } }
  }
  const updated = updateTask(task.taskId, { status: 'cancelled', error: text(reason) || undefined })
  return { found: true, cancelled: true, task: { ...updated } }
}
