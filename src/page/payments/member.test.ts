import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { request } from '../service/request.ts'
import { useUserStore } from '../session/user.ts'
import {
  buildMemberSlides,
  formatGrowth,
  memberGrowthProgress,
  normalizeMemberLevels,
  normalizeMemberStatus,
  rechargeGrowthHint,
} from './memberStatus.ts'
import { useMemberStore } from './memberStore.ts'

it.each([
  [{}, { level: 1, levelName: '会员 1 级', effectiveLevel: 1, nextLevel: undefined, enabled: false }],
  [
    { level: '3', enabled: 'true', nextLevel: 3.9 },
    { level: 3, effectiveLevel: 3, enabled: false, nextLevel: 3 },
  ],
  [
    { level: -2, nextLevel: -1, growthTotal: 1.5 },
    { level: 1, nextLevel: undefined, growthTotal: 0 },
  ],
  [
    { trialBenefits: [{ level: '2' }, { level: 2, startAt: '2026-02-01' }, { level: 3, startAt: '2026-01-01' }, null] },
    { trialBenefits: [{ level: 3 }, { level: 2 }] },
  ],
])('reads %j', (payload, status) => {
  expect(normalizeMemberStatus(payload)).toMatchObject(status)
})

it('shows the own and the next level, also when the catalogue lacks them, and how far it is', () => {
  const status = normalizeMemberStatus({
    enabled: true,
    level: 2,
    levelName: '银',
    nextLevel: 3,
    nextThreshold: 1000,
    growthTotal: 250,
  })
  const levels = normalizeMemberLevels({
    enabled: true,
    levels: [{ level: 4 }, { level: 0 }, { level: 2, name: '白银' }],
  })
  expect(buildMemberSlides(status, levels).map(({ level, name }) => `${level} ${name}`)).toEqual([
    '2 白银',
    '3 会员 3 级',
    '4 ',
  ])
  expect(buildMemberSlides({ ...status, enabled: false }, levels)).toEqual([])
  expect([
    memberGrowthProgress(status),
    memberGrowthProgress({ ...status, growthTotal: 1500 }),
    memberGrowthProgress({ ...status, nextThreshold: 0 }),
  ]).toEqual([25, 100, undefined])
  expect([
    formatGrowth(2345),
    formatGrowth(-5),
    rechargeGrowthHint(0),
    rechargeGrowthHint(1.5),
    rechargeGrowthHint(10),
  ]).toEqual(['2,345', '0', '购买积分暂不累计成长值', '', '每实付 1 元，可获得 10 成长值'])
})

const get = vi.spyOn(request, 'get')
beforeEach(() => {
  setActivePinia(createPinia())
  useUserStore().$patch({ token: 't', userId: 7 })
  get.mockReset()
})
const reply = (level: number) => ({ code: 200, data: { enabled: true, level } })

it('reads once for everybody, anew after a payment, and nothing for an account that is gone', async () => {
  const store = useMemberStore()
  const held = Promise.withResolvers<object>()
  get.mockReturnValueOnce(held.promise).mockResolvedValueOnce(reply(3))
  const [first, joined, settled] = [
    store.loadStatus(),
    store.loadStatus({ force: true }),
    store.loadStatus({ afterSettlement: true }),
  ]
  held.resolve(reply(2))
  expect([await first, await joined, (await settled)?.level, store.status?.level, store.statusLoading]).toEqual([
    undefined,
    undefined,
    3,
    3,
    false,
  ])
  await store.loadStatus()
  expect(get).toHaveBeenCalledTimes(2)

  get.mockResolvedValueOnce({ code: 500, msg: '忙' })
  await store.loadStatus({ force: true })
  expect([store.status?.level, store.statusError]).toEqual([3, '忙'])

  const late = Promise.withResolvers<object>()
  get.mockReturnValueOnce(late.promise)
  const old = store.loadStatus({ force: true })
  useUserStore().$patch({ token: '', userId: '' })
  expect(await store.loadStatus()).toBeUndefined()
  late.resolve(reply(4))
  expect([await old, store.status]).toEqual([undefined, undefined])
})
