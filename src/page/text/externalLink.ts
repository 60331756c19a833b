import { isLoopbackHostname } from '#shared/url.ts'

/** The address as it may be opened in the user's browser, or nothing: content must not reach what only this machine serves, the page itself included. */
export function resolveExternalBrowserUrl(value: unknown): string {
  const text = String(value ?? '').trim()
  const url = text ? URL.parse(text, location.href) : null
  return url && /^https?:$/.test(url.protocol) && !isLoopbackHostname(url.hostname) && url.origin !== location.origin ? url.href : ''
}
