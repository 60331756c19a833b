import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { openCaseDetail } from '../../cases/openCase.ts'
import Iconfont from '../../look/Iconfont.vue'
import { toast } from '../../look/toast.ts'
import { request } from '../../service/request.ts'
import { normalizePrimaryTab, omitCaseDetailQuery, readLinkedCase } from './hub.ts'
import MarketHub from './MarketHub.vue'

vi.mock('../../cases/openCase.ts')
enableAutoUnmount(afterEach)

let asked: string[]
/** What the service holds back until the test lets it go. */
const held = new Map<string, PromiseWithResolvers<void>>()
const LISTS: Record<string, string> = {
  '/agent-market/list': 'agents',
  '/app/market/list': 'applications',
  '/demand-market/list': 'demands',
  '/market-case/list': 'cases',
  '/market/ranking': 'ranking',
}
beforeEach(() => {
  asked = []
  held.clear()
  for (const name of ['IntersectionObserver', 'ResizeObserver'])
    vi.stubGlobal(
      name,
      class {
        observe() {}
        unobserve() {}
        disconnect() {}
      },
    )
  vi.spyOn(request, 'get').mockImplementation(async (path, { params = {} } = {}) => {
    const { pageNum, pageSize: _size, limit: _limit, sortType: _sort, ...filters } = params
    const wanted = Object.fromEntries(Object.entries(filters).filter(([, value]) => value !== undefined))
    if (LISTS[path]) asked.push(`${LISTS[path]} ${pageNum ?? ''} ${JSON.stringify(wanted)}`)
    const [, caseId] = /^\/market-case\/(c\d)$/.exec(path) ?? []
    if (caseId) {
      await held.get(caseId)?.promise
      return { code: 200, data: caseId === 'c9' ? null : { id: caseId, title: caseId } }
    }
    if (path.endsWith('category/list'))
      return { code: 200, data: [{ id: 7, categoryName: '办公', code: 'office', name: '办公' }] }
    return { code: 200, data: { records: [{ id: `${path} ${pageNum}` }], pageNum, total: 30, totalPages: 3 } }
  })
})

async function open(address: string) {
  const screen = { render: () => null }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/market', name: 'MarketNew', component: screen },
      { path: '/chat', name: 'Chat', component: screen },
    ],
  })
  await router.push(address)
  const view = mount(MarketHub, { global: { plugins: [createPinia(), router], components: { Iconfont } } })
  await flushPromises()
  return {
    router,
    view,
    press: async (name: string) => {
      await view
        .findAll('button')
        .find((button) => button.text() === name)!
        .trigger('click')
      await flushPromises()
    },
    search: async (words: string) => {
      await view.find('form input').setValue(words)
      await view.find('form').trigger('submit')
      await flushPromises()
    },
    placeholder: () => view.find('form input').attributes('placeholder'),
  }
}

it('opens the part that the address names, and keeps what else the address says', async () => {
  const { router, press, placeholder } = await open('/market?tab=ranking&from=chat')
  expect([asked, placeholder()]).toEqual([['ranking  {}'], '搜索案例...'])
  await press('应用市场')
  expect([asked[1], placeholder(), router.currentRoute.value.fullPath]).toEqual([
    'applications 1 {}',
    '搜索应用...',
    '/market?tab=applications&from=chat',
  ])
  await press('排行榜')
  expect(placeholder()).toBe('搜索应用...')
  // A link without a part leads to the assistants, and leaving the market to none.
  await router.push('/market')
  await flushPromises()
  await router.push('/chat')
  await flushPromises()
  expect(asked.slice(2)).toEqual(['ranking  {}', 'agents 1 {}'])
})

it('searches where the field says, once, and narrows with the words that stand there', async () => {
  const { view, press, search } = await open('/market')
  await search('周报')
  await search('周报')
  await press('办公')
  await view.find('form input').setValue('日报')
  await press('办公')
  await press('全部')
  expect(asked).toEqual([
    'agents 1 {}',
    'agents 1 {"keyword":"周报"}',
    'agents 1 {"keyword":"周报"}',
    'agents 1 {"keyword":"周报","categoryId":"7"}',
    'agents 1 {"keyword":"日报"}',
  ])
  // Another part begins with these words, but not the requirements: they are searched when somebody asks for them.
  await press('案例展示')
  await press('需求广场')
  await search('海报')
  expect(asked.slice(5)).toEqual(['cases 1 {"keyword":"日报"}', 'demands 1 {}', 'demands 1 {"keyword":"海报"}'])
})

it('shows the case of the newest link alone, and takes it out of the address', async () => {
  held.set('c1', Promise.withResolvers())
  const { router } = await open('/market?tab=discover&caseId=c1')
  await router.push('/market?tab=discover&caseId=c2&case_id=c3')
  await flushPromises()
  held.get('c1')!.resolve()
  await flushPromises()
  expect([vi.mocked(openCaseDetail).mock.calls.map(([item]) => item), router.currentRoute.value.fullPath]).toEqual([
    [{ id: 'c2', title: 'c2' }],
    '/market?tab=discover',
  ])

  const said = vi.spyOn(toast, 'error').mockReturnValue()
  await router.push('/market?tab=discover&caseId=c9')
  await flushPromises()
  expect([said.mock.calls, router.currentRoute.value.query]).toEqual([
    [['案例不存在']],
    { tab: 'discover', caseId: 'c9' },
  ])
})

it.each([
  [{ caseId: ' 5 ', market_case_id: '6' }, '5'],
  [{ caseId: '', case_id: '6' }, ''],
  [{ market_case_id: ['7', '8'] }, '7'],
  [{ tab: 'discover' }, ''],
])('reads the case of %j', (query, expected) => {
  expect([readLinkedCase(query), Object.keys(omitCaseDetailQuery({ ...query, from: 'x' }))]).toEqual([
    expected,
    'tab' in query ? ['tab', 'from'] : ['from'],
  ])
})

it.each([
  [undefined, 'agents'],
  ['', 'agents'],
  ['nowhere', 'agents'],
  [' demands ', 'demands'],
  [['discover'], 'discover'],
])('takes the part %j for %s', (value, expected) => {
  expect(normalizePrimaryTab(value)).toBe(expected)
})
