import { isIPv6 } from 'node:net'
import type { GatewayConnectionInfo } from '#bridge/gateway.ts'
import { DEFAULT_GATEWAY_PORT } from '#shared/gateway/protocol.ts'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { readSection, textOf } from '../config/values.ts'
import { currentDashboardUrl } from './currentConsole.ts'

export type { GatewayConnectionInfo }

/** Read from the gateway's configuration on every call: it may change at any time. */
export function resolveGatewayConnectionInfo(): GatewayConnectionInfo {
  const gateway = readSection(loadDiriDuzuRuntimeConfig(), 'gateway')
  const auth = readSection(gateway, 'auth')
  const bindMode = textOf(gateway.bind).toLowerCase() || 'loopback'
  const host = (bindMode === 'lan' && textOf(gateway.customBindHost)) || '127.0.0.1'
  const port = Number(textOf(gateway.port)) || DEFAULT_GATEWAY_PORT
  const tlsEnabled = readSection(gateway, 'tls').enabled === true
  return {
    url: `${tlsEnabled ? 'wss' : 'ws'}://${isIPv6(host) ? `[${host}]` : host}:${port}`,
    token: textOf(auth.token),
    authMode: textOf(auth.mode) || 'token',
    port,
    tlsEnabled,
    bindMode,
    dashboardUrl: currentDashboardUrl(),
  }
}

/** Host and port as the port probes take them. */
export function resolveGatewayEndpoint(info: Pick<GatewayConnectionInfo, 'url' | 'port'>): {
  host: string
  port: number
} {
  const host = URL.parse(info.url)?.hostname.replace(/^\[|\]$/g, '') || '127.0.0.1'
  return { host, port: info.port || DEFAULT_GATEWAY_PORT }
}
