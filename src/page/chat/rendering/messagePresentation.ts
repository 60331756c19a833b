/** How the rows of a conversation read one after the other: who speaks, and where a turn ends. */
import type { ChatMessage } from '#shared/chat/record.ts'
import { hasToolTraceText } from '#shared/chat/toolTrace.ts'
import { remember } from '#shared/remember.ts'
import type { ChatRow } from '../row.ts'

/** What a scheduled task put into the conversation: a turn of its own. */
export const isStandaloneCronMessage = ({
  role,
  idempotencyKey,
}: Pick<ChatMessage, 'role' | 'idempotencyKey'>): boolean =>
  role === 'assistant' && /^cron:[^:]+:./s.test(idempotencyKey)

/** What scheduled tasks told while it was being written stands below it. */
export const findNewest = (rows: readonly ChatRow[]): ChatRow | undefined =>
  rows.findLast((row) => !isStandaloneCronMessage(row))

const isMark = ({ compaction, sessionBoundary }: ChatRow) => compaction || sessionBoundary === true
const isAgentSide = (row: ChatRow) => !isMark(row) && (row.groupedNoise === true || row.role === 'assistant')

/** Asked for all rows in sight at every word of a reply, and a text can be long. */
const isToolProcess = remember(
  ({ groupedNoise, toolKind, toolCallId, text }: ChatRow) =>
    groupedNoise || toolKind !== '' || toolCallId !== '' || hasToolTraceText(text),
)
/** An assistant's row that is over, whatever it holds. */
const isSettledReply = (row: ChatRow) =>
  row.role === 'assistant' && !isMark(row) && !row.pending && !row.streaming && !row.groupedNoise
const startsTurn = (row: ChatRow) => isStandaloneCronMessage(row) || row.sessionBoundary === true || row.role === 'user'

// Each answer looks only at a row and its neighbours, so that ten thousand rows cost no more than ten.

/** The row opens a turn of the agent. */
export function showsAgentHeader(rows: readonly ChatRow[], index: number): boolean {
  const [before, row] = [rows[index - 1], rows[index]!]
  return (
    isAgentSide(row) &&
    (!before || !isAgentSide(before) || isStandaloneCronMessage(row) || isStandaloneCronMessage(before))
  )
}

/** Of the replies in one turn, only the last has a footer, also when the turn broke off amid the tools that follow it. */
export function showsFooter(rows: readonly ChatRow[], index: number): boolean {
  const row = rows[index]!
  if (!isSettledReply(row) || isToolProcess(row) || isStandaloneCronMessage(row)) return true
  for (let next = index + 1; next < rows.length; next += 1) {
    const later = rows[next]!
    if (startsTurn(later)) return true
    if (isToolProcess(later) ? later.inProgress : isAgentSide(later)) return false
  }
  return true
}

/** The newest reply that is over; -1 without one. */
export const findLastSettledReply = (rows: readonly ChatRow[]): number => rows.findLastIndex(isSettledReply)

/** Where the agent's newest turn begins, scheduled tasks left out; -1 without one. */
export const findLastAgentTurn = (rows: readonly ChatRow[]): number =>
  rows.findLastIndex((row, index) => showsAgentHeader(rows, index) && !isStandaloneCronMessage(row))
