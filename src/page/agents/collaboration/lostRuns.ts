/** Work that died with its gateway: the next one lists it as running until its own sweep, many minutes later. */
import { readList, readRecord, readText } from '#shared/values.ts'
import { collapseText, normalizeStatus } from '../../gateway/collaboration.ts'
import type { Connection } from '../../gateway/slices.ts'
import type { LiveActivityBoard } from './liveActivities.ts'
import { COLLABORATION_TASK_REQUEST } from './taskDetail.ts'
import { identify, isSubagentSession } from './taskModel.ts'
import type { TaskEntry } from './taskModel.ts'

/** The gateway may take up by itself what its restart has cut. */
const CONFIRM_MS = 30_000

/** Found lost before: they don't come back to life on the screen with each load of the page. */
const STORAGE_KEY = 'quelvar:lostRuns'
const MOST_STORED = 40
function readLost(): string[] {
  try {
    return readList(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]'))
      .map(readText)
      .filter(Boolean)
  } catch {
    return []
  }
}
function storeLost(sessions: readonly string[]): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(sessions.slice(-MOST_STORED)))
  } catch {
    // They are then looked after once more.
  }
}

export function createLostRuns(connection: Pick<Connection, 'request'>, activities: Pick<LiveActivityBoard, 'update'>) {
  /** By child session, in this connection: a number tells since when nobody is at work there. */
  const signs = new Map<string, 'alive' | 'lost' | number>()
  const isOld = (sign: unknown) => typeof sign === 'number' && Date.now() - sign >= CONFIRM_MS

  async function look(sessionKey: string): Promise<void> {
    const answer = await connection
      .request('chat.history', { sessionKey, limit: 1 }, COLLABORATION_TASK_REQUEST)
      .catch(() => undefined)
    const sign = signs.get(sessionKey)
    if (!answer || sign === 'alive') return
    if (readRecord(answer).hasActiveRun !== false) noteLife(sessionKey)
    else if (isOld(sign) || readLost().includes(sessionKey)) {
      signs.set(sessionKey, 'lost')
      storeLost([...readLost().filter((lost) => lost !== sessionKey), sessionKey])
    } else if (sign === undefined) signs.set(sessionKey, Date.now())
  }

  /** Whoever is heard of is at work. */
  function noteLife(sessionKey: string): void {
    if (!isSubagentSession(sessionKey) || signs.get(sessionKey) === 'alive') return
    signs.set(sessionKey, 'alive')
    if (readLost().includes(sessionKey)) storeLost(readLost().filter((lost) => lost !== sessionKey))
  }

  return {
    /** The listed task as it stands: lost when two looks, half a minute apart, found nobody at work on it. */
    judge(task: TaskEntry): TaskEntry {
      const sessionKey = collapseText(task.childSessionKey)
      if (!isSubagentSession(sessionKey) || normalizeStatus(task.status) !== 'running') return task
      const sign = signs.get(sessionKey)
      if (sign === undefined || isOld(sign)) void look(sessionKey)
      if (typeof sign === 'number') activities.update(identify(task), '正在确认任务是否仍在执行')
      return sign === 'lost' || (sign === undefined && readLost().includes(sessionKey))
        ? { ...task, status: 'lost' }
        : task
    },
    noteLife,
    forget: () => signs.clear(),
  }
}
