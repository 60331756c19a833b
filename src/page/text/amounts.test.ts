import { expect, it } from 'vitest'
import {
  addAmounts,
  formatPointsAmount,
  formatPrice,
  multiplyAmounts,
  percent,
  units,
  validAmount,
  yuan,
} from './amounts.ts'

const NINES = '9'.repeat(20)
const TWENTY = '12345678901234567890'

it.each([
  [units, `${TWENTY}.5600`, '12,345,678,901,234,567,890.56'],
  [units, '-0.50', '-0.5'],
  [units, '-0', '-0'],
  [units, '007', '7'],
  [units, '1e3', '1,000'],
  [units, 1e21, '1,000,000,000,000,000,000,000'],
  [units, 1e-7, '0.0000001'],
  [units, ' ', '—'],
  [units, 'abc', '—'],
  [units, null, '—'],
  [units, {}, '—'],
  [yuan, null, '—'],
  [yuan, '', '¥—'],
  [yuan, '12.50', '¥12.5'],
  [formatPrice, 12.5, '¥12.50'],
  [formatPrice, 0, '¥0.00'],
  [formatPrice, '1.005', '¥1.01'],
  [formatPrice, `${TWENTY}.1`, `¥${TWENTY}.10`],
  [formatPrice, '1e3', '¥1000.00'],
  [formatPrice, undefined, ''],
  [formatPrice, '免费', '¥免费'],
  [percent, 0.05, '5%'],
  [percent, 0.125, '12.5%'],
  [percent, '0.0543216789', '5.432168%'],
  [percent, 0.07, '7%'],
  [formatPointsAmount, 2468.565, '2,468.57'],
  [formatPointsAmount, 0.005, '0.01'],
  [formatPointsAmount, '+3.999', '4'],
  [formatPointsAmount, -0.004, '-0'],
  [formatPointsAmount, '.5', '0.5'],
  [formatPointsAmount, '5.', '5'],
  [formatPointsAmount, '1,000', '0'],
  [formatPointsAmount, '.', '0'],
  [formatPointsAmount, null, '0'],
  [formatPointsAmount, 1e21, '0'],
  [formatPointsAmount, `${NINES}.995`, '100,000,000,000,000,000,000'],
])('%o shows %o as %o', (format, value, shown) => {
  expect((format as (value: unknown) => string)(value)).toBe(shown)
})

it('keeps as many decimals as a list wants', () => {
  expect([6, -1, 1.5].map((maxFractionDigits) => formatPointsAmount(12.3456789, { maxFractionDigits }))).toEqual([
    '12.345679',
    '12',
    '12.35',
  ])
})

it.each([
  [' 12 ', 12],
  ['0', undefined],
  ['10.0', undefined],
  ['1e3', undefined],
  ['-5', undefined],
  ['１２', undefined],
  ['9007199254740993', undefined],
  [0, undefined],
  [30, 30],
])('takes %o for the amount %o', (typed, amount) => {
  expect(validAmount(typed)).toBe(amount)
  expect(validAmount(typed, 31)).toBeUndefined()
})

it('reckons without the noise of floats', () => {
  expect([
    multiplyAmounts(19.9, '100'),
    multiplyAmounts('-0.5', 3),
    addAmounts(0.1, '0.2'),
    addAmounts('-1', 3.25),
  ]).toEqual([1990, -1.5, 0.3, 2.25])
  expect([multiplyAmounts('x', 1), addAmounts(1, null)]).toEqual([Number.NaN, Number.NaN])
})
