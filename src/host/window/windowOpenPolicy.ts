const LOOPBACK_HOSTNAMES = new Set(['localhost', '127.0.0.1', '::1', '[::1]'])

const isLoopbackHostname = (hostname: unknown) =>
  LOOPBACK_HOSTNAMES.has(
    String(hostname ?? '')
      .trim()
      .toLowerCase(),
  )

export function parseWebAddress(address: unknown): URL | undefined {
  try {
    const url = new URL(String(address ?? '').trim())
    return url.protocol === 'http:' || url.protocol === 'https:' ? url : undefined
  } catch {
    return undefined
  }
}

/** True for web addresses that are neither of this machine nor the page's own. */
export function shouldOpenInSystemBrowser(address: unknown, rendererOrigin: unknown = ''): boolean {
  const url = parseWebAddress(address)
  if (!url || isLoopbackHostname(url.hostname)) return false
  return (
    url.origin !==
    String(rendererOrigin ?? '')
      .trim()
      .replace(/\/$/, '')
  )
}

/** The page never gets a second window. */
export const resolveWindowOpenDisposition = (address: unknown, rendererOrigin: unknown = ''): 'external' | 'deny' =>
  shouldOpenInSystemBrowser(address, rendererOrigin) ? 'external' : 'deny'

/** The Origin that a loopback server expects of its own pages; undefined for any other address. */
export function resolveLoopbackSocketOrigin(address: string): string | undefined {
  try {
    const url = new URL(address.replace(/^ws/i, 'http'))
    return isLoopbackHostname(url.hostname) ? url.origin : undefined
  } catch {
    return undefined
  }
}
