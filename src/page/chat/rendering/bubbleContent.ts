/** What a bubble shows of a message, worked out once for each record: rows are drawn again whenever they come back into sight. */
import {
  cloudMaterialFromAttachment,
  isCloudMaterialAttachment,
  normalizeCloudMaterial,
} from '#shared/chat/envelopes/cloudMaterials.ts'
import {
  hasInlineSkillSentinel,
  readPillLabel,
  splitInlineComposerSegments,
  toReadableText,
} from '#shared/chat/envelopes/inlineSentinels.ts'
import type { ComposerSegment } from '#shared/chat/envelopes/inlineSentinels.ts'
import { isDocumentAttachment, isImageAttachment } from '#shared/chat/fileTypes.ts'
import type { ChatAttachment, CloudMaterial, CloudMaterialAssetType, PreferredSkill } from '#shared/chat/record.ts'
import { trimBlankLines } from '#shared/chat/text.ts'
import { hasToolTraceText } from '#shared/chat/toolTrace.ts'
import { normalizePublicHttpsUrl } from '#shared/url.ts'
import { html } from '../../text/markup.ts'
import type { Markup } from '../../text/markup.ts'
import { renderTypedText } from '../../text/typedText.ts'
import type { ChatRow } from '../row.ts'
import { readDisplayText } from './displayText.ts'
import type { DisplayText } from './displayText.ts'
import {
  announcesPictures,
  applyCanonicalRemoteImageUrls,
  extractExternalImagePayload,
  hasInlineRemoteImageText,
  mergeRemoteImageEntries,
  preferStableInlineImageEntries,
} from './messageImages.ts'
import type { RemoteImage } from './messageImages.ts'

export interface BubbleContent {
  /** A reply in words: no step of work, no card, no wait. */
  isPlainReply: boolean
  /** All that the message says; copying takes this. */
  text: string
  /** The same without the pictures that are shown below it. */
  shownText: string
  hasInlineImages: boolean
  images: readonly RemoteImage[]
  /** The HTML of what a person typed, with pills among the words; undefined for what an agent wrote. */
  typed: string | undefined
  preferredSkills: readonly PreferredSkill[]
  cloudMaterials: readonly CloudMaterial[]
  /** Pictures and documents in the order that the user gave them: "the first attachment" is the first. */
  files: readonly ChatAttachment[]
  received: DisplayText['received']
  source: DisplayText['source']
}

export const isPlainReply = ({
  role,
  text,
  toolKind,
  groupedNoise,
  compaction,
  sessionBoundary,
  pending,
}: ChatRow): boolean =>
  role === 'assistant' &&
  !groupedNoise &&
  !compaction &&
  !sessionBoundary &&
  !toolKind &&
  !pending &&
  !hasToolTraceText(text)

/** A later mention tells more, but never takes the picture away. */
function collectCloudMaterials({ cloudMaterials, attachments }: ChatRow): CloudMaterial[] {
  const byId = new Map<string, CloudMaterial>()
  for (const material of [
    ...cloudMaterials.map((item) => normalizeCloudMaterial(item)),
    ...attachments.map(cloudMaterialFromAttachment),
  ]) {
    if (material)
      byId.set(material.id, { ...material, ossUrl: material.ossUrl || (byId.get(material.id)?.ossUrl ?? '') })
  }
  return [...byId.values()]
}

function collectFiles(attachments: readonly ChatAttachment[], inText: readonly ChatAttachment[]): ChatAttachment[] {
  const withSafeUrl = (attachment: ChatAttachment) =>
    isImageAttachment(attachment) ? attachment : { ...attachment, url: normalizePublicHttpsUrl(attachment.url) }
  const files = attachments
    .filter(
      (attachment) =>
        !isCloudMaterialAttachment(attachment) && (isImageAttachment(attachment) || isDocumentAttachment(attachment)),
    )
    .map(withSafeUrl)
  for (const attachment of inText.map(withSafeUrl))
    if (!files.some(({ url }) => url === attachment.url)) files.push(attachment)
  return files
}

function readPreferredSkills(
  { role, preferredSkills }: ChatRow,
  { text, preferredSkills: inText }: DisplayText,
): PreferredSkill[] {
  if (role !== 'user' || hasInlineSkillSentinel(text)) return []
  return (preferredSkills.length > 0 ? preferredSkills : inText)
    .map(({ slug, title }) => ({ slug: slug.trim(), title: (title || slug).trim() }))
    .filter(({ title }) => title)
}

function drawSegment(segment: ComposerSegment): string | Markup {
  if (segment.type === 'text') return segment.text
  const label = readPillLabel(segment)
  return segment.type === 'agent'
    ? html`<span class="pill" title="委派给智能体：${segment.name}">${label}</span>`
    : html`<span class="pill" title="本次优先使用技能：${label}"
        ><svg class="iconfont-icon" aria-hidden="true"><use href="#icon-mofa" /></svg>${label}</span
      >`
}

function buildBubbleContent(message: ChatRow): BubbleContent {
  const { role, imageUrlHints, externalImages, streaming } = message
  const display = readDisplayText(message)
  const isReply = isPlainReply(message)
  const text = isReply
    ? applyCanonicalRemoteImageUrls(toReadableText(display.text), imageUrlHints, externalImages)
    : display.text
  const hasInlineImages = isReply && hasInlineRemoteImageText(text)
  const extracted = hasInlineImages ? extractExternalImagePayload(text) : undefined
  return {
    isPlainReply: isReply,
    text,
    shownText: extracted?.text ?? text,
    hasInlineImages,
    images: extracted
      ? (announcesPictures(message) ? mergeRemoteImageEntries : preferStableInlineImageEntries)(
          extracted.images,
          imageUrlHints,
          externalImages,
        )
      : isReply && !streaming
        ? mergeRemoteImageEntries(imageUrlHints, externalImages)
        : [],
    typed: role === 'assistant' ? undefined : renderTypedText(splitInlineComposerSegments(text).map(drawSegment)),
    preferredSkills: readPreferredSkills(message, display),
    cloudMaterials: collectCloudMaterials(message),
    files: collectFiles(message.attachments, display.documents),
    received: display.received,
    source: display.source,
  }
}

const contents = new WeakMap<ChatRow, BubbleContent>()
export function readBubbleContent(message: ChatRow): BubbleContent {
  const content = contents.get(message) ?? buildBubbleContent(message)
  contents.set(message, content)
  return content
}

const MATERIAL_LABELS: Record<CloudMaterialAssetType, string> = {
  Image: '图片素材',
  Video: '视频素材',
  Audio: '音频素材',
}
export const resolveCloudMaterialTypeLabel = (type: CloudMaterialAssetType): string => MATERIAL_LABELS[type]

/** Everything that a message holds, as text for the clipboard. */
export function buildCopyableContent({ text, images, cloudMaterials }: BubbleContent): string {
  const words = trimBlankLines(text)
  const addresses = [...new Set(images.map(({ url }) => url))].filter((url) => !words.includes(url))
  const pictures = addresses.length > 1 ? addresses.map((url) => `- ${url}`) : addresses
  const materials = cloudMaterials.map(({ id, name }) => `- ${name}（assetsId: ${id}）`)
  return [
    words,
    pictures.length > 0 && ['图片链接：', ...pictures].join('\n'),
    materials.length > 0 && ['云端素材：', ...materials].join('\n'),
  ]
    .filter(Boolean)
    .join('\n\n')
}
