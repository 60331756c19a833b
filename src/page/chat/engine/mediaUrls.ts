import { isGatewayManagedImageUrl } from '#shared/chat/media.ts'
import type { PageChatMessage } from '#shared/chat/record.ts'
import { parseUrl } from '#shared/url.ts'
import { useLauncherStore } from '../../launcher/launcherStore.ts'

/** Console and socket of the gateway share their address. */
function resolveGatewayHttpBaseUrl(): string {
  const { dashboardUrl, gatewaySocketUrl } = useLauncherStore()
  if (/^https?:\/\//i.test(dashboardUrl.trim())) return dashboardUrl.trim().replace(/\/+$/, '')
  return /^wss?:\/\/[^/?#]+/i.exec(gatewaySocketUrl.trim())?.[0].replace(/^ws/i, 'http') ?? ''
}

/** The gateway names its media by path alone; the page lies at another address. */
function resolveAddress(url: string): string {
  if (!url || /^https?:/i.test(url.trim()) || !isGatewayManagedImageUrl(url)) return url
  const base = resolveGatewayHttpBaseUrl()
  return (base && parseUrl(url.trim(), `${base}/`)?.href) || url
}

/** The message itself when nothing in it lies at the gateway. */
export function resolveMediaForClient(message: PageChatMessage): PageChatMessage {
  const resolve = <Item extends { url: string }>(items: Item[]) => {
    const next = items.map((item) => {
      const url = resolveAddress(item.url)
      return url === item.url ? item : { ...item, url }
    })
    return next.some((item, index) => item !== items[index]) ? next : items
  }
  const externalImages = resolve(message.externalImages)
  const attachments = resolve(message.attachments)
  return externalImages === message.externalImages && attachments === message.attachments
    ? message
    : { ...message, externalImages, attachments }
}
