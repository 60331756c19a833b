/*
 * Drives the arrival of the colleagues through a stubbed `launcher` global. `tell` plays the
 * host's progress reports and `answer` settles the pending install request, so each test decides
 * in which order they come. Timers are faked, which lets the pauses between cards and the
 * countdown pass on demand. `open` needs the stub in place, because the composable registers its
 * listener as soon as it is made.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { toast } from '../../look/toast.ts'
import { useInitialization, type Progress } from './initializationFlow.ts'

const newcomer = { agentId: 'main', nickname: '小满', avatar: 'a.png' }
const said = {
  error: vi.spyOn(toast, 'error').mockReturnValue(),
  warning: vi.spyOn(toast, 'warning').mockReturnValue(),
}
let scope = effectScope()
let tell: (progress: Progress) => void
let answer: (given: object) => void
const complete = vi.fn(
  (_request: { presetAgents: object[] }) =>
    new Promise<object>((resolve) => {
      answer = resolve
    }),
)
const finish = vi.fn()
/**
 * Read when the status is asked for, so a test can set it at any time before the failure.
 */
let isMainReady = false

async function open() {
  const arrival = scope.run(() => useInitialization(finish))!
  await arrival.load()
  return {
    ...arrival,
    // One letter per colleague (p, a or d for pending, active, done), then the place of the card
    // shown and the rounded percentage.
    see: () => [
      arrival.roster.value.map(({ status }) => status[0]).join(''),
      arrival.shownIndex.value,
      Math.round(arrival.percent.value),
    ],
  }
}
beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  scope = effectScope()
  vi.stubGlobal('launcher', {
    mainAgentInitStatus: async () => ({ inited: isMainReady }),
    mainAgentInitComplete: complete,
    onMainAgentInitProgress: (listener: typeof tell) => {
      tell = listener
      return () => undefined
    },
  })
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})
/**
 * The ids follow the roster, which begins with preset 2 and then preset 1; `current` counts from
 * 1.
 */
const preset = (current: number): Progress => ({
  phase: 'preset',
  agentId: ['', 'official-preset-2', 'official-preset-1', 'official-preset-3'][current]!,
  current,
  total: 6,
})

it('shows each colleague as they come, however fast, and opens the way when all are there', async () => {
  const arrival = await open()
  // Nobody has asked for an installation yet, so this report is dropped.
  tell(preset(3))
  await vi.advanceTimersByTimeAsync(0)
  expect(arrival.see()).toEqual(['pppppp', 0, 0])
  void arrival.start(newcomer)
  // The second call finds the stage running and returns, hence one request.
  void arrival.start(newcomer)
  expect([complete.mock.calls.length, complete.mock.calls[0]![0].presetAgents.length, arrival.see()]).toEqual([
    1,
    6,
    ['pppppp', 0, 10],
  ])
  expect(complete.mock.calls[0]![0].presetAgents[0]).not.toHaveProperty('note')
  for (const current of [1, 2, 3]) tell(preset(current))
  answer({ success: true, warning: '规则未写入' })
  await vi.advanceTimersByTimeAsync(900)
  // The first card holds for 800 ms, so at 900 the second is up: 12 + 82 × 2 / 6 ≈ 39. The third
  // lasts until 2400, and then all are done.
  expect(arrival.see()).toEqual(['dapppp', 1, 39])
  await vi.advanceTimersByTimeAsync(1600)
  expect([arrival.see(), said.warning.mock.calls]).toEqual([['dddddd', 5, 100], [['规则未写入']]])
  arrival.selectAdjacent(1)
  expect([arrival.shownIndex.value, arrival.direction.value]).toEqual([0, 'next'])
  await vi.advanceTimersByTimeAsync(30_000)
  expect(finish.mock.calls).toEqual([[{ ...newcomer, selectedCampName: '全能助手·quel', agents: [] }]])
  await vi.advanceTimersByTimeAsync(30_000)
  expect(finish).toHaveBeenCalledTimes(1)
})

it('after a failure the same request can be made again, and what comes too late changes nothing', async () => {
  const arrival = await open()
  void arrival.start(newcomer)
  tell(preset(1))
  tell(preset(2))
  answer({ success: false, error: '磁盘已满' })
  await vi.advanceTimersByTimeAsync(0)
  tell(preset(3))
  await vi.advanceTimersByTimeAsync(5000)
  // Report 1 was on screen and 2 still waiting when the request failed: the last one waiting is
  // shown, and report 3 comes too late. A failed stage reads as 100 percent.
  expect([arrival.see(), arrival.stage.value, said.error.mock.calls]).toMatchObject([
    ['dapppp', 1, 100],
    { kind: 'failed', reason: '磁盘已满' },
    [['磁盘已满']],
  ])
  arrival.complete()
  void arrival.start(newcomer)
  expect([finish.mock.calls.length, complete.mock.calls[1], arrival.see()]).toEqual([
    0,
    complete.mock.calls[0],
    ['pppppp', 0, 10],
  ])
  answer({ success: true })
  await vi.advanceTimersByTimeAsync(0)
  arrival.complete()
  expect(finish).toHaveBeenCalledTimes(1)
})

it('who has a main agent is not kept out by a colleague that cannot come', async () => {
  isMainReady = true
  const arrival = await open()
  void arrival.start(newcomer)
  answer({ success: false, error: '安装包已损坏' })
  await vi.advanceTimersByTimeAsync(60_000)
  // A failure starts no countdown, so even after a minute it takes a call of `complete` to go on.
  expect([arrival.stage.value.kind, finish.mock.calls.length]).toEqual(['failed', 0])
  arrival.complete()
  expect(finish.mock.calls).toEqual([[{ ...newcomer, selectedCampName: '全能助手·quel', agents: [] }]])
})
