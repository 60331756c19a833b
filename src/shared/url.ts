export interface ParsedUrl {
  readonly href: string
  protocol: string
  readonly host: string
  readonly hostname: string
  port: string
  readonly pathname: string
  readonly search: string
  readonly hash: string
}

// Host and page both have the WHATWG reader, but this room is checked with the types of neither.
const { URL } = globalThis as unknown as { URL: { parse(text: string, base?: string): ParsedUrl | null } }

export function parseUrl(text: string, base?: string): ParsedUrl | null {
  return URL.parse(text, base)
}

/** A stray "%" belongs to the name, whatever else is encoded: "桌卡 100%.png". */
export const decodeLeniently = (text: string): string =>
  text.replace(/(?:%[\da-f]{2})+/gi, (signs) => {
    try {
      return decodeURIComponent(signs)
    } catch {
      return signs
    }
  })

const WEB_ADDRESS = /^https?:\/\//i

export function isWebAddress(text: string): boolean {
  return WEB_ADDRESS.test(text)
}

/**
 * The HTTPS form of an address; a text that is no address comes back trimmed. Where an address stands in a text, it ends
 * at a quote: one of its own is written in its other form.
 */
export function normalizePublicHttpsUrl(value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : ''
  if (!text) return ''
  if (text.startsWith('//')) return `https:${text}`
  const url = parseUrl(text)
  if (!url) return text
  // The reader drops port 80 of an http address by itself, so it does not survive the change of scheme.
  if (url.protocol === 'http:') url.protocol = 'https:'
  return url.protocol === 'https:' ? url.href.replaceAll("'", '%27') : url.href
}

const LOOPBACK_HOSTNAMES = new Set(['localhost', '127.0.0.1', '::1', '[::1]'])

export function isLoopbackHostname(hostname: string): boolean {
  return LOOPBACK_HOSTNAMES.has(hostname.trim().toLowerCase())
}
