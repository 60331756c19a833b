// This text becomes a module of the gateway, whose own functions are then imported under the names used here.
import fs from 'node:fs'
import path from 'node:path'
/* global getAgentRunContext, subagentRuns, openDiriDuzuStateDatabase, resolveActiveEmbeddedRunSessionId, isEmbeddedAgentRunActive,
   getQueueSize, isGatewayDraining, resolveSessionLane, resolveStateDir, resolveStorePath, resolveSessionFilePath, parseAgentSessionKey */

/** Finds sub-agent tasks whose executor is gone: no trace of it at two looks, half a minute apart. */
export function createSubagentOrphanGuard({ hasExecutionEvidence, now = Date.now }) {
  const AUTHORITY_MS = 60_000
  const QUIET_MS = 5 * 60_000
  const CONFIRM_MS = 30_000
  const MAX_OBSERVATIONS = 1000
  const observations = new Map()
  let authoritativeSince

  const isCandidate = (task) =>
    task?.runtime === 'subagent' &&
    task.taskKind !== 'codex-native' &&
    /^agent:[^:]+:subagent:[^:]+$/i.test(task.childSessionKey ?? '')

  /** The task's own times when it has been quiet long enough, else nothing. */
  const readQuietTimes = (task, time) => {
    const times = [task.createdAt, task.startedAt, task.lastEventAt].filter((value) => value != null)
    const sound = times.length > 0 && times.every((value) => Number.isFinite(value) && value > 0)
    return sound && time - Math.max(...times) >= QUIET_MS ? times : undefined
  }

  /** Evidence that is missing or cannot be read proves nothing. */
  const showsNoLife = (task, time) => {
    try {
      return hasExecutionEvidence(task, time) === false
    } catch {
      return false
    }
  }

  return {
    isCandidate,

    setAuthoritative(value) {
      if (value === true) {
        authoritativeSince ??= now()
        return
      }
      authoritativeSince = undefined
      observations.clear()
    },

    isOrphan(task) {
      const time = now()
      const lives = isCandidate(task) && task.taskId && task.runId && ['queued', 'running'].includes(task.status)
      const times =
        lives && authoritativeSince !== undefined && time - authoritativeSince >= AUTHORITY_MS
          ? readQuietTimes(task, time)
          : undefined
      if (!times || !showsNoLife(task, time)) {
        observations.delete(task?.taskId)
        return false
      }
      const signature = JSON.stringify([task.runId, task.childSessionKey, task.status, ...times])
      const seen = observations.get(task.taskId)
      if (seen && seen.signature === signature && time >= seen.time) return time - seen.time >= CONFIRM_MS
      observations.delete(task.taskId)
      observations.set(task.taskId, { signature, time })
      if (observations.size > MAX_OBSERVATIONS) observations.delete(observations.keys().next().value)
      return false
    },
  }
}

/** Whether anything shows that a task's run may still be alive, or be owned by somebody else. It only reads. */
export function hasQuelvarSubagentExecutionEvidence(task, now) {
  const RECENT_MS = 5 * 60_000
  const normalize = (value) =>
    String(value ?? '')
      .trim()
      .toLowerCase()
  const key = normalize(task.childSessionKey)
  const isSession = (value) => normalize(value) === key
  const isRecord = (value) => typeof value === 'object' && value !== null && !Array.isArray(value)
  /** Only "does not exist" counts as absent. */
  const unlessMissing = (read) => {
    try {
      return read()
    } catch (error) {
      if (error?.code === 'ENOENT') return undefined
      throw error
    }
  }
  const isRecent = (value) => value != null && (!Number.isFinite(value) || now - value < RECENT_MS)

  if (isGatewayDraining() || getAgentRunContext(task.runId)) return true
  const activeSessionId = resolveActiveEmbeddedRunSessionId(key)
  if (activeSessionId && isEmbeddedAgentRunActive(activeSessionId)) return true
  if (getQueueSize(resolveSessionLane(key)) > 0) return true
  for (const [runId, run] of subagentRuns) {
    if (
      runId === task.runId ||
      run.runId === task.runId ||
      isSession(run.childSessionKey) ||
      isSession(run.requesterSessionKey)
    )
      return true
  }

  const database = openDiriDuzuStateDatabase()
  // The gateway opens its database itself; some of its releases wrap it in a record.
  const db = database.db ?? database
  const runs = db.prepare('SELECT run_id, child_session_key, requester_session_key FROM subagent_runs').all()
  if (
    runs.some(
      (row) => row.run_id === task.runId || isSession(row.child_session_key) || isSession(row.requester_session_key),
    )
  )
    return true
  const row = db
    .prepare(
      'SELECT runtime, status, run_id, child_session_key, created_at, started_at, last_event_at FROM task_runs WHERE task_id = ?',
    )
    .get(task.taskId)
  const stored = row && [
    row.runtime,
    row.status,
    row.run_id,
    row.child_session_key,
    row.created_at,
    row.started_at,
    row.last_event_at,
  ]
  const held = [
    task.runtime,
    task.status,
    task.runId,
    task.childSessionKey,
    task.createdAt,
    task.startedAt,
    task.lastEventAt,
  ]
  if (!stored || stored.some((value, index) => (value ?? null) !== (held[index] ?? null))) return true
  if (unlessMissing(() => fs.statSync(path.join(resolveStateDir(), 'subagents', 'runs.json')))) return true

  const { agentId } = parseAgentSessionKey(key)
  const storeText = unlessMissing(() => fs.readFileSync(resolveStorePath(agentId), 'utf8'))
  if (storeText === undefined) return false
  const store = JSON.parse(storeText)
  if (!isRecord(store)) throw new Error('Invalid session store')
  const found = Object.entries(store).find(([sessionKey]) => isSession(sessionKey))
  if (!found) return false
  const entry = found[1]
  if (!isRecord(entry) || typeof entry.sessionId !== 'string' || entry.sessionId === '')
    throw new Error('Invalid session entry')
  if (isEmbeddedAgentRunActive(entry.sessionId) || getQueueSize(resolveSessionLane(entry.sessionId)) > 0) return true
  if (isRecent(entry.updatedAt) || isRecent(entry.subagentRecovery?.lastAttemptAt)) return true
  const transcript = resolveSessionFilePath(entry.sessionId, entry, agentId)
  if (unlessMissing(() => fs.statSync(`${transcript}.lock`))) return true
  const written = unlessMissing(() => fs.statSync(transcript))
  return written !== undefined && now - written.mtimeMs < RECENT_MS
}
