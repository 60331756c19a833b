import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import type { AgentRecord } from '#bridge/agents.ts'
import { toast } from '../../look/toast.ts'
import { request } from '../../service/request.ts'
import { useHiredAgentDetail } from './hiredAgentDetail.ts'
import { useMarketAgentUpdate } from './marketAgentUpdate.ts'

const KEY = 'brimlet-chat-market-agent-update-dismissed'
const get = vi.spyOn(request, 'get')
const said = {
  success: vi.spyOn(toast, 'success').mockReturnValue(),
  error: vi.spyOn(toast, 'error').mockReturnValue(),
}
const hired = (id: string, marketAgentId: string, latestVersionId = '1') =>
  ({
    id,
    displayName: id,
    marketState: { source: 'official-market', marketAgentId, latestVersionId, packageUrl: 'old' },
  }) as unknown as AgentRecord
const detailOf = (versionId: number, packageUrl = `v${versionId}`) => ({
  code: 200,
  data: { agent: { agentName: '林途', price: 300 }, latestVersion: { id: versionId, version: '1.2.0', packageUrl } },
})

function open(first = hired('a', '7')) {
  const agent = shallowRef(first)
  const did: string[] = []
  const note = (what: string) => async (id?: string) => {
    did.push([what, id].filter(Boolean).join(' '))
  }
  return effectScope().run(() => {
    const market = useHiredAgentDetail(() => agent.value)
    const update = useMarketAgentUpdate({
      agent: () => agent.value,
      market,
      userId: () => 5,
      refreshAgents: () => note('refresh')(),
      selectAgent: note('select'),
      startNewSession: note('session'),
    })
    return { agent, did, market, update }
  })!
}

beforeEach(() => {
  vi.clearAllMocks()
  localStorage.clear()
  get.mockResolvedValue(detailOf(2))
})

it('waves a version off for this user, until a newer one comes out', async () => {
  const { update } = open()
  await vi.waitFor(() => expect(update.isOffered.value).toBe(true))
  update.ignore()
  expect([update.isOffered.value, localStorage.getItem(KEY)]).toEqual([false, '{"5::7":"2"}'])
  const again = open()
  await vi.waitFor(() => expect(again.market.isLoading).toBe(false))
  expect(again.update.isOffered.value).toBe(false)
  get.mockResolvedValue(detailOf(3))
  again.agent.value = hired('a', '7')
  await vi.waitFor(() => expect(again.update.isOffered.value).toBe(true))
})

it('never judges an agent by what was read of another one', async () => {
  const { agent, market, update } = open()
  await vi.waitFor(() => expect(update.isOffered.value).toBe(true))
  let answer: (value: object) => void = () => undefined
  get.mockReturnValue(
    new Promise((resolve) => {
      answer = resolve
    }),
  )
  agent.value = hired('b', '8')
  await nextTick()
  expect(update.isOffered.value).toBe(false)
  agent.value = { id: 'main', displayName: '' } as AgentRecord
  await nextTick()
  answer(detailOf(9))
  await nextTick()
  expect([update.isOffered.value, market.isLoading]).toEqual([false, false])
})

it("installs what was asked about, and forgets only this agent's refusal, whoever is open by then", async () => {
  localStorage.setItem(KEY, '{"5::7":"1","5::8":"4"," ":"x"}')
  let answer: (value: object) => void = () => undefined
  const agentMarketImportPackage = vi.fn(
    () =>
      new Promise((resolve) => {
        answer = resolve
      }),
  )
  vi.stubGlobal('launcher', { agentMarketImportPackage })
  const { agent, did, update } = open()
  await vi.waitFor(() => expect(update.isOffered.value).toBe(true))
  update.ask()
  expect(update.pending.value).toMatchObject({ agentName: 'a', versionLabel: '1.2.0' })
  const first = update.update()
  answer({ success: false, error: '当前智能体正在运行' })
  await first
  expect([said.error.mock.lastCall, update.pending.value !== undefined, did]).toEqual([
    ['当前智能体正在运行'],
    true,
    [],
  ])

  const second = update.update()
  agent.value = hired('b', '8')
  await nextTick()
  answer({ success: true, agentId: 'a' })
  await second
  expect(agentMarketImportPackage).toHaveBeenLastCalledWith(
    expect.objectContaining({
      packageUrl: 'v2',
      marketAgentId: '7',
      latestVersionId: '2',
      marketAgentName: '林途',
      price: 300,
      priceType: 1,
      targetAgentId: 'a',
      preserveAgentState: true,
    }),
  )
  expect([localStorage.getItem(KEY), did, update.isUpdating.value]).toEqual([
    '{"5::8":"4"}',
    ['refresh', 'select a', 'session a'],
    false,
  ])
})

it('does not install anew what is there already when the newest package is out of reach', async () => {
  get.mockResolvedValue(detailOf(2, ''))
  const { update } = open()
  await vi.waitFor(() => expect(update.isOffered.value).toBe(true))
  update.ask()
  expect([update.pending.value, said.error.mock.lastCall]).toEqual([undefined, ['暂时无法获取该智能体的最新版本信息']])
})
