import { afterEach, expect, it } from 'vitest'
import { useMachine } from './machine.ts'
import { createReportCache } from './reportCache.ts'
import { pollUntil } from './wait.ts'

let goBack = () => undefined as void
afterEach(() => goBack())

it("waits and remembers as long as it should, however the machine's clock is set meanwhile", async () => {
  let [clock, steady] = [Date.UTC(2026, 0, 1, 12), 0]
  goBack = useMachine({ now: () => clock, steadyNow: () => steady })
  // Eight hours back, as on machines with two systems.
  const ask = () => {
    steady += 40
    clock -= 8 * 3_600_000
  }
  expect(await pollUntil(ask, () => false, { timeoutMs: 100, intervalMs: 0 })).toMatchObject({
    good: false,
    elapsedMs: 120,
  })

  let reports = 0
  const report = createReportCache(1000, async () => ++reports)
  await report()
  ask()
  expect(await report()).toBe(1)
  steady += 1000
  expect(await report()).toBe(2)
})
