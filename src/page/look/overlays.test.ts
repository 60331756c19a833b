import { effectScope, ref } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useOverlays } from './overlays.ts'

const isFree = ref(true)
const shown: string[] = []
let scope = effectScope()
beforeEach(() => {
  vi.useFakeTimers()
  isFree.value = true
  shown.length = 0
  scope = effectScope()
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})
const lasting =
  (name: string, milliseconds = 1000) =>
  async () => {
    shown.push(name)
    await new Promise((resolve) => {
      setTimeout(resolve, milliseconds)
    })
  }

it('shows one at a time, the weightier first, and only while nothing stands in the way', async () => {
  const overlays = scope.run(() => useOverlays(() => isFree.value))!
  isFree.value = false
  const notice = overlays.show(1, lasting('notice'), { afterMs: 180 })
  const video = overlays.show(2, lasting('video'))
  await vi.advanceTimersByTimeAsync(5000)
  expect(shown).toEqual([])
  isFree.value = true
  await vi.advanceTimersByTimeAsync(1100)
  expect(shown).toEqual(['video'])
  isFree.value = false // During the pause before the notice
  await vi.advanceTimersByTimeAsync(1000)
  expect(shown).toEqual(['video'])
  isFree.value = true
  await vi.advanceTimersByTimeAsync(1180)
  expect([shown, await video, await notice]).toEqual([['video', 'notice'], true, true])
})

it('gives the keys back to the place that got them while the first one was on its way', async () => {
  const overlays = scope.run(() => useOverlays(() => true))!
  document.body.innerHTML = '<textarea></textarea><div role="dialog"><button></button></div>'
  const focus = (name: string) => document.querySelector<HTMLElement>(name)!.focus()
  void overlays.show(1, async () => {
    focus('textarea')
    focus('button')
    document.querySelector('[role="dialog"]')!.remove()
  })
  await vi.advanceTimersByTimeAsync(100)
  expect(document.activeElement?.tagName).toBe('TEXTAREA')
})

it('drops what is not wanted any more, survives what fails, and ends with the workbench', async () => {
  vi.spyOn(console, 'error').mockReturnValueOnce()
  const overlays = scope.run(() => useOverlays(() => isFree.value))!
  void overlays.show(3, () => Promise.reject(new Error('odd')))
  const unwanted = overlays.show(2, lasting('unwanted'), { isStillWanted: () => false })
  void overlays.show(1, lasting('long'))
  await vi.advanceTimersByTimeAsync(100)
  expect([await unwanted, shown]).toEqual([false, ['long']])
  const late = overlays.show(1, lasting('late'))
  scope.stop()
  await vi.advanceTimersByTimeAsync(5000)
  expect([await late, shown]).toEqual([false, ['long']])
})
