import { computed, effectScope, ref } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AgentRecord } from '#bridge/agents.ts'
import { toast } from '../look/toast.ts'
import { useChannelBinding } from './channelBinding.ts'
import { readCard, readHeadline } from './channelConnect.ts'
import { useAgentChannels } from './channels.ts'

const PERSON = { id: 'ou_1', code: 'K7QD', createdAt: '', lastSeenAt: '', accountId: 'bot' }
let scope = effectScope()
const said = {
  success: vi.spyOn(toast, 'success').mockReturnValue(),
  error: vi.spyOn(toast, 'error').mockReturnValue(),
}
const parts = { feishu: {} as object, weixin: {} as object }
const overviewOf = () => ({ agentId: 'a', ...structuredClone(parts), dingtalk: {}, wecom: {} })
const host = {
  channelsOverview: vi.fn(async () => ({ success: true, overview: overviewOf() })),
  channelsLeaveBinding: vi.fn(async () => ({ success: true, overview: overviewOf() })),
  channelsStartFeishuQr: vi.fn(),
  channelsStartWeixinQr: vi.fn(),
  pairingList: vi.fn(),
  pairingApprove: vi.fn(),
}
const settle = () => vi.advanceTimersByTimeAsync(0)

async function open(shown: typeof parts) {
  Object.assign(parts, shown)
  const activeAgentId = ref('a')
  const { channels, flow } = scope.run(() => {
    const made = useAgentChannels(
      { activeAgentId },
      { activeAgent: computed(() => ({ id: 'a', displayName: '小满' }) as AgentRecord) },
    )
    return { channels: made, flow: useChannelBinding(made, activeAgentId) }
  })!
  await channels.loadActiveAgentChannels()
  host.channelsOverview.mockClear()
  return { channels, flow, activeAgentId }
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  scope = effectScope()
  vi.stubGlobal('launcher', host)
  const start = async () => ({ success: true, agentId: 'a', targetAgentName: '小满', overview: overviewOf() })
  host.channelsStartFeishuQr.mockImplementation(start)
  host.channelsStartWeixinQr.mockImplementation(start)
  host.pairingList.mockResolvedValue({ success: true, requests: [] })
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

it('a binding under way is looked at every three seconds and never oftener, until its dialog closes', async () => {
  const { flow } = await open({ feishu: { login: { active: true, status: 'wait', qrDataUrl: 'data:' } }, weixin: {} })
  await flow.openMessenger('feishu')
  await vi.advanceTimersByTimeAsync(10_000)
  expect([host.channelsOverview.mock.calls.length, host.channelsStartFeishuQr.mock.calls.length]).toEqual([4, 0])
  flow.close()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(host.channelsOverview).toHaveBeenCalledTimes(4)
})

it('a dialog that closes gives its code up, also one that is only being made', async () => {
  const { flow, activeAgentId } = await open({ feishu: { configured: true, paired: true }, weixin: {} })
  let finish = () => {}
  host.channelsStartFeishuQr.mockImplementation(
    () =>
      new Promise((resolve) => {
        finish = () => resolve({ success: true, overview: overviewOf() })
      }),
  )
  const opening = flow.openMessenger('feishu')
  activeAgentId.value = 'b'
  flow.close()
  finish()
  await opening
  const leaving = [{ agentId: 'a', channel: 'feishu' }]
  expect([host.channelsLeaveBinding.mock.calls, said.success.mock.calls]).toEqual([[leaving, leaving], []])
})

it('while a code is made its steps are followed closely, and no second one is begun', async () => {
  const { flow } = await open({ feishu: {}, weixin: { knownAccountsCount: 1 } })
  host.channelsStartWeixinQr.mockImplementation(
    () =>
      new Promise((resolve) => {
        setTimeout(() => resolve({ success: true, overview: overviewOf() }), 5000)
      }),
  )
  void flow.openMessenger('weixin')
  await vi.advanceTimersByTimeAsync(4600)
  expect([host.channelsOverview.mock.calls.length, host.channelsStartWeixinQr.mock.calls]).toEqual([
    6,
    [[{ agentId: 'a', forceRebind: true }]],
  ])
  flow.close()
  await flow.openMessenger('feishu')
  expect([flow.isStarting.value, host.channelsStartFeishuQr.mock.calls.length]).toEqual([true, 0])
})

it('only people whom the user confirms may write to the agent', async () => {
  const { flow } = await open({ feishu: { configured: true, paired: false, defaultAccount: 'bot' }, weixin: {} })
  await flow.openMessenger('feishu')
  await settle()
  host.pairingList.mockResolvedValue({ success: true, requests: [PERSON, { ...PERSON, id: 'ou_2', code: 'XXXX' }] })
  await vi.advanceTimersByTimeAsync(7000)
  // Whoever writes to this bot would wait in vain if a new one took its place.
  expect([
    flow.pairingRequests.value.length,
    host.pairingApprove.mock.calls.length,
    host.channelsStartFeishuQr.mock.calls.length,
  ]).toEqual([2, 0, 0])

  host.pairingApprove.mockResolvedValueOnce({ success: false, error: '配对码已过期' })
  await flow.approveFeishuPairing(PERSON)
  expect([said.error.mock.calls, flow.pairingRequests.value.length]).toEqual([[['配对码已过期']], 2])
  parts.feishu = { configured: true, paired: true }
  host.pairingApprove.mockResolvedValueOnce({ success: true, overview: overviewOf() })
  await flow.approveFeishuPairing(PERSON)
  expect(host.pairingApprove).toHaveBeenLastCalledWith({
    channel: 'feishu',
    code: 'K7QD',
    accountId: 'bot',
    agentId: 'a',
    notify: true,
  })
  await vi.advanceTimersByTimeAsync(3000)
  expect([flow.bindingOf('feishu').isConnected, flow.pairingRequests.value]).toEqual([true, []])
})

it("a new code that could not be made is not told as the old binding's success", async () => {
  const { flow } = await open({ feishu: { configured: true, paired: true }, weixin: {} })
  host.channelsStartFeishuQr.mockResolvedValueOnce({ success: false, error: '未找到智能体：a' })
  await flow.openMessenger('feishu')
  await vi.advanceTimersByTimeAsync(4000)
  expect([flow.bindingOf('feishu').isConnected, flow.bindingOf('feishu').error]).toEqual([false, '未找到智能体：a'])
  flow.close()
  expect(flow.bindingOf('feishu').isConnected).toBe(true)
})

it('knows when it is out of touch with the host, and when that is over', async () => {
  const { flow } = await open({ feishu: { configured: true }, weixin: {} })
  host.pairingList.mockResolvedValue({ success: false, error: '?' })
  await flow.openMessenger('feishu')
  await vi.advanceTimersByTimeAsync(3000)
  expect(flow.isOutOfTouch.value).toBe(true)
  host.pairingList.mockResolvedValue({ success: true, requests: [] })
  await vi.advanceTimersByTimeAsync(3000)
  expect(flow.isOutOfTouch.value).toBe(false)
})

it('what belongs to another agent is not shown', async () => {
  const { channels, flow, activeAgentId } = await open({ feishu: { configured: true, paired: true }, weixin: {} })
  const late = [channels.syncActiveAgentChannelsSilently(), channels.startFeishuQrBinding({ force: true })]
  activeAgentId.value = 'b'
  await Promise.all(late)
  expect(said.success).not.toHaveBeenCalled()
  await settle()
  expect([channels.activeAgentChannelOverview.value.agentId, flow.bindingOf('feishu').isConnected]).toEqual([
    'b',
    false,
  ])
})

it.each([
  ['feishu', {}, '未绑定 关联', '二维码会自动生成，扫码完成后客户端会继续接管通道。'],
  ['feishu', { configured: true, paired: true }, '已绑定 换绑', ''],
  ['feishu', { configured: true }, '绑定中 继续', ''],
  ['feishu', { login: { status: 'error', error: '已超时', qrContent: 'x' } }, '需要重试 继续', '已超时'],
  ['weixin', { available: false }, '即将开放 敬请期待', ''],
  // Whoever only looked at another code still has the bot that was there.
  [
    'feishu',
    { configured: true, paired: true, login: { active: true, status: 'wait', qrContent: 'x' } },
    '已绑定 换绑',
    '',
  ],
  [
    'weixin',
    { boundToCurrentAgent: true, configured: true, login: { status: 'error', error: '已超时', qrContent: 'x' } },
    '已绑定 换绑',
    '已超时',
  ],
  [
    'weixin',
    { boundToCurrentAgent: true, configured: true, login: { status: 'error', error: '没有连上', hasWritten: true } },
    '需要重试 关联',
    '没有连上',
  ],
  [
    'feishu',
    { configured: true, login: { active: true, status: 'postponed', message: '稍后生效', hasWritten: true } },
    '绑定中 继续',
    '稍后生效',
  ],
  ['weixin', { boundToCurrentAgent: true, configured: true }, '已绑定 换绑', ''],
  ['weixin', { configured: true }, '未绑定 关联', ''],
  [
    'weixin',
    { login: { status: 'scaned', message: '…' } },
    '绑定中 继续',
    '已检测到扫码，请在手机微信里继续确认授权。',
  ],
] as const)('%s %j reads "%s"', async (messenger, part, card, headline) => {
  const { flow } = await open({ feishu: {}, weixin: {}, [messenger]: part })
  const binding = flow.bindingOf(messenger)
  const { status, action } = readCard(binding)
  expect(`${status} ${action}`).toBe(card)
  if (headline) expect(readHeadline(messenger, binding)).toBe(headline)
})

it('what could not be read is not unbound', async () => {
  const { channels } = await open({ feishu: { configured: true, paired: true }, weixin: {} })
  host.channelsOverview.mockRejectedValueOnce(new Error('配置文件已损坏'))
  await channels.loadActiveAgentChannels()
  expect([channels.agentChannelsError.value, channels.agentChannelsLoading.value]).toEqual(['配置文件已损坏', false])
  await channels.loadActiveAgentChannels()
  expect([channels.agentChannelsError.value, channels.activeAgentChannelOverview.value.feishu.paired]).toEqual([
    '',
    true,
  ])
})
