/*
 * Feeds the diagnostics module odd errors, repeated reports and a late timer, and checks what
 * reaches the stub host's `report`. The fake timers also move `Date.now()`, on which the 30 s
 * limit rests, while the lag test sets `performance.now()` by hand.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { normalizeDiagnosticError, reportRendererDiagnostic, startWindowsRendererLagProbe } from './diagnostics.ts'

const report = vi.fn(async (_diagnostic: { kind?: string; lagMs?: number }) => ({ success: true }))
beforeEach(() => {
  vi.useFakeTimers()
  report.mockClear()
  vi.stubGlobal('launcher', { reportRendererDiagnostic: report })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it.each([
  [new TypeError('broken'), 'broken'],
  ['text', 'text'],
  [{ reason: 42 }, '42'],
  [Object.create(null), 'a value without a text form'],
  [undefined, ''],
])('names the error %s', (error, message) => expect(normalizeDiagnosticError(error).message).toBe(message))

it('reports the same trouble at most once in 30 s', () => {
  // Only the first 180 characters count towards the key, so the differing last letter makes no new
  // trouble.
  const long = 'x'.repeat(180)
  reportRendererDiagnostic('renderer-error', { message: `${long}a` })
  reportRendererDiagnostic('renderer-error', { message: `${long}b` })
  expect(report.mock.calls).toMatchObject([[{ kind: 'renderer-error', message: `${long}a` }]])
  // At exactly 30 s the gap is no longer below the limit.
  vi.advanceTimersByTime(30_000)
  reportRendererDiagnostic('renderer-error', { message: `${long}b` })
  expect(report).toHaveBeenCalledTimes(2)
})

it('on Windows reports a page that was stuck for 2.5 s', () => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Mozilla/5.0 (Windows NT 10.0)')
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0)
  startWindowsRendererLagProbe()
  // The first tick is due at 1000, so 3499 is 2499 ms late, one short of the threshold. The next
  // is due at 4499, and 6999 is 2500 late.
  clock.mockReturnValue(3499)
  vi.advanceTimersByTime(1000)
  expect(report).not.toHaveBeenCalled()
  clock.mockReturnValue(3499 + 3500)
  vi.advanceTimersByTime(1000)
  expect(report.mock.calls).toMatchObject([[{ kind: 'renderer-event-loop-lag', lagMs: 2500, thresholdMs: 2500 }]])
})
