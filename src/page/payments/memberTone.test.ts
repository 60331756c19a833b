import { expect, it } from 'vitest'
import { memberVisualTone } from './memberTone.ts'

it.each([
  [[2, 4, 6, 8, 10], 6, 'gold'],
  [[1, 2, 3], 3, 'gold'],
  [[1, 2, 3, 4, 5, 6, 7], 6, 'platinum'],
  [[1, 2, 3, 4, 5, 6, 7], 7, 'black'],
  [[], 9, 'bronze'],
])('levels %j, level %i: %s', (levels, level, tone) => {
  expect(
    memberVisualTone(
      level,
      levels.map((each) => ({ level: each })),
    ),
  ).toBe(tone)
})
