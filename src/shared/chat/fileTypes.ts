import { MAKER_ORIGIN } from '../buildSettings.ts'
import { isWebAddress, normalizePublicHttpsUrl, parseUrl } from '../url.ts'
import { readFirstText, readNumber, readText } from '../values.ts'

const MEBIBYTE = 1024 * 1024

/** Accept filter of the composer's file picker: every file may be picked. */
export const CHAT_ATTACHMENT_ACCEPT = ''
/** Larger documents go link-only: the agent gets their address, not their text. */
export const CHAT_DOCUMENT_PARSE_MAX_SIZE = 20 * MEBIBYTE
export const CHAT_DOCUMENT_MAX_SIZE = 500 * MEBIBYTE
export const CHAT_IMAGE_MAX_SIZE = 20 * MEBIBYTE
export const CHAT_DOCUMENT_UPLOAD_TIMEOUT = 10 * 60_000

export type ParseableDocumentType = 'pdf' | 'word' | 'excel'

/** Stored turns and shared pages hold these addresses: their endings never change. */
const CHAT_DOCUMENT_ICON_URLS: Record<ParseableDocumentType, string> = {
  word: `${MAKER_ORIGIN}/images/icon_file_word.png`,
  excel: `${MAKER_ORIGIN}/images/icon_file_excel.png`,
  pdf: `${MAKER_ORIGIN}/images/icon_file_pdf.png`,
}

export const LINK_ONLY_DOCUMENT_TYPE_BY_EXT: ReadonlyMap<string, string> = new Map([
  ['.doc', 'doc'],
  ['.ppt', 'ppt'],
  ['.pptx', 'pptx'],
  ['.md', 'md'],
  ['.markdown', 'md'],
  ['.txt', 'txt'],
  ['.html', 'html'],
  ['.htm', 'html'],
  ['.csv', 'csv'],
])

const ATTACHMENT_ICON_NAME_BY_EXT: ReadonlyMap<string, string> = new Map([
  ['.pdf', 'icon-pdf'],
  ['.docx', 'icon-word'],
  ['.doc', 'icon-word'],
  ['.xlsx', 'icon-excel'],
  ['.xls', 'icon-excel'],
  ['.csv', 'icon-excel'],
  ['.pptx', 'icon-pptx'],
  ['.ppt', 'icon-ppt'],
  ['.md', 'icon-readme'],
  ['.markdown', 'icon-readme'],
  ['.txt', 'icon-txt'],
  ['.html', 'icon-dw'],
  ['.htm', 'icon-dw'],
])
const OTHER_ICON_NAME = 'icon-papers'

const PREVIEW_MODE_BY_EXT: ReadonlyMap<string, 'markdown' | 'html'> = new Map([
  ['.md', 'markdown'],
  ['.markdown', 'markdown'],
  ['.html', 'html'],
  ['.htm', 'html'],
])

const IMAGE_MIME_TYPE_BY_EXT: ReadonlyMap<string, string> = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.bmp', 'image/bmp'],
  ['.svg', 'image/svg+xml'],
  ['.avif', 'image/avif'],
])
const SUPPORTED_IMAGE_MIME_TYPES: ReadonlySet<string> = new Set([...IMAGE_MIME_TYPE_BY_EXT.values(), 'image/jpg'])

const PLAYED_MEDIUM_BY_EXT: ReadonlyMap<string, 'video' | 'audio'> = new Map([
  ...['.mp4', '.webm', '.mov', '.m4v'].map((extension) => [extension, 'video'] as const),
  ...['.mp3', '.wav', '.ogg', '.m4a', '.aac', '.flac'].map((extension) => [extension, 'audio'] as const),
])

/** The ending of a picture, for patterns that look for one inside a text and ignore case. */
export const IMAGE_EXTENSION_PATTERN = `(?:${[...IMAGE_MIME_TYPE_BY_EXT.keys()].join('|').replaceAll('.', '\\.')})`
const HAS_IMAGE_EXTENSION = new RegExp(`${IMAGE_EXTENSION_PATTERN}(?:[?#].*)?$`, 'is')

/** What people call a document, by its type. */
export const DOCUMENT_LABELS: ReadonlyMap<string, string> = new Map([
  ['word', 'DOCX'],
  ['excel', 'Excel'],
  ['pdf', 'PDF'],
  ['doc', 'DOC'],
  ['ppt', 'PPT'],
  ['pptx', 'PPTX'],
  ['md', 'Markdown'],
  ['txt', 'TXT'],
  ['html', 'HTML'],
  ['csv', 'CSV'],
])

/** A file of the page runtime, an attachment record, or what an envelope tells about one. */
export interface FileDescription {
  name?: unknown
  fileName?: unknown
  url?: unknown
  mimeType?: unknown
  type?: unknown
  size?: unknown
  kind?: unknown
  linkOnly?: unknown
  dataUrl?: unknown
}

/** A plain text is taken as a name. */
export type FileSource = string | FileDescription | null | undefined

const describe = (source: FileSource): FileDescription =>
  typeof source === 'string' ? { name: source } : (source ?? {})

const readMimeType = (file: FileDescription) => readFirstText(file.mimeType, file.type).toLowerCase()

/** With its dot, in lower case; empty for an address with a query. */
export function getChatAttachmentExtension(name: unknown): string {
  const text = readText(name).toLowerCase()
  const dot = text.lastIndexOf('.')
  const extension = dot < 0 ? '' : text.slice(dot)
  return /^\.[a-z0-9]+$/.test(extension) ? extension : ''
}

function getSourceExtension(source: FileSource): string {
  const { name, fileName, url } = describe(source)
  return getChatAttachmentExtension(readFirstText(name, fileName, url))
}

export function isSupportedChatImageFile(source: FileSource): boolean {
  return (
    IMAGE_MIME_TYPE_BY_EXT.has(getSourceExtension(source)) ||
    SUPPORTED_IMAGE_MIME_TYPES.has(readMimeType(describe(source)))
  )
}

export function detectDocumentAttachmentType(source: FileSource): ParseableDocumentType | '' {
  const file = describe(source)
  const extension = getChatAttachmentExtension(file.name)
  const mimeType = readMimeType(file)
  if (extension === '.pdf' || mimeType === 'application/pdf') return 'pdf'
  if (extension === '.docx' || mimeType === 'application/vnd.openxmlformats-officedocument.wordprocessingml.document')
    return 'word'
  if (
    extension === '.xlsx' ||
    extension === '.xls' ||
    mimeType === 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet' ||
    mimeType === 'application/vnd.ms-excel'
  )
    return 'excel'
  return ''
}

function hasGenericFileIdentity(source: FileSource): boolean {
  if (!source || typeof source === 'string') return false
  return (
    source.linkOnly === true ||
    source.kind === 'document' ||
    'arrayBuffer' in source ||
    Boolean(readFirstText(source.name, source.fileName, source.mimeType, source.type)) ||
    readNumber(source.size) > 0
  )
}

/** PDF, Word and Excel names give "file" too: ask for the parseable type first. */
export function detectLinkOnlyDocumentType(source: FileSource): string {
  if (isSupportedChatImageFile(source)) return ''
  const extension = getSourceExtension(source)
  const isFile = typeof source === 'string' ? extension !== '' : hasGenericFileIdentity(source)
  return LINK_ONLY_DOCUMENT_TYPE_BY_EXT.get(extension) ?? (isFile ? 'file' : '')
}

export function shouldUploadDocumentAsLinkOnly(file: FileDescription): boolean {
  return detectDocumentAttachmentType(file) !== '' && readNumber(file.size) > CHAT_DOCUMENT_PARSE_MAX_SIZE
}

export function resolveAttachmentIconNameForName(name: unknown): string {
  return ATTACHMENT_ICON_NAME_BY_EXT.get(getChatAttachmentExtension(name)) ?? OTHER_ICON_NAME
}

export function resolveAttachmentIconName(source: FileSource): string {
  const byName = resolveAttachmentIconNameForName(describe(source).name)
  const type = byName === OTHER_ICON_NAME && detectDocumentAttachmentType(source)
  return type ? `icon-${type}` : byName
}

export function getDocumentIconUrlByType(type: string): string {
  return type === 'word' || type === 'excel' ? CHAT_DOCUMENT_ICON_URLS[type] : CHAT_DOCUMENT_ICON_URLS.pdf
}

export function getDocumentAttachmentIconUrl(source: FileSource): string {
  return getDocumentIconUrlByType(detectDocumentAttachmentType(source))
}

const DOCUMENT_ICON_PATH = /\/images\/icon_file_(?:word|excel|pdf)\.png$/i

/** Older turns carry the icon of a document as if it were a picture; it is never one of the user's. */
export function isDocumentAttachmentIconUrl(address: unknown): boolean {
  const text = readText(address)
  // Reading an address costs far more than this look.
  if (!/icon_file_/i.test(text)) return false
  return DOCUMENT_ICON_PATH.test(parseUrl(text)?.pathname ?? text.replace(/[?#].*$/s, ''))
}

export function isPreviewableDocument(source: FileSource): boolean {
  return resolveDocumentPreviewMode(source) !== ''
}

export function resolveDocumentPreviewMode(source: FileSource): 'markdown' | 'html' | '' {
  return PREVIEW_MODE_BY_EXT.get(getSourceExtension(source)) ?? ''
}

/** Address of a picture: its web address, else its inline data. */
export function resolveImageAttachmentUrl(attachment: FileDescription): string {
  const dataUrl = readText(attachment.dataUrl)
  return normalizePublicHttpsUrl(attachment.url) || (isWebAddress(dataUrl) ? normalizePublicHttpsUrl(dataUrl) : dataUrl)
}

export function isImageAttachment(attachment: FileDescription): boolean {
  const url = resolveImageAttachmentUrl(attachment)
  if (isDocumentAttachmentIconUrl(url)) return false
  return (
    (attachment.kind === 'image' && isSupportedChatImageFile(attachment)) ||
    SUPPORTED_IMAGE_MIME_TYPES.has(readText(attachment.mimeType).toLowerCase()) ||
    /^data:image\//i.test(readText(attachment.dataUrl)) ||
    HAS_IMAGE_EXTENSION.test(url)
  )
}

export function isDocumentAttachment(attachment: FileDescription): boolean {
  return (
    attachment.kind === 'document' ||
    attachment.linkOnly === true ||
    detectDocumentAttachmentType(attachment) !== '' ||
    detectLinkOnlyDocumentType(attachment) !== ''
  )
}

export function isLinkOnlyDocumentAttachment(attachment: FileDescription): boolean {
  return (
    attachment.linkOnly === true ||
    (detectLinkOnlyDocumentType(attachment) !== '' && detectDocumentAttachmentType(attachment) === '')
  )
}

export function formatAttachmentSize(size: unknown): string {
  const bytes = readNumber(size)
  if (bytes <= 0) return ''
  if (bytes >= MEBIBYTE) return `${(bytes / MEBIBYTE).toFixed(bytes < 10 * MEBIBYTE ? 1 : 0)} MB`
  return bytes >= 1024 ? `${Math.round(bytes / 1024)} KB` : `${bytes} B`
}

/** "PDF · 2.4 MB", for a document of a conversation. */
export function describeDocumentAttachment(attachment: FileDescription & { documentType?: string }): string {
  const type = detectDocumentAttachmentType(attachment) || readText(attachment.documentType)
  return [DOCUMENT_LABELS.get(type) ?? '文件', formatAttachmentSize(attachment.size)].filter(Boolean).join(' · ')
}

/** "PDF · 2.4 MB", for a file that somebody shows in the market. */
export function describeMarketAttachment(file: { name: string; url: string; size: number; fileType?: string }): string {
  const type = detectDocumentAttachmentType({ name: file.name, type: file.fileType })
  const extension = getChatAttachmentExtension(file.name) || getChatAttachmentExtension(file.url)
  const label = DOCUMENT_LABELS.get(type) ?? extension.slice(1).toUpperCase()
  return [label || '文件', formatAttachmentSize(file.size)].filter(Boolean).join(' · ')
}

const LARGEST_PREVIEW_MB = { Markdown: 2, HTML: 5 } as const
export type PreviewedDocument = keyof typeof LARGEST_PREVIEW_MB
/** Says why a document is too large to be shown beside a conversation; empty when it isn't. */
export function refuseLargePreview(kind: PreviewedDocument, bytes: number): string {
  const most = LARGEST_PREVIEW_MB[kind]
  return bytes > most * MEBIBYTE ? `文档过大，暂不支持预览超过 ${most}MB 的 ${kind} 文件` : ''
}

/** Takes an address out of the brackets and punctuation that surround it in a text. */
export function cleanImageUrlCandidate(text: string): string {
  return text
    .trim()
    .replace(/^</, '')
    .replace(/(?<![>),.;:!?，。；：！？])[>),.;:!?，。；：！？]+$/, '')
}

const getUrlPathExtension = (path: string) => path.slice(path.lastIndexOf('.')).toLowerCase()

/** The query and the fragment are no part of the path. */
export function hasImageUrlPath(path: string): boolean {
  return IMAGE_MIME_TYPE_BY_EXT.has(getUrlPathExtension(path))
}

/** Where a path ends and its query or fragment begins: "报告.md#top". In "封面#032.png" the number belongs to the name. */
export function cutLinkEnd(path: string): string {
  const place = path.replace(/\?.*$/s, '')
  return /^.*?\.[a-z]\w{0,7}(?=#|$)/is.exec(place)?.[0] ?? place.replace(/#.*$/s, '')
}

export type MediumKind = 'image' | 'video' | 'audio'
/** What the client draws or plays by itself. */
export const readMediumKind = (path: string): MediumKind | undefined =>
  hasImageUrlPath(path.trim()) ? 'image' : PLAYED_MEDIUM_BY_EXT.get(getUrlPathExtension(path.trim()))

export function inferImageMimeTypeFromUrl(address: string): string {
  return IMAGE_MIME_TYPE_BY_EXT.get(getUrlPathExtension(parseUrl(address)?.pathname ?? '')) ?? 'image/png'
}

/** File name at the end of an absolute address; the fallback when there is none or it cannot be decoded. */
export function resolveImageNameFromUrl(address: string, fallback = ''): string {
  const segment = parseUrl(address)?.pathname.split('/').findLast(Boolean) ?? ''
  try {
    return decodeURIComponent(segment).trim() || fallback
  } catch {
    return fallback
  }
}
