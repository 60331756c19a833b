/** Which picture addresses of a text are drawn. Agents also write examples, templates and file names as pictures. */
import { decodeLeniently } from '#shared/url.ts'
import { cutLinkEnd, hasImageUrlPath } from '#shared/chat/fileTypes.ts'
import { createCodeReader } from '#shared/chat/codeBlocks.ts'
import { hasRemoteImagePlaceholderTokens, isGatewayManagedImageUrl } from '#shared/chat/media.ts'

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '0.0.0.0', '[::1]']

function hasImageExtension(address: string): boolean {
  const path = URL.parse(address.startsWith('//') ? `https:${address}` : address)?.pathname ?? address
  return hasImageUrlPath(cutLinkEnd(decodeLeniently(path)))
}

const normalizeMarkdownUrlCandidate = (text: string) =>
  text
    .trim()
    .replace(/^</, '')
    .replace(/>$/, '')
    .replace(/(?<![),.;:!?，。；：！？])[),.;:!?，。；：！？]+$/, '')

export function isRenderableMarkdownImageSrc(source: string): boolean {
  const address = normalizeMarkdownUrlCandidate(source)
  if (/^data:image\/[a-z\d.+-]+;base64,/i.test(address)) return true
  return (
    address !== '' &&
    !hasRemoteImagePlaceholderTokens(address) &&
    (isGatewayManagedImageUrl(address) || hasImageExtension(address))
  )
}

export function isRemoteImageUrl(text: string): boolean {
  const address = text.trim()
  if (!address || hasRemoteImagePlaceholderTokens(address)) return false
  if (isGatewayManagedImageUrl(address)) return true
  // Asked of every line of a text: reading an address costs far more than this look.
  const url = /^https?:/i.test(address) ? URL.parse(address) : null
  return url !== null && !LOOPBACK_HOSTS.includes(url.hostname) && hasImageUrlPath(url.pathname)
}

/** What a line names when it holds nothing but an address. */
export function normalizeStandaloneImageUrlCandidate(line: string): string {
  const bare = line
    .replace(/^\s*(?:>\s*)+/, '')
    .replace(/^\s*[-*+]\s+/, '')
    .replace(/^\s*\d+[.)]\s+/, '')
    .trim()
  return bare
    .replace(/^(?:<(.*)>|"(.*)"|'(.*)')$/, '$1$2$3')
    .replace(/(?<![，。；;！？!?])[，。；;！？!?]+$/, '')
    .trim()
}

/** Lines that hold nothing but the address of a picture become the picture. */
export function convertStandaloneImageUrlsToMarkdown(source: string): string {
  const { isCode } = createCodeReader()
  return source
    .split('\n')
    .map((line) => {
      const words = line.trim()
      if (isCode(line) || !words || /^!\[[^\]]*\]\(.+\)$/.test(words)) return line
      const address = normalizeStandaloneImageUrlCandidate(line)
      return isRemoteImageUrl(address) ? `${/^\s*/.exec(line)![0]}![](<${address}>)` : line
    })
    .join('\n')
}
