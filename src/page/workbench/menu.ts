import type { RouteLocationNormalizedLoaded } from 'vue-router'

/** A place in the spine. It is shown once its screen has a route. */
export interface MenuEntry {
  key: string
  label: string
  icon: string
  route: string
  anchor?: string
}

export const MENU: readonly MenuEntry[] = [
  { key: 'chat', label: 'AI助手', icon: 'chat', route: 'Chat', anchor: 'nav-chat' },
  { key: 'market-new', label: '市场', icon: 'market', route: 'MarketNew', anchor: 'nav-market' },
  { key: 'im', label: '联系人', icon: 'contacts', route: 'IM' },
  { key: 'scheduled-tasks', label: '定时任务', icon: 'calendar', route: 'ScheduledTasks' },
  { key: 'skills', label: '技能', icon: 'skill', route: 'Skills', anchor: 'nav-skills' },
  { key: 'billing', label: '买积分', icon: 'wallet', route: 'Billing' },
]

/** Routes that belong to a place without being its entry. The creator centre belongs to none. */
const FURTHER_PLACES: Record<string, string> = {
  Market: 'market',
  MarketNewTasks: 'market-new',
  MarketNewSearch: 'market-new',
  CreatorCenter: '',
}

export const resolveActiveMenuFromRouteName = (name: unknown): string =>
  MENU.find(({ route }) => route === name)?.key ?? FURTHER_PLACES[String(name)] ?? 'chat'

const FURTHER_KEYS: Record<string, string> = { market: 'Market', 'creator-center': 'CreatorCenter' }

/** Where a menu key leads, also one without a place of its own. */
export const resolveMenuRoute = (key: string): string =>
  MENU.find((entry) => entry.key === key)?.route ?? FURTHER_KEYS[key] ?? 'Chat'

/** A screen that is not kept alive is built anew whenever this changes. */
export const resolveRouteViewKey = ({ meta, name, fullPath, path }: RouteLocationNormalizedLoaded): string =>
  meta.stableViewKey ? String(name ?? path) : fullPath || path
