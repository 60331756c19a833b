/*
 * Reads the text, role and sender of a stored message first, as these decide which later readers
 * apply: outside sources are sought for some user messages, images and failures for replies of the
 * assistant. What they find goes into one record, from which a fallback id can be built, and then
 * into the full message. For a session, each message takes this path alone; only then are the
 * records read together as turns, rid of internal relays and deduplicated.
 */
import {
  extractChatMessageText,
  isInternalSubagentRelay,
  normalizeChatMessageRole,
  resolveChatMessageExternalSource,
  sanitizeChatText,
} from '#shared/chat/hostText.ts'
import { isSentByClient } from '#shared/chat/anchors.ts'
import { buildMessageFallbackId, readMessageId } from '#shared/chat/identity.ts'
import {
  extractExternalImagesFromContent,
  isAssistantMediaProxy,
  mergeExternalImageEntries,
} from '#shared/chat/media.ts'
import { dedupeDiriDuzuAssistantMediaProxyMessages } from '#shared/chat/mediaProxy.ts'
import type { HostChatMessage } from '#shared/chat/record.ts'
import { isInjectedMessage, isStoppedReply, readFailure, readTurns } from '#shared/chat/runEnds.ts'
import { marksCompaction } from '#shared/chat/textRules.ts'
import { resolveChatMessageTimestamp } from '#shared/chat/time.ts'
import { extractToolMeta } from '#shared/chat/toolMeta.ts'
import { readTurnParts } from '#shared/chat/turnText.ts'
import { readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { extractChatAttachments } from './messageMedia.ts'

/** Turns one stored message of a transcript into a chat message record. It never fails. */
export function normalizeChatMessage(input: unknown): HostChatMessage {
  const message: UnknownRecord = readRecord(input)
  const messageText = extractChatMessageText(message)
  const role = normalizeChatMessageRole(message, messageText)
  const isUser = role === 'user'
  const isAssistant = role === 'assistant'
  const isOwn = isSentByClient(message)
  // Stays undefined for the client's own messages and for other roles, whose source fields all
  // become empty text below.
  const externalSource = isUser && !isOwn ? resolveChatMessageExternalSource(message, messageText) : undefined

  const parts = readTurnParts(role, messageText, 'host')
  const compaction = message.__brimletMetaType === 'compaction' || marksCompaction(role, messageText, isOwn)
  const contentImages = isAssistant ? extractExternalImagesFromContent(message.content, 'host') : []
  const offset = readOffset(message.__brimletTranscriptOffset)
  const timestamp = resolveChatMessageTimestamp(message)
  // A reply without text doesn't count as empty while its content holds images, so both must be
  // read before this.
  const failure = isAssistant ? readFailure(message, messageText === '' && contentImages.length === 0) : ''

  // Stands apart from the result because the fallback id is built from it: a field added here
  // reaches the id builder, one added below doesn't. The tool fields come last and win over equal
  // names.
  const record = {
    role,
    text: sanitizeChatText(role, parts.text, { compaction, isOwn, sentAt: timestamp, externalSource }),
    attachments: extractChatAttachments(message, messageText),
    externalImages: isAssistant ? mergeExternalImageEntries([parts.mediaImages, contentImages], 'host') : [],
    cloudMaterials: parts.cloudMaterials,
    diriDuzuLocalMediaReferences: parts.localMediaReferences,
    timestamp,
    compaction,
    sourceChannel: externalSource?.sourceChannel ?? ('' as const),
    sourceMessageId: externalSource?.sourceMessageId ?? '',
    ...extractToolMeta(message),
  }
  // The last four keys are left out, not set to false, where they don't apply. The offset is
  // compared with undefined since 0 is a valid one.
  return {
    ...record,
    id: readMessageId(message) || buildMessageFallbackId(message, record, 'host'),
    internalRuntimeContext: isUser && !isOwn && isInternalSubagentRelay(messageText, message),
    idempotencyKey: readText(message.idempotencyKey),
    preferredSkills: parts.preferredSkills,
    diriDuzuMediaImages: parts.mediaImages.length > 0,
    diriDuzuAssistantMediaProxy: isAssistantMediaProxy(message, contentImages),
    sourceLabel: externalSource?.sourceLabel ?? '',
    sourceChatId: externalSource?.sourceChatId ?? '',
    sourceSenderId: externalSource?.sourceSenderId ?? '',
    ...(failure && { failure }),
    ...(isStoppedReply(message) && { isStopped: true }),
    ...(isInjectedMessage(message) && { isInjected: true }),
    ...(offset !== undefined && { __brimletTranscriptOffset: offset }),
  }
}

function readOffset(value: unknown): number | undefined {
  // Number('') is 0, so without NaN an empty text would pass for the start of the transcript. "42"
  // gives 42, while -1 and "abc" give undefined.
  const offset = typeof value === 'number' ? value : Number(readText(value) || Number.NaN)
  return Number.isFinite(offset) && offset >= 0 ? offset : undefined
}

/** The messages of one session, in file order, without those that the runtime wrote for itself. */
export function normalizeChatMessagesForSession(messages: readonly unknown[], sessionId: string): HostChatMessage[] {
  const session = sessionId.trim()
  const records = messages.map((message) => ({ ...normalizeChatMessage(message), sessionId: session }))
  // Turns are read while records and messages still match index for index; filtering earlier would
  // shift them.
  return dedupeDiriDuzuAssistantMediaProxyMessages(
    readTurns(records, messages).filter((message) => !message.internalRuntimeContext),
    'host',
  )
}
