import { expect, it } from 'vitest'
import { readClock, readDay } from './typedMoment.ts'

it.each([
  ['9', '09:00'],
  ['9:30', '09:30'],
  ['0930', '09:30'],
  ['930', '09:30'],
  ['1739', '17:39'],
  ['０９：３０', '09:30'],
  ['9点', '09:00'],
  ['9点5分', '09:05'],
  ['21时半', '21:30'],
  ['00:00', '00:00'],
  ['25:00', undefined],
  ['24:00', undefined],
  ['9:60', undefined],
  ['9:3', undefined],
  ['093', undefined],
  ['09:30:15', undefined],
  ['早上', undefined],
  ['', undefined],
])('the time %j is %j', (text, clock) => expect(readClock(text)).toBe(clock))

it.each([
  ['2027/6/15', { day: '2027-06-15' }],
  ['2027-06-15', { day: '2027-06-15' }],
  ['2027.6.5', { day: '2027-06-05' }],
  ['20270615', { day: '2027-06-15' }],
  ['2027 年 6 月 15 日', { day: '2027-06-15' }],
  ['2027/6/15 14:30', { day: '2027-06-15', clock: '14:30' }],
  ['2027年6月15日14点半', { day: '2027-06-15', clock: '14:30' }],
  ['2027-06-15T0930', { day: '2027-06-15', clock: '09:30' }],
  ['2028/2/29', { day: '2028-02-29' }],
  ['2027/02/30', undefined],
  ['2027/6/15 25:00', undefined],
  ['2027/13/1', undefined],
  ['2027/6', undefined],
  ['0615', undefined],
  ['1/1', { day: '2027-01-01' }],
  ['12/31', { day: '2026-12-31' }],
  ['1 月 1 日 5 点半', { day: '2027-01-01', clock: '05:30' }],
  ['2/30', undefined],
  ['2027/6/1514', undefined],
  ['明天', undefined],
  ['', undefined],
])('on New Year’s Eve the date %j is %j', (text, day) =>
  // In Beijing, though London has lunch.
  expect(readDay(text, Date.UTC(2026, 11, 31, 12))).toEqual(day),
)
