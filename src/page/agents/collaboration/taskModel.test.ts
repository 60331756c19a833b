import { expect, it } from 'vitest'
import type { AgentRecord } from '#bridge/agents.ts'
import { buildCollaborationDetailMessages } from './detailModel.ts'
import {
  buildCollaborationTaskView,
  formatCollaborationDuration,
  mergeActiveCollaborationTasks,
  resolveCollaborationCancelOutcome,
} from './taskModel.ts'

const NOW = 1_700_000_000_000
const HOUR = 3_600_000
const agents = [
  { id: 'a', displayName: '沈知微' },
  { id: 'b', displayName: 'Lin' },
] as AgentRecord[]
const task = (id: string, fields: object = {}) => ({
  id,
  runtime: 'subagent',
  status: 'running',
  updatedAt: NOW,
  childSessionKey: `agent:a:subagent:${id}`,
  ...fields,
})
const view = (entries: Array<Record<string, unknown>>, activities = new Map<string, string>()) =>
  buildCollaborationTaskView(entries, { agents, activities, now: NOW })

it('shows work under way first, and what ended for six hours', () => {
  const ended = (id: string, age: number) => task(id, { status: 'succeeded', updatedAt: NOW - age })
  const list = [
    ended('old', 6 * HOUR + 1),
    ended('six', 6 * HOUR),
    ended('new', 0),
    task('slow', { updatedAt: NOW - HOUR }),
    task('x', { runtime: 'cron' }),
    { runtime: 'subagent' },
    task('undated', { status: 'lost', updatedAt: 'soon' }),
  ]
  expect(view(list).map(({ id }) => id)).toEqual(['slow', 'new', 'six', 'undated'])
  expect(view(Array.from({ length: 10 }, (_, at) => task(String(at), { updatedAt: NOW - at })))).toHaveLength(8)
})

it('reads times in seconds, unknown states, and whose work it is', () => {
  const [seconds, lost, other] = view([
    task('1', { startedAt: NOW / 1000 - 90, targetAgentId: 'b' }),
    task('2', { status: 'lost', childSessionKey: 'agent:b:subagents', agentId: 'b' }),
    task('3', { status: 'constructor', childSessionKey: '', agentId: 'gone' }),
  ])
  expect(seconds).toMatchObject({
    agentId: 'a',
    agentName: '沈知微',
    agentInitial: '沈',
    durationMs: 90_000,
    title: '沈知微协作任务',
    activity: '正在处理任务',
    cancellable: true,
  })
  expect(lost).toMatchObject({ agentId: 'b', statusLabel: '状态未知', statusTone: 'muted', visible: false })
  expect(other).toMatchObject({ agentName: 'gone', statusLabel: '状态未知' })
  expect(view([task('1', { runId: 'r', progressSummary: 'half' })], new Map([['r', 'now']]))[0]!.activity).toBe('now')
})

it('has one row for each child session: the listed task, unless a newer run is heard', () => {
  const listed = task('1', { runId: 'r1' })
  const heard = (runId: string) =>
    task(`heard:${runId}`, { runId, childSessionKey: listed.childSessionKey, updatedAt: NOW - 1 })
  const ids = (...lists: [object[], object[]]) =>
    mergeActiveCollaborationTasks(...(lists as [never[], never[]])).map(({ id }) => id)
  expect([
    ids([listed], [heard('r1')]),
    ids([listed], [heard('r2')]),
    ids([task('1', { status: 'failed' })], []),
  ]).toEqual([['1'], ['heard:r2'], []])
})

it.each([
  '[Subagent Context] Your results auto-announce to your requester.\n\n[Subagent Task]: 查原因',
  '[Inter-session message] sourceTool=sessions_send\n查原因',
  '查原因',
])('shows the instructions alone: %j', (content) => {
  const [given] = buildCollaborationDetailMessages([{ role: 'user', content }], view([task('1')])[0]!)
  expect(given).toMatchObject({ label: '任务说明', text: '查原因' })
})

it.each([
  [{ cancelled: true }, 'cancelled'],
  [{ task: { taskId: 't', status: 'succeeded' } }, 'terminal'],
  [{ task: { taskId: 'other', status: 'succeeded' } }, 'failed'],
  [{ reason: 'Subagent was not running.', task: { id: 't', status: 'running' } }, 'unconfirmed'],
  [undefined, 'failed'],
])('the answer %j to a cancel means "%s"', (answer, outcome) =>
  expect(resolveCollaborationCancelOutcome(answer, 't')).toBe(outcome),
)

it.each([
  [5_999, '刚刚'],
  [6_000, '6 秒'],
  [3_599_000, '59 分钟'],
  [3_660_000, '1 小时 1 分钟'],
  [7_200_000, '2 小时'],
  [-1, '刚刚'],
])('%i ms is "%s"', (time, text) => expect(formatCollaborationDuration(time)).toBe(text))
