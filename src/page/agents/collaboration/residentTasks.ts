/** The tasks under way. What the gateway has not listed yet stands here from the first word of its child session on. */
import { ref, shallowRef } from 'vue'
import {
  buildCollaborationTaskSignature,
  COLLABORATION_TASK_LIMIT,
  collapseText,
  isCollaborationTaskActive,
  isRuntimeCollaborationTask,
} from '../../gateway/collaboration.ts'
import { buildRuntimeCollaborationTask, isSubagentSession, mergeActiveCollaborationTasks } from './taskModel.ts'
import type { HeardRun, RunIdentity, TaskEntry } from './taskModel.ts'

export function createResidentTasks(onCommit: (tasks: readonly TaskEntry[]) => void) {
  const tasks = shallowRef<readonly TaskEntry[]>([])
  /** Views read it, so that durations go on even when nothing else has changed. */
  const clock = ref(Date.now())
  /** By child session, the oldest first. */
  const heard = new Map<string, TaskEntry>()
  /** By child session. An agent that is written to again goes on with the same work, for which the gateway lists no further task. */
  const titles = new Map<string, unknown>()
  const sign = (list: readonly TaskEntry[]) =>
    [buildCollaborationTaskSignature(list), ...list.map(({ title }) => title)].join('|')

  function commit(next: readonly TaskEntry[]): void {
    if (sign(next) !== sign(tasks.value)) tasks.value = next
    clock.value = Date.now()
    onCommit(tasks.value)
  }

  function reconcile(entries: readonly TaskEntry[]): void {
    const listed = entries.filter((task) => !isRuntimeCollaborationTask(task))
    // Also one that has ended: its last word may have come while nobody listened.
    for (const task of listed) {
      const session = collapseText(task.childSessionKey)
      const runId = collapseText(task.runId)
      const known = heard.get(session)
      if (session && task.title) titles.set(session, task.title)
      if (known && (runId ? runId === known.runId : isCollaborationTaskActive(task))) heard.delete(session)
    }
    commit(
      mergeActiveCollaborationTasks(
        listed.filter(isCollaborationTaskActive).slice(0, COLLABORATION_TASK_LIMIT),
        [...heard].map(([session, task]) => ({ ...task, title: titles.get(session) ?? task.title })),
      ),
    )
  }

  /** Makes sure that a child's run has its row. Answers undefined for what is no child's run. */
  function ensure(run: HeardRun): TaskEntry | undefined {
    const { sessionKey, runId } = run
    if (!isSubagentSession(sessionKey) || !runId) return undefined
    const listed = tasks.value.find(
      (task) => !isRuntimeCollaborationTask(task) && collapseText(task.childSessionKey) === sessionKey,
    )
    if (listed && (!listed.runId || collapseText(listed.runId) === runId)) return listed
    const known = heard.get(sessionKey)
    if (known?.runId === runId) return known
    const task = buildRuntimeCollaborationTask(run, known, Date.now())
    heard.delete(sessionKey)
    heard.set(sessionKey, task)
    for (const oldest of heard.keys()) if (heard.size > COLLABORATION_TASK_LIMIT) heard.delete(oldest)
    reconcile(tasks.value)
    return task
  }

  /** The run is over. */
  function remove({ sessionKey, runId }: Pick<RunIdentity, 'sessionKey' | 'runId'>): void {
    const before = heard.size
    for (const [session, task] of heard) {
      const isMeant = sessionKey
        ? session === sessionKey && (!runId || task.runId === runId)
        : runId !== '' && task.runId === runId
      if (isMeant) heard.delete(session)
    }
    if (heard.size < before) reconcile(tasks.value)
  }

  return {
    tasks,
    clock,
    reconcile,
    ensure,
    remove,
    /** Nobody tells any more when these runs end. Their rows stay until the gateway is asked again. */
    forgetHeard: () => heard.clear(),
    clear(): void {
      heard.clear()
      titles.clear()
      commit([])
    },
  }
}
export type ResidentTasks = ReturnType<typeof createResidentTasks>
