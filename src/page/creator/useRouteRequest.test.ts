import { flushPromises, mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { useRouteRequest } from './useRouteRequest.ts'

it('does what an address asks for once it can, each request once, and leaves the rest of the address', async () => {
  const screen = { render: () => h('p') }
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/creator', name: 'CreatorCenter', component: screen },
      { path: '/chat', component: screen },
    ],
  })
  const isReady = ref(false)
  const done: unknown[] = []
  await router.push('/creator?agentId=writer&tab=x')
  mount(
    defineComponent({
      setup() {
        useRouteRequest(
          ['agentId'],
          ({ agentId }) => done.push(agentId),
          () => isReady.value,
        )
        return () => null
      },
    }),
    { global: { plugins: [router] } },
  )
  await flushPromises()
  expect(done).toEqual([])
  isReady.value = true
  await flushPromises()
  expect([done, router.currentRoute.value.fullPath]).toEqual([['writer'], '/creator?tab=x'])

  await router.push('/chat?agentId=other')
  await router.push('/creator?agentId=writer')
  await flushPromises()
  expect([done, router.currentRoute.value.fullPath]).toEqual([['writer', 'writer'], '/creator'])
})
