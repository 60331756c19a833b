import { isRecord } from '#shared/values.ts'
import type { ServiceReport } from '#bridge/gateway.ts'
import { DEFAULT_GATEWAY_PORT } from '#shared/gateway/protocol.ts'
import { logLine } from '../core/launcherLog.ts'
import { resolveGatewayConnectionInfo, type GatewayConnectionInfo } from './connectionInfo.ts'
import { currentDashboardUrl, toLoggedAddress, updateCurrentDashboardUrl } from './currentConsole.ts'
import { checkHttpServiceAccessible, waitForAnyHttpServiceAccessible } from './probes.ts'
import { positiveOr } from '../core/wait.ts'

export {
  clearCurrentDashboardUrl,
  currentDashboardUrl,
  toLoggedAddress,
  updateCurrentDashboardUrl,
} from './currentConsole.ts'

/** A console lies beside the gateway on builds that serve it apart. */
const SECOND_CONSOLE_OFFSET = 2

/** The address with the token in its fragment, which no request carries. */
export function buildDashboardUrlWithToken(baseAddress = '', token = ''): string {
  const base = baseAddress.trim().replace(/\/+$/, '')
  const secret = token.trim()
  if (base === '' || secret === '') return base
  const url = URL.parse(base)
  if (!url) return `${base}/#token=${encodeURIComponent(secret)}`
  if (url.searchParams.has('token')) url.searchParams.delete('token')
  const fragment = new URLSearchParams(url.hash.replace(/^#/, ''))
  fragment.set('token', secret)
  url.hash = fragment.toString()
  return url.href
}

const isLoopbackHost = (host: string) => host === 'localhost' || host === '[::1]' || /^127\.\d+\.\d+\.\d+$/.test(host)

/**
 * Whether an address is the local gateway's. Addresses are read from the gateway's output, where any chat text may
 * stand too: only these ever get the token.
 */
export function isGatewayConsoleAddress(address: string, info?: GatewayConnectionInfo): boolean {
  const url = URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol)) return false
  return (
    isLoopbackHost(url.hostname) || url.hostname === URL.parse((info ?? resolveGatewayConnectionInfo()).url)?.hostname
  )
}

/** What may be opened in a browser: the gateway's console gets its token, another address stays as it is. */
export function buildOpenableDashboardUrl(rawAddress = '', connection?: GatewayConnectionInfo): string {
  const base = rawAddress.trim() || deriveDefaultDashboardUrl()
  const info = isRecord(connection) ? connection : resolveGatewayConnectionInfo()
  return isGatewayConsoleAddress(base, info) ? buildDashboardUrlWithToken(base, info.token) || base : base
}

/** Where the console may answer, the preferred address first. */
export function deriveDashboardUrlCandidates(preferred = ''): string[] {
  const { port, token } = resolveGatewayConnectionInfo()
  const derived = [port, port + SECOND_CONSOLE_OFFSET].map((port) =>
    buildDashboardUrlWithToken(`http://127.0.0.1:${port}`, token),
  )
  return [...new Set([preferred.trim(), ...derived].filter((address) => address !== ''))]
}

export const deriveDefaultDashboardUrl = (): string =>
  deriveDashboardUrlCandidates()[0] ?? `http://127.0.0.1:${DEFAULT_GATEWAY_PORT}`

const CONSOLE_LINES = [
  /\b(?:Dashboard|Gateway)\s+URL:\s*(https?:\/\/\S+)/gi,
  /Browser control listening on\s*(https?:\/\/\S+)/gi,
]

/** The console address that the gateway's command line printed. Other hosts' addresses are passed over. */
export function extractGatewayDashboardUrlFromText(text: string): string {
  for (const line of CONSOLE_LINES) {
    for (const [, address = ''] of text.matchAll(line)) {
      if (isGatewayConsoleAddress(address)) return address.replace(/\/$/, '')
    }
  }
  return ''
}

export type DashboardWait = { timeoutMs?: number; intervalMs?: number }

/** Waits until the console answers at one of its addresses; the one that does becomes the current address. */
async function probeGatewayDashboardReady(options: DashboardWait = {}): Promise<ServiceReport> {
  const candidates = deriveDashboardUrlCandidates(currentDashboardUrl())
  const report = await waitForAnyHttpServiceAccessible(
    candidates,
    positiveOr(options.timeoutMs, 15_000),
    positiveOr(options.intervalMs, 500),
  )
  const url = report.url || currentDashboardUrl() || deriveDefaultDashboardUrl()
  if (report.accessible) updateCurrentDashboardUrl(url)
  return { ...report, url }
}

export async function waitForGatewayDashboardReady(
  phase = 'gateway dashboard',
  options: DashboardWait = {},
): Promise<ServiceReport> {
  const report = await probeGatewayDashboardReady(options)
  if (report.accessible) logLine(`Gateway 控制台地址已可达 (${phase}) ✓`)
  else logLine(`Gateway 控制台地址仍不可达 (${phase}): ${toLoggedAddress(report.url)}`, 'stderr')
  return report
}

const QUICK_CONSOLE_CHECK_MS = 1500

/** One quick round over the console's addresses, for a gateway whose port is open but whose protocol fails. */
export async function findAnsweringConsole(preferred = ''): Promise<ServiceReport | undefined> {
  for (const candidate of deriveDashboardUrlCandidates(preferred)) {
    const report = await checkHttpServiceAccessible(candidate, QUICK_CONSOLE_CHECK_MS)
    if (report.accessible) return report
  }
  return undefined
}
