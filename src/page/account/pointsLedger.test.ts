import { expect, it } from 'vitest'
import { ledgerDates, readLedgerPage, type LedgerRow } from './pointsLedger.ts'

const read = (record: object) => readLedgerPage({ records: [record] }, 1).records[0]!

it.each<[object, Partial<LedgerRow>]>([
  [{ changePoints: 2345.5, pointFlow: ' in ', bizType: 'invite_reward' }, { change: '+2,345.5', tone: 'is-income', bizType: '邀请成功奖励' }],
  [{ changePoints: '-20', pointFlow: 'OUT', chargedByPool: { GIFT: 20 } }, { change: '-20', tone: 'is-spending', sources: '赠分 20', bizType: '--' }],
  [{ changePoints: '1e3' }, { change: '+1,000' }], [{ changePoints: -1e21 }, { change: `-1${',000'.repeat(7)}` }], [{ changePoints: 5e-7, bizType: 'POINT_GIFT' }, { change: '+0.000001' }],
  [{ changePoints: 0, bizType: 'NEW_KIND' }, { change: '0', tone: '', bizType: 'NEW_KIND', sources: '—' }],
  [{ changePoints: 'much', bizTypeText: '充值赠送' }, { change: '--', bizType: '购买积分赠送' }],
  [{ changePoints: 0.4567896, bizType: 'POINT_GIFT' }, { change: '+0.45679', bizType: '积分礼包' }],
  [{ changePoints: 0.4567896, bizType: 'point_gift' }, { change: '+0.46', bizType: '积分礼包' }],
  [{ uncached_prompt_tokens: 100.4, completionTokens: 20 }, { uncached: '100', cached: '--', output: '20', total: '120' }],
  [{ totalTokens: -1, balance_after_points: '12.7' }, { total: '--', balance: '12' }],
  [{ remark: '模型调用消费， provider=x, model=y', createTime: '2026-01-05 00:07:09' }, { remark: '模型调用消费', time: '2026-01-05 00:07:09' }],
  [{ remark: '套餐补差' }, { remark: '积分包补差', time: '—', model: '' }],
])('%o', (record, told) => expect(read(record)).toMatchObject(told))

it('goes back 30 days of Beijing, and takes what an answer leaves out for nothing', () => {
  expect(ledgerDates(Date.parse('2026-03-01T16:30:00Z'))).toEqual({ startDate: '2026-02-01', endDate: '2026-03-02' })
  expect(readLedgerPage(null, 3)).toEqual({ records: [], pageNum: 3, pageSize: 10, total: 0, hasMore: false })
})
