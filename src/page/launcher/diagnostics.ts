import type { App } from 'vue'
import { launcher } from './launcher.ts'
import { detectRendererPlatform } from './platform.ts'
import { currentPlace } from './pageRouter.ts'

const REPORT_INTERVAL_MS = 30_000
const KEY_MESSAGE_LENGTH = 180
const USER_AGENT_LENGTH = 240
const PROBE_INTERVAL_MS = 1000
const LAG_THRESHOLD_MS = 2500

type DiagnosticFields = Record<string, string | number>

const lastReports = new Map<string, number>()

function getRendererDiagnosticContext() {
  const place = currentPlace()
  return {
    routeName: place.name,
    routePath: place.path,
    visibilityState: document.visibilityState as string,
    platform: document.documentElement.dataset.platform || detectRendererPlatform(),
    userAgent: navigator.userAgent.slice(0, USER_AGENT_LENGTH),
  }
}

/** Message and stack of whatever was thrown. */
export function normalizeDiagnosticError(error: unknown): { message: string; stack: string } {
  if (error == null) return { message: '', stack: '' }
  if (typeof error === 'string') return { message: error, stack: '' }
  const { message, reason, type, stack } = Object(error) as Record<string, unknown>
  return { message: toText(message ?? reason ?? type ?? error), stack: toText(stack ?? '') }
}

function toText(value: unknown): string {
  try {
    return String(value)
  } catch {
    return 'a value without a text form' // an object without a prototype
  }
}

/** Tells the host about trouble on the page, at most once in 30 s for each kind, route and message. Never fails. */
export function reportRendererDiagnostic(kind: string, fields: DiagnosticFields): void {
  const known = kind || 'renderer-diagnostic'
  const context = getRendererDiagnosticContext()
  const key = `${known}:${context.routePath}:${String(fields.message ?? '').slice(0, KEY_MESSAGE_LENGTH)}`
  const now = Date.now()
  if (now - (lastReports.get(key) ?? -Infinity) < REPORT_INTERVAL_MS) return
  lastReports.set(key, now)
  launcher()
    .reportRendererDiagnostic?.({ kind: known, ...context, ...fields })
    .catch(() => undefined)
}

export function installRendererDiagnostics(app: App): void {
  window.addEventListener('error', (event) => {
    const { message, stack } = normalizeDiagnosticError(event.error ?? event.message)
    reportRendererDiagnostic('renderer-error', {
      message: message || event.message,
      stack,
      source: event.filename ?? '',
      line: event.lineno ?? 0,
      column: event.colno ?? 0,
    })
  })
  window.addEventListener('unhandledrejection', (event) => {
    reportRendererDiagnostic('renderer-unhandledrejection', normalizeDiagnosticError(event.reason))
  })
  app.config.errorHandler = (error, _component, info) => {
    reportRendererDiagnostic('renderer-component-error', { ...normalizeDiagnosticError(error), info })
    // The toolkit stops here once a handler is set; the console must still show the error.
    console.error(error)
  }
}

/** On Windows: a timer that measures how late it fires shows when the page was stuck. */
export function startWindowsRendererLagProbe(): void {
  if (detectRendererPlatform() !== 'windows') return
  let dueAt = performance.now() + PROBE_INTERVAL_MS
  setInterval(() => {
    const now = performance.now()
    const lagMs = Math.max(0, now - dueAt)
    dueAt = now + PROBE_INTERVAL_MS
    if (lagMs >= LAG_THRESHOLD_MS)
      reportRendererDiagnostic('renderer-event-loop-lag', { lagMs: Math.round(lagMs), thresholdMs: LAG_THRESHOLD_MS })
  }, PROBE_INTERVAL_MS)
}
