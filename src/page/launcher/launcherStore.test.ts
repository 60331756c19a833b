/*
 * Drives the store with a fresh Pinia and a fake clock: lines enter through `appendLog` or a stub
 * host, and show in `logLines` only after a flush. Waiting lines live in the module, where a new
 * Pinia does not empty them, so each test has to end with none pending.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watch } from 'vue'
import { normalizeClientModelCatalog, useLauncherStore } from './launcherStore.ts'

beforeEach(() => {
  vi.useFakeTimers()
  setActivePinia(createPinia())
})
afterEach(() => vi.useRealTimers())

it('shows host lines in batches, and keeps the last 1000 once there are more than 2000', () => {
  const store = useLauncherStore()
  const changes = vi.fn()
  // With `sync` each assignment calls the watcher, so a single call proves a single change.
  watch(() => store.logLines, changes, { flush: 'sync' })
  const append = (count: number) => {
    for (let at = 0; at < count; at++) store.appendLog('stdout', `${at}`)
  }

  append(50)
  expect(store.logLines).toEqual([])
  vi.advanceTimersByTime(120)
  expect(changes).toHaveBeenCalledOnce()
  expect(store.logLines.map(({ text }) => Number(text))).toEqual([...Array(50).keys()])

  append(1950)
  vi.advanceTimersByTime(120)
  expect(store.logLines).toHaveLength(2000)
  // 2000 entries still stay whole; 2005 are cut to the last 1000.
  append(5)
  vi.advanceTimersByTime(120)
  expect(store.logLines).toHaveLength(1000)
  expect(store.logLines.at(-1)?.text).toBe('4')

  append(3)
  store.clearLog()
  vi.advanceTimersByTime(120)
  expect(store.logLines).toEqual([])
})

it('loses no line when the subscription ends', () => {
  let emit = (_type: string, _text: string): void => undefined
  const release = vi.fn()
  vi.stubGlobal('launcher', {
    onLog: (listener: typeof emit) => {
      emit = listener
      return release
    },
  })
  const store = useLauncherStore()
  store.subscribeToLog()
  emit('stderr', 'a\nb')
  // The 120 ms have not passed, so only the flush in here brings the line out.
  store.unsubscribeLog()
  store.unsubscribeLog()
  expect(release).toHaveBeenCalledOnce()
  expect(store.logLines).toEqual([{ type: 'stderr', text: 'a\nb' }])
})

it('mirrors a model catalogue in one form', () => {
  const { modelType, syncedAt, models } = normalizeClientModelCatalog({
    modelType: ' TEXT ',
    syncedAt: 0,
    models: [
      { fullModelId: 'p/m', multiplier: '1.5', discount: '8.5折' },
      { label: 'no id', multiplier: null },
      { id: 'x', multiplier: null, discount: '0' },
    ],
  })
  // A `syncedAt` of 0 counts as missing and becomes the present, which the fake clock holds still.
  expect([modelType, syncedAt]).toEqual(['text', Date.now()])
  // The model without any id is dropped. `label` never falls back to `fullModelId`, hence the
  // empty one.
  expect(models).toMatchObject([
    { value: 'p/m', label: '', multiplier: '1.5', discount: 8.5 },
    { modelId: 'x', label: 'x', discount: null },
  ])
  expect(models[1]).not.toHaveProperty('multiplier')
})
