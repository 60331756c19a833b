import { DOCUMENT_CONTEXT, type ReaderSide } from './envelopes/frame.ts'
import { extractInjectedAgentDelegationPayload } from './envelopes/delegation.ts'
import { extractInjectedDocumentPayload } from './envelopes/document.ts'
import {
  extractImageAttachmentsFromText,
  extractInjectedFileAttachmentPayload,
  extractInjectedImageAttachmentPayload,
} from './envelopes/files.ts'
import type { TextImageRules } from './envelopes/files.ts'
import { extractInjectedChatAttachmentOrderPayload } from './envelopes/order.ts'
import { extractInjectedCloudMaterialPayload } from './envelopes/cloudMaterials.ts'
import { extractInjectedPreferredSkillsPayload } from './envelopes/skills.ts'
import { hashChatMessageIdentity } from './identity.ts'
import { extractAssistantMediaImagesFromText, isRemoteImageUrl } from './media.ts'
import type {
  AgentMention,
  ChatAttachment,
  ChatRole,
  CloudMaterial,
  ExternalImage,
  OrderedAttachment,
  PreferredSkill,
} from './record.ts'

/** What a stored turn carried besides the words that are left in `text`. */
export interface TurnParts {
  text: string
  order: OrderedAttachment[]
  cloudMaterials: CloudMaterial[]
  imageAttachments: ChatAttachment[]
  fileAttachments: ChatAttachment[]
  documentAttachments: ChatAttachment[]
  /** Pictures that the user's text named by address. */
  textImages: ChatAttachment[]
  delegatedAgents: AgentMention[]
  preferredSkills: PreferredSkill[]
  mediaImages: ExternalImage[]
  localMediaReferences: string[]
}

const HOST_IMAGE_RULES: TextImageRules = {
  isImageUrl: (url) => isRemoteImageUrl(url, 'host'),
  identify: hashChatMessageIdentity,
}

/** What the turn's envelopes told of it before. */
type KnownPictures = Pick<TurnParts, 'order' | 'cloudMaterials' | 'imageAttachments'>

/** What documents say is passed over: a price list names hundreds of pictures, none of which the user has sent. */
export function extractTextImages(
  text: string,
  side: ReaderSide,
  { order, cloudMaterials, imageAttachments }: KnownPictures,
) {
  const pictures = [
    ...order.flatMap(({ kind, url }) => (kind === 'image' && url ? url : [])),
    ...imageAttachments.map(({ url }) => url),
    ...cloudMaterials.flatMap(({ assetType, ossUrl }) => (assetType === 'Image' && ossUrl ? ossUrl : [])),
  ]
  const extract = (words: string) =>
    extractImageAttachmentsFromText(words, pictures, side === 'host' ? HOST_IMAGE_RULES : undefined)
  const start = text.indexOf(DOCUMENT_CONTEXT.start)
  const end = start < 0 ? -1 : text.indexOf(DOCUMENT_CONTEXT.end, start)
  if (end < 0) return extract(text)
  const { cleanText, attachments } = extract(`${text.slice(0, start)}${DOCUMENT_CONTEXT.start}\n${text.slice(end)}`)
  return { attachments, cleanText: cleanText.replace(DOCUMENT_CONTEXT.start, () => text.slice(start, end).trimEnd()) }
}

/**
 * Takes a turn apart. The order of the readers counts: each works on what the one before it left, and the order
 * envelope goes first, because the addresses in its metadata would be taken for pictures.
 */
export function readTurnParts(role: ChatRole, source: string, side: ReaderSide): TurnParts {
  const parts: TurnParts = {
    text: source,
    order: [],
    cloudMaterials: [],
    imageAttachments: [],
    fileAttachments: [],
    documentAttachments: [],
    textImages: [],
    delegatedAgents: [],
    preferredSkills: [],
    mediaImages: [],
    localMediaReferences: [],
  }
  const isUser = role === 'user'
  const hasEnvelopes = source.includes('[[QUELVAR_')

  if (isUser && hasEnvelopes) {
    const order = extractInjectedChatAttachmentOrderPayload(parts.text, side)
    if (order.hasEnvelope) parts.text = order.cleanText
    parts.order = order.attachments
    const cloud = extractInjectedCloudMaterialPayload(parts.text, side)
    if (cloud.hasEnvelope) parts.text = cloud.cleanText
    parts.cloudMaterials = cloud.materials
  }
  if (hasEnvelopes) {
    const images = extractInjectedImageAttachmentPayload(parts.text, side)
    if (images.hasEnvelope) parts.text = images.cleanText
    parts.imageAttachments = images.attachments
    const files = extractInjectedFileAttachmentPayload(parts.text, side)
    if (files.hasEnvelope) parts.text = files.cleanText
    parts.fileAttachments = files.attachments
  }
  if (isUser) {
    // Both have older forms without markers.
    if (side === 'page') {
      const delegation = extractInjectedAgentDelegationPayload(parts.text)
      if (delegation.hasEnvelope) parts.text = delegation.text
      parts.delegatedAgents = delegation.agents
    }
    const skills = extractInjectedPreferredSkillsPayload(parts.text)
    if (skills.hasEnvelope) parts.text = skills.text
    parts.preferredSkills = skills.skills
    const images = extractTextImages(parts.text, side, parts)
    parts.text = images.cleanText
    parts.textImages = images.attachments
  }
  if (role === 'assistant') {
    const media = extractAssistantMediaImagesFromText(parts.text, side)
    parts.text = media.cleanText
    parts.mediaImages = media.images
    parts.localMediaReferences = media.localMediaReferences
  }
  if (hasEnvelopes) {
    const documents = extractInjectedDocumentPayload(parts.text, side)
    if (documents.hasEnvelope) parts.text = documents.userPrompt
    parts.documentAttachments = documents.attachments
  }
  return parts
}
