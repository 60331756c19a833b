/** On Windows the launcher log tells how long each turn took, step by step. */
import { launcher } from '../../launcher/launcher.ts'

interface PerfRun {
  agentId: string
  runId: string
  startedAt: number
  lastMarkAt: number
  hasSpoken: boolean
  attachmentCount: number
  metrics: Record<string, number>
}
type Metrics = Record<string, number | string | boolean>

const WINDOWS_CHAT_PERF_RUN_LIMIT = 24
const runs = new Map<string, PerfRun>()

const isWindowsClient = () => navigator.userAgent.toLowerCase().includes('windows')
const round = (metrics: Metrics): Metrics =>
  Object.fromEntries(
    Object.entries(metrics).map(([name, value]) => [
      name,
      typeof value === 'number' ? Math.round(value * 10) / 10 : value,
    ]),
  )

export function logPerf(stage: string, metrics: Metrics, agentId = '', runId = ''): void {
  if (!isWindowsClient()) return
  const report = { stage, agentId, runId, metrics: round(metrics) }
  launcher()
    .chatPerfLog?.(report)
    .catch(() => undefined)
  console.info('[quelvar][chat-perf]', report)
}

export function beginPerfRun(runId: string, agentId: string, attachmentCount: number): void {
  if (!isWindowsClient() || !runId) return
  const startedAt = performance.now()
  runs.set(runId, { agentId, runId, startedAt, lastMarkAt: startedAt, hasSpoken: false, attachmentCount, metrics: {} })
  for (const oldest of [...runs.keys()].slice(0, -WINDOWS_CHAT_PERF_RUN_LIMIT)) runs.delete(oldest)
}

/** Milliseconds since the mark before it. */
export function markPerf(runId: string, name: string): void {
  const run = runs.get(runId)
  if (!run) return
  const now = performance.now()
  run.metrics[name] = now - run.lastMarkAt
  run.lastMarkAt = now
}

export function logPerfStage(runId: string, stage: string, extra: Metrics = {}): void {
  const run = runs.get(runId)
  if (run)
    logPerf(
      stage,
      { ...run.metrics, total: performance.now() - run.startedAt, ...extra, attachmentCount: run.attachmentCount },
      run.agentId,
      runId,
    )
}

export function logFirstText(runId: string, chars: number): void {
  const run = runs.get(runId)
  if (!run || run.hasSpoken) return
  run.hasSpoken = true
  logPerfStage(runId, 'first-delta', { firstToken: performance.now() - run.startedAt, chars })
}

/** Only the first end of a run is told. */
export function closePerfRun(runId: string, stage: string, extra: Metrics = {}): void {
  const run = runs.get(runId)
  if (run)
    logPerfStage(runId, stage, {
      ...(stage !== 'send-error' && { totalReply: performance.now() - run.startedAt }),
      ...extra,
    })
  runs.delete(runId)
}
