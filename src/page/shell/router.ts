import { createRouter, createWebHashHistory, RouterView } from 'vue-router'
import type { Component } from 'vue'
import type { RouteLocationNormalized, RouteLocationRaw, RouteRecordRaw, RouterHistory } from 'vue-router'
import { useUserStore } from './stores/user.ts'

declare module 'vue-router' {
  interface RouteMeta {
    title?: string
    /** The workbench keeps this screen alive while the user is on another one. */
    keepAlive?: boolean
    /** The workbench names this view by its route, so that a changed query does not rebuild it. */
    stableViewKey?: boolean
  }
}

/** Left by setup in page session storage: the workbench may be entered once. */
export const DASHBOARD_ENTRY_KEY = 'quelvar:allow-dashboard-entry-once'

/** Every screen of the workbench is one file, loaded when its route is first entered. */
const screens = import.meta.glob<Component>('../*/*Screen.vue', { import: 'default' })
const screen = (file: string) => screens[`../${file}`] ?? (() => import('./UnbuiltScreen.vue'))

const routes: RouteRecordRaw[] = [
  { path: '/', name: 'Login', component: () => import('./login/LoginScreen.vue'), meta: { title: 'quelvar — 登录' } },
  { path: '/setup', name: 'Setup', component: () => import('../setup/SetupScreen.vue'), meta: { title: 'quelvar — 环境部署中' } },
  {
    path: '/dashboard',
    redirect: '/dashboard/chat',
    component: screens['../workbench/WorkbenchScreen.vue'] ?? RouterView,
    meta: { title: 'quelvar — 工作台' },
    children: [
      { path: 'chat', name: 'Chat', component: screen('chat/ChatScreen.vue'), meta: { title: 'quelvar — 聊天', keepAlive: true } },
      { path: 'im', name: 'IM', component: screen('im/ImScreen.vue'), meta: { title: 'quelvar — 联系人', keepAlive: true } },
      { path: 'skills', name: 'Skills', component: screen('skills/SkillsScreen.vue'), meta: { title: 'quelvar — 技能', keepAlive: true } },
      { path: 'market', name: 'Market', component: screen('market/AgentMarketScreen.vue'), meta: { title: 'quelvar — 智能体市场', keepAlive: false } },
      { path: 'market-new', name: 'MarketNew', component: screen('market/MarketHubScreen.vue'), meta: { title: 'quelvar — 市场（新）', keepAlive: false, stableViewKey: true } },
      { path: 'market-new/tasks', name: 'MarketNewTasks', component: screen('cases/TaskSquareScreen.vue'), meta: { title: 'quelvar — 任务广场', keepAlive: false } },
      { path: 'market-new/search', name: 'MarketNewSearch', component: screen('cases/SearchScreen.vue'), meta: { title: 'quelvar — 搜索结果', keepAlive: false } },
      { path: 'creator-center', name: 'CreatorCenter', component: screen('creator/CreatorScreen.vue'), meta: { title: 'quelvar — 创作者中心', keepAlive: true } },
      { path: 'scheduled-tasks', name: 'ScheduledTasks', component: screen('cron/ScheduledTasksScreen.vue'), meta: { title: 'quelvar — 定时任务', keepAlive: false } },
      { path: 'billing', name: 'Billing', component: screen('account/BillingScreen.vue'), meta: { title: 'quelvar — 买积分', keepAlive: true } },
    ],
  },
]

export function createPageRouter(history: RouterHistory) {
  const router = createRouter({ history, routes })
  router.beforeEach(guardNavigation)
  return router
}

/** In the hash, because the page is served from wherever the shell likes. */
export const router = createPageRouter(createWebHashHistory())

export const shouldEnforceConsoleGuard = (route: { path: string }): boolean => route.path.startsWith('/dashboard')

function guardNavigation(to: RouteLocationNormalized, from: RouteLocationNormalized): true | RouteLocationRaw {
  const user = useUserStore()
  if (user.invalidateSessionForAppUpdate()) return to.name === 'Login' || { name: 'Login', query: { reason: 'app-updated' } }
  if (to.name === 'Login') return user.isLoggedIn ? '/setup' : true
  if (!user.isLoggedIn) return { name: 'Login' }
  if (to.name === 'Setup' || !shouldEnforceConsoleGuard(to)) return true
  // The workbench needs a running gateway, and setup is what makes sure of one.
  return shouldEnforceConsoleGuard(from) || consumeDashboardEntryAllowance() || '/setup'
}

/** True at most once for each allowance. */
export function consumeDashboardEntryAllowance(): boolean {
  try {
    if (sessionStorage.getItem(DASHBOARD_ENTRY_KEY) !== '1') return false
    sessionStorage.removeItem(DASHBOARD_ENTRY_KEY)
    return true
  } catch {
    return false
  }
}
