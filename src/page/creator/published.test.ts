import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { RequestError } from '../service/envelope.ts'
import { usePublishedAgents, type PublishedAgents } from './usePublishedAgents.ts'
import { usePublishedCases, type PublishedCases } from './usePublishedCases.ts'

const { request, toast } = vi.hoisted(() => ({
  request: { get: vi.fn(), post: vi.fn(), put: vi.fn(), delete: vi.fn() },
  toast: { success: vi.fn(), error: vi.fn() },
}))
vi.mock('../service/request.ts', () => ({ request }))
vi.mock('../market/publishedSync.ts', () => ({ usePublishedAgentSync: () => ({}) }))
vi.mock('../look/confirm.ts', () => ({ askToConfirm: async () => true }))
vi.mock('../look/toast.ts', async (importOriginal) => ({ ...(await importOriginal<object>()), toast }))
beforeEach(() => {
  vi.resetAllMocks()
})

const lost = new RequestError('网络连接失败')
const agent = (status: number) => ({ agent: { id: 42, agentName: '周报助手', status }, versions: [{ auditStatus: 1 }] })
const poster = (status: number) => ({ id: 42, title: '海报', status, latestRevisionId: 4 })

it.each([
  ['a deleted agent', usePublishedAgents, 'deleting', agent, 'gone', '智能体已删除'],
  ['an agent that is still there', usePublishedAgents, 'deleting', agent, 0, ''],
  ['an agent that left the shelf', usePublishedAgents, 'toggling', agent, 0, '已下架'],
  ['an agent that stayed on it', usePublishedAgents, 'toggling', agent, 1, ''],
  ['a deleted case', usePublishedCases, 'deleting', poster, 'gone', '案例已删除'],
  ['a case that is still there', usePublishedCases, 'deleting', poster, 1, ''],
  ['a case that left the shelf', usePublishedCases, 'toggling', poster, 0, '案例已下架'],
  ['a case that nobody has any more', usePublishedCases, 'toggling', poster, 'gone', ''],
] as const)('%s: when only the answer was lost, the list tells', async (_, use, act, make, becomes, said) => {
  for (const send of [request.post, request.put, request.delete]) send.mockRejectedValue(lost)
  const show = (records: object[]) => request.get.mockResolvedValue({ code: 200, data: { records } })
  show([make(1)])
  const scope = effectScope()
  const published = scope.run<PublishedAgents | PublishedCases>(use)!
  await vi.waitFor(() => expect(published.list.records).toHaveLength(1))
  show(becomes === 'gone' ? [] : [make(becomes)])
  await published[act].start(published.list.records[0] as never)
  expect(toast.success.mock.calls).toEqual(said ? [[said]] : [])
  expect(toast.error.mock.calls).toEqual(said ? [] : [['网络连接失败']])
  scope.stop()
})
