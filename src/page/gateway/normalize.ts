import { normalizeCloudMaterial, withoutMaterialPictures } from '#shared/chat/envelopes/cloudMaterials.ts'
import { mergeAttachmentsByInjectedOrder } from '#shared/chat/envelopes/order.ts'
import { isSentByClient } from '#shared/chat/anchors.ts'
import { buildMessageFallbackId, readMessageId } from '#shared/chat/identity.ts'
import {
  extractAttachmentsFromContent,
  extractExternalImagesFromContent,
  isAssistantMediaProxy,
  mergeExternalImageEntries,
} from '#shared/chat/media.ts'
import type { ChatAttachment, CloudMaterial, PageChatMessage } from '#shared/chat/record.ts'
import {
  extractGatewayRawText,
  isDiriDuzuInternalContextMessage,
  normalizeGatewayRole,
  resolveGatewayMessageExternalSource,
  sanitizeGatewayText,
} from '#shared/chat/pageText.ts'
import { isInjectedMessage, isStoppedReply, readFailure } from '#shared/chat/runEnds.ts'
import { marksCompaction } from '#shared/chat/textRules.ts'
import { resolveChatMessageTimestamp } from '#shared/chat/time.ts'
import { extractToolMeta, findToolCallBlock } from '#shared/chat/toolMeta.ts'
import { readTurnParts } from '#shared/chat/turnText.ts'
import type { TurnParts } from '#shared/chat/turnText.ts'
import { isRecord, readList, readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'

/** One record for each material; a later one wins, but never takes a known address away. */
export function mergeGatewayCloudMaterials(...lists: unknown[]): CloudMaterial[] {
  const byId = new Map<string, CloudMaterial>()
  for (const item of lists.flatMap(readList)) {
    const material = normalizeCloudMaterial(item)
    if (!material) continue
    const earlier = byId.get(material.id)
    byId.set(material.id, { ...earlier, ...material, ossUrl: material.ossUrl || earlier?.ossUrl || '' })
  }
  return [...byId.values()]
}

const isInlineImage = ({ kind, url, dataUrl = '' }: ChatAttachment) =>
  kind === 'image' && !url && /^data:image\//i.test(dataUrl)

function collectAttachments(
  content: unknown,
  parts: TurnParts,
  cloudMaterials: CloudMaterial[],
  isUser: boolean,
): ChatAttachment[] {
  const inContent = isUser ? extractAttachmentsFromContent(content) : []
  const attachments = withoutMaterialPictures(
    [
      // The image envelope lists the pictures that the blocks hold inline.
      ...(parts.imageAttachments.length > 0 ? inContent.filter((attachment) => !isInlineImage(attachment)) : inContent),
      ...parts.imageAttachments,
      ...parts.textImages,
      ...parts.documentAttachments,
      ...parts.fileAttachments,
    ],
    cloudMaterials,
  )
  return mergeAttachmentsByInjectedOrder(parts.order, attachments)
}

/**
 * Turns what the gateway stores or streams into the record that the chat shows. It never fails. A record that comes
 * back keeps its flags: what they were read from has left its text.
 */
export function normalizeGatewayMessage(input: unknown): PageChatMessage {
  const message: UnknownRecord = readRecord(input)
  const rawText = extractGatewayRawText(message)
  const role = normalizeGatewayRole(message, rawText)
  const isUser = role === 'user'
  const isAssistant = role === 'assistant'
  const isOwn = isSentByClient(message)
  const externalSource = isUser && !isOwn ? resolveGatewayMessageExternalSource(message, rawText) : undefined

  const parts = readTurnParts(role, rawText, 'page')
  const compaction = Boolean(message.compaction) || marksCompaction(role, rawText, isOwn)
  const cloudMaterials = mergeGatewayCloudMaterials(message.cloudMaterials, parts.cloudMaterials)
  const contentImages = isAssistant ? extractExternalImagesFromContent(message.content) : []
  const timestamp = resolveChatMessageTimestamp(message)
  const toolArguments = findToolCallBlock(message)?.arguments
  const failure = isAssistant
    ? readText(message.failure) || readFailure(message, rawText === '' && contentImages.length === 0)
    : ''

  const record = {
    role,
    text: sanitizeGatewayText(role, parts.text, { compaction, isOwn, sentAt: timestamp, externalSource }),
    attachments: collectAttachments(message.content, parts, cloudMaterials, isUser),
    externalImages: isAssistant ? mergeExternalImageEntries([parts.mediaImages, contentImages]) : [],
    cloudMaterials,
    diriDuzuLocalMediaReferences: parts.localMediaReferences,
    timestamp,
    compaction,
    sourceChannel: externalSource?.sourceChannel ?? ('' as const),
    sourceMessageId: externalSource?.sourceMessageId ?? '',
    ...extractToolMeta(message),
  }
  const id = readMessageId(message) || buildMessageFallbackId(message, record)
  return {
    ...record,
    id,
    renderKey: readText(message.renderKey) || id,
    idempotencyKey: readText(message.idempotencyKey),
    clientRunId: readText(message.clientRunId),
    runId: readText(message.runId),
    optimisticFinal: Boolean(message.optimisticFinal),
    internalRuntimeContext:
      message.internalRuntimeContext === true ||
      (isUser && !isOwn && isDiriDuzuInternalContextMessage({ role, provenance: message.provenance }, rawText)),
    preferredSkills: parts.preferredSkills,
    delegatedAgents: parts.delegatedAgents,
    diriDuzuMediaImages: message.diriDuzuMediaImages === true || parts.mediaImages.length > 0,
    diriDuzuAssistantMediaProxy:
      message.diriDuzuAssistantMediaProxy === true || isAssistantMediaProxy(message, contentImages),
    timestamp: timestamp || Date.now(),
    sourceLabel: externalSource?.sourceLabel ?? '',
    sourceChatId: externalSource?.sourceChatId ?? '',
    sourceSenderId: externalSource?.sourceSenderId ?? '',
    toolArguments: isRecord(toolArguments) ? { ...toolArguments } : null,
    ...(failure && { failure }),
    ...(isStoppedReply(message) && { isStopped: true }),
    ...(isInjectedMessage(message) && { isInjected: true }),
  }
}
