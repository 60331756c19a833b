import { expect, it } from 'vitest'
import {
  activeThresholdTiers,
  isActive,
  nextRuleChange,
  orderPoints,
  promotionRows,
  purchaseBenefits,
  validityText,
} from './promotions.ts'

const now = Date.parse('2026-01-05T01:00:00Z') // nine o'clock in Beijing
const open = { enabled: true, startsAt: '', endsAt: null }

it.each([
  [open, true],
  [{ enabled: false }, false],
  [undefined, false],
  [{ enabled: true, startsAt: '2026-01-05 09:00:00' }, true],
  [{ enabled: true, startsAt: '2026-01-05 09:01:00' }, false],
  [{ enabled: true, endsAt: '2026-01-05 09:00:00' }, false],
  [{ enabled: true, endsAt: 'soon' }, false],
])('%o is in force: %s', (rule, isInForce) => expect(isActive(rule, now)).toBe(isInForce))

it('knows when other rules begin, and which amounts gain', () => {
  const threshold = { ...open, startsAt: '2026-01-05 08:00:00', endsAt: '2026-01-05 12:00:00' }
  const tiers = [{ minYuan: 500, percent: 15 }, { minYuan: 0, percent: 5 }, { minYuan: '100', percent: 10 }, null]
  const rules = {
    policy: {
      threshold,
      tiers,
      member: { enabled: true, startsAt: '2026-01-05 10:00:00', endsAt: 'x' },
      firstOrders: { enabled: false, endsAt: '2026-01-05 09:30:00' },
    },
  }
  expect(nextRuleChange(rules, now)).toBe(now + 3_600_000)
  expect([nextRuleChange({}, now), nextRuleChange({ policy: {} }, now)]).toEqual([undefined, undefined])
  expect(activeThresholdTiers(rules, now).map(({ percent }) => percent)).toEqual([10, 15])
  expect(activeThresholdTiers({ policy: { threshold: { enabled: false }, tiers } }, now)).toEqual([])
})

it('tells each part of an order; a priced line goes before the snapshot', () => {
  expect(
    [
      { value: 30, unit: 'DAYS' },
      { value: '12', unit: 'MONTHS' },
      { value: 0, unit: 'DAYS' },
      { value: 3, unit: 'YEARS' },
      null,
    ].map(validityText),
  ).toEqual(['30天', '12个月', '', '', ''])
  const rows = (snapshot: object) =>
    promotionRows(snapshot, 1000).map(({ label, percent, points, validity }) =>
      [label, percent, points, validity].filter(Boolean).join(' '),
    )
  expect(rows({ platformSource: 'THRESHOLD', platformPoints: 0, memberPoints: 0 })).toEqual([
    '基础积分 1,000',
    '平台活动补贴 0',
  ])
  expect(
    rows({
      platformSource: 'FIRST_ORDERS',
      platformPoints: 10,
      firstOrderPercent: 1,
      memberPoints: 0,
      effectiveLevel: 3,
      giftValidity: { value: 30, unit: 'DAYS' },
      lines: [{ kind: 'MEMBER', points: 200, percent: '2.50', validity: { value: 1, unit: 'MONTHS' } }],
    }),
  ).toEqual(['基础积分 1,000', '新客专享补贴 1% +10 30天有效', 'Lv3会员补贴 2.5% +200 1个月有效'])
  expect(
    orderPoints({
      estimate: { estimatedTotalPoints: 5, estimatedGiftPoints: 0 },
      posted: { totalPoints: 7, giftPoints: 2, promotion: {} },
    }),
  ).toMatchObject({ posted: true, total: 7, gift: 2, promotion: {} })
  expect([orderPoints({ estimate: { estimatedTotalPoints: null, totalPoints: 3 } })?.total, orderPoints({})]).toEqual([
    null,
    undefined,
  ])
})

const benefitsOf = (policy: object, snapshot: object, estimatedOrdinal: unknown = 2) =>
  purchaseBenefits(
    { revision: 3, policy: { firstOrders: open, threshold: open, member: open, ...policy } },
    { principalPoints: 100, estimatedOrdinal, promotion: { revision: 3, platformPoints: 50, ...snapshot } },
    now,
  )

it.each([
  [{ orderPercents: [10, 10, '10.0'] }, { platformSource: 'FIRST_ORDERS' }, '新客前3单每单加赠10%', ''],
  [{ orderPercents: [20, 10, 5] }, { platformSource: 'FIRST_ORDERS' }, '新客本单加赠10%', ''],
  [{ orderPercents: [20] }, { platformSource: 'FIRST_ORDERS' }, '', ''],
  [{}, { platformSource: 'THRESHOLD', thresholdPercent: 10, matchedThresholdYuan: 100 }, '满 100 元加赠 10%', ''],
  [{}, { platformSource: 'THRESHOLD' }, '满额加赠 +50 积分', ''],
  [
    { threshold: { enabled: false } },
    { platformSource: 'THRESHOLD', memberPoints: 5, memberPercent: 5, effectiveLevel: 3 },
    '',
    'Lv.3 会员加赠 5%',
  ],
  [{ member: { enabled: false } }, { platformPoints: 0, memberPoints: 5 }, '', ''],
])('by %o a quote with %o gains "%s" and "%s"', (policy, snapshot, platform, member) => {
  expect(benefitsOf(policy, snapshot)).toMatchObject({ platform, member })
})

it('promises nothing by rules that the quote does not know', () => {
  expect(benefitsOf({}, { revision: 2 })).toBeUndefined()
  expect(benefitsOf({ orderPercents: [10, 5] }, { platformSource: 'FIRST_ORDERS' })?.offer).toEqual({
    ordinal: 2,
    count: 2,
    benefit: '本单加赠5%',
  })
})
