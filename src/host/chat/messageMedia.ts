import { extractInjectedCloudMaterialPayload, withoutMaterialPictures } from '#shared/chat/envelopes/cloudMaterials.ts'
import { extractInjectedDocumentPayload } from '#shared/chat/envelopes/document.ts'
import {
  extractInjectedFileAttachmentPayload,
  extractInjectedImageAttachmentPayload,
} from '#shared/chat/envelopes/files.ts'
import {
  extractInjectedChatAttachmentOrderPayload,
  mergeAttachmentsByInjectedOrder,
} from '#shared/chat/envelopes/order.ts'
import { readWord } from '#shared/chat/contentText.ts'
import { extractAttachmentsFromContent } from '#shared/chat/media.ts'
import type { ChatAttachment } from '#shared/chat/record.ts'
import { extractTextImages } from '#shared/chat/turnText.ts'
import { readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'

/** Two attachments with one key are the same. */
function buildChatAttachmentKey({ kind, url, name, dataUrl }: ChatAttachment): string {
  return kind === 'document'
    ? `document::${readText(url)}::${readText(name)}`
    : `image::${readText(url) || readText(dataUrl)}`
}

/** The attachments of a stored turn, each once, in the composer's order. */
export function extractChatAttachments(message: UnknownRecord, messageText: string): ChatAttachment[] {
  const isUser = readWord(message.role) === 'user'
  const attachments = new Map<string, ChatAttachment>()
  const add = (found: readonly ChatAttachment[]) => {
    for (const attachment of found) {
      const key = buildChatAttachmentKey(attachment)
      if (!attachments.has(key)) attachments.set(key, attachment)
    }
  }
  const hasEnvelopes = messageText.includes('[[QUELVAR_')
  let text = messageText

  const order = isUser && hasEnvelopes ? extractInjectedChatAttachmentOrderPayload(text, 'host') : undefined
  if (order?.hasEnvelope) text = order.cleanText
  const cloud = isUser && hasEnvelopes ? extractInjectedCloudMaterialPayload(text, 'host') : undefined
  if (cloud?.hasEnvelope) text = cloud.cleanText
  const images = hasEnvelopes ? extractInjectedImageAttachmentPayload(text, 'host') : undefined
  if (images?.hasEnvelope) text = images.cleanText
  add(images?.attachments ?? [])

  if (isUser) {
    const named = extractTextImages(text, 'host', {
      order: order?.attachments ?? [],
      cloudMaterials: cloud?.materials ?? [],
      imageAttachments: images?.attachments ?? [],
    })
    text = named.cleanText
    add(named.attachments)
    const inContent = extractAttachmentsFromContent(message.content, 'host')
    // The image envelope lists the pictures that the blocks hold inline.
    add(images?.attachments.length ? inContent.filter(({ url }) => url) : inContent)
  }
  if (hasEnvelopes) {
    add(extractInjectedDocumentPayload(text, 'host').attachments)
    add(extractInjectedFileAttachmentPayload(text, 'host').attachments)
  }

  const own = withoutMaterialPictures([...attachments.values()], cloud?.materials ?? [])
  return mergeAttachmentsByInjectedOrder(order?.attachments ?? [], own)
}
