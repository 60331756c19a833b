import { describe, expect, it } from 'vitest'
import type { AgentRecord } from '#bridge/agents.ts'
import { isCompletedOnce, type CronJob, type CronRun } from '#shared/cron/records.ts'
import {
  describeCommonCron,
  describeTaskAgent,
  formatCronDeliveryStatus,
  formatCronSchedule,
  formatDateTime,
  formatDuration,
  formatInterval,
  formatRelativeTime,
  jobStatusLabel,
  resolveCronJobStatus,
  resolveCronTaskPreview,
  resolveCronUsage,
  runStatusLabel,
  summarizeCronRuns,
} from './display.ts'

it.each([
  ['0 9 * * *', '每天 09:00'],
  ['30 8 * * 1-5', '工作日 08:30'],
  ['0 9 * * 0', '每周日 09:00'],
  ['0 9 * * 7', '每周日 09:00'],
  ['0 10 15 * *', '每月 15 日 10:00'],
  ['*/15 * * * *', '每 15 分钟'],
  ['* * * * *', '每分钟'],
  ['0 0 9 * * *', '每天 09:00'],
  ['0 * * * * *', '每分钟'],
  ['*/10 * * * * *', '每 10 秒'],
  ['* * * * * *', '每秒'],
  ['15 0 9 * * *', ''],
  ['0 9 * 1 *', ''],
  ['0 9-17 * * *', ''],
  ['0,30 9 * * *', ''],
  ['0 9 * * 1,3', ''],
  ['0 9 1 * 1', ''],
  ['0 9 * *', ''],
])('the plan "%s" reads "%s"', (expression, wording) => expect(describeCommonCron(expression)).toBe(wording))

it.each([
  [{ kind: 'cron', expr: '0 9 * * *', tz: 'Asia/Shanghai' }, '每天 09:00 · Asia/Shanghai'],
  [{ kind: 'cron', expr: '' }, 'Cron 计划'],
  [{ kind: 'cron', expr: '0 9 1 * 1' }, 'Cron · 0 9 1 * 1'],
  [{ kind: 'every', everyMs: 7_200_000 }, '每 2 小时'],
  [{ kind: 'every' }, '每 未知间隔'],
  [{ kind: 'at', at: '2026-06-15T01:00:00.000Z' }, '单次 · 2026/06/15 09:00:00'],
  [undefined, '未识别的计划'],
])('the schedule %j reads "%s"', (schedule, text) => expect(formatCronSchedule(schedule)).toBe(text))

describe('times', () => {
  const now = Date.UTC(2026, 5, 15, 1, 30)
  it.each([
    [30_000, '即将执行'],
    [-30_000, '刚刚'],
    [60_000, '1分钟后'],
    [90 * 60_000, '2小时后'],
    [(23 * 60 + 40) * 60_000, '24小时后'],
    [-36 * 3_600_000, '2天前'],
  ])('%i ms from now is %s', (distance, text) => expect(formatRelativeTime(now + distance, now)).toBe(text))
  it.each([
    [999, '<1 秒'],
    [1500, '2 秒'],
    [61_000, '1 分 1 秒'],
    [119_700, '2 分钟'],
    [5_400_000, '1 小时 30 分'],
    [7_200_000, '2 小时'],
    [-1, '—'],
    [undefined, '—'],
    [null, '<1 秒'],
  ])('%s ms last %s', (duration, text) => expect(formatDuration(duration)).toBe(text))
  it.each([
    [90 * 60_000, '90 分钟'],
    [48 * 3_600_000, '2 天'],
    [750, '750 毫秒'],
    [0, '未知间隔'],
  ])('%i ms apart is every %s', (interval, text) => expect(formatInterval(interval)).toBe(text))
  it("stand on Beijing's clock", () => {
    expect([formatDateTime(now), formatDateTime(String(now), true), formatDateTime(0), formatDateTime('soon')]).toEqual(
      ['06/15 09:30', '2026/06/15 09:30:00', '—', '—'],
    )
  })
})

it.each<[CronJob, string, string]>([
  [{ enabled: false, state: { runningAtMs: 5 } }, 'disabled', '已禁用'],
  [{ state: { runningAtMs: 5 } }, 'running', '运行中'],
  [{ state: { lastRunStatus: 'ERROR' } }, 'error', '失败'],
  [{ status: 'odd', state: { lastRunStatus: 'ok' } }, 'idle', '等待运行'],
  [
    {
      enabled: false,
      schedule: { kind: 'at', at: '2026-06-15T01:00:00Z' },
      state: { lastRunStatus: 'ok', lastRunAtMs: Date.UTC(2026, 5, 15, 1) },
    },
    'disabled',
    '已完成',
  ],
])('the job %j is %s', (job, status, label) => {
  expect([resolveCronJobStatus(job), jobStatusLabel(job)]).toEqual([status, label])
  expect(isCompletedOnce(job)).toBe(label === '已完成')
})

it('runs tell their result, their cost and whom they reached', () => {
  const runs: CronRun[] = [
    { status: 'ok' },
    { status: 'ok', completionStatus: 'timed_out' },
    { completionStatus: 'succeeded' },
    { status: 'queued' },
  ]
  expect(runs.map(runStatusLabel)).toEqual(['成功', '失败', '成功', '未知'])
  expect(summarizeCronRuns(runs)).toEqual({ totalRuns: 4, successfulRuns: 2, successRate: 50 })
  expect(resolveCronUsage({ usage: { inputTokens: 5, completion_tokens: -1 } })).toEqual({
    input: 5,
    output: 0,
    isReported: true,
  })
  expect(resolveCronUsage({}).isReported).toBe(false)
  expect(formatCronDeliveryStatus({ deliveryStatus: 'not-requested', deliveryError: 'x' })).toBe('未开启通知')
  expect(formatCronDeliveryStatus({ deliveryError: 'x' })).toBe('未送达')
})

it('previews a task on one line', () => {
  expect(resolveCronTaskPreview({ payload: { message: ' a\n\nb ' } })).toBe('a b')
  expect(resolveCronTaskPreview({ payload: { message: 'x'.repeat(121) } })).toBe(`${'x'.repeat(120)}…`)
  expect(resolveCronTaskPreview({ description: ' ' })).toBe('未提供任务说明')
})

it('names who does a task, and never by an id', () => {
  const agents = [{ id: 'agent-482913', displayName: '小文' }] as AgentRecord[]
  const names = ['agent-482913', 'agent-000001', ''].map((agentId) => describeTaskAgent({ agentId }, agents))
  expect(names).toEqual(['助手：小文', '原助手已不存在', '默认助手'])
  expect(describeTaskAgent({ agentId: 'agent-482913' }, [])).toBe('')
})
