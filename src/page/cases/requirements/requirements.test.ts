import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { RequestError } from '../../service/envelope.ts'
import { request } from '../../service/request.ts'
import { useUserStore } from '../../session/user.ts'
import { maskPhone } from '../../text/phone.ts'
import { cancelDemandMarketEntry, fetchDemandMarketDetail, fetchDemandMarketList, publishDemandMarketEntry, selectDemandMarketWinner, updateDemandMarketEntry } from './demandApi.ts'
import { normalizeDemandMarketDetail, normalizeDemandMarketEntry, resolveDemandActionButtons, resolveDemandAcceptanceRemainingDays, resolveDemandChatActionButtons } from './records.ts'
import { describeReward, formatBudgetValue, parseRewardAmount } from './rewards.ts'

const ME = '9007199254740993'
const LONG = '1234567890123456789'
beforeEach(() => {
  setActivePinia(createPinia())
  useUserStore().userId = ME
  vi.restoreAllMocks()
})

it.each([
  ['publisher', 0, '', '编辑需求 取消发布', '指定为开发者'], ['publisher', 1, '', '取消订单', '取消订单'], ['publisher', 2, '', '通过 驳回', '通过 驳回'], ['publisher', 3, '', '', ''],
  ['publisher', 1, '取消合作，待确认', '', ''], ['publisher', 0, '待确认取消', '', ''],
  ['winner', 1, '', '发起验收', '发起验收'], ['winner', 5, '', '同意取消 驳回', '同意取消 驳回'], ['winner', 1, '取消合作待确认', '同意取消 驳回', '同意取消 驳回'], ['winner', 2, '', '', ''],
  ['other', 0, '', '沟通', ''], ['other', 1, '', '', ''],
])('a %s of a requirement with status %s "%s" can do "%s" on the market and "%s" in a chat', (role, status, statusDesc, onMarket, inChat) => {
  // One digit further would be the same number.
  const other = '9007199254740992'
  const item = normalizeDemandMarketEntry({ demandId: LONG, status, statusDesc, publisherUserId: role === 'publisher' ? ME : other, winnerUserId: role === 'winner' ? ME : other })
  const texts = (buttons: { text: string }[]) => buttons.map(({ text }) => text).join(' ')
  expect([item.demandId, texts(resolveDemandActionButtons(item)), texts(resolveDemandChatActionButtons(item))]).toEqual([LONG, onMarket, inChat])
})

it('reads what the service leaves out, and who has responded', () => {
  expect(normalizeDemandMarketEntry({ status: 9 }, 2)).toMatchObject({ id: 'demand-3', demandId: undefined, demandName: '需求 3', rewardType: 1, statusLabel: '未知', isPublisher: false, createDate: '--' })
  const detail = normalizeDemandMarketDetail({ demand: { demandId: 7, publisherNickname: 'a' }, publisherNickname: '周行远', responders: [{ userId: LONG, username: 'b' }, null] })
  expect(detail).toMatchObject({ demandId: 7, publisherName: '周行远', responders: [{ id: `responder-${LONG}`, userId: LONG, name: 'b' }, { id: 'responder-2', userId: undefined }] })
  expect([[1, 100_000], [1, 100_001], [2, 100], [2, 100.5], [3, 1e9]].map(([rewardType, rewardAmount]) => normalizeDemandMarketEntry({ rewardType, rewardAmount }).isHighReward)).toEqual([false, true, false, true, false])
})

it('counts the days of the verdict on Beijing\'s calendar', () => {
  vi.useFakeTimers({ now: new Date('2026-01-04T17:00:00Z') })
  expect(['2026-01-05 00:30:00', '2026-01-04 23:00:00', '2026-01-02', '2025-12-01', null].map(resolveDemandAcceptanceRemainingDays)).toEqual([8, 7, 5, 0, 0])
  vi.useRealTimers()
})

it('sends every id to the last digit', async () => {
  const post = vi.spyOn(request, 'post').mockResolvedValue({ code: 200, data: null })
  const get = vi.spyOn(request, 'get').mockResolvedValue({ code: 200, data: null })
  await selectDemandMarketWinner({ demandId: LONG, winnerUserId: '9007199254740995', payChannel: 'alipay' })
  expect(post.mock.calls[0]).toEqual(['/demand-market/select-winner', { demandId: LONG, winnerUserId: '9007199254740995', responderId: '9007199254740995', payChannel: 'alipay' }])
  await fetchDemandMarketDetail('a/../b')
  await fetchDemandMarketList({ keyword: ' ', pageNum: 'abc', pageSize: 2.7, rewardType: 3 })
  expect(get.mock.calls).toMatchObject([['/demand-market/a%2F..%2Fb', {}], ['/demand-market/list', { params: { pageNum: 1, pageSize: 2, keyword: undefined, rewardType: undefined } }]])
  await expect(cancelDemandMarketEntry(0)).rejects.toThrow('需求 ID 不能为空')
  await expect(selectDemandMarketWinner({ demandId: 1, winnerUserId: undefined })).rejects.toThrow('请选择中标者')
  expect(post).toHaveBeenCalledTimes(1)
})

it('changes a requirement under the older name only where the newer one is unknown', async () => {
  const post = vi.spyOn(request, 'post').mockResolvedValue({ code: 404, msg: 'Cannot POST /demand-market/update' })
  const form = { demandId: 5, demandName: 'a', demandDescription: 'b', rewardType: 2, rewardAmount: 12.5 }
  await expect(updateDemandMarketEntry(form)).rejects.toThrow('Cannot POST')
  post.mockResolvedValue({ code: 409, msg: '需求已被响应' })
  await expect(updateDemandMarketEntry(form)).rejects.toThrow('需求已被响应')
  expect(post.mock.calls.map(([path]) => path)).toEqual(['/demand-market/update', '/demand-market/edit', '/demand-market/update'])
})

it.each([
  ['0', 0, 0], ['500.00', 500, 500], ['0500', 500, 500], ['12.', 12, 12], ['12.50', undefined, 12.5], ['.5', undefined, 0.5], ['12.34', undefined, undefined],
  ['１，２００．５', undefined, 1200.5], ['10,000', 10_000, 10_000], [' 5000 ', 5000, 5000], ['99999999999', 99_999_999_999, 99_999_999_999],
  ['500-800', undefined, undefined], ['500 800', undefined, undefined], ['1,5', undefined, undefined], ['1.2.3', undefined, undefined], ['-1', undefined, undefined], ['.', undefined, undefined], ['5k', undefined, undefined], ['', undefined, undefined],
])('%j stands for %j points or %j yuan, and for no other amount', (typed, points, yuan) => {
  expect([parseRewardAmount(typed, 1), parseRewardAmount(typed, 2)]).toEqual([points, yuan])
})

it('shows rewards as their kind has them', () => {
  expect([formatBudgetValue(undefined, 2), formatBudgetValue(12.34, 2), formatBudgetValue(99.9, 1)]).toEqual(['0', '12.3', '99'])
  expect([[1, 500, ''], [1, 0, '1,000 积分'], [2, 50, ''], [2, 0, '¥1,000']].map(([rewardType, rewardAmount, budgetText]) => describeReward({ rewardType, rewardAmount, budgetText } as never)))
    .toEqual(['500 积分', '1,000 积分', '¥50.0', '¥1,000.0'])
})

it.each([['13812342046', '138****2046'], [' +86 138 1234 2046', '+86 138 **** 2046'], ['+33 6 12 34 56 78', '+33 6 ** ** 56 78'], ['', '']])('hides the middle of %j', (phone, shown) => {
  expect(maskPhone(phone)).toBe(shown)
})

it('is not published twice when the answer was lost, and an equal one from earlier is none that arrived', async () => {
  const form = { demandName: '周报', demandDescription: '每周一', rewardType: 2, rewardAmount: '12.5' }
  vi.spyOn(request, 'post').mockRejectedValue(new RequestError('网络连接失败，请检查网络后重试'))
  const list = (...ids: number[]) => ({ code: 200, data: { records: ids.map((demandId) => ({ ...form, demandId, status: 0, rewardAmount: 12.5 })) } })
  vi.spyOn(request, 'get').mockResolvedValueOnce(list(1)).mockResolvedValueOnce(list(2, 1)).mockResolvedValue(list(2, 1))
  await publishDemandMarketEntry(form)
  await expect(publishDemandMarketEntry(form)).rejects.toThrow('网络连接失败')
})
