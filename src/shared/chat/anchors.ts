/** Which messages show as turns of the conversation. */
import { readFirstText, readList, readRecord, readText } from '../values.ts'
import type { UnknownRecord } from '../values.ts'
import { hasToolTraceText } from './toolTrace.ts'

/** A chat message record, or a message as the gateway sends it. */
type MessageLike = object | null | undefined

const read = (message: MessageLike): UnknownRecord => readRecord(message)

export function messageHasRenderableMedia(message: MessageLike): boolean {
  const { attachments, externalImages, imageUrlHints, diriDuzuLocalMediaReferences } = read(message)
  return [attachments, externalImages, imageUrlHints, diriDuzuLocalMediaReferences].some(
    (list) => readList(list).length > 0,
  )
}

/**
 * Somebody sent it from here. Whatever it reads like, it is neither a prompt of the gateway's own nor relayed by a messenger, and
 * it has arrived, also where nothing of it is shown.
 */
export const isSentByClient = ({ idempotencyKey }: UnknownRecord | { idempotencyKey: string }): boolean =>
  readText(idempotencyKey).endsWith(':user')

const hasContent = (message: MessageLike) => readText(read(message).text) !== '' || messageHasRenderableMedia(message)

export const isToolMessage = (message: MessageLike) => {
  const { toolKind, toolCallId, text } = read(message)
  return readFirstText(toolKind, toolCallId) !== '' || (typeof text === 'string' && hasToolTraceText(text))
}

export function isRenderableAssistantFinal(message: MessageLike): boolean {
  const { role, sessionBoundary, compaction } = read(message)
  return (
    readText(role) === 'assistant' && !sessionBoundary && !compaction && !isToolMessage(message) && hasContent(message)
  )
}

/** A page of history without such a message would add nothing that the user sees. */
export function isConversationHistoryAnchor(message: MessageLike): boolean {
  const { role, sessionBoundary, compaction } = read(message)
  if (sessionBoundary || compaction) return true
  return readText(role) === 'user' ? hasContent(message) : isRenderableAssistantFinal(message)
}
