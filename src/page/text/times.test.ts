import { expect, it } from 'vitest'
import { formatBeijingDateTime, formatLocalTime, parseBeijingTime, walletTime } from './times.ts'

it.each([
  ['2026-01-05 09:07:00', '2026-01-05T01:07:00.000Z'],
  ['2026-01-05', '2026-01-04T16:00:00.000Z'],
  ['2026-01-05T09:07', '2026-01-05T01:07:00.000Z'],
  ['2026-01-05T09:07:00Z', '2026-01-05T09:07:00.000Z'],
  ['2026-01-05 09:07:00-0800', '2026-01-05T17:07:00.000Z'],
])('the service\'s "%s" is %s', (text, instant) => expect(new Date(parseBeijingTime(text)).toISOString()).toBe(instant))

it('what is no time gives nothing', () => {
  expect(['', null, 1_767_575_220_000, 'soon', '2026-13-40'].map(parseBeijingTime)).toEqual(Array(5).fill(Number.NaN))
  expect([formatBeijingDateTime('soon'), formatLocalTime(0), formatLocalTime('x'), formatLocalTime(Infinity)]).toEqual([
    '',
    '',
    '',
    '',
  ])
})

it('shows the clock of Beijing on any machine', () => {
  expect(formatBeijingDateTime('2026-01-05T01:07:09Z', { withSeconds: true })).toBe('2026-01-05 09:07:09')
  expect(formatBeijingDateTime('2026-01-04T16:00:00Z', { withTime: false })).toBe('2026-01-05')
  expect([walletTime('2026-01-05 00:07:00'), walletTime('soon')]).toEqual(['2026/01/05 00:07', '—'])
  expect(formatLocalTime(new Date(2026, 2, 7, 9, 5).getTime())).toBe('03/07 09:05')
})
