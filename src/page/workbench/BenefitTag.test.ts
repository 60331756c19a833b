import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { markCheckedInToday } from '../session/dayMarks.ts'
import { useUserStore } from '../session/user.ts'
import BenefitTag from './BenefitTag.vue'

afterEach(() => {
  localStorage.clear()
  vi.useRealTimers()
})

it('a window that stood open over night offers the new day’s points to whoever comes back to it', () => {
  vi.useFakeTimers({ now: new Date('2026-12-30T22:00:00Z') })
  setActivePinia(createPinia())
  markCheckedInToday(useUserStore().userId)
  const tag = mount(BenefitTag, {
    props: { place: undefined, isAway: false },
    global: { stubs: ['iconfont'] },
  })
  vi.setSystemTime(new Date('2026-12-31T22:00:00Z'))
  dispatchEvent(new Event('focus'))
  expect(tag.emitted('checkedIn')).toEqual([[true], [false]])
  tag.unmount()
})
