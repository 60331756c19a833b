/**
 * The pictures of a shared page. Bubbles have rules of their own: they prefer the address that loads now, a page that is
 * read for years the one that lasts.
 */
import { isImageAttachment } from '#shared/chat/fileTypes.ts'
import type { ExternalImage } from '#shared/chat/record.ts'
import { readFirstText } from '#shared/values.ts'
import { normalizeStandaloneImageUrlCandidate } from '../../text/markdownImages.ts'
import {
  hasMarkdownImage,
  isTemporarySignedRemoteImageUrl,
  replaceWebAddresses,
  someLineOutsideCode,
} from '../rendering/messageImages.ts'
import type { RemoteImage } from '../rendering/messageImages.ts'
import type { ChatRow } from '../row.ts'
import { PUBLIC_ADDRESS } from './sharedFiles.ts'

type ImageSource = string | { url?: string; dataUrl?: string; alt?: string; name?: string }

const isInlineDataImageUrl = (address: string) => /^data:image\/[a-z\d.+-]+;base64,/i.test(address)
const readImageUrl = (address: string) => {
  const url = /^https?:/i.test(address) ? URL.parse(address) : null
  return url && PUBLIC_ADDRESS.test(url.href) && /\.(?:png|jpe?g|gif|webp|bmp|svg|avif)$/i.test(url.pathname)
    ? url
    : null
}

function buildImageEntryKey(address: string): string {
  if (isInlineDataImageUrl(address)) return `data-image:${address.slice(0, 64)}:${address.length}`
  const url = URL.parse(address)
  return url ? `${url.origin}${url.pathname}`.toLowerCase() : address
}

function normalizeImageEntry(source: ImageSource, position: number): RemoteImage | undefined {
  const image = typeof source === 'string' ? { url: source } : source
  const url = readFirstText(image.url, image.dataUrl)
  return readImageUrl(url) || isInlineDataImageUrl(url)
    ? { url, alt: readFirstText(image.alt, image.name) || `image-${position + 1}` }
    : undefined
}

/** One entry for each picture, where it came first. */
function mergeImageEntries(sources: readonly ImageSource[]): RemoteImage[] {
  const byKey = new Map<string, RemoteImage>()
  for (const image of sources.map(normalizeImageEntry)) {
    if (!image) continue
    const key = buildImageEntryKey(image.url)
    const known = byKey.get(key)
    const isBetter = known && isTemporarySignedRemoteImageUrl(known.url) && !isTemporarySignedRemoteImageUrl(image.url)
    byKey.set(key, isBetter ? { ...known, url: image.url } : (known ?? image))
  }
  return [...byKey.values()]
}

export const collectMessageImages = ({ attachments, imageUrlHints = [], externalImages }: ChatRow): RemoteImage[] =>
  mergeImageEntries([...attachments.filter(isImageAttachment), ...imageUrlHints, ...externalImages])

/** The pictures that a text names, at the addresses that last. */
export function applyCanonicalImageUrls(text: string, images: readonly ExternalImage[]): string {
  const byKey = new Map(mergeImageEntries(images).map(({ url }) => [buildImageEntryKey(url), url]))
  return byKey.size === 0
    ? text
    : replaceWebAddresses(text, (url) => (readImageUrl(url) ? byKey.get(buildImageEntryKey(url)) : undefined))
}

/** The text shows pictures itself, so none are needed below it. */
export const hasInlineImages = (text: string): boolean =>
  /https?:/i.test(text) &&
  someLineOutsideCode(
    text,
    (line) => hasMarkdownImage(line) || readImageUrl(normalizeStandaloneImageUrlCandidate(line)) !== null,
  )
