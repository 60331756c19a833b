import { effectScope, nextTick, ref } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { readAgentIntro, useAgentIntro } from './agentIntro.ts'

it.each([
  [
    { note: ' 我看销售 ', questions: 'a,b，a\nc,d' },
    { name: '', note: '我看销售', questions: ['a', 'b', 'c'] },
  ],
  ['{"name":"致远","question":["x"]}', { name: '致远', note: '', questions: ['x'] }],
  [{ style: '直接' }, { name: '', note: '', questions: [] }],
  [{ questions: [] }, undefined],
  ['{broken', undefined],
  [null, undefined],
  [['a'], undefined],
])('reads %j', (stored, intro) => {
  expect(readAgentIntro(stored)).toEqual(intro)
})

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

it('asks again for lines that are still being written, and keeps a late answer for its own agent', async () => {
  const read = vi.fn(async (agentId: string) => ({
    success: true,
    summary: agentId === 'slow' && read.mock.calls.length < 3 ? null : { name: agentId },
  }))
  vi.stubGlobal('launcher', { agentSessionIntroSummaryRead: read })
  const active = ref('slow')
  const { intro, isReading } = effectScope().run(() => useAgentIntro(() => active.value))!
  await vi.advanceTimersByTimeAsync(0)
  expect([isReading.value, intro.value]).toEqual([true, undefined])
  await vi.advanceTimersByTimeAsync(240)
  expect([isReading.value, intro.value?.name]).toEqual([false, 'slow'])

  active.value = 'quick'
  await nextTick()
  active.value = 'slow'
  await vi.advanceTimersByTimeAsync(1000)
  expect([isReading.value, intro.value?.name, read.mock.calls.length]).toEqual([false, 'slow', 4])
  active.value = 'quick'
  await nextTick()
  expect(intro.value?.name).toBe('quick')
})
