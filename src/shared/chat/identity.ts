import { readNumber, readRecord, readText } from '../values.ts'
import type { UnknownRecord } from '../values.ts'
import type { ReaderSide } from './envelopes/frame.ts'
import type { ChatAttachment, ChatMessage, CloudMaterial, ExternalImage } from './record.ts'

/** 32-bit FNV-1a over whole UTF-16 units, in base 36. Stored ids rest on it: it must never change. */
export function hashChatMessageIdentity(text: string): string {
  let hash = 2166136261
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16777619)
  }
  return (hash >>> 0).toString(36)
}

function buildMessageAttachmentIdentity({ kind, name, mimeType, size, url, dataUrl = '' }: ChatAttachment): string {
  return [kind, name, mimeType, readNumber(size), url, dataUrl].join('::')
}

function buildMessageExternalImageIdentity({ url, alt }: ExternalImage): string {
  return `${url}::${alt}`
}

function buildMessageCloudMaterialIdentity(material: CloudMaterial, side: ReaderSide = 'page'): string {
  return (side === 'page' ? [material.id, material.name, material.assetType] : [material.id, material.assetType]).join(
    '::',
  )
}

function joinSorted<Item>(items: readonly Item[], identify: (item: Item) => string): string {
  return items.length > 0 ? items.map(identify).sort().join('|') : ''
}

/** The id of its own, or of its record in the transcript; empty when it tells neither. */
export function readMessageId(message: UnknownRecord): string {
  const recordId = readText(readRecord(message.__diriduzu).id)
  return readText(message.id) || (recordId && `oc-${recordId}`)
}

/** The parts of a message that tell it from others; the parts in a list may stand in any order. */
export type IdentifiedMessage = Omit<
  ChatMessage,
  | 'id'
  | 'idempotencyKey'
  | 'internalRuntimeContext'
  | 'preferredSkills'
  | 'diriDuzuMediaImages'
  | 'diriDuzuAssistantMediaProxy'
  | 'sourceLabel'
  | 'sourceChatId'
  | 'sourceSenderId'
>

/**
 * The id of a message that has none of its own. Its time is 0 when the message tells none, never the current time:
 * the id would change with every reading.
 */
export function buildMessageFallbackId(
  message: UnknownRecord,
  record: IdentifiedMessage,
  side: ReaderSide = 'page',
): string {
  return `msg-${hashChatMessageIdentity(
    [
      record.role,
      record.timestamp || readNumber(message.timestamp),
      record.text,
      record.sourceChannel,
      record.sourceMessageId,
      record.compaction ? '1' : '0',
      joinSorted(record.attachments, buildMessageAttachmentIdentity),
      joinSorted(record.externalImages, buildMessageExternalImageIdentity),
      joinSorted(record.cloudMaterials, (material) => buildMessageCloudMaterialIdentity(material, side)),
      joinSorted(record.diriDuzuLocalMediaReferences.filter(readText), readText),
      record.toolKind,
      record.toolName,
      record.toolCallId,
      record.toolStatus,
      record.toolSessionId,
      record.toolPid,
      record.toolAction,
    ].join('::'),
  )}`
}
