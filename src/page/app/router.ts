import { createRouter, createWebHashHistory } from 'vue-router'
import type { RouteLocationNormalized, RouteLocationRaw, RouteRecordRaw, RouterHistory } from 'vue-router'
import { providePageRouter } from '../launcher/pageRouter.ts'
import { consumeDashboardEntryAllowance } from '../session/dashboardEntry.ts'
import { useUserStore } from '../session/user.ts'

declare module 'vue-router' {
  interface RouteMeta {
    title?: string
    /** The workbench keeps this screen alive while the user is on another one. */
    keepAlive?: boolean
    /** The workbench names this view by its route, so that a changed query does not rebuild it. */
    stableViewKey?: boolean
  }
}

/** A screen that is not there does not build: each is named by its file, and loaded when its route is first entered. */
const routes: RouteRecordRaw[] = [
  { path: '/', name: 'Login', component: () => import('../login/LoginScreen.vue'), meta: { title: 'quelvar — 登录' } },
  {
    path: '/setup',
    name: 'Setup',
    component: () => import('../setup/SetupScreen.vue'),
    meta: { title: 'quelvar — 环境部署中' },
  },
  {
    path: '/dashboard',
    redirect: '/dashboard/chat',
    component: () => import('../workbench/WorkbenchLayout.vue'),
    meta: { title: 'quelvar — 工作台' },
    children: [
      {
        path: 'chat',
        name: 'Chat',
        component: () => import('../chat/view/ChatView.vue'),
        meta: { title: 'quelvar — 聊天', keepAlive: true },
      },
      {
        path: 'scheduled-tasks',
        name: 'ScheduledTasks',
        component: () => import('../cron/ScheduledTasksView.vue'),
        meta: { title: 'quelvar — 定时任务', keepAlive: false },
      },
      {
        path: 'skills',
        name: 'Skills',
        component: () => import('../skills/SkillsView.vue'),
        meta: { title: 'quelvar — 技能', keepAlive: true },
      },
      {
        path: 'im',
        name: 'IM',
        component: () => import('../im/IMView.vue'),
        meta: { title: 'quelvar — 联系人', keepAlive: true },
      },
      {
        path: 'billing',
        name: 'Billing',
        component: () => import('../account/billing/Billing.vue'),
        meta: { title: 'quelvar — 买积分', keepAlive: true },
      },
      {
        path: 'creator-center',
        name: 'CreatorCenter',
        component: () => import('../creator/CreatorCenterView.vue'),
        meta: { title: 'quelvar — 创作者中心', keepAlive: true },
      },
      {
        path: 'market',
        name: 'Market',
        component: () => import('../apps/MarketView.vue'),
        meta: { title: 'quelvar — 智能体市场', keepAlive: false },
      },
      {
        path: 'market-new',
        name: 'MarketNew',
        component: () => import('../apps/hub/MarketHub.vue'),
        meta: { title: 'quelvar — 市场（新）', stableViewKey: true },
      },
      {
        path: 'market-new/search',
        name: 'MarketNewSearch',
        component: () => import('../cases/search/MarketSearch.vue'),
        meta: { title: 'quelvar — 搜索结果', stableViewKey: true },
      },
      {
        path: 'market-new/tasks',
        name: 'MarketNewTasks',
        component: () => import('../cases/requirements/RequirementSquare.vue'),
        meta: { title: 'quelvar — 任务广场' },
      },
    ],
  },
  // An address that no screen of this build has: of a later one, or mistyped in a notice.
  { path: '/:elsewhere(.*)*', name: 'Elsewhere', redirect: '/dashboard/chat' },
]

export function createPageRouter(history: RouterHistory) {
  const router = createRouter({ history, routes })
  router.beforeEach(guardNavigation)
  return router
}

/** In the hash, because the page is served from wherever the shell likes. */
export const router = providePageRouter(createPageRouter(createWebHashHistory()))

export const shouldEnforceConsoleGuard = (route: { path: string }): boolean => route.path.startsWith('/dashboard')

function guardNavigation(to: RouteLocationNormalized, from: RouteLocationNormalized): true | RouteLocationRaw {
  const user = useUserStore()
  if (user.invalidateSessionForAppUpdate()) return { name: 'Login', query: { reason: 'app-updated' }, replace: true }
  if (to.name === 'Login') return user.isLoggedIn ? '/setup' : true
  if (!user.isLoggedIn) return { name: 'Login' }
  if (to.name === 'Setup' || !shouldEnforceConsoleGuard(to)) return true
  // The workbench needs a running gateway, and setup is what makes sure of one.
  return shouldEnforceConsoleGuard(from) || consumeDashboardEntryAllowance() || '/setup'
}
