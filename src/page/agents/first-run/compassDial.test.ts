/*
 * Checks the dial's arithmetic and its wheel handling against worked values. The pure functions
 * are tried with tables, while the composable runs in an effect scope on faked animation frames.
 * Real timers return after each test, so faked time does not reach the next one.
 */
import { effectScope, ref } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { placeOptions, resolveDialSize, resolveOrbitRadius, shortestLoopDelta, useCompassDial } from './compassDial.ts'

afterEach(() => vi.useRealTimers())

it.each([
  [0, 23, 24, -1],
  [23, 0, 24, 1],
  [0, 2, 4, 2],
  [2, 0, 4, -2],
  [0, 3, 4, -1],
  [5, 5, 8, 0],
  [-1, 0, 24, 1],
])('from %i to %i of %i: %i steps', (from, to, count, steps) => {
  expect(shortestLoopDelta(from, to, count)).toBe(steps)
})

// At 1480 px the size is 0.46 × 1480 = 680.8 and the radius 0.37 × 680.8 + 20 ≈ 271.9. At 1200 px
// the product is 552, which is lifted to 620.
it.each([
  [1480, 680.8, 271.9],
  [1000, 660, 264.2],
  [800, 540, 219.8],
  [0, 760, 301.2],
  [1200, 620, 249.4],
])('a window of %i px', (width, size, radius) => {
  expect([resolveDialSize(width), resolveOrbitRadius(resolveDialSize(width))]).toEqual([
    expect.closeTo(size, 5),
    expect.closeTo(radius, 1),
  ])
})

it('draws who stands near the chosen face, which has its place on the right', () => {
  const places = placeOptions(24, 0, 680.8)
  expect(places.map(({ index }) => index)).toEqual([16, 17, 18, 19, 20, 21, 22, 23, 0, 1, 2, 3, 4, 5, 6, 7, 8])
  expect(places[8]).toEqual({ index: 0, x: 272, y: 0, scale: 1, opacity: 0.98, layer: 30, isActive: true })
  expect(placeOptions(0, 0, 680)).toEqual([])
})

it('quick steps of the wheel add up, and come no faster than every 90 ms', () => {
  vi.useFakeTimers({ toFake: ['requestAnimationFrame', 'cancelAnimationFrame', 'performance'] })
  const scope = effectScope()
  const chosen: number[] = []
  const dial = scope.run(() => useCompassDial(ref(24), (index) => chosen.push(index)))!
  dial.placeAt(23)
  expect([dial.position.value, dial.spin.value]).toEqual([23, -276])
  // The event at 50 comes less than 90 ms after the one at 0 and is dropped; a gap of exactly 90
  // passes. A `deltaY` of 0 counts as a step back.
  for (const [timeStamp, deltaY] of [
    [0, 5],
    [50, 5],
    [90, 5],
    [180, 0],
    [270, 5],
  ] as const)
    dial.turnWheel({ timeStamp, deltaY })
  expect(chosen).toEqual([0, 1, 0, 1])
  vi.advanceTimersByTime(900)
  // 23 + 1 + 1 - 1 + 1 = 25: the position is not wrapped, the preview is. Face 1 is thus already
  // the target, and `moveTo(1)` reports nothing.
  expect([dial.position.value, dial.previewIndex.value]).toEqual([25, 1])
  dial.moveTo(1)
  expect(chosen).toHaveLength(4)
  scope.stop()
})
