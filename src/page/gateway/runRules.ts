/** Which views of one chat turn belong together, and how its run ended. */
import {
  isConversationHistoryAnchor,
  isRenderableAssistantFinal,
  isToolMessage,
  messageHasRenderableMedia,
} from '#shared/chat/anchors.ts'
import { readWord } from '#shared/chat/contentText.ts'
import type { PageChatMessage } from '#shared/chat/record.ts'
import { normalizeToken, OUTCOMES, resolveAssistantTerminal, resolveMessageTimestamp } from '#shared/chat/runEnds.ts'
import type { RunOutcome, RunTerminal } from '#shared/chat/runEnds.ts'
import { readFirstText, readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import {
  OPTIMISTIC_FINAL_CLOCK_SKEW_MS,
  OPTIMISTIC_FINAL_MAX_DELTA_MS,
  PENDING_LOCAL_USER_ACK_CLOCK_SKEW_MS,
  PENDING_LOCAL_USER_ACK_WINDOW_MS,
  USER_MESSAGE_DEFAULT_MERGE_WINDOW_MS,
} from './mergeWindows.ts'

/** A chat message record, or a message as the gateway sends it. */
export type MessageLike = object | null | undefined

const read = (message: MessageLike): UnknownRecord => readRecord(message)

// ---- user messages

export function resolveUserMessageRunId(message: MessageLike): string {
  const { role, idempotencyKey, clientRunId, runId, id } = read(message)
  if (readWord(role) !== 'user') return ''
  const key = readText(idempotencyKey)
  if (key.length > 5 && key.endsWith(':user')) return key.slice(0, -5).trim()
  const localId = readText(id)
  return readFirstText(clientRunId, runId) || (localId.startsWith('local-') ? localId.slice(6).trim() : '')
}

/** Shown by the page, and not yet confirmed by the history. */
export function isPendingClientUserMessage(message: MessageLike): boolean {
  const { role, id } = read(message)
  return readWord(role) === 'user' && readText(id).startsWith('local-')
}

/** A missing time never keeps two messages apart. */
export function areMessageTimestampsClose(first: MessageLike, second: MessageLike, windowMs = 0): boolean {
  const [firstTime, secondTime] = [resolveMessageTimestamp(first), resolveMessageTimestamp(second)]
  return !firstTime || !secondTime || Math.abs(firstTime - secondTime) <= Math.max(0, windowMs)
}

/** A missing value differs from nothing. */
export function differ(first: unknown, second: unknown): boolean {
  const [one, other] = [readText(first), readText(second)]
  return one !== '' && other !== '' && one !== other
}

export interface UserMessageWindows {
  defaultWindowMs?: number
  pendingAckWindowMs?: number
  crossSessionAckWindowMs?: number
  clockSkewMs?: number
}

const resolveWindow = (value: unknown, fallback: number) => Math.max(0, Number(value) || fallback)

/** True when two user messages may be the same send. */
export function canReconcileUserMessageTransport(
  first: MessageLike,
  second: MessageLike,
  windows: UserMessageWindows = {},
): boolean {
  if (readWord(read(first).role) !== 'user' || readWord(read(second).role) !== 'user') return false
  const [firstRun, secondRun] = [resolveUserMessageRunId(first), resolveUserMessageRunId(second)]
  if (firstRun && secondRun) return firstRun === secondRun

  const defaultWindow = resolveWindow(windows.defaultWindowMs, USER_MESSAGE_DEFAULT_MERGE_WINDOW_MS)
  const pendingWindow = resolveWindow(windows.pendingAckWindowMs, PENDING_LOCAL_USER_ACK_WINDOW_MS)
  const crossSessionWindow = resolveWindow(windows.crossSessionAckWindowMs, defaultWindow)
  const clockSkew = resolveWindow(windows.clockSkewMs, PENDING_LOCAL_USER_ACK_CLOCK_SKEW_MS)

  const sessionsDiffer = differ(read(first).sessionId, read(second).sessionId)
  const isFirstPending = isPendingClientUserMessage(first)
  if (isFirstPending === isPendingClientUserMessage(second)) {
    return !sessionsDiffer && areMessageTimestampsClose(first, second, isFirstPending ? pendingWindow : defaultWindow)
  }
  const pendingTime = resolveMessageTimestamp(isFirstPending ? first : second)
  const confirmedTime = resolveMessageTimestamp(isFirstPending ? second : first)
  if (!pendingTime || !confirmedTime || confirmedTime < pendingTime - clockSkew) return false
  return areMessageTimestampsClose(first, second, sessionsDiffer ? crossSessionWindow : pendingWindow)
}

// ---- the end of a run

const TERMINAL_SESSION_PHASES: ReadonlySet<string> = new Set(['end', 'error'])

export interface RunHistoryInspection {
  found: boolean
  runId: string
  terminal?: RunTerminal
}

/** Looks for the run's user message, and for the end of the run before the next user message. */
export function inspectChatRunHistory(messages: readonly MessageLike[], expectedRunId = ''): RunHistoryInspection {
  const expected = readText(expectedRunId)
  const anchor = messages.findLastIndex((message) => {
    const runId = resolveUserMessageRunId(message)
    return runId !== '' && (!expected || runId === expected)
  })
  if (anchor < 0) return { found: false, runId: expected }
  const runId = resolveUserMessageRunId(messages[anchor])
  for (let messageIndex = anchor + 1; messageIndex < messages.length; messageIndex += 1) {
    const message = messages[messageIndex]
    if (readWord(read(message).role) === 'user') break
    const terminal = resolveAssistantTerminal(message)
    if (terminal) return { found: true, runId, terminal: { ...terminal, messageIndex } }
  }
  return { found: true, runId }
}

export interface SessionChangedTerminal {
  runId: string
  outcome: RunOutcome
  errorMessage: string
  timestamp: number
}

export function resolveSessionChangedTerminal(payload: unknown): SessionChangedTerminal | undefined {
  const event = readRecord(payload)
  const phase = readWord(event.phase)
  const runId = readFirstText(event.clientRunId, event.runId)
  if (!TERMINAL_SESSION_PHASES.has(phase) || !runId) return undefined
  const told = OUTCOMES.get(normalizeToken(event.status))
  const isAborted = event.abortedLastRun === true || told === 'aborted'
  const errorText = [event.errorMessage, event.error].find((value) => typeof value === 'string')
  return {
    runId,
    outcome: isAborted ? 'aborted' : phase === 'error' || told === 'error' ? 'error' : 'final',
    errorMessage: readText(errorText),
    timestamp:
      resolveMessageTimestamp({ timestamp: event.ts }) || resolveMessageTimestamp({ timestamp: event.endedAt }),
  }
}

// ---- transport identities

export function chatRunIdsConflict(current: unknown, incoming: unknown): boolean {
  return differ(current, incoming)
}

function collectTransportIdentities(message: MessageLike): Set<string> {
  const { runId, clientRunId, idempotencyKey } = read(message)
  return new Set([runId, clientRunId, idempotencyKey].map(readText).filter(Boolean))
}

export function transportIdentitiesConflict(first: MessageLike, second: MessageLike): boolean {
  const [one, other] = [collectTransportIdentities(first), collectTransportIdentities(second)]
  return one.size > 0 && other.size > 0 && ![...one].some((identity) => other.has(identity))
}

// ---- what a history shows

export { isConversationHistoryAnchor, isRenderableAssistantFinal, messageHasRenderableMedia }

// ---- a run's provisional final reply

export interface AuthoritativeFinalOptions {
  requiredToolCallIds?: Iterable<string>
  sessionId?: string
  clockSkewMs?: number
  maxTimestampDeltaMs?: number
}

/** The history message that takes the place of a provisional final reply, or -1. */
export function findAuthoritativeFinalForOptimistic(
  messages: readonly PageChatMessage[],
  local: PageChatMessage,
  options: AuthoritativeFinalOptions = {},
): number {
  if (!local.optimisticFinal || !isRenderableAssistantFinal(local)) return -1
  const committed = new Set(messages.map((message) => readText(message.toolCallId)))
  for (const id of options.requiredToolCallIds ?? []) {
    if (id.trim() && !committed.has(id.trim())) return -1
  }
  const session = readFirstText(options.sessionId, local.sessionId)
  if (differ(session, local.sessionId)) return -1

  const clockSkew = Math.max(0, options.clockSkewMs ?? OPTIMISTIC_FINAL_CLOCK_SKEW_MS)
  const maxDelta = Math.max(0, options.maxTimestampDeltaMs ?? OPTIMISTIC_FINAL_MAX_DELTA_MS)
  const lastStop = messages.findLastIndex((message) => message.sessionBoundary || readText(message.role) === 'user')
  const userIndex = lastStop >= 0 && !messages[lastStop]!.sessionBoundary ? lastStop : -1
  const userTime = userIndex >= 0 ? messages[userIndex]!.timestamp || 0 : 0
  const boundary = Math.max(
    userIndex,
    messages.findLastIndex((message, index) => index > userIndex && isToolMessage(message)),
  )
  const isBeforeUser = (time: number) => userTime > 0 && time > 0 && time < userTime - clockSkew
  const localTime = local.timestamp || 0
  if (isBeforeUser(localTime)) return -1

  return messages.findLastIndex((message, index) => {
    if (index <= boundary || !isRenderableAssistantFinal(message)) return false
    const time = message.timestamp || 0
    const isTooFar = maxDelta > 0 && time > 0 && localTime > 0 && Math.abs(time - localTime) > maxDelta
    return (
      !differ(message.sessionId, session) &&
      !transportIdentitiesConflict(message, local) &&
      !isBeforeUser(time) &&
      !isTooFar
    )
  })
}
