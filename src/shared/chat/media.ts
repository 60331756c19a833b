import { decodeLeniently, isLoopbackHostname, normalizePublicHttpsUrl, parseUrl } from '../url.ts'
import { isRecord, readFirstText, readList, readRecord, readText } from '../values.ts'
import type { UnknownRecord } from '../values.ts'
import { createCodeReader } from './codeBlocks.ts'
import { readWord } from './contentText.ts'
import type { ReaderSide } from './envelopes/frame.ts'
import {
  cleanImageUrlCandidate,
  cutLinkEnd,
  hasImageUrlPath,
  isDocumentAttachmentIconUrl,
  resolveImageNameFromUrl,
} from './fileTypes.ts'
import type { ChatAttachment, ExternalImage } from './record.ts'
import { trimBlankLines } from './text.ts'

/** Under this path the gateway serves the media that it keeps for a reply. */
const GATEWAY_MEDIA_PATH = '/api/chat/media/outgoing/'

/** An address on any host counts, and so does a bare path. */
export function isGatewayManagedImageUrl(value: string): boolean {
  // Reading an address costs far more than this look.
  if (!value.includes('outgoing')) return false
  return parseUrl(value.trim(), 'http://localhost/')?.pathname.startsWith(GATEWAY_MEDIA_PATH) === true
}

const hasGroup = (value: string, opening: string, closing: string) => {
  const start = value.indexOf(opening)
  return start >= 0 && value.includes(closing, start + opening.length)
}

/** An address that an agent wrote as an example. */
export function hasRemoteImagePlaceholderTokens(value: string): boolean {
  return value.includes('...') || value.includes('…') || hasGroup(value, '${', '}') || hasGroup(value, '{{', '}}')
}

/** A picture that can be shown by its address. */
export function isRemoteImageUrl(value: string, side: ReaderSide = 'page'): boolean {
  const address = value.trim()
  if (!address) return false
  if (side === 'host' && (hasRemoteImagePlaceholderTokens(address) || isDocumentAttachmentIconUrl(address)))
    return false
  if (isGatewayManagedImageUrl(address)) return true
  if (!/^https?:/i.test(address)) return false
  const url = parseUrl(address)
  if (!url || !hasImageUrlPath(url.pathname) || isLoopbackHostname(url.hostname)) return false
  return side === 'host' || url.hostname !== '0.0.0.0'
}

/** The host also makes an address secure; the page shows it as it was written. */
function normalizeAssistantMediaImageUrlCandidate(text: string, side: ReaderSide = 'page'): string {
  const candidate = cleanImageUrlCandidate(text)
  // A Windows path reads as an address whose scheme is the drive, and would come back with its letters encoded.
  return side === 'host' && !/^[a-z]:[\\/]/i.test(candidate) ? normalizePublicHttpsUrl(candidate) : candidate
}

const LOCAL_PATH = /^(?:file:\/\/|~[\\/]|\/(?!\/)|[a-z]:[\\/]|\\\\|(?:\.\/)?createContent[\\/])/i
const FILE_ENDING = String.raw`\.(?:png|jpe?g|gif|webp|svg|pdf|docx?|xlsx?|pptx?|csv|txt|md|html?|mp[34]|mov|wav|m4a|zip)`
/** Below an agent's workspace: "outputs/样片 1.png", "./封面.png". Not "shop.com/a.png", and no sentence: its first word goes on. */
const WORKSPACE_PATH = new RegExp(
  String.raw`^(?:\.[\\/])?(?![^\\/]*\.[a-z]+[\\/]|\.)(?:[^\s\\/:]+[\\/][^:]*|[^\s\\/:]+)${FILE_ENDING}$`,
  'i',
)
/** Only a line that announces a file says with such a path that there is one. */
export const isWorkspaceMediaPath = (path: string): boolean => !LOCAL_PATH.test(path) && WORKSPACE_PATH.test(path)

/** A file on this machine, by path or by a loopback address. */
export function isLocalAssistantMediaReference(text: string, side: ReaderSide = 'page'): boolean {
  const candidate = normalizeAssistantMediaImageUrlCandidate(text, side)
  if (LOCAL_PATH.test(candidate) || isWorkspaceMediaPath(candidate)) return true
  const url = parseUrl(candidate.startsWith('//') ? `https:${candidate}` : candidate)
  return (
    url !== null && /^https?:$/.test(url.protocol) && (isLoopbackHostname(url.hostname) || url.hostname === '0.0.0.0')
  )
}

export function isLocalAssistantImageReference(text: string, side: ReaderSide = 'page'): boolean {
  if (!isLocalAssistantMediaReference(text, side)) return false
  const candidate = normalizeAssistantMediaImageUrlCandidate(text, side)
  const path = parseUrl(candidate.startsWith('//') ? `https:${candidate}` : candidate)?.pathname ?? candidate
  return hasImageUrlPath(cutLinkEnd(decodeLeniently(path)))
}

function buildAssistantMediaExternalImageEntry(token: string, side: ReaderSide = 'page'): ExternalImage | undefined {
  const url = normalizeAssistantMediaImageUrlCandidate(token, side)
  return isRemoteImageUrl(url, side) ? { url, alt: resolveImageNameFromUrl(url) } : undefined
}

function normalizeExternalImageEntry(
  value: unknown,
  fallbackAlt = '',
  side: ReaderSide = 'page',
): ExternalImage | undefined {
  const isText = typeof value === 'string'
  if (!isText && !isRecord(value)) return undefined
  const url = isText ? value.trim() : readFirstText(value.url, value.href, value.src)
  if (!isRemoteImageUrl(url, side)) return undefined
  return { url, alt: isText ? fallbackAlt.trim() : readFirstText(value.alt, value.name, fallbackAlt) }
}

function keepFirstOfEachUrl(images: ReadonlyArray<ExternalImage | undefined>): ExternalImage[] {
  const byUrl = new Map<string, ExternalImage>()
  for (const image of images) {
    if (image && !byUrl.has(image.url)) byUrl.set(image.url, image)
  }
  return [...byUrl.values()]
}

export function mergeExternalImageEntries(lists: readonly unknown[], side: ReaderSide = 'page'): ExternalImage[] {
  return keepFirstOfEachUrl(lists.flatMap(readList).map((item) => normalizeExternalImageEntry(item, '', side)))
}

/** A line that goes on behind the first file: "/a.png 见下图", "/a.png /b.png". */
const GOES_ON = new RegExp(String.raw`${FILE_ENDING}["'\`>]?\s|\s(?:~?\/|[a-z]:[\\/])`, 'i')

/** The target of a line with which an agent announces a file that it made; none for any other line. The names of files may hold blanks. */
export function readMediaLineTarget(line: string): string | undefined {
  const target = /^MEDIA:\s*(\S.*)$/i.exec(line.trim())?.[1]?.replace(/^(["'`])(.+)\1[.。]*$/, '$2')
  if (target === undefined || !/\s/.test(target)) return target
  const path = target.replace(/^</, '')
  const isPath = LOCAL_PATH.test(path) || isWorkspaceMediaPath(path.replace(/[>.。]+$/, ''))
  return isPath && /\.\w{1,8}[>.。]*$/.test(path) && !GOES_ON.test(path) ? target : undefined
}

export interface AssistantMedia {
  cleanText: string
  images: ExternalImage[]
  localMediaReferences: string[]
}

/** Takes the announced files out of a reply; a line that names neither a picture nor a local file stays. */
export function extractAssistantMediaImagesFromText(text: string, side: ReaderSide = 'page'): AssistantMedia {
  if (!/media:/i.test(text)) return { cleanText: trimBlankLines(text), images: [], localMediaReferences: [] }
  const images: ExternalImage[] = []
  const references = new Set<string>()
  const { isCode } = createCodeReader()
  const isAnnouncement = (line: string) => {
    const target = isCode(line) ? undefined : readMediaLineTarget(line)
    const image = target && buildAssistantMediaExternalImageEntry(target, side)
    if (image) images.push(image)
    else if (target && isLocalAssistantMediaReference(target, side))
      references.add(normalizeAssistantMediaImageUrlCandidate(target, side))
    else return false
    return true
  }
  const kept: string[] = []
  let isGap = false
  for (const line of text.split(/\r?\n/)) {
    isGap = isAnnouncement(line) || (isGap && !line.trim())
    // The empty lines around what has gone are one.
    if (!isGap) kept.push(line)
    else if (!line.trim() && kept.at(-1)?.trim()) kept.push('')
  }
  return {
    cleanText: trimBlankLines(kept.join('\n')),
    images: keepFirstOfEachUrl(images),
    localMediaReferences: [...references],
  }
}

// ---- pictures in content blocks

const IMAGE_TYPES = new Set(['image', 'input_image', 'image_url'])
const FILE_TYPES = new Set(['attachment', 'file', 'media'])

function isExplicitImageContentBlock(block: UnknownRecord): boolean {
  const type = readWord(block.type)
  if (IMAGE_TYPES.has(type)) return true
  if (!FILE_TYPES.has(type)) return false
  const attachment = readRecord(block.attachment)
  if (readFirstText(block.kind, attachment.kind).toLowerCase() === 'image') return true
  return readFirstText(
    block.mimeType,
    block.mime_type,
    block.mediaType,
    block.media_type,
    attachment.mimeType,
    attachment.mime_type,
  )
    .toLowerCase()
    .startsWith('image/')
}

const readAddressFields = (value: UnknownRecord) => [
  value.url,
  value.href,
  value.src,
  value.mediaUrl,
  value.media_url,
  value.mediaUrls,
  value.media_urls,
]

function collectExplicitImageUrlCandidates(value: unknown): string[] {
  if (typeof value === 'string') return value ? [value] : []
  if (Array.isArray(value)) return value.flatMap(collectExplicitImageUrlCandidates)
  return isRecord(value) ? readAddressFields(value).flatMap(collectExplicitImageUrlCandidates) : []
}

function buildExplicitImageEntries(
  values: readonly unknown[],
  fallbackAlt: string,
  side: ReaderSide = 'page',
): ExternalImage[] {
  const candidates = values.flatMap(collectExplicitImageUrlCandidates)
  return keepFirstOfEachUrl(candidates.map((candidate) => normalizeExternalImageEntry(candidate, fallbackAlt, side)))
}

export function extractExternalImagesFromContent(content: unknown, side: ReaderSide = 'page'): ExternalImage[] {
  const blocks = readList(content).filter(isRecord).filter(isExplicitImageContentBlock)
  return keepFirstOfEachUrl(
    blocks.flatMap((block) => {
      const alt = readFirstText(
        block.alt,
        block.name,
        block.fileName,
        block.filename,
        readRecord(block.attachment).name,
      )
      return buildExplicitImageEntries(
        [block.image_url, ...readAddressFields(block), block.source, block.attachment],
        alt,
        side,
      )
    }),
  )
}

/** The pictures that a user turn carries in its blocks, inline or by address. */
export function extractAttachmentsFromContent(content: unknown, side: ReaderSide = 'page'): ChatAttachment[] {
  return readList(content).flatMap((block, index) => {
    if (!isRecord(block) || !IMAGE_TYPES.has(readWord(block.type))) return []
    const source = readRecord(block.source)
    const image = readRecord(block.image_url)
    const address =
      readWord(block.type) === 'image_url' ? readFirstText(block.image_url, image.url, image.href, image.src) : ''
    const data = readFirstText(source.data, block.data, image.data, address, block.url, source.url, source.href)
    if (!data) return []
    const mimeType =
      readFirstText(
        source.media_type,
        source.mimeType,
        image.media_type,
        image.mimeType,
        block.mimeType,
        block.mime_type,
      ) || 'image/png'
    const isAddress = /^https?:\/\//i.test(data)
    const url = isAddress ? data : ''
    if (isDocumentAttachmentIconUrl(url)) return []
    const inline = isAddress || data.startsWith('data:') ? data : `data:${mimeType};base64,${data}`
    return {
      id: readText(block.id) || `attachment-${index}-${Date.now()}`,
      kind: 'image' as const,
      // The page's screens show `dataUrl`, whatever it holds.
      dataUrl: isAddress && side === 'host' ? '' : inline,
      url,
      mimeType,
      name: readFirstText(block.name, block.alt),
    }
  })
}

/** True for the message with which the gateway repeats the pictures of the reply before it under its own addresses. */
export function isAssistantMediaProxy(message: UnknownRecord, contentImages: readonly ExternalImage[]): boolean {
  return (
    contentImages.length > 0 &&
    contentImages.every((image) => isGatewayManagedImageUrl(image.url)) &&
    (String(message.idempotencyKey ?? '').includes(':assistant-media') ||
      readText(message.model) === 'gateway-injected' ||
      readText(message.provider) === 'diriduzu')
  )
}
