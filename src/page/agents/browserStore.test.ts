import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import type { BrowserConnectionState } from '#bridge/desktop.ts'
import { useBrowserStore } from './browserStore.ts'

const run = {
  key: 'r1',
  agentId: 'main',
  sessionKey: 's',
  runId: '',
  status: 'running',
  steps: [],
  targetId: '',
  url: '',
}
const waiting: BrowserConnectionState = {
  status: 'disconnected',
  code: '',
  message: '',
  chrome: { installed: true, supported: true, version: '150' },
  runs: [run],
  pending: [{ key: 'p', runKey: 'r1', approvalReady: true, expiresAt: Date.now() + 60_000 }],
  owner: '',
  active: false,
  epoch: 'e1',
}
let push: (state: BrowserConnectionState) => void
const answers = {
  browserStart: vi.fn(),
  browserSuspend: vi.fn(async () => ({ success: true })),
  browserCancel: vi.fn(async () => ({ success: true })),
}
beforeEach(() => {
  setActivePinia(createPinia())
  vi.clearAllMocks()
  answers.browserStart.mockReset().mockResolvedValue({ success: true, data: { ...waiting, pending: [] } })
  vi.stubGlobal('launcher', {
    ...answers,
    getPlatform: async () => 'linux',
    onBrowserState: (listener: typeof push) => {
      push = listener
      return () => {
        push = () => undefined
      }
    },
  })
})

it('guides the user once for each run that waits in the open conversation', async () => {
  const browser = useBrowserStore()
  await browser.start()
  push(waiting)
  browser.setActiveContext('other', 's')
  expect(browser.setupOpen).toBe(false)
  browser.setActiveContext('main', 's')
  expect([browser.setupOpen, browser.setupRunKey]).toEqual([true, 'r1'])

  browser.setupOpen = false
  push({ ...waiting })
  expect(browser.setupOpen).toBe(false)
  push({ ...waiting, epoch: 'e2' })
  expect(browser.setupOpen).toBe(true)
  push({ ...waiting, epoch: 'e2', status: 'connected' })
  expect(browser.setupOpen).toBe(false)
})

it.each([
  ['a finished run', { runs: [{ ...run, status: 'expired' }] }],
  ['a call that has expired', { pending: [{ ...waiting.pending[0]!, expiresAt: 1 }] }],
  ['Chrome that nobody has looked for', { chrome: null }],
  ['an old Chrome', { chrome: { installed: true, supported: false, version: '100' } }],
])('leaves the user alone for %s', async (_why, fields) => {
  const browser = useBrowserStore()
  browser.setActiveContext('main', 's')
  await browser.start()
  push({ ...waiting, ...fields })
  expect(browser.setupOpen).toBe(false)
})

it("what the host tells during the start is newer than the start's answer; a start that failed is tried again", async () => {
  const browser = useBrowserStore()
  answers.browserStart.mockImplementationOnce(async () => {
    push({ ...waiting, status: 'connected' })
    return { success: true, data: waiting }
  })
  await browser.start()
  expect(browser.connected).toBe(true)
  browser.stop()

  answers.browserStart.mockResolvedValueOnce({ success: false, error: '没有找到组件' })
  await browser.start()
  expect(browser.error).toBe('没有找到组件')
  await browser.start()
  await browser.start()
  expect(answers.browserStart).toHaveBeenCalledTimes(3)
})

it('a start that was called off before it reached the host never does', async () => {
  const browser = useBrowserStore()
  const starting = browser.start()
  browser.stop()
  await starting
  expect([answers.browserStart.mock.calls.length, answers.browserSuspend.mock.calls.length]).toEqual([0, 1])
})
