import { afterEach, expect, it, vi } from 'vitest'
import { createLostRuns } from './lostRuns.ts'

afterEach(() => {
  vi.useRealTimers()
  localStorage.clear()
})

it('work at which nobody is found twice is lost half a minute later, also with the clock set back meanwhile', async () => {
  vi.useFakeTimers({ now: Date.parse('2027-01-01T12:00:00Z') })
  const runs = createLostRuns({ request: async () => ({ hasActiveRun: false }) }, { update: () => undefined })
  const task = { id: 't', status: 'running', childSessionKey: 'agent:writer:subagent:1' }
  const judge = async () => {
    runs.judge(task)
    await vi.advanceTimersByTimeAsync(0)
    return runs.judge(task).status
  }
  expect(await judge()).toBe('running')
  vi.setSystemTime('2027-01-01T11:00:00Z')
  await vi.advanceTimersByTimeAsync(29_000)
  expect(await judge()).toBe('running')
  await vi.advanceTimersByTimeAsync(1_000)
  expect(await judge()).toBe('lost')
})
