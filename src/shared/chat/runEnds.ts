/** How a run ended, as its stored messages tell it. */
import { readFirstText, readRecord, readText } from '../values.ts'
import type { UnknownRecord } from '../values.ts'
import { isSentByClient } from './anchors.ts'
import { readContentText, readWord } from './contentText.ts'
import { readReporter } from './internalContext.ts'
import { isInternalMemoryFlushPrompt, isInternalUserRuntimePrompt } from './preludes.ts'
import type { ChatMessage } from './record.ts'
import { isSilentSoFar } from './textRules.ts'

export type RunOutcome = 'final' | 'error' | 'aborted'

export interface RunTerminal {
  outcome: RunOutcome
  stopReason: string
  errorMessage: string
  errorCode: string
  timestamp: number
  /** Place of the message in an inspected history. */
  messageIndex?: number
}

/** One form for a stop reason or status, however it is written. */
export function normalizeToken(value: unknown): string {
  return readWord(value).replace(/[\s_-]+/g, '')
}

const isPositive = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value > 0

/** Milliseconds, or 0 when the message tells no time. */
export function resolveMessageTimestamp(message: object | null | undefined): number {
  const { __diriduzu, timestamp } = readRecord(message)
  const { recordTimestampMs } = readRecord(__diriduzu)
  if (isPositive(recordTimestampMs)) return recordTimestampMs
  if (isPositive(timestamp)) return timestamp
  return typeof timestamp === 'string' ? Date.parse(timestamp) || 0 : 0
}

export const OUTCOMES: ReadonlyMap<string, RunOutcome> = new Map<string, RunOutcome>([
  ...['aborted', 'cancelled', 'canceled'].map((token) => [token, 'aborted'] as const),
  ...['error', 'failed', 'timeout'].map((token) => [token, 'error'] as const),
  ...['stop', 'end', 'endturn', 'complete', 'completed', 'length', 'maxtokens', 'contentfilter'].map(
    (token) => [token, 'final'] as const,
  ),
])

/** What the gateway was given to tell, such as the result of a scheduled task. */
export const isInjectedMessage = (message: UnknownRecord): boolean => message.model === 'gateway-injected'

export function resolveAssistantTerminal(message: object | null | undefined): RunTerminal | undefined {
  const fields = readRecord(message)
  // An injected message ends no reply that is being written.
  if (readWord(fields.role) !== 'assistant' || isInjectedMessage(fields)) return undefined
  const stopReason = normalizeToken(fields.stopReason)
  const errorMessage = readText(fields.errorMessage)
  const errorCode = readText(fields.errorCode)
  const told = OUTCOMES.get(stopReason)
  const hasFailed = fields.isError === true || errorMessage !== '' || errorCode !== ''
  const outcome = told !== 'aborted' && hasFailed ? 'error' : told
  return outcome && { outcome, stopReason, errorMessage, errorCode, timestamp: resolveMessageTimestamp(message) }
}

// ---- what went wrong, for those who read the conversation

export const NO_ANSWER = '模型没有给出回答；如果是自己添加的模型，请检查接口地址是否完整（通常以 /v1 结尾）'
const FAILED = '智能体回复失败'

/** Why a stored reply stopped half way, or says nothing. */
export function readFailure(message: UnknownRecord, isEmpty: boolean): string {
  const terminal = resolveAssistantTerminal(message)
  if (terminal?.outcome === 'error') return readFirstText(terminal.errorMessage, terminal.errorCode, FAILED)
  return terminal?.outcome === 'final' && isEmpty ? NO_ANSWER : ''
}

const isUnasked = (stored: unknown) => {
  if (isSentByClient(readRecord(stored))) return false
  const text = readContentText(readRecord(stored).content, (words) => words)
  return isInternalUserRuntimePrompt(text) || isInternalMemoryFlushPrompt(text)
}

function readReporterOf(stored: unknown): string {
  const message = readRecord(stored)
  return readReporter(
    message,
    readContentText(message.content, (words) => words),
  )
}

const CUT_REPLY = 'cut:'
/** The key under which the gateway is given what was read of a reply that it lost. */
export const nameCutReply = (id: string): string => `${CUT_REPLY}${id}`

/** Half an amount looks like a whole one: whoever reads a stopped reply the next day must know. */
export const isStoppedReply = (message: UnknownRecord): boolean =>
  message.isStopped === true ||
  readText(message.idempotencyKey).startsWith(CUT_REPLY) ||
  resolveAssistantTerminal(message)?.outcome === 'aborted'

/**
 * What a message tells only together with those before it. Of work that nobody asked for, such as a heartbeat, no more
 * shows than the words in which it ended. An agent that has spoken or worked may end its turn in silence.
 */
export function readTurns<Message extends ChatMessage>(
  messages: readonly Message[],
  stored: readonly unknown[],
): Message[] {
  let isAsked = true
  let isAnswered = false
  let reporterId = ''
  return messages.flatMap((message, place) => {
    if (message.role === 'user') {
      reporterId = message.internalRuntimeContext ? readReporterOf(stored[place]) : ''
      isAsked = message.text !== '' || !isUnasked(stored[place])
      isAnswered = false
      return message
    }
    if (!isAsked && (message.failure || message.toolKind || (message.text && isSilentSoFar(message.text)))) return []
    const isSilentEnd = message.failure === NO_ANSWER && isAnswered
    isAnswered ||= message.role === 'assistant'
    if (!isSilentEnd && !reporterId) return message
    return { ...message, ...(isSilentEnd && { failure: '' }), ...(reporterId && { reporterId }) }
  })
}
