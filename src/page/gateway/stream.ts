/** What a streamed delta changes, and how the streamed text is cut around the tool calls of its run. */
import { readText } from '#shared/values.ts'

export interface ChatStreamSegment {
  text: string
  /** Time of the tool call that sealed the text. */
  ts: number
  toolCallId: string
  seq?: number
  /** It began anew after the call before it, so the same first words are no repetition. */
  isAnew?: boolean
}

export interface ChatStreamProgress {
  stream: string
  /** Counts over the whole run; a sealed segment does not reset it. */
  streamSeq: number
  streamStartedAt: number
  chatStreamSegments?: readonly ChatStreamSegment[]
}

export interface ChatStreamDelta {
  fullText?: string
  deltaText?: string
  replace?: boolean
  sequence?: number
}

export function normalizeSequence(value: unknown): number {
  const sequence = typeof value === 'number' || typeof value === 'string' ? Number(value) : 0
  return Number.isFinite(sequence) && sequence > 0 ? sequence : 0
}

/** What the user has seen of the reply last. */
export function resolveLatestChatStreamSnapshot({
  stream,
  chatStreamSegments = [],
}: ChatStreamProgress): string | undefined {
  return stream || chatStreamSegments.findLast((segment) => segment.text)?.text
}

/** Compares in one go: at 100,000 characters `startsWith`, which goes one by one, takes seven times as long. */
const extendsText = (text: string, start: string) => text.slice(0, start.length) === start

export interface ChatStreamSnapshot {
  hasPayload: boolean
  text: string
  changed: boolean
  replaced: boolean
}

function resolveChatStreamSnapshot(
  previous: string | undefined,
  { fullText, deltaText, replace }: ChatStreamDelta,
): ChatStreamSnapshot {
  const before = previous ?? ''
  const settle = (text: string, extendsBefore: boolean): ChatStreamSnapshot => {
    const changed = text !== before
    return {
      hasPayload: true,
      text,
      changed,
      replaced: changed && previous !== undefined && (replace === true || !extendsBefore),
    }
  }
  if (deltaText === undefined) {
    return fullText === undefined
      ? { hasPayload: false, text: before, changed: false, replaced: false }
      : settle(fullText, extendsText(fullText, before))
  }
  if (replace) return settle(deltaText, false)
  if (fullText === undefined) return settle(before + deltaText, true)
  const extendsBefore = extendsText(fullText, before)
  const isOneStep = previous !== undefined && extendsBefore && fullText.length - deltaText.length === before.length
  // The delta is newer than the end of a full text of the same length. Where they agree, the full text is cheaper to go on with.
  // Some full texts lack the blank at their end: they are as long as if the delta followed at once, without the blank before it.
  return settle(isOneStep && !fullText.endsWith(deltaText.trimEnd()) ? before + deltaText : fullText, extendsBefore)
}

export type ChatStreamReason =
  | 'stale-sequence'
  | 'missing-payload'
  | 'duplicate-snapshot'
  | 'replacement'
  | 'update'
  | 'sequence-only'

export interface ChatStreamReconciliation {
  accepted: boolean
  reason: ChatStreamReason
  text: string
  textChanged: boolean
  replaced: boolean
  patch?: Partial<Pick<ChatStreamProgress, 'stream' | 'streamSeq' | 'streamStartedAt'>>
}

export function reconcileChatStreamProgress(
  progress: ChatStreamProgress,
  delta: ChatStreamDelta,
  { now = 0 }: { now?: number } = {},
): ChatStreamReconciliation {
  const reject = (reason: ChatStreamReason, text: string) => ({
    accepted: false,
    reason,
    text,
    textChanged: false,
    replaced: false,
  })
  const lastSequence = normalizeSequence(progress.streamSeq)
  const sequence = normalizeSequence(delta.sequence)
  if (lastSequence && sequence && sequence <= lastSequence) {
    return reject('stale-sequence', resolveLatestChatStreamSnapshot(progress) ?? '')
  }
  const { hasPayload, text, changed, replaced } = resolveChatStreamSnapshot(progress.stream || undefined, delta)
  if (!hasPayload) return reject('missing-payload', text)
  if (!changed && !sequence) return reject('duplicate-snapshot', text)
  return {
    accepted: true,
    reason: replaced ? 'replacement' : changed ? 'update' : 'sequence-only',
    text,
    textChanged: changed,
    replaced,
    patch: {
      ...(sequence && { streamSeq: sequence }),
      ...(changed && { stream: text, streamStartedAt: progress.streamStartedAt || now || Date.now() }),
    },
  }
}

export interface ChatStreamTextSlices {
  /** The new text of each segment, to be shown just before the tool call that sealed it. */
  sealed: Array<{ text: string; ts: number; sourceIndex: number }>
  tail: string
}

const isBlank = (text: string) => !/\S/.test(text)

/** The gateway may stream the whole text of the run, or only what came since the last tool call: both slice right. */
export function buildChatStreamTextSlices(
  segments: readonly ChatStreamSegment[],
  stream: string,
  { committedToolCallIds = [], isAnew = false }: { committedToolCallIds?: Iterable<string>; isAnew?: boolean } = {},
): ChatStreamTextSlices {
  const committed =
    committedToolCallIds instanceof Set
      ? (committedToolCallIds as ReadonlySet<string>)
      : new Set([...committedToolCallIds].map(readText).filter(Boolean))
  const acknowledged =
    committed.size > 0 ? segments.findLastIndex(({ toolCallId }) => committed.has(readText(toolCallId))) : -1
  let previous = segments[acknowledged]?.text ?? ''
  const takeNew = (text: string, startsAnew = false) =>
    (!startsAnew && extendsText(text, previous) ? text.slice(previous.length) : text).replace(/^(?:\s*\n| +(?=\S))/, '')

  const sealed: ChatStreamTextSlices['sealed'] = []
  for (let sourceIndex = acknowledged + 1; sourceIndex < segments.length; sourceIndex += 1) {
    const { text, ts, isAnew: startsAnew } = segments[sourceIndex]!
    if (isBlank(text)) continue
    const newText = takeNew(text, startsAnew)
    previous = text
    if (newText) sealed.push({ text: newText, ts: ts || 0, sourceIndex })
  }
  return { sealed, tail: isBlank(stream) ? '' : takeNew(stream, isAnew) }
}
