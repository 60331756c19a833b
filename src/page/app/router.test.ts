import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createMemoryHistory } from 'vue-router'
import { createPageRouter } from './router.ts'
import { DASHBOARD_ENTRY_KEY } from '../session/dashboardEntry.ts'
import { useUserStore } from '../session/user.ts'

const screen = vi.hoisted(() => () => ({ default: { render: () => null } }))
vi.mock('../login/LoginScreen.vue', screen)
vi.mock('../setup/SetupScreen.vue', screen)
vi.mock('../chat/view/ChatView.vue', screen)
vi.mock('../workbench/WorkbenchLayout.vue', screen)

beforeEach(() => {
  sessionStorage.clear()
  setActivePinia(createPinia())
})

it.each([
  // token  allowance  way                                      ends at
  ['', '', ['/dashboard/chat'], '/'],
  ['', '', ['/setup'], '/'],
  ['t', '', ['/'], '/setup'],
  ['t', '', ['/dashboard/chat'], '/setup'],
  ['t', 'true', ['/setup', '/dashboard/chat'], '/setup'],
  ['t', '1', ['/setup', '/dashboard'], '/dashboard/chat'],
  ['t', '1', ['/setup', '/dashboard', '/dashboard/nowhere'], '/dashboard/chat'],
  ['t', '1', ['/setup', '/dashboard', '/nowhere'], '/dashboard/chat'],
  ['t', '1', ['/dashboard', '/setup', '/dashboard'], '/setup'], // the allowance is for one entry
])('token "%s", allowance "%s": %o ends at %s', async (token, allowance, way, end) => {
  useUserStore().token = token
  sessionStorage.setItem(DASHBOARD_ENTRY_KEY, allowance)
  const router = createPageRouter(createMemoryHistory())
  for (const path of way) await router.push(path)
  expect(router.currentRoute.value.fullPath).toBe(end)
})

it.each(['/', '/setup'])('signs out after a client update and says so, once, at %s', async (start) => {
  useUserStore().$patch({ token: 't', appVersion: '0.9' })
  const router = createPageRouter(createMemoryHistory())
  await router.push(start)
  expect(router.currentRoute.value.fullPath).toBe('/?reason=app-updated')
  await router.push('/')
  expect(router.currentRoute.value.fullPath).toBe('/')
})
