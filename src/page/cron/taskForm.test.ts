import { expect, it } from 'vitest'
import { createTaskForm, cronScheduleToForm, readTaskForm, taskFormSchedule } from './taskForm.ts'

const daily = (expr: string, tz = 'Asia/Shanghai') => ({ kind: 'cron', expr, tz })
it.each([
  [daily('0 9 * * *'), { scheduleType: 'daily', dailyTime: '09:00' }],
  [daily('0 30 8 * * *'), { scheduleType: 'daily', dailyTime: '08:30' }],
  [daily('*/15 * * * *'), { scheduleType: 'preserve' }],
  [daily('0 9 * * *', 'Europe/Berlin'), { scheduleType: 'preserve' }],
  [daily('0 24 * * *'), { scheduleType: 'preserve' }],
  [
    { kind: 'every', everyMs: 7_200_000 },
    { scheduleType: 'interval', intervalAmount: 2, intervalUnit: 'hours' },
  ],
  [
    { kind: 'every', everyMs: 5_400_000 },
    { scheduleType: 'interval', intervalAmount: 90, intervalUnit: 'minutes' },
  ],
  [{ kind: 'every', everyMs: 90_000 }, { scheduleType: 'preserve' }],
  [
    { kind: 'at', at: '2026-06-01T01:05:00.000Z' },
    { scheduleType: 'once', onceAt: '2026-06-01T09:05' },
  ],
  [undefined, { scheduleType: 'preserve' }],
])('the schedule %j fills the form with %j', (schedule, fields) => expect(cronScheduleToForm(schedule)).toEqual(fields))

it("a new form begins in a minute, on Beijing's clock; a kept plan is not sent", () => {
  expect(createTaskForm(Date.UTC(2026, 0, 1, 16, 0, 30)).onceAt).toBe('2026-01-02T00:01')
  expect(taskFormSchedule({ ...createTaskForm(), scheduleType: 'preserve' })).toBeUndefined()
})

it.each([
  [{ mode: 'announce', channel: 'diriduzu-weixin' }, 'weixin'],
  [{ mode: 'announce', channel: 'sms' }, 'unsupported'],
  [{ mode: 'webhook' }, 'unsupported'],
  [{ mode: 'none' }, ''],
])('the notification %j is "%s"', (delivery, notification) =>
  expect(readTaskForm({ delivery }, 'main')).toMatchObject({ notification, agentId: 'main' }),
)
