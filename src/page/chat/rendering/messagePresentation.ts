/** How the rows of a conversation read one after the other: who speaks, and where a turn ends. */
import type { ChatMessage } from '#shared/chat/record.ts'
import { hasToolTraceText } from '#shared/chat/toolTrace.ts'
import type { ChatRow } from '../row.ts'

/** What a scheduled task put into the conversation: a turn of its own. */
export const isStandaloneCronMessage = ({ role, idempotencyKey }: Pick<ChatMessage, 'role' | 'idempotencyKey'>): boolean =>
  role === 'assistant' && /^cron:[^:]+:./s.test(idempotencyKey)

const isMark = ({ compaction, sessionBoundary }: ChatRow) => compaction || sessionBoundary === true
const isAgentSide = (row: ChatRow) => !isMark(row) && (row.groupedNoise === true || row.role === 'assistant')

// A conversation of ten thousand rows is judged anew with every word of a reply, and these tests read whole texts.
const toolProcesses = new WeakMap<ChatRow, boolean>()
export function isToolProcess(row: ChatRow): boolean {
  const known = toolProcesses.get(row)
  if (known !== undefined) return known
  const isProcess = row.groupedNoise === true || Boolean(row.toolKind || row.toolCallId) || hasToolTraceText(row.text)
  toolProcesses.set(row, isProcess)
  return isProcess
}

/** An assistant's row that is over, whatever it holds. */
const isSettled = (row: ChatRow) => row.role === 'assistant' && !isMark(row) && !row.pending && !row.streaming && !row.groupedNoise

export interface MessagePresentation {
  /** The row opens a turn of the agent. */
  readonly showAgentHeader: readonly boolean[]
  readonly showFooter: readonly boolean[]
  /** Of the newest turn that no scheduled task made; -1 without one. */
  readonly lastAgentTurnStartIndex: number
  /** The newest reply that is over; -1 without one. */
  readonly lastSettledIndex: number
}

export function buildMessagePresentation(rows: readonly ChatRow[]): MessagePresentation {
  const showAgentHeader = rows.map((row, index) => {
    const before = rows[index - 1]
    return isAgentSide(row) && (!before || !isAgentSide(before) || isStandaloneCronMessage(row) || isStandaloneCronMessage(before))
  })
  const showFooter = rows.map(() => true)
  let hasLaterActivity = false
  for (const [index, row] of [...rows.entries()].reverse()) {
    if (isStandaloneCronMessage(row) || row.sessionBoundary || row.role === 'user') hasLaterActivity = false
    else if (!row.compaction) {
      if (hasLaterActivity && isSettled(row) && !isToolProcess(row)) showFooter[index] = false
      hasLaterActivity ||= isAgentSide(row) || isToolProcess(row)
    }
  }
  return {
    showAgentHeader, showFooter,
    lastAgentTurnStartIndex: rows.findLastIndex((row, index) => showAgentHeader[index]! && !isStandaloneCronMessage(row)),
    lastSettledIndex: rows.findLastIndex(isSettled),
  }
}
