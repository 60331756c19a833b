import { onScopeDispose, watch } from 'vue'
import { useBrowserStore } from '../../agents/browserStore.ts'
import { useDialogFlag } from '../../look/dialogFlag.ts'

/** Tells the browser store which conversation is in view, and draws its guide whenever the store wants it seen. */
export function useBrowserSetup(context: { agentId: () => string; sessionKey: () => string }): void {
  const browser = useBrowserStore()
  watch(
    [context.agentId, context.sessionKey],
    ([agentId, sessionKey]) => browser.setActiveContext(agentId, sessionKey),
    { immediate: true },
  )
  onScopeDispose(() => browser.setActiveContext())

  const isShown = useDialogFlag(() => import('./BrowserSetupDialog.vue'))
  watch(
    () => browser.setupOpen,
    (isOpen) => {
      isShown.value = isOpen
    },
    { immediate: true },
  )
  watch(isShown, (isThere) => {
    if (!isThere) browser.setupOpen = false
  })
}
