import { beforeEach, expect, it, vi } from 'vitest'
import {
  acceptUsageNotice,
  isUsageNoticeRequired,
  markUsageNoticeEligible,
  readUsageNoticeState,
} from './usageNotice.ts'

const KEY = 'quelvar:usage-notice-acceptance:v1:7%20%2B'
beforeEach(() => localStorage.clear())

it.each([
  ['', true],
  ['no json', true],
  ['[]', true],
  ['{"acceptedContentVersion":1}', true],
  ['{"acceptedContentVersion":"2"}', false],
  ['{"acceptedContentVersion":3}', false],
])('with %s stored, the notice is due: %s', (stored, isDue) => {
  localStorage.setItem(KEY, stored)
  expect(isUsageNoticeRequired(' 7 + ')).toBe(isDue)
})

it('is accepted once for each user, and stays due while that cannot be kept', () => {
  expect(markUsageNoticeEligible('7 +')).toBe(true)
  const { eligibleAt } = readUsageNoticeState('7 +')
  expect(acceptUsageNotice('7 +')).toBe(true)
  expect(JSON.parse(localStorage.getItem(KEY)!)).toEqual({
    schemaVersion: 1,
    eligible: true,
    eligibleAt,
    acceptedContentVersion: 2,
    acceptedAt: expect.stringMatching(/^\d{4}-.*Z$/),
  })
  expect([
    isUsageNoticeRequired('7 +'),
    isUsageNoticeRequired('8'),
    isUsageNoticeRequired(''),
    acceptUsageNotice(''),
  ]).toEqual([false, true, false, false])
  vi.stubGlobal('localStorage', {
    getItem: () => null,
    setItem() {
      throw new Error('full')
    },
  })
  expect(acceptUsageNotice('8')).toBe(false)
  vi.unstubAllGlobals()
})
