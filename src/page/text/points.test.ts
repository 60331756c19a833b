import { expect, it } from 'vitest'
import {
  formatBalanceAfterPointsDisplay,
  formatExpiringPointsNotice,
  formatPointsCompactDisplay,
  formatPointsFullDisplay,
} from './points.ts'

it.each([
  // value       compact      full       balance
  [999_999, '999999', '999999', '999999'],
  [1_000_000, '100.00w', '1000000', '1000000'],
  [1_048_576, '104.85w', '1048576', '1048576'], // cut, never rounded up
  [1_999_999, '199.99w', '1999999', '1999999'],
  [-1.5, '-2', '-2', '-2'],
  ['12.9', '12', '12', '12'],
  ['abc', '0', '', '--'],
  [null, '0', '', '--'],
])('%s points', (value, compact, full, balance) => {
  expect([
    formatPointsCompactDisplay(value),
    formatPointsFullDisplay(value),
    formatBalanceAfterPointsDisplay(value),
  ]).toEqual([compact, full, balance])
})

it.each([
  [0.4, '7 天内到期不足 1 积分'],
  ['1500', '7 天内到期 1500 积分'],
  ['+1e3', '7 天内到期 1000 积分'],
  ['-5', ''],
  [0, ''],
  [null, ''],
])('expiring points %s', (value, notice) => {
  expect(formatExpiringPointsNotice(value)).toBe(notice)
})
