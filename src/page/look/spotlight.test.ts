import { expect, it } from 'vitest'
import { buildMasks, placePopover } from './spotlight.ts'

const view = { width: 1480, height: 800 }
const target = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  width,
  height,
  right: left + width,
  bottom: top + height,
  radius: 12,
})

it.each([
  ['at the left edge', target(10, 100, 70, 52), undefined, { top: 16, left: 98 }],
  ['as asked', target(600, 500, 100, 40), 'top', { top: 172, left: 470 }],
  ['elsewhere when there is no room', target(600, 100, 100, 40), 'top', { top: 16, left: 718 }],
  ['below what is as wide as the window', target(0, 0, 1480, 300), undefined, { top: 318, left: 560 }],
  ['over what fills the window', target(0, 0, 1480, 800), 'left', { top: 474, left: 560 }],
] as const)('the words stand %s', (_case, box, placement, place) => {
  expect(placePopover(box, placement, view)).toEqual(place)
})

it('without a target the whole window is covered and the words stand in its middle', () => {
  expect([buildMasks(undefined), placePopover(undefined, 'right', view)]).toEqual([[{ inset: 0 }], undefined])
})
