import type { BrowserRun, BrowserStep } from '#bridge/desktop.ts'
import { readList } from '#shared/values.ts'

const MOST_RUNS = 30
const FINAL = new Set(['completed', 'cancelled', 'expired', 'error'])

export const isLive = ({ status }: BrowserRun): boolean => !FINAL.has(status)
export const keepNewest = (runs: BrowserRun[]): BrowserRun[] => runs.slice(-MOST_RUNS)

/** A run of a gateway that has ended: its page may still be open, but nobody knows. */
export const markLost = (run: BrowserRun): BrowserRun => ({
  ...run,
  status: 'error',
  targetId: '',
  url: '',
  steps: (readList(run.steps) as BrowserStep[]).map((step) =>
    ['waiting', 'running'].includes(step.status)
      ? { ...step, status: 'error', message: '后台服务已重新启动，请重新连接并确认页面状态。' }
      : step,
  ),
})
