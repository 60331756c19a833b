/** Work that died with its gateway: the next one lists it as running until its own sweep, many minutes later. */
import { readRecord } from '#shared/values.ts'
import { collapseText, normalizeStatus } from '../../gateway/collaboration.ts'
import type { Connection } from '../../gateway/slices.ts'
import type { LiveActivityBoard } from './liveActivities.ts'
import { COLLABORATION_TASK_REQUEST } from './taskDetail.ts'
import { identify, isSubagentSession } from './taskModel.ts'
import type { TaskEntry } from './taskModel.ts'

/** The gateway may take up by itself what its restart has cut. */
const CONFIRM_MS = 30_000

export function createLostRuns(connection: Pick<Connection, 'request'>, activities: Pick<LiveActivityBoard, 'update'>) {
  /** By child session, in this connection: a number tells since when nobody is at work there. */
  const signs = new Map<string, 'alive' | 'lost' | number>()

  async function look(sessionKey: string): Promise<void> {
    const answer = await connection.request('chat.history', { sessionKey, limit: 1 }, COLLABORATION_TASK_REQUEST).catch(() => undefined)
    const sign = signs.get(sessionKey)
    if (!answer || sign === 'alive') return
    if (readRecord(answer).hasActiveRun !== false) signs.set(sessionKey, 'alive')
    else if (sign === undefined) signs.set(sessionKey, Date.now())
    else if (isOld(sign)) signs.set(sessionKey, 'lost')
  }
  const isOld = (sign: unknown) => typeof sign === 'number' && Date.now() - sign >= CONFIRM_MS

  return {
    /** The listed task as it stands: lost when two looks, half a minute apart, found nobody at work on it. */
    judge(task: TaskEntry): TaskEntry {
      const sessionKey = collapseText(task.childSessionKey)
      if (!isSubagentSession(sessionKey) || normalizeStatus(task.status) !== 'running') return task
      const sign = signs.get(sessionKey)
      if (sign === undefined || isOld(sign)) void look(sessionKey)
      if (typeof sign === 'number') activities.update(identify(task), '正在确认任务是否仍在执行')
      return sign === 'lost' ? { ...task, status: 'lost' } : task
    },
    /** Whoever is heard of is at work. */
    noteLife: (sessionKey: string) => { if (isSubagentSession(sessionKey)) signs.set(sessionKey, 'alive') },
    forget: () => signs.clear(),
  }
}
