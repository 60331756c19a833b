import { isWebAddress, normalizePublicHttpsUrl, parseUrl } from '../../url.ts'
import { isRecord, readFirstText, readList, readNumber, readText } from '../../values.ts'
import {
  cleanImageUrlCandidate,
  detectLinkOnlyDocumentType,
  hasImageUrlPath,
  inferImageMimeTypeFromUrl,
  isDocumentAttachmentIconUrl,
  isImageAttachment,
  isLinkOnlyDocumentAttachment,
  LINK_ONLY_DOCUMENT_TYPE_BY_EXT,
  getChatAttachmentExtension,
  resolveAttachmentIconName,
  resolveAttachmentIconNameForName,
  resolveImageAttachmentUrl,
  resolveImageNameFromUrl,
} from '../fileTypes.ts'
import { removeCode } from '../codeBlocks.ts'
import type { ChatAttachment } from '../record.ts'
import { trimBlankLines } from '../text.ts'
import {
  appendToTurn,
  breakMarkers,
  buildEnvelope,
  FILE_ATTACHMENTS,
  IMAGE_ATTACHMENTS,
  stripEnvelopes,
  type AttachmentFinding,
  type ReaderSide,
} from './frame.ts'

// ---- what the agent gets: address lines, link lines, the file envelope

const joinUnique = (lines: Map<string, string>) => breakMarkers([...lines.values()].join('\n'))

export function buildImageAttachmentUrlText(attachments: readonly ChatAttachment[]): string {
  const urls = attachments.filter(isImageAttachment).map(resolveImageAttachmentUrl).filter(isWebAddress)
  return joinUnique(new Map(urls.map((url) => [url, url])))
}

export function appendImageAttachmentUrlsToText(text: string, attachments: readonly ChatAttachment[]): string {
  return appendToTurn(text, buildImageAttachmentUrlText(attachments), '\n\n')
}

const formatLink = (name: string, url: string) => (name ? `${name}：${url}` : url)

function buildLinkOnlyDocumentText(attachments: readonly ChatAttachment[]): string {
  const lines = new Map<string, string>()
  for (const attachment of attachments.filter(isLinkOnlyDocumentAttachment)) {
    const url = normalizePublicHttpsUrl(attachment.url)
    if (isWebAddress(url) && !lines.has(url)) lines.set(url, formatLink(readText(attachment.name), url))
  }
  return joinUnique(lines)
}

export function appendLinkOnlyDocumentUrlsToText(text: string, attachments: readonly ChatAttachment[]): string {
  return appendToTurn(text, buildLinkOnlyDocumentText(attachments), '\n\n')
}

function buildLinkOnlyFileMetadata(attachment: ChatAttachment) {
  return {
    kind: 'document',
    linkOnly: true,
    name: readText(attachment.name),
    mimeType: readText(attachment.mimeType),
    size: readNumber(attachment.size),
    url: normalizePublicHttpsUrl(attachment.url),
    documentType: detectLinkOnlyDocumentType(attachment) || readText(attachment.documentType),
    iconName: readText(attachment.iconName) || resolveAttachmentIconName(attachment),
  }
}

function buildInjectedFileAttachmentMetadata(attachments: readonly ChatAttachment[]): string {
  const items = attachments
    .filter(isLinkOnlyDocumentAttachment)
    .map(buildLinkOnlyFileMetadata)
    .filter((item) => item.name || item.url)
  return items.length > 0 ? buildEnvelope(FILE_ATTACHMENTS, { attachments: items }) : ''
}

export function appendInjectedFileAttachmentMetadata(text: string, attachments: readonly ChatAttachment[]): string {
  return appendToTurn(text, buildInjectedFileAttachmentMetadata(attachments), '\n')
}

// ---- reading the file envelope

function normalizeInjectedFileAttachment(
  item: unknown,
  position: number,
  side: ReaderSide,
): ChatAttachment | undefined {
  if (!isRecord(item)) return undefined
  const name = readText(item.name)
  const url = normalizePublicHttpsUrl(item.url)
  if (!name && !url) return undefined
  const storedType = readText(item.documentType)
  return {
    id: readText(item.id) || `file-attachment-${position}-${name || url}`,
    kind: 'document',
    linkOnly: true,
    name,
    mimeType: readText(item.mimeType),
    size: readNumber(item.size),
    url,
    documentType:
      side === 'page'
        ? detectLinkOnlyDocumentType({ ...item, linkOnly: true }) || storedType
        : (LINK_ONLY_DOCUMENT_TYPE_BY_EXT.get(getChatAttachmentExtension(name)) ?? (storedType || 'file')),
    iconName:
      readText(item.iconName) ||
      (side === 'page' ? resolveAttachmentIconName(item) : resolveAttachmentIconNameForName(name)),
  }
}

/** Reading an address costs far more than this look at a line. */
const LINE_WITH_ADDRESS = /^\s*<?(?:https?:)?\/\//i

/** Takes the lines out that told the agent where the files lie: the chat shows the files as attachments. */
function removeLinkLines(text: string, attachments: readonly ChatAttachment[], side: ReaderSide): string {
  const urls = new Set(attachments.map((attachment) => attachment.url).filter(Boolean))
  // A name may hold a colon of its own, and the address of its line is then not what follows the first one.
  const links = new Set(
    attachments.filter(({ url }) => url).map(({ name, url }) => breakMarkers(formatLink(name, url))),
  )
  const isLink = (line: string) => {
    const text = line.trim()
    if (!text) return false
    const address = text.slice(text.indexOf('：') + 1).trim()
    return (
      urls.has(address) ||
      links.has(text) ||
      (side === 'page' && LINE_WITH_ADDRESS.test(address) && urls.has(normalizeImageUrlCandidate(address)))
    )
  }
  return text
    .split('\n')
    .filter((line) => !isLink(line))
    .join('\n')
}

/** The text comes back unchanged when it holds no file envelope. */
export function extractInjectedFileAttachmentPayload(text: string, side: ReaderSide = 'page'): AttachmentFinding {
  const found = stripEnvelopes(text, FILE_ATTACHMENTS, '\n')
  if (!found.hasEnvelope) return { hasEnvelope: false, cleanText: text, attachments: [] }
  const attachments = found.metadata.flatMap((metadata) =>
    readList(metadata.attachments).flatMap(
      (item, position) => normalizeInjectedFileAttachment(item, position, side) ?? [],
    ),
  )
  const cleanText = attachments.length > 0 ? removeLinkLines(found.text, attachments, side) : found.text
  return { hasEnvelope: true, cleanText: trimBlankLines(cleanText), attachments }
}

// ---- reading the image envelope, which only older turns have

function normalizeInjectedImageAttachment(
  item: unknown,
  position: number,
  side: ReaderSide,
): ChatAttachment | undefined {
  if (!isRecord(item)) return undefined
  const url = normalizePublicHttpsUrl(readFirstText(item.url, item.dataUrl))
  if (!isWebAddress(url)) return undefined
  return {
    id: readText(item.id) || `image-attachment-${position}-${url}`,
    kind: 'image',
    name: readText(item.name),
    mimeType: readText(item.mimeType) || 'image/png',
    size: readNumber(item.size),
    url,
    ...(side === 'host' && { dataUrl: '' }),
  }
}

/** The text comes back unchanged when it holds no image envelope. */
export function extractInjectedImageAttachmentPayload(text: string, side: ReaderSide = 'page'): AttachmentFinding {
  const found = stripEnvelopes(text, IMAGE_ATTACHMENTS, '\n')
  if (!found.hasEnvelope) return { hasEnvelope: false, cleanText: text, attachments: [] }
  const attachments = found.metadata.flatMap((metadata) =>
    readList(metadata.attachments).flatMap(
      (item, position) => normalizeInjectedImageAttachment(item, position, side) ?? [],
    ),
  )
  return { hasEnvelope: true, cleanText: trimBlankLines(found.text), attachments }
}

// ---- reading picture addresses out of a user turn

function normalizeImageUrlCandidate(text: string): string {
  return normalizePublicHttpsUrl(cleanImageUrlCandidate(text))
}

function isPictureAddress(address: string): boolean {
  if (!address || isDocumentAttachmentIconUrl(address)) return false
  const url = parseUrl(address)
  return url !== null && /^https?:$/.test(url.protocol) && hasImageUrlPath(url.pathname)
}

/** Where the host reads picture addresses in its own way, it says so here. */
export interface TextImageRules {
  isImageUrl: (url: string) => boolean
  /** Stands for the address in the id of its attachment. */
  identify: (url: string) => string
}

const PAGE_IMAGE_RULES: TextImageRules = { isImageUrl: isPictureAddress, identify: (url) => url }

// The pieces behind the name are optional so that a picture that breaks off is passed over in one go: its length
// squared would be the price of looking for another start inside it. Only a match with the last piece is a picture.
const MARKDOWN_IMAGE = /!\[([^\]]*)(?:\]\(\s*<?(https?:\/\/[^\s>)]+)(>?(?:\s+(?:"[^"]*"|'[^']*'))?\s*\))?)?/gi
const BARE_ADDRESS = /https?:\/\/[^\s<>"'`]+/gi

/**
 * Pictures that a user turn names by address. What the user typed stays; the addresses of attached pictures, in lines of
 * their own behind it, go. An ending tells a picture, and so do the turn's envelopes, which list `pictures`: not every file
 * name has an ending.
 */
export function extractImageAttachmentsFromText(
  text: string,
  pictures: readonly string[] = [],
  rules: TextImageRules = PAGE_IMAGE_RULES,
) {
  const attachments: ChatAttachment[] = []
  if (!/https?:\/\//i.test(text)) return { cleanText: trimBlankLines(text), attachments }

  const listed = new Map(pictures.map((url) => [normalizeImageUrlCandidate(url), normalizePublicHttpsUrl(url)]))
  const seen = new Set<string>()
  const offer = (candidate: string, name = '') => {
    const found = normalizeImageUrlCandidate(candidate)
    if (seen.has(found)) return
    seen.add(found)
    if (!listed.has(found) && !rules.isImageUrl(found)) return
    const url = listed.get(found) ?? found
    const index = attachments.length
    attachments.push({
      id: `image-url-${index}-${rules.identify(url)}`,
      kind: 'image',
      name: name.trim() || resolveImageNameFromUrl(url, `图片 ${index + 1}`),
      mimeType: inferImageMimeTypeFromUrl(url),
      size: 0,
      dataUrl: '',
      url,
    })
  }
  const lines = text.trimEnd().split('\n')
  const last = lines.findLastIndex(
    (line) => !LINE_WITH_ADDRESS.test(line) || !listed.has(normalizeImageUrlCandidate(line)),
  )
  const end = last < 0 || !lines[last]!.trim() ? last + 1 : lines.length
  const typed = end < lines.length ? lines.slice(0, end).join('\n') : text
  const words = removeCode(typed)
  for (const [, name, url, closing] of words.matchAll(MARKDOWN_IMAGE)) if (url && closing) offer(url, name)
  for (const [url] of words.matchAll(BARE_ADDRESS)) offer(url)
  // Not everybody closes the code that they paste, and what follows it is none.
  for (const line of lines.slice(end)) offer(line)
  return { cleanText: trimBlankLines(typed), attachments }
}
