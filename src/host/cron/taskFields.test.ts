import { describe, expect, it } from 'vitest'
import type { TaskRequest } from '#bridge/cron.ts'
import {
  buildCronNotificationOptions,
  buildScheduledTaskFields,
  changeCronPlan,
  normalizeCronJobId,
  normalizeCronRunLimit,
  normalizeCronScheduleInput,
  renewCronDelivery,
  type ChannelReach,
} from './taskFields.ts'

const now = Date.UTC(2026, 4, 1)

describe('when a task shall run', () => {
  it.each([
    [
      { type: 'daily', time: '09:05' },
      { kind: 'cron', expr: '5 9 * * *', tz: 'Asia/Shanghai', staggerMs: 0 },
    ],
    [
      { type: 'interval', amount: '30', unit: 'minutes' },
      { kind: 'every', everyMs: 1_800_000, anchorMs: now },
    ],
    [
      { type: 'interval', amount: 2, unit: 'hours' },
      { kind: 'every', everyMs: 7_200_000, anchorMs: now },
    ],
    [
      { type: 'once', at: '2026-06-01T09:05' },
      { kind: 'at', at: '2026-06-01T01:05:00.000Z' },
    ],
  ])('%j is %j', (input, schedule) => expect(normalizeCronScheduleInput(input, now)).toEqual(schedule))

  it.each([
    [{ type: 'daily', time: '9:05' }, '请选择每天执行的时分'],
    [{ type: 'daily', time: '24:00' }, '请选择每天执行的时分'],
    [{ type: 'interval', amount: 1.5, unit: 'hours' }, '执行间隔需为 1 到 999999 的整数'],
    [{ type: 'interval', amount: 1_000_000, unit: 'hours' }, '执行间隔需为 1 到 999999 的整数'],
    [{ type: 'interval', amount: 1, unit: 'days' }, '执行间隔单位无效'],
    [{ type: 'once', at: '2026-02-30T10:00' }, '单次执行日期无效'],
    [{ type: 'once', at: '2026-05-01T08:00' }, '单次执行时间必须晚于当前时间'],
    [{ type: 'once' }, '请选择单次执行的日期和时分'],
    ['daily', '请选择执行时间类型'],
    [undefined, '请选择执行时间类型'],
  ])('%j is refused: %s', (input, text) => expect(() => normalizeCronScheduleInput(input, now)).toThrow(text))
})

it('a reminder for one time that is done runs again with another date; one that its owner has paused rests', () => {
  const rang = { enabled: false, schedule: { kind: 'at', at: '2026-04-30T16:00:00Z' } }
  const done = { ...rang, state: { lastRunStatus: 'ok', lastRunAtMs: Date.UTC(2026, 3, 30, 16) } }
  const monthEnd = { type: 'once', at: '2026-05-31T23:50' }
  const schedule = { kind: 'at', at: '2026-05-31T15:50:00.000Z' }
  expect(changeCronPlan(done, monthEnd, now)).toEqual({ schedule, enabled: true })
  expect(changeCronPlan(done, undefined, now)).toEqual({})
  expect(changeCronPlan(rang, monthEnd, now)).toEqual({ schedule })
})

it('ids and limits from the page', () => {
  expect(normalizeCronJobId(' abc ')).toBe('abc')
  expect(() => normalizeCronJobId(' ')).toThrow('缺少定时任务 ID')
  for (const id of ['x'.repeat(257), 'a\tb']) expect(() => normalizeCronJobId(id)).toThrow('定时任务 ID 无效')
  expect([undefined, '0', -5, 'x', '20', 500].map((limit) => normalizeCronRunLimit(limit))).toEqual([
    50, 50, 50, 50, 20, 100,
  ])
})

describe('on which phones an agent can tell its results', () => {
  const bound: ChannelReach = {
    boundToCurrentAgent: true,
    boundAgentId: 'a',
    configured: true,
    paired: true,
    accountId: 'acc',
    enabled: true,
    pluginEnabled: true,
  }
  const optionsOf = (reach: ChannelReach, users: string[], weixinUserId = '') =>
    buildCronNotificationOptions({
      agentId: 'a',
      overview: { weixin: reach, feishu: reach },
      recipients: { weixin: users, feishu: users },
      weixinUserId,
    }).map(({ reason, delivery }) => reason || delivery?.to)
  it.each<[ChannelReach, string[], string, unknown[]]>([
    [bound, ['ou_1', '*'], '', ['ou_1', 'user:ou_1']],
    [bound, ['user:ou_1', 'user:ou_1'], '', ['user:ou_1', 'user:ou_1']],
    [bound, ['u1', 'u2', 'u3'], 'u2', ['u2', '飞书关联了多个接收人，请重新关联手机以确认通知接收人']],
    [
      bound,
      ['u1', 'u3'],
      'u2',
      ['微信关联了多个接收人，请重新关联手机以确认通知接收人', '飞书关联了多个接收人，请重新关联手机以确认通知接收人'],
    ],
    [bound, [], '', ['请先在微信中向助手发送一条消息，完成关联', '请先在飞书中向助手发送一条消息，完成关联']],
    [{ ...bound, enabled: false }, ['u'], '', ['微信通道未启用，请重新关联手机', '飞书通道未启用，请重新关联手机']],
    [{ ...bound, boundAgentId: 'b' }, ['u'], '', ['尚未关联微信', '尚未关联飞书']],
  ])('%j with %j', (reach, users, weixinUser, told) => expect(optionsOf(reach, users, weixinUser)).toEqual(told))
})

it.each([
  ['the bot has another owner', ['ou_new'], {}, 'user:ou_new'],
  ['it is still theirs', ['ou_old'], {}, undefined],
  ['it is another bot', [], { accountId: 'gone' }, 'user:ou_new'],
  ['the exchanged bot still names the person before', ['ou_old'], { accountId: 'exchanged' }, 'user:ou_new'],
  ['the agent set it up', ['ou_new'], { bestEffort: true }, undefined],
  ['it tells a group', ['ou_new'], { to: 'oc_team' }, undefined],
  ['nobody else is there', [], { channel: 'diriduzu-weixin' }, undefined],
])('a task tells whoever has the phone: %s', (_case, mayWrite, more, to) => {
  const delivery = { mode: 'announce', channel: 'feishu', accountId: 'acc', to: 'user:ou_old', bestEffort: false }
  const options = [
    { value: 'feishu', label: '飞书', available: true, reason: '', delivery: { ...delivery, to: 'user:ou_new' } },
  ] as const
  expect(renewCronDelivery({ delivery: { ...delivery, ...more } }, mayWrite, options)?.to).toBe(to)
})

describe('the fields of a task', () => {
  const agents = [{ id: 'a', displayName: '小满' }]
  const build = (request: object) =>
    buildScheduledTaskFields({ name: 'n', message: 'm', agentId: 'a', ...request } as TaskRequest, {
      loadAgents: async () => agents,
      loadNotificationOptions: () => [
        { value: 'weixin', label: '微信', available: true, reason: '', delivery: { mode: 'announce' } },
        { value: 'feishu', label: '飞书', available: false, reason: '尚未关联飞书' },
      ],
    })
  it('are trimmed, with the delivery that the host knows', async () => {
    expect(await build({ name: ' n ', notification: 'weixin' })).toEqual({
      name: 'n',
      agentId: 'a',
      payload: { kind: 'agentTurn', message: 'm' },
      delivery: { mode: 'announce' },
    })
    expect(await build({})).toMatchObject({ delivery: { mode: 'none' } })
  })
  it.each([
    [{ name: ' ' }, '请填写 1 到 100 字的任务名称'],
    [{ message: 'x'.repeat(20_001) }, '请填写 1 到 20000 字的任务指令'],
    [{ agentId: '' }, '请选择执行助手'],
    [{ notification: 'sms' }, '手机通知通道无效，请选择一个通知渠道'],
    [{ notifications: [] }, '手机通知通道无效，请选择一个通知渠道'],
    [{ agentId: 'gone' }, '执行助手已不存在，请重新选择'],
    [{ notification: 'feishu' }, '尚未关联飞书。请先去小满助手顶部操作栏选择“关联手机”'],
  ])('%j is refused: %s', (request, text) => expect(build(request)).rejects.toThrow(text))
})
