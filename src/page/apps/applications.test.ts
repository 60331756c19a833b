import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createPaymentCancelledError, isPaymentCancelled, normalizePayChannel, paymentChannelName } from '../payments/payments.ts'
import { useUserStore } from '../session/user.ts'
import {
  applicationPaymentChannels, firstText, formatApplicationDuration, isApplicationSubscriptionAccessError, normalizeNonNegativeInteger,
  normalizePositiveInteger, resolveApplicationAccessMode, resolveApplicationGrantLabel, resolveCategoryLabel, toggleApplicationLike, unsubscribeApplication,
} from './definitions.ts'
import { useApplicationWorkspaceStore } from './workspaceStore.ts'

beforeEach(() => setActivePinia(createPinia()))

it('knows two ways to pay', () => {
  expect([normalizePayChannel(' ALIPAY '), normalizePayChannel(''), paymentChannelName()]).toEqual(['alipay', 'wechat', '微信'])
  expect(() => normalizePayChannel('card')).toThrow('不支持的支付方式')
  expect(applicationPaymentChannels({ wechatPayEnabled: '1', alipayPayEnabled: 'yes' }).map(({ value }) => value)).toEqual(['wechat'])
  expect([isPaymentCancelled(createPaymentCancelledError()), isPaymentCancelled(new Error('已取消支付')), isPaymentCancelled(null)]).toEqual([true, false, false])
})

it('reads what an application tells', () => {
  expect([normalizePositiveInteger('12 个'), normalizePositiveInteger(-3, 20), normalizeNonNegativeInteger('x')]).toEqual([12, 20, 0])
  expect([30.4, 0, -1, 'x', null].map(formatApplicationDuration)).toEqual(['30 天', '', '', '', ''])
  expect([resolveCategoryLabel('image'), resolveCategoryLabel('constructor'), resolveCategoryLabel('chat', { categoryLabel: ' ' }, { chat: '聊天' })]).toEqual(['图像创作', '其他', '聊天'])
  expect([resolveApplicationAccessMode({ accessMode: ' paid ' }), resolveApplicationAccessMode({}), resolveApplicationGrantLabel('trial'), resolveApplicationGrantLabel('x')])
    .toEqual(['PAID', 'FREE', '试用授权', ''])
  expect(firstText({ a: ' ', b: 0 }, ['a', 'b'])).toBe('0')
  expect(['订阅已过期', '您未订阅', '请先完成支付', '网络错误'].map((text) => isApplicationSubscriptionAccessError(new Error(text)))).toEqual([true, true, true, false])
})

it('asks the service with the id in its place, and hands on its refusal', async () => {
  const answer = vi.fn((_address: string, _init: RequestInit) => Promise.resolve(Response.json({ code: 4001, msg: '已下架' })))
  vi.stubGlobal('fetch', answer)
  await expect(toggleApplicationLike('a/b')).rejects.toMatchObject({ message: '已下架', code: 4001 })
  expect(answer.mock.lastCall![0]).toMatch(/\/app\/a%2Fb\/like$/)
  answer.mockResolvedValueOnce(Response.json({ code: 200, data: true }))
  expect(await unsubscribeApplication(' 7 ')).toBe(true)
  expect(answer.mock.lastCall![1].body).toBe('{"appId":"7"}')
  await expect(unsubscribeApplication(' ')).rejects.toThrow('应用 ID 不能为空')
})

it('holds one open application, which a close ends with everything that still runs for it', () => {
  const workspace = useApplicationWorkspaceStore()
  workspace.minimize()
  expect(workspace.minimized).toBe(false)
  workspace.$patch((state) => { Object.assign(state, { activeApplication: { appId: 7 }, launchUrl: 'https://a.example', authorizing: true, authorizationVisible: true }) })
  workspace.minimize()
  workspace.cancelAuthorization()
  expect([workspace.isOpen, workspace.activeApplicationId, workspace.minimized, workspace.authorizationVisible]).toEqual([true, '7', true, true])
  workspace.markSubscriptionsChanged([' ', 8, 8])
  expect([workspace.lastSubscribedAppId, workspace.subscriptionRevision]).toEqual(['8', 1])
  workspace.resetSession()
  expect(workspace.$state).toMatchObject({ activeApplication: null, launchUrl: '', minimized: false, authorizing: false, operationRevision: 1, subscriptionRevision: 0, lastSubscribedAppId: '' })
})

it('closes the open application at the very moment of signing out', () => {
  const [user, workspace] = [useUserStore(), useApplicationWorkspaceStore()]
  user.token = 't'
  workspace.$patch({ launchUrl: 'https://a.example', preparing: true })
  user.clearSession()
  expect([workspace.launchUrl, workspace.preparing, workspace.operationRevision]).toEqual(['', false, 1])
})
