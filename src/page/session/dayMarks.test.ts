import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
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

it('a mark holds for its user and its day', () => {
  markCheckedInToday(7)
  expect([7, ' 7 ', 8, ''].map(readCheckedInToday)).toEqual([true, true, false, false])
  expect(localStorage.getItem('quelvar:lastCheckInDate:7')).toBe('2026-01-05')
  vi.advanceTimersByTime(1000)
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
