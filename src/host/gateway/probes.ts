import net from 'node:net'
import type { ServiceReport } from '#bridge/gateway.ts'
import { readText } from '#shared/values.ts'
import { httpRequest } from '../core/httpClient.ts'
import { machine } from '../core/machine.ts'
import { messageOf } from '../core/failures.ts'
import { ConnectError, openGatewayConnection, type ConnectFailure } from './connection.ts'
import { resolveGatewayConnectionInfo } from './connectionInfo.ts'
import { requestGatewayControlRpc } from './controlConnection.ts'
import { toLoggedAddress } from './currentConsole.ts'
import { pollUntil, positiveOr } from '../core/wait.ts'

export type HandshakeProbe = { success: true } | { success: false; error: string }
export type ControlProbe = { success: boolean; via: 'gateway-rpc'; health?: unknown; error?: string; elapsedMs: number }

// ── Port ───────────────────────────────────────────────────────────────────

const PORT_ATTEMPT_MS = 800
const PORT_PAUSE_MS = 250

function connectOnce(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = net.connect({ host, port })
    const finish = (isOpen: boolean) => {
      socket.destroy()
      resolve(isOpen)
    }
    socket.setTimeout(PORT_ATTEMPT_MS, () => finish(false))
    socket.once('connect', () => finish(true))
    socket.on('error', () => finish(false))
  })
}

/** Whether the port accepts a connection in time. At least one attempt is made. */
export async function waitForTcpPort(host: string, port: number, timeoutMs = 8000): Promise<boolean> {
  return (
    await pollUntil(
      () => connectOnce(host, port),
      (isOpen) => isOpen,
      { timeoutMs, intervalMs: PORT_PAUSE_MS },
    )
  ).good
}

/** Why no program could listen there now; empty when one could. */
const findPortRefusal = (port: number): Promise<string> =>
  new Promise((resolve) => {
    const server = net.createServer()
    server.once('error', ({ code = 'unknown' }: NodeJS.ErrnoException) => resolve(code))
    server.listen(port, '127.0.0.1', () => server.close(() => resolve('')))
  })

export const isPortFree = async (port: number): Promise<boolean> => (await findPortRefusal(port)) === ''

/** Windows keeps whole ranges for virtual machines, others after each start: nobody listens there, and nobody may. */
export const isPortReserved = async (port: number): Promise<boolean> => (await findPortRefusal(port)) === 'EACCES'

const RELEASE_WINDOW_MS = 900

/** A port counts as released after 900 ms of refused attempts, never at once: a gateway that restarts closes it for a moment. */
export async function waitForPortRelease(host: string, port: number, timeoutMs = 5000): Promise<boolean> {
  return (
    await pollUntil(
      () => waitForTcpPort(host, port, RELEASE_WINDOW_MS),
      (isOpen) => !isOpen,
      { timeoutMs, intervalMs: PORT_PAUSE_MS },
    )
  ).good
}

// ── Console ────────────────────────────────────────────────────────────────

/** One look at an address. Its fragment, which holds the token, is never sent. */
export async function checkHttpServiceAccessible(target: string, timeoutMs = 3000): Promise<ServiceReport> {
  const url = target.trim()
  const probeUrl = URL.parse(url) ? toLoggedAddress(new URL(url).href) : toLoggedAddress(url)
  const report = { accessible: false, url: url || probeUrl, probeUrl }
  try {
    const { status, body } = await httpRequest(probeUrl, {
      idleTimeoutMs: timeoutMs,
      timeoutText: 'timeout',
      followRedirects: false,
    })
    body.resume()
    return {
      ...report,
      accessible: (status >= 200 && status <= 399) || status === 401 || status === 403,
      statusCode: status,
    }
  } catch (error) {
    return {
      ...report,
      error: messageOf(error, readText((error as NodeJS.ErrnoException).code) || 'connection failed'),
    }
  }
}

const LONGEST_HTTP_CHECK_MS = 3000

/** Tries the addresses in turn, again and again, until one answers or the time is over. */
export async function waitForAnyHttpServiceAccessible(
  targets: string | string[],
  timeoutMs = 12_000,
  intervalMs = 500,
): Promise<ServiceReport> {
  const candidates = [
    ...new Set(
      [targets]
        .flat()
        .map((target) => target.trim())
        .filter((target) => target !== ''),
    ),
  ]
  if (candidates.length === 0) return { accessible: false, url: '', probeUrl: '', error: 'missing target' }
  const tryAll = async () => {
    let report: ServiceReport | undefined
    for (const candidate of candidates) {
      report = await checkHttpServiceAccessible(candidate, Math.min(LONGEST_HTTP_CHECK_MS, timeoutMs))
      if (report.accessible) break
    }
    return report!
  }
  return (await pollUntil(tryAll, ({ accessible }) => accessible, { timeoutMs, intervalMs })).answer
}

// ── Gateway protocol ───────────────────────────────────────────────────────

/** Whether the gateway speaks the protocol and accepts the token. It says nothing about the device's pairing. */
export async function probeGatewayHandshake(url: string, token = '', timeoutMs = 3200): Promise<HandshakeProbe> {
  const { platform, now } = machine()
  const instanceId = `launcher-probe-${now()}`
  const connection = openGatewayConnection({
    url,
    timeoutMs,
    createRequestId: () => instanceId,
    buildConnectParams(nonce) {
      if (nonce === '') throw new Error('gateway connect challenge missing nonce')
      return {
        client: {
          id: 'diriduzu-probe',
          displayName: 'quelvar launcher',
          version: 'dev',
          platform,
          mode: 'probe',
          instanceId,
        },
        scopes: [],
        ...(token === '' ? {} : { auth: { token } }),
        userAgent: 'brimlet-launcher',
      }
    },
  })
  try {
    await connection.hello
    return { success: true }
  } catch (error) {
    return {
      success: false,
      error: error instanceof ConnectError ? describeProbeFailure(error.failure) : messageOf(error),
    }
  } finally {
    connection.close()
  }
}

function describeProbeFailure(failure: ConnectFailure): string {
  switch (failure.kind) {
    case 'timeout':
      return 'gateway handshake timeout'
    case 'not-created':
      return messageOf(failure.error, 'websocket unavailable')
    case 'socket-error':
      return failure.message || 'gateway socket error'
    case 'closed':
      return failure.reason || `gateway socket closed (${failure.code})`
    case 'refused':
      return (
        readText((failure.reply as { error?: { message?: unknown } }).error?.message) || 'gateway connect unauthorized'
      )
    case 'no-answer-to-challenge':
      return messageOf(failure.error, 'gateway connect send failed')
  }
}

/** Whether a gateway listens and takes the configured token. */
export async function isGatewayReachable(): Promise<boolean> {
  const { port, url, token } = resolveGatewayConnectionInfo()
  return (await waitForTcpPort('127.0.0.1', port, 1200)) && (await probeGatewayHandshake(url, token, 2500)).success
}

/** Whether the gateway answers a request over the host's signed connection, which stays open for later requests. */
export async function probeGatewayControlRpcReady(timeoutMs = 5000): Promise<ControlProbe> {
  const limit = positiveOr(timeoutMs, 5000)
  const startedAt = machine().steadyNow()
  const measured = () => ({ via: 'gateway-rpc' as const, elapsedMs: machine().steadyNow() - startedAt })
  try {
    const health = await requestGatewayControlRpc(
      'health',
      {},
      {
        connectTimeoutMs: Math.max(1000, Math.min(limit, 5000)),
        timeoutMs: Math.max(2000, limit),
      },
    )
    return { success: true, health, ...measured() }
  } catch (error) {
    return { success: false, error: messageOf(error, 'gateway control RPC failed'), ...measured() }
  }
}

// ── What a failed probe means ──────────────────────────────────────────────

const MAC_PAIRING_TEXTS = [
  'bootstrap-scope-not-allowed',
  'bootstrap-role-not-allowed',
  'bootstrap profile does not allow scope',
  'bootstrap profile does not allow role',
]
const RECOVERABLE_TEXTS = [
  'device-required',
  'connect failed',
  'connection failed',
  'handshake timeout',
  '握手超时',
  'closed before connect',
  'gateway connect unauthorized',
  'abnormal closure',
  'no close reason',
  'gateway socket error',
  'websocket unavailable',
  'gateway socket closed (1006)',
  'gateway socket closed (1008)',
]
const includesAny = (text: string, parts: string[]) => parts.some((part) => text.toLowerCase().includes(part))

export const isMacGatewayPairingCompatibilityFailure = (error: string): boolean => includesAny(error, MAC_PAIRING_TEXTS)

/**
 * Any program can hold the port and serve a page there. This client's gateway is one that takes the token, or that misses
 * only the signature of a device, which a probe has not.
 */
export const isOwnGatewaysAnswer = (probe: HandshakeProbe): boolean =>
  probe.success || includesAny(probe.error, ['device-required', ...MAC_PAIRING_TEXTS])

/** A gateway that fails like this may still serve its console: whoever asks then looks at that. */
export const isRecoverableGatewayProbeFailure = (error: string, platform: string): boolean =>
  includesAny(error, RECOVERABLE_TEXTS) ||
  (platform.trim().toLowerCase() === 'darwin' && isMacGatewayPairingCompatibilityFailure(error))
