/** Rules that make a refresh of the gateway's history window safe, and keep the shown order in time order. */
import type { PageChatMessage } from '#shared/chat/record.ts'
import { readText } from '#shared/values.ts'
import { differ, isPositive } from './runRules.ts'

function buildTranscriptPrefixIdentity(message: PageChatMessage, position: number): string {
  const id = readText(message.id)
  return id ? `id:${id}` : [message.role, message.timestamp || 0, message.text, message.toolCallId, position].join('::')
}

/** Keeps the older messages that were paged in from the transcript in front of a new gateway window. */
export function prependTranscriptHistoryPrefix(
  windowMessages: PageChatMessage[], previousMessages: readonly PageChatMessage[], sessionId = '',
): PageChatMessage[] {
  const windowStart = windowMessages.reduce((first, { timestamp }) => (isPositive(timestamp) ? Math.min(first, timestamp) : first), Infinity)
  if (windowStart === Infinity) return windowMessages
  const taken = new Map<string, PageChatMessage>()
  for (const [position, message] of previousMessages.entries()) {
    const isOlder = isPositive(message.timestamp) && message.timestamp < windowStart
    if (message.historySource !== 'transcript' || !isOlder || differ(message.sessionId, sessionId)) continue
    const identity = buildTranscriptPrefixIdentity(message, position)
    if (!taken.has(identity)) taken.set(identity, message)
  }
  return taken.size > 0 ? [...taken.values(), ...windowMessages] : windowMessages
}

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

interface ChatStateIdentity {
  agentId?: string
  sessionKey?: string
  sessionId?: string
}

export interface HistoryRefreshGuard {
  requestGeneration: number
  currentGeneration: number
  requestAgentId: string
  activeAgentId: string
  /** The chat state when the request left, and as it is stored now. */
  requestState?: ChatStateIdentity | null
  currentState?: ChatStateIdentity | null
}

/** False once the user, or a newer refresh, has moved on. */
export function canApplyGatewayHistoryRefresh(guard: HistoryRefreshGuard): boolean {
  const agentId = readText(guard.requestAgentId)
  const { requestState, currentState } = guard
  const hasMoved = (before: unknown, now: unknown) => readText(before) !== '' && readText(before) !== readText(now)
  return guard.requestGeneration === guard.currentGeneration
    && agentId !== ''
    && agentId === readText(guard.activeAgentId)
    && !hasMoved(currentState?.agentId, agentId)
    && !hasMoved(requestState?.sessionKey, currentState?.sessionKey)
    && !hasMoved(requestState?.sessionId, currentState?.sessionId)
}

export interface CurrentPagingState {
  /** Cursor into the current session's transcript; only the host can read it. */
  currentNextCursor: string
  hasMoreCurrent: boolean
}

type PagingSource = Partial<CurrentPagingState> & { sessionId?: string }

export function resolveGatewayCurrentPagingState(input: {
  sessionChanged?: boolean
  preserveLatestCursor?: boolean
  latestState?: PagingSource | null
  metaState?: PagingSource | null
  expectedSessionId?: string
  baseState?: PagingSource | null
}): CurrentPagingState {
  const { sessionChanged, latestState, metaState, baseState } = input
  const preserves = !sessionChanged && input.preserveLatestCursor === true
  const ownMeta = differ(metaState?.sessionId, input.expectedSessionId) ? undefined : metaState
  const source = (preserves ? latestState : ownMeta) ?? {}
  const fallback = (sessionChanged ? undefined : latestState ?? baseState) ?? {}
  return {
    currentNextCursor: readText(('currentNextCursor' in source ? source : fallback).currentNextCursor),
    hasMoreCurrent: Boolean(('hasMoreCurrent' in source ? source : fallback).hasMoreCurrent),
  }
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

/** Sorts each session's messages by time; a list that is in order comes back as the same list. */
export function stabilizeChatPresentationOrder<Message extends PageChatMessage>(messages: Message[]): Message[] {
  let ordered: Message[] | undefined
  let start = 0
  let session = ''
  let lastTime = -Infinity
  let hasUntimed = false
  let isOutOfOrder = false

  const closeSegment = (end: number, nextStart: number) => {
    if (isOutOfOrder) {
      ordered ??= [...messages]
      const entries = messages.slice(start, end)
        .map((message, index) => ({ message, index, timestamp: resolveTimelineTimestamp(message) }))
        .sort(compareTimelineEntries)
      for (const [index, { message }] of entries.entries()) ordered[start + index] = message
    }
    start = nextStart
    lastTime = -Infinity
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
    if (hasUntimed || time < lastTime) isOutOfOrder = true
    lastTime = time
  }
  closeSegment(messages.length, messages.length)
  return ordered ?? messages
}
