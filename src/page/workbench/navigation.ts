import { computed, ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { useApplicationWorkspaceStore } from '../apps/workspaceStore.ts'
import { resolveWorkspaceMode } from '../chat/view/workspaceMode.ts'
import { toast } from '../look/toast.ts'
import type { Navigation } from '../session/slices.ts'
import { resolveActiveMenuFromRouteName, resolveMenuRoute } from './menu.ts'

export interface Places extends Pick<
  Navigation,
  'activeMenu' | 'chatMenuReselectSignal' | 'isPlaceCovered' | 'openMenu' | 'onMenuChosen'
> {
  /** False also when applications stand in its place, or over it. */
  isConversationOpen(): boolean
  openConversation(): Promise<void>
}

/** Which place of the workbench is open. The route has the last word. */
export function useNavigation(): Places {
  const route = useRoute()
  const router = useRouter()
  const applications = useApplicationWorkspaceStore()
  const activeMenu = ref(resolveActiveMenuFromRouteName(route.name))
  const chatMenuReselectSignal = ref(0)
  const chosen = new Set<(key: string) => void>()
  const followRoute = () => {
    activeMenu.value = resolveActiveMenuFromRouteName(route.name)
  }
  watch(
    () => route.name,
    () => {
      followRoute()
      // Notices and purchases lead elsewhere, too: an application must not hide where.
      applications.minimize()
    },
  )

  const isPlaceCovered = computed(() => applications.isOpen && !applications.minimized)
  const isConversationOpen = () =>
    activeMenu.value === 'chat' && resolveWorkspaceMode(route.query) === 'assistants' && !isPlaceCovered.value
  const places: Places = {
    activeMenu,
    chatMenuReselectSignal,
    isPlaceCovered,
    isConversationOpen,
    async openConversation() {
      applications.minimize()
      if (activeMenu.value !== 'chat') await places.openMenu('chat')
      else if (!isConversationOpen()) await router.push({ name: 'Chat' })
    },
    async openMenu(key) {
      applications.minimize()
      if (key === 'chat') chatMenuReselectSignal.value++
      if (key !== activeMenu.value) {
        // Before the screen's code is there: a click must show at once.
        activeMenu.value = key
        await router.push({ name: resolveMenuRoute(key) }).catch(() => toast.error('界面加载失败，请重试'))
        followRoute()
        if (activeMenu.value !== key) return
      }
      for (const step of chosen) step(key)
    },
    onMenuChosen(step) {
      chosen.add(step)
      return () => {
        chosen.delete(step)
      }
    },
  }
  return places
}
