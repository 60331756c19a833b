import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { noteServiceDate } from '../text/serviceClock.ts'
import { markCheckedInToday, readCheckedInToday } from './dayMarks.ts'
import { useInviteCard } from './inviteCard.ts'

let scope = effectScope()
beforeEach(() => {
  localStorage.clear()
  scope = effectScope()
  vi.useFakeTimers({ now: new Date(2026, 0, 5, 23, 59, 59, 500) })
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

it('a check-in holds for its user and for the day of the service, whatever this machine believes', () => {
  // A clock that runs a day ahead, anywhere in the world.
  noteServiceDate('Sun, 04 Jan 2026 15:59:59 GMT')
  markCheckedInToday(7)
  expect([7, ' 7 ', 8, ''].map(readCheckedInToday)).toEqual([true, true, false, false])
  expect(localStorage.getItem('quelvar:lastCheckInDate:7')).toBe('2026-01-04')
  vi.advanceTimersByTime(1000)
  expect(readCheckedInToday(7)).toBe(false)
  markCheckedInToday(7)
  // It is put right, and the machine sleeps until the next day.
  vi.setSystemTime(new Date('2026-01-05T00:00:02+08:00'))
  expect(readCheckedInToday(7)).toBe(true)
  noteServiceDate(null)
  noteServiceDate('Sun, 04 Jan 2026 16:00:02 GMT')
  vi.setSystemTime(new Date('2026-01-06T07:00:00+08:00'))
  expect(readCheckedInToday(7)).toBe(false)
})

it('the invitation that was put away comes back after midnight, also what an older client has stored', () => {
  localStorage.setItem('quelvar:inviteCardCollapsed', '1')
  const { inviteCardCollapsed, dismissInviteCard } = scope.run(useInviteCard)!
  expect([inviteCardCollapsed.value, localStorage.getItem('quelvar:inviteCardCollapsed')]).toEqual([true, '2026-01-05'])
  vi.advanceTimersByTime(1400)
  expect(inviteCardCollapsed.value).toBe(true)
  vi.advanceTimersByTime(200)
  expect(inviteCardCollapsed.value).toBe(false)
  dismissInviteCard()
  vi.advanceTimersByTime(23 * 3_600_000)
  expect(inviteCardCollapsed.value).toBe(true)
})
