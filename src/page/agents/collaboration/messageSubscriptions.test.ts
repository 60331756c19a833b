import { ref } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMessageSubscriptions } from './messageSubscriptions.ts'

let asked: string[]
let children: string[]
let answer: (method: string) => Promise<unknown>
const open = () =>
  createMessageSubscriptions({
    connection: {
      gatewayConnected: ref(true),
      request: (method, params) => {
        asked.push(`${method.split('.').at(-1)} ${(params as { key: string }).key}`)
        return answer(method)
      },
    },
    mainSession: () => 'main',
    childSessions: () => children,
  })
beforeEach(() => {
  vi.useFakeTimers()
  asked = []
  children = []
  answer = async () => ({ subscribed: true })
})
afterEach(() => {
  vi.useRealTimers()
})

it('holds eight sessions: the one that was wanted longest ago goes, never the main one', async () => {
  const sessions = open()
  for (const key of ['main', 'a', 'b', 'c', 'd', 'e', 'f', 'g']) {
    await sessions.ensure(key)
    vi.advanceTimersByTime(10)
  }
  await sessions.ensure('a')
  asked = []
  expect(await sessions.ensure('h')).toBe(true)
  expect([asked, sessions.has('main'), sessions.has('b')]).toEqual([['unsubscribe b', 'subscribe h'], true, false])
  await vi.advanceTimersByTimeAsync(5_000)
  expect(asked).toHaveLength(2 + 7)
  expect([sessions.has('main'), await sessions.ensure('x'.repeat(513))]).toEqual([true, false])
})

it('lets a session go only after its subscription is known, and believes no answer of an earlier connection', async () => {
  const sessions = open()
  let settle = (_answer: object) => undefined as void
  answer = () =>
    new Promise((resolve) => {
      settle = resolve
    })
  void sessions.ensure('a')
  const released = sessions.release('a')
  expect(asked).toEqual(['subscribe a'])
  settle({ subscribed: true })
  expect(await released).toBe(true)
  expect(asked).toContain('unsubscribe a')

  const late = sessions.ensure('b')
  sessions.reset()
  settle({ subscribed: true })
  expect([await late, sessions.has('b')]).toEqual([false, false])

  answer = async () => {
    throw new Error('unknown method: sessions.messages.subscribe')
  }
  await sessions.ensure('c')
  asked = []
  await sessions.ensure('d')
  expect(asked).toEqual([])
  sessions.reset()
  await sessions.ensure('d')
  expect(asked).toHaveLength(1)
})
