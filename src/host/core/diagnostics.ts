import type { RendererDiagnostic } from '#bridge/core.ts'
import {
  appendLauncherLogFile,
  flushLauncherLogFileQueueSync,
  getLauncherLogRateSnapshot,
  type LogStream,
} from './launcherLog.ts'
import { machine } from './machine.ts'

export type DiagnosticEvent = { at: number; kind: string; payload: Record<string, unknown> }

const DIAGNOSTIC_EVENT_RING_LIMIT = 200
const EVENTS_IN_SNAPSHOT = 20
const PAGE_REPORT_PAUSE_MS = 30_000

const recentDiagnosticEvents: DiagnosticEvent[] = []
const rendererDiagnosticRateLimit = new Map<string, number>()

function truncateDiagnosticValue(value = '', maxLength = 1200): string {
  return value.length > maxLength ? `${value.slice(0, maxLength)}...(truncated)` : value
}

const jsonTextOf = (value: unknown): string | undefined => {
  try {
    return JSON.stringify(value)
  } catch {
    return undefined
  }
}

const sanitizeItem = (item: unknown) =>
  typeof item === 'string' ? truncateDiagnosticValue(item, 300) : jsonTextOf(item ?? null) ? item : '[unserializable]'

function sanitizeValue(value: unknown): unknown {
  if (typeof value === 'string') return truncateDiagnosticValue(value)
  if (Array.isArray(value)) return value.slice(0, 20).map(sanitizeItem)
  if (typeof value !== 'object' || value === null) return value
  return truncateDiagnosticValue(jsonTextOf(value) ?? '[unserializable]')
}

function sanitizeDiagnosticPayload(payload: unknown = {}): Record<string, unknown> {
  if (typeof payload !== 'object' || payload === null) return {}
  return Object.fromEntries(
    Object.entries(payload)
      .filter(([, value]) => value !== undefined && typeof value !== 'function')
      .map(([name, value]) => [name, sanitizeValue(value)]),
  )
}

function rememberDiagnosticEvent(kind = 'unknown', payload: unknown = {}): DiagnosticEvent {
  const event = { at: Date.now(), kind: kind || 'unknown', payload: sanitizeDiagnosticPayload(payload) }
  recentDiagnosticEvents.push(event)
  if (recentDiagnosticEvents.length > DIAGNOSTIC_EVENT_RING_LIMIT) recentDiagnosticEvents.shift()
  return event
}

function getDiagnosticSnapshot() {
  const { rss = 0, heapUsed = 0, heapTotal = 0, external = 0 } = process.memoryUsage()
  return {
    platform: machine().platform,
    uptimeSec: Math.round(process.uptime() * 10) / 10,
    logRate: getLauncherLogRateSnapshot(),
    memory: { rss, heapUsed, heapTotal, external },
    recentEvents: recentDiagnosticEvents.slice(-EVENTS_IN_SNAPSHOT),
  }
}

/** Remembers an unusual event and writes it to the log file, together with the state of the process, before it returns. */
export function recordDiagnosticEvent(
  kind = 'unknown',
  payload: unknown = {},
  options: { log?: boolean; type?: LogStream; flush?: boolean } = {},
): DiagnosticEvent {
  const event = rememberDiagnosticEvent(kind, payload)
  if (options.log === false) return event
  appendLauncherLogFile(
    options.type ?? 'stderr',
    `[diagnostic] ${event.kind} ${JSON.stringify({ ...event.payload, snapshot: getDiagnosticSnapshot() })}\n`,
  )
  if (options.flush !== false) flushLauncherLogFileQueueSync()
  return event
}

const textOf = (value: unknown) => (value == null ? '' : String(value).trim())

/** A report of the page; the same one is recorded once in 30 s. */
export function recordRendererDiagnostic(report: RendererDiagnostic = {}): { success: true; rateLimited?: boolean } {
  const kind = textOf(report?.kind) || 'renderer-diagnostic'
  const route = textOf(report?.routePath || report?.routeName)
  const key = `${kind}:${route}:${textOf(report?.message).slice(0, 160)}`
  const now = Date.now()
  for (const [known, at] of rendererDiagnosticRateLimit)
    if (now - at >= PAGE_REPORT_PAUSE_MS) rendererDiagnosticRateLimit.delete(known)
  if (rendererDiagnosticRateLimit.has(key)) return { success: true, rateLimited: true }
  rendererDiagnosticRateLimit.set(key, now)
  recordDiagnosticEvent(kind, report, { type: 'stderr' })
  return { success: true }
}
