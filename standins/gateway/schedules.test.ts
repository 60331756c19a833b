import fs, { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'

// The package is plain JavaScript, without types.
const load = (name: string) => import(new URL(`./package/dist/${name}.js`, import.meta.url).href)
const { nextRunTime } = await load('schedule-times')
const { buildGatewayCronService } = await load('server-cron-service')

const folder = mkdtempSync(path.join(tmpdir(), 'quelvar-test-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

it.each([
  [
    '0,30 * * * *',
    'the hour that comes twice has four runs',
    '2026-11-01T05:10:00Z',
    ['05:30', '06:00', '06:30', '07:00'],
  ],
  ['30 1 * * *', 'a fixed time that comes twice runs once', '2026-11-01T05:10:00Z', ['05:30', '06:30']],
  ['30 2 * * *', 'a time that is left out comes later, not earlier', '2026-03-08T05:00:00Z', ['07:30', '06:30']],
  ['*/30 * * * *', 'nothing waits for the hour that is left out', '2026-03-08T06:40:00Z', ['07:00', '07:30']],
])('when New York changes its clocks, of "%s" %s', (expr, _what, from, times) => {
  let after = Date.parse(from)
  expect(
    times.map(() =>
      new Date((after = nextRunTime({ kind: 'cron', expr, tz: 'America/New_York' }, after)!))
        .toISOString()
        .slice(11, 16),
    ),
  ).toEqual(times)
})

it('a run that died with its gateway is told as failed, and what it began is not done again', () => {
  vi.stubEnv('DIRIDUZU_STATE_DIR', folder)
  const at = new Date(Date.now() - 60_000).toISOString()
  mkdirSync(path.join(folder, 'cron'))
  writeFileSync(
    path.join(folder, 'cron/jobs.json'),
    JSON.stringify({
      version: 1,
      jobs: [
        {
          id: 'pay',
          name: 'pay',
          enabled: true,
          schedule: { kind: 'at', at },
          payload: { message: 'pay' },
          state: { runningAtMs: Date.now() - 30_000, runningId: 'run-1' },
        },
      ],
    }),
  )
  buildGatewayCronService().stop()
  const service = buildGatewayCronService()
  service.stop()
  expect(service.runs('pay', 10)).toMatchObject([
    { runId: 'run-1', status: 'error', error: 'the gateway ended during the run' },
  ])
  expect(service.list(true)).toMatchObject([{ state: { lastRunStatus: 'error' } }])
  expect(service.list(true)[0].state.nextRunAtMs).toBeUndefined()
})

it('what fell due while the machine was off runs once when it is on again, and nothing that was paused', () => {
  const state = mkdtempSync(path.join(folder, 'off-'))
  vi.stubEnv('DIRIDUZU_STATE_DIR', state)
  mkdirSync(path.join(state, 'cron'))
  const due = Date.now() - 20 * 60_000
  const schedule = { kind: 'cron', expr: '0 9 * * *', tz: 'Asia/Shanghai' }
  const jobs = [true, false].map((enabled) => ({
    id: String(enabled),
    enabled,
    schedule,
    payload: { message: '新上房源' },
    state: { nextRunAtMs: due },
  }))
  writeFileSync(path.join(state, 'cron/jobs.json'), JSON.stringify({ version: 1, jobs }))
  const service = buildGatewayCronService()
  service.stop()
  expect(service.list(true).map((job: { state: object }) => job.state)).toEqual([{ nextRunAtMs: due }, {}])
})

it('a task that the full disk had no room for is there once after the next try, and leaves nothing lying about', () => {
  const state = mkdtempSync(path.join(folder, 'full-'))
  vi.stubEnv('DIRIDUZU_STATE_DIR', state)
  const service = buildGatewayCronService()
  const order = {
    name: '订货提醒',
    schedule: { kind: 'cron', expr: '0 11 * * *', tz: 'Asia/Shanghai' },
    payload: { message: '列明早要订的菜' },
  }
  const sync = vi.spyOn(fs, 'fsyncSync')
  const fillDisk = () =>
    sync.mockImplementationOnce(() => {
      throw new Error('ENOSPC: no space left on device')
    })
  fillDisk()
  expect(() => service.add(order)).toThrow('ENOSPC')
  const { id } = service.add(order)
  expect(service.list(true)).toHaveLength(1)
  fillDisk()
  expect(() => service.remove(id)).toThrow('ENOSPC')
  expect(service.list(true)).toHaveLength(1)
  expect(readdirSync(path.join(state, 'cron'))).toEqual(['jobs.json'])
  service.stop()
})
