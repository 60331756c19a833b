/** An error of the connection goes by itself as soon as a fresh reply shows that the connection works again. */
import { watch } from 'vue'
import { hasToolTraceText } from '#shared/chat/toolTrace.ts'
import type { ChatRow } from '../row.ts'

/** Clocks of gateway and page may differ a little. */
const FRESHNESS_MARGIN_MS = 3000
const TAIL = 160

const countMedia = ({ attachments, imageUrlHints = [], externalImages }: ChatRow) => [
  attachments.length,
  imageUrlHints.length,
  externalImages.length,
]
const isReply = (row: ChatRow) =>
  row.role === 'assistant' &&
  !row.pending &&
  !row.compaction &&
  !row.sessionBoundary &&
  !row.groupedNoise &&
  !row.toolKind &&
  !row.toolCallId &&
  !hasToolTraceText(row.text) &&
  (row.text.trim() !== '' || countMedia(row).some(Boolean))

/** The newest words of the agent. The signature changes while they grow. */
function readLatestReply(rows: readonly ChatRow[]): { signature: string; timestamp: number; streaming: boolean } {
  const row = rows.findLast(isReply)
  if (!row) return { signature: '', timestamp: 0, streaming: false }
  const { renderKey, id, timestamp, text, streaming = false } = row
  const said = text.trim()
  return {
    signature: [renderKey || id, timestamp, said.length, said.slice(-TAIL), ...countMedia(row)].join('|'),
    timestamp,
    streaming,
  }
}

export interface ErrorDismissalNeeds {
  error: () => string
  clearError(): void
  activeAgentId: () => string
  rows: () => readonly ChatRow[]
  isBusy: () => boolean
  pointsExhausted: () => boolean
}

export function useErrorDismissal(needs: ErrorDismissalNeeds): void {
  const { error, clearError, activeAgentId, rows, isBusy, pointsExhausted } = needs
  let baseline = ''
  let shownAt = 0
  // What another agent said last is no news either.
  watch(
    [error, activeAgentId],
    () => {
      baseline = error() && readLatestReply(rows()).signature
      shownAt = Date.now()
    },
    { immediate: true, flush: 'sync' },
  )
  // Whoever has just bought points would else read that they are still missing, and pay again.
  watch(pointsExhausted, (isOut) => {
    if (!isOut && /积分|余额/.test(error())) clearError()
  })
  // Without an error nobody looks at the rows.
  watch(
    () => error() && readLatestReply(rows()).signature,
    (signature) => {
      if (!signature || signature === baseline) return
      const { streaming, timestamp } = readLatestReply(rows())
      if (streaming || isBusy() || timestamp >= shownAt - FRESHNESS_MARGIN_MS) clearError()
      else baseline = signature
    },
  )
}
