/** What a refresh of the gateway's history has to ask the host, and the order in which messages are shown. */
import type { PageChatMessage } from '#shared/chat/record.ts'
import { readText } from '#shared/values.ts'
import { differ } from './runRules.ts'

export interface SessionMetaRefreshPlan {
  /** The session's meta must be read afresh. */
  force: boolean
  includeCurrentCursor: boolean
  shouldRefresh: boolean
}

export function planGatewaySessionMetaRefresh(input: {
  sessionChanged?: boolean
  storePath?: string
  sessionId?: string
  gatewayMessageCount?: number
  historyLimit?: number
}): SessionMetaRefreshPlan {
  const force = input.sessionChanged === true || !readText(input.storePath) || !readText(input.sessionId)
  // A full window means that older messages may exist.
  const includeCurrentCursor = Math.max(0, input.gatewayMessageCount || 0) >= Math.max(1, input.historyLimit || 1)
  return { force, includeCurrentCursor, shouldRefresh: force || includeCurrentCursor }
}

// ---- presentation order

export interface TimelineEntry<Message = PageChatMessage> {
  message: Message
  index: number
  timestamp: number | undefined
}

/** Messages without a time go behind those that have one. */
function compareTimelineEntries(first: Omit<TimelineEntry, 'message'>, second: Omit<TimelineEntry, 'message'>): number {
  if (first.timestamp === second.timestamp) return first.index - second.index
  if (first.timestamp === undefined) return 1
  if (second.timestamp === undefined) return -1
  return first.timestamp - second.timestamp
}

function resolveTimelineTimestamp({ timestamp }: { timestamp?: unknown }): number | undefined {
  const isGiven = typeof timestamp === 'number' || (typeof timestamp === 'string' && timestamp.trim() !== '')
  const time = isGiven ? Number(timestamp) : Number.NaN
  return Number.isFinite(time) ? time : undefined
}

/** So far back no message is told out of turn: the machine's clock was set. */
const CLOCK_SET_BACK_MS = 60_000

/**
 * Sorts each session's messages by time; a list that is in order comes back as the same list. Where the clock was set
 * back, the history's own order holds: what came later would else stand above what came before.
 */
export function stabilizeChatPresentationOrder<Message extends PageChatMessage>(messages: Message[]): Message[] {
  let ordered: Message[] | undefined
  let start = 0
  let session = ''
  let lastTime = -Infinity
  let lastStoredTime = -Infinity
  let hasUntimed = false
  let isOutOfOrder = false

  const closeSegment = (end: number, nextStart: number) => {
    if (isOutOfOrder) {
      ordered ??= [...messages]
      const entries = messages
        .slice(start, end)
        .map((message, index) => ({ message, index, timestamp: resolveTimelineTimestamp(message) }))
        .sort(compareTimelineEntries)
      for (const [index, { message }] of entries.entries()) ordered[start + index] = message
    }
    start = nextStart
    lastTime = -Infinity
    lastStoredTime = -Infinity
    hasUntimed = false
    isOutOfOrder = false
  }

  for (const [index, message] of messages.entries()) {
    const messageSession = readText(message.sessionId)
    if (message.sessionBoundary) {
      closeSegment(index, index + 1)
      session = messageSession
      continue
    }
    if (differ(messageSession, session)) closeSegment(index, index)
    session = messageSession || session
    const time = resolveTimelineTimestamp(message)
    if (time === undefined) {
      hasUntimed = true
      continue
    }
    if (message.historySource) {
      if (time < lastStoredTime - CLOCK_SET_BACK_MS) closeSegment(index, index)
      lastStoredTime = time
    }
    if (hasUntimed || time < lastTime) isOutOfOrder = true
    lastTime = time
  }
  closeSegment(messages.length, messages.length)
  return ordered ?? messages
}
