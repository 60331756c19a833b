import { defineStore } from 'pinia'
import { computed, reactive, ref, toRefs } from 'vue'
import { onSignOut } from '../session/signOutResets.ts'
import { resolveApplicationId } from './definitions.ts'
import type { ApplicationRecord } from './definitions.ts'

const createWorkspace = () => ({
  activeApplication: null as ApplicationRecord | null,
  /** The address at which the open application runs. */
  launchUrl: '',
  minimized: false,
  /** Waits for its subscription or authorization. */
  pendingApplication: null as ApplicationRecord | null,
  authorizationVisible: false,
  preparing: false,
  authorizing: false,
})

/** The one outside application that is open in the workbench. */
export const useApplicationWorkspaceStore = defineStore('application-workspace', () => {
  const workspace = reactive(createWorkspace())
  /** Lists of applications load again when it changes. */
  const subscriptionRevision = ref(0)
  const lastSubscribedAppId = ref('')
  /** An action that finds it changed was overtaken by a close, and drops its result. */
  const operationRevision = ref(0)

  const isOpen = computed(() => workspace.activeApplication !== null && workspace.launchUrl !== '')
  const activeApplicationId = computed(() => (workspace.activeApplication ? resolveApplicationId(workspace.activeApplication) : ''))

  function cancelAuthorization(): void {
    if (workspace.authorizing) return
    workspace.authorizationVisible = false
    workspace.pendingApplication = null
  }
  function markSubscriptionsChanged(ids: unknown): void {
    lastSubscribedAppId.value = [ids].flat().map((id) => String(id ?? '').trim()).find(Boolean) ?? ''
    subscriptionRevision.value += 1
  }
  function minimize(): void {
    if (isOpen.value) workspace.minimized = true
  }
  function restore(): void {
    if (isOpen.value) workspace.minimized = false
  }
  function close(): void {
    operationRevision.value += 1
    Object.assign(workspace, createWorkspace())
  }
  function resetSession(): void {
    close()
    subscriptionRevision.value = 0
    lastSubscribedAppId.value = ''
  }
  // At once: an application that is being opened must not outlive the session that may use it.
  onSignOut(resetSession)

  return {
    ...toRefs(workspace), subscriptionRevision, lastSubscribedAppId, operationRevision, isOpen, activeApplicationId,
    cancelAuthorization, markSubscriptionsChanged, minimize, restore, close, resetSession,
  }
})
