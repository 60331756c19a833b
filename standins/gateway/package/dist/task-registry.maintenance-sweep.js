// Ends tasks whose executor is gone.
import { getAgentRunContext } from './agent-events-runs.js'
import { readSessions } from './session-store.js'
import { parseAgentSessionKey } from './session-key-utils-keys.js'
import { getTaskById, isTerminalTaskStatus, listTasks, markTaskLostById } from './task-registry-store.js'

const SWEEP_INTERVAL_MS = 60_000
const GRACE_MS = 5 * 60_000

const maintenance = {
  registry: { getTaskById, listTasks, markTaskLostById },
  /** Whether this process alone runs the tasks, so that a run that it does not know is gone. */
  runtimeAuthoritative: true,
  timer: undefined,
}

/** A child session in the index counts as a sign that its executor lives. */
function hasBackingSession(task) {
  const owner = parseAgentSessionKey(task.childSessionKey)
  return owner !== null && task.childSessionKey in readSessions(owner.agentId)
}

function shouldMarkLost(task, now) {
  if (isTerminalTaskStatus(task.status) || now - task.lastEventAt < GRACE_MS) return false
  return !getAgentRunContext(task.runId) && !hasBackingSession(task)
}

function resolveTaskLostError(task) {
  return `the executor of ${task.runtime} task ${task.taskId} is gone`
}

function markTaskLost(task, now) {
  return maintenance.registry.markTaskLostById({ taskId: task.taskId, endedAt: now, error: resolveTaskLostError(task) }) ?? task
}

export function sweepTasks(now = Date.now()) {
  const lost = maintenance.registry.listTasks({ limit: Number.POSITIVE_INFINITY }).filter((task) => shouldMarkLost(task, now))
  return lost.map((task) => markTaskLost(task, now)).filter((task) => task.status === 'lost').length
}

export function startTaskRegistryMaintenance() {
  clearInterval(maintenance.timer)
  maintenance.timer = setInterval(() => {
    try {
      sweepTasks()
    } catch (error) {
      process.stderr.write(`task maintenance failed: ${error.message}\n`)
    }
  }, SWEEP_INTERVAL_MS)
  maintenance.timer.unref()
}

export function stopTaskRegistryMaintenance() {
  clearInterval(maintenance.timer)
  maintenance.timer = undefined
}

export function configureTaskRegistryMaintenance(options) {
  if (options.runtimeAuthoritative !== undefined) maintenance.runtimeAuthoritative = options.runtimeAuthoritative
}
