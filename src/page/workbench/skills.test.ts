import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { defineComponent, h, ref } from 'vue'
import { beforeEach, expect, it, vi } from 'vitest'
import { openDialog } from '../look/openDialog.ts'
import { toast } from '../look/toast.ts'
import { request } from '../service/request.ts'
import { useUserStore } from '../session/user.ts'
import { skillCatalogueSlice, skillDialogsSlice, skillInstallingSlice } from '../skills/slices.ts'
import { lendSkills, type SkillsNeeds } from './skills.ts'

vi.mock('../service/request.ts', async (load) => ({
  ...(await load<object>()),
  hasApiBaseUrl: () => true,
  request: { get: vi.fn(), post: vi.fn() },
}))
vi.mock('../look/openDialog.ts', () => ({ openDialog: vi.fn(() => new Promise(() => undefined)) }))
vi.mock('../look/confirm.ts', () => ({ askToConfirm: async () => true }))

const settle = () =>
  new Promise<void>((resolve) => {
    setTimeout(resolve)
  })
const record = { id: 7, slug: 'report', title: '周报', version: '2.0', packageUrl: 'https://maker/report.zip' }
const installed = (...places: object[]) => ({
  skillVersionIndex: {
    updatedAt: 1,
    list: places.map((place) => ({ id: 7, slug: 'report', version: '1.0', ...place })),
  },
})
const told: string[] = []
const host = {
  skillsInstallPackage: vi.fn(async (_request: object): Promise<object> => ({ success: true })),
  skillsVersionIndex: vi.fn(async (): Promise<object> => ({ success: true, ...installed() })),
  privateSkillRemove: vi.fn(async (_request: object): Promise<object> => ({ success: true })),
  agentSkills: async () => ({ success: true, globalSkills: [], privateSkills: [] }),
}

function open() {
  const needs = {
    agent: { activeAgentId: ref('a') },
    agentList: () => ({
      agents: ref([
        { id: 'a', displayName: '小甲' },
        { id: 'b', displayName: '小乙' },
      ]),
    }),
    onboarding: { completeOnboardingTask: vi.fn() },
    isOccupied: () => false,
    isInstallingDropped: () => false,
    takeTurn: async (open: () => Promise<unknown>) => {
      await open()
      return true
    },
  } as unknown as SkillsNeeds
  let slices!: ReturnType<typeof take>
  const take = () => ({ ...skillCatalogueSlice.use(), ...skillInstallingSlice.use(), ...skillDialogsSlice.use() })
  const Screen = defineComponent(() => {
    slices = take()
    return () => null
  })
  mount(
    defineComponent(() => {
      lendSkills(needs)
      return () => h(Screen)
    }),
  )
  return slices
}

beforeEach(() => {
  vi.clearAllMocks()
  setActivePinia(createPinia())
  useUserStore().availableRewardPoints = 100
  vi.stubGlobal('launcher', host)
  told.length = 0
  for (const kind of ['success', 'warning', 'error', 'info'] as const)
    vi.spyOn(toast, kind).mockImplementation((text) => {
      told.push(text)
    })
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.mocked(request.post).mockImplementation(async (path) => ({
    code: 200,
    data: path === '/api/skills/ids' ? [record] : { page: { records: [record], total: 1 } },
  }))
})

it('ends on the newest search, whatever was typed while a page was loading', async () => {
  const answers: ((page: object) => void)[] = []
  vi.mocked(request.post).mockImplementation(
    () =>
      new Promise((resolve) => {
        answers.push((page) => resolve({ code: 200, data: { page } }))
      }),
  )
  const plaza = open()
  void plaza.refreshOfficialSkills()
  await settle()
  void plaza.refreshOfficialSkills()
  plaza.plazaKeyword.value = 'new'
  answers[0]!({ records: [{ slug: 'of-the-old-search' }], total: 60 })
  await settle()
  expect(vi.mocked(request.post).mock.calls.map(([, body]) => (body as { keyword?: string }).keyword)).toEqual([
    undefined,
    'new',
  ])
  expect(plaza.filteredRecommendedSkills.value).toEqual([])
  answers[1]!({ records: [{ slug: 'of-the-new' }], total: 60 })
  await settle()
  expect(plaza.filteredRecommendedSkills.value).toMatchObject([{ slug: 'of-the-new' }])

  // A further page that fails leaves everything as it was, and can be asked for again.
  vi.mocked(request.post).mockRejectedValueOnce(new Error('offline'))
  await plaza.loadMoreOfficialSkills()
  expect([
    plaza.officialSkillsFailed.value,
    plaza.officialSkillsHasMore.value,
    plaza.filteredRecommendedSkills.value.length,
  ]).toEqual([true, true, 1])
  void plaza.loadMoreOfficialSkills()
  expect(vi.mocked(request.post).mock.lastCall?.[1]).toMatchObject({ pageNum: 2 })
})

it('installs one skill at a time, and keeps the choice after a failure', async () => {
  const skills = open()
  skills.installRecommendedSkill({ slug: 'report', title: '周报' })
  Object.assign(skills.skillInstallScopeForm, { scope: 'agent', agentId: 'b' })
  host.skillsInstallPackage.mockResolvedValueOnce({ success: false, error: 'request failed: 500' })
  const first = skills.confirmSkillInstallTarget()
  expect(await skills.installRecommendedSkillGlobally(record)).toBe(false)
  await first
  expect([told, skills.showSkillInstallScopeDialog.value, skills.skillInstallScopeForm.agentId]).toEqual([
    ['已有技能正在安装，请稍后再试', '请求失败'],
    true,
    'b',
  ])

  host.skillsInstallPackage.mockResolvedValueOnce({
    success: true,
    scope: 'agent',
    agentId: 'b',
    ...installed({ scope: 'agent', agentId: 'b', version: '2.0' }),
  })
  await skills.confirmSkillInstallTarget()
  expect([told.at(-1), skills.showSkillInstallScopeDialog.value, skills.installingSkill.value]).toEqual([
    '已添加到小乙 的私有技能：周报',
    false,
    '',
  ])
  // Its address was not known: the catalogue told it.
  expect(host.skillsInstallPackage.mock.lastCall![0]).toMatchObject({
    packageUrl: record.packageUrl,
    scope: 'agent',
    agentId: 'b',
    force: true,
  })
  await skills.refreshOfficialSkills()
  expect(skills.filteredRecommendedSkills.value).toMatchObject([
    { installState: { label: '已私有安装' }, updateState: { hasUpdate: false } },
  ])
  useUserStore().availableRewardPoints = 0
  expect([await skills.installRecommendedSkillGlobally(record), told.at(-1)]).toEqual([
    false,
    '剩余积分不足，暂时无法安装技能',
  ])
})

it('offers the same new versions once, and replaces every older copy where it lies', async () => {
  host.skillsVersionIndex.mockResolvedValue({
    success: true,
    ...installed(
      {},
      { scope: 'agent', agentId: 'a', slug: 'my-report' },
      { scope: 'agent', agentId: 'b', version: '2.0' },
    ),
  })
  const skills = open()
  vi.mocked(openDialog).mockResolvedValueOnce(undefined)
  expect(await skills.promptInstalledSkillUpdates({ checkOptions: { bootstrap: true } })).toMatchObject([
    { updateKey: '7' },
  ])
  await settle()
  expect(await skills.promptInstalledSkillUpdates()).toEqual([])
  expect(await skills.promptInstalledSkillUpdates({ force: true })).toHaveLength(1)
  expect(openDialog).toHaveBeenCalledOnce()

  const [, { candidates, update }] = vi.mocked(openDialog).mock.lastCall as unknown as [
    unknown,
    { candidates: []; update(chosen: []): Promise<boolean> },
  ]
  host.skillsInstallPackage
    .mockResolvedValueOnce({ success: true })
    .mockResolvedValueOnce({ success: false, error: '下载中断' })
  expect(await update(candidates)).toBe(false)
  expect(host.skillsInstallPackage.mock.calls.map(([sent]) => sent)).toMatchObject([
    { slug: 'report', scope: 'global' },
    { slug: 'my-report', scope: 'agent', agentId: 'a' },
  ])
  host.skillsInstallPackage.mockResolvedValue({ success: true })
  expect([await update(candidates), told]).toEqual([true, ['技能更新失败，请稍后重试', '技能已更新']])
})

it('takes a private skill from some of its agents', async () => {
  const skills = open()
  const summary = (...ids: string[]) => ({
    slug: 'report',
    title: '周报',
    agents: ids.map((id) => ({ id, displayName: id })),
    agentIds: ids,
  })
  skills.openPrivateSkillUsageDialog(summary('a', 'b', 'c') as never)
  skills.privateSkillSelectedAgentIds.value = ['a', 'b']
  host.privateSkillRemove.mockResolvedValueOnce({
    success: true,
    removedAgentIds: ['a', 'b'],
    privateSkillSummaries: [summary('c')],
  })
  expect(await skills.removeSelectedPrivateSkillAgents()).toBe(true)
  expect([
    told,
    skills.activePrivateSkillUsage.value?.agentsUsing.length,
    skills.privateSkillSelectedAgentIds.value,
  ]).toEqual([['已从 2 个智能体中删除 report'], 1, []])
  host.privateSkillRemove.mockResolvedValueOnce({ success: true, removedAgentIds: ['c'], privateSkillSummaries: [] })
  skills.selectAllPrivateSkillAgents()
  await skills.removeSelectedPrivateSkillAgents()
  expect([host.privateSkillRemove.mock.lastCall![0], skills.showPrivateSkillUsageDialog.value]).toEqual([
    { slug: 'report', agentIds: ['c'] },
    false,
  ])
})

it('names every skill that a package brought, and those that were there', async () => {
  host.skillsInstallPackage.mockResolvedValueOnce({
    success: true,
    slug: 'a',
    title: '甲',
    others: [{ slug: 'b', alreadyInstalled: true }, ...['乙', '丙', '丁'].map((title) => ({ title }))],
  })
  expect(await open().installLocalSkillPackage('/four.zip')).toBe(true)
  expect(told).toEqual(['技能 b 已经存在，内容没有改动。要替换它，请先删除', '已导入技能：甲、乙、丙等 4 个'])
})
