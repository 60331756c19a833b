import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { defineComponent } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { normalizeApplicationDetail } from '../../../apps/records.ts'
import { useApplicationWorkspaceStore } from '../../../apps/workspaceStore.ts'
import { useWorkspaceMode } from '../workspaceMode.ts'
import { useSubscribedApplications } from './useSubscribedApplications.ts'

const NAMES: Record<number, string> = { 1: '白板', 2: '日记', 3: '时钟' }
const asked = vi.fn()
beforeEach(() => {
  asked.mockClear()
  vi.stubGlobal('fetch', async (address: string) => {
    const { pathname, searchParams } = new URL(address, 'http://service')
    if (!pathname.endsWith('/list')) return Response.json({ code: 500 })
    asked(searchParams.get('keyword'))
    const records = [1, 2]
      .filter((id) => NAMES[id]!.includes(searchParams.get('keyword') ?? ''))
      .map((appId) => ({ appId, name: NAMES[appId], subscribed: true }))
    return Response.json({ code: 200, data: { records, total: 3, totalPages: 1 } })
  })
})

async function enter(address: string) {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/chat', name: 'Chat', component: {} },
      { path: '/skills', component: {} },
    ],
  })
  await router.push(address)
  let column!: ReturnType<typeof useSubscribedApplications> & ReturnType<typeof useWorkspaceMode>
  mount(
    defineComponent(() => {
      const mode = useWorkspaceMode()
      column = {
        ...mode,
        ...useSubscribedApplications({
          applicationId: () => mode.applicationId.value,
          selectApplication: mode.selectApplication,
        }),
      }
      return () => null
    }),
    { global: { plugins: [createPinia(), router] } },
  )
  await vi.waitFor(() => expect(column.list.isLoading).toBe(false))
  await flushPromises()
  const ids = () => column.applications.value.map(({ appId }) => appId).join('')
  return { router, column, ids, query: () => router.currentRoute.value.query }
}

it('shows the application that the address names, also one of a later page, and lists it once it is known to be subscribed', async () => {
  const { column, ids, query } = await enter('/chat?workspace=applications&applicationId=3&from=x')
  expect([ids(), column.selected.value]).toEqual(['12', { id: '3', appId: '3' }])
  column.shown.value = normalizeApplicationDetail({ id: 3, name: '时钟', subscribed: true })
  expect([ids(), column.selected.value]).toEqual(['312', expect.objectContaining({ name: '时钟' })])
  column.shown.value = normalizeApplicationDetail({ id: 2, subscribed: false })
  expect(ids()).toBe('1')
  column.changeWorkspaceMode('assistants')
  await flushPromises()
  expect(query()).toEqual({ from: 'x' })
})

it('chooses the first when nobody is named, goes along with a search, and asks once for what is typed', async () => {
  const { column, ids, query } = await enter('/chat?workspace=applications')
  expect(query().applicationId).toBe('1')
  useApplicationWorkspaceStore().$patch({
    activeApplication: normalizeApplicationDetail({ id: 3, subscribed: true }),
    launchUrl: 'https://a.example',
  } as never)
  expect(ids()).toBe('312')
  asked.mockClear()
  for (const text of ['日', '日记', ' 日记 ']) {
    column.keyword.value = text
    await flushPromises()
  }
  await vi.waitFor(() => expect(ids()).toBe('2'))
  await vi.waitFor(() => expect(query().applicationId).toBe('2'))
  expect(asked.mock.calls).toEqual([['日记']])
})

it('leaves a user alone who has gone elsewhere', async () => {
  const { router, column } = await enter('/chat?workspace=applications')
  await router.push('/skills')
  column.selectApplication('2')
  await flushPromises()
  expect([router.currentRoute.value.path, column.workspaceMode.value]).toEqual(['/skills', 'assistants'])
})
