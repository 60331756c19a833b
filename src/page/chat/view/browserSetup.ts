import { onScopeDispose, watch } from 'vue'
import { useBrowserStore } from '../../agents/browserStore.ts'
import { openDialog } from '../../look/openDialog.ts'

/** Tells the browser store which conversation is in view, and draws its guide whenever the store wants it seen. */
export function useBrowserSetup(context: { agentId: () => string; sessionKey: () => string }): void {
  const browser = useBrowserStore()
  watch([context.agentId, context.sessionKey], ([agentId, sessionKey]) => browser.setActiveContext(agentId, sessionKey), { immediate: true })
  onScopeDispose(() => browser.setActiveContext())

  let isDrawn = false
  watch(() => browser.setupOpen, async (isOpen) => {
    if (!isOpen || isDrawn) return
    isDrawn = true
    await openDialog(() => import('./BrowserSetupDialog.vue'), {})
    isDrawn = false
    browser.setupOpen = false
  }, { immediate: true })
}
