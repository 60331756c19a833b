import { watch } from 'vue'
import { useDialogFlag } from '../look/dialogFlag.ts'
import { useApplicationWorkspaceStore } from './workspaceStore.ts'

/** Draws the question whether an application may know its user, whoever wants to open it. */
export function useApplicationAuthorization(): void {
  const workspace = useApplicationWorkspaceStore()
  const isShown = useDialogFlag(() => import('./ApplicationAuthorizationDialog.vue'))
  watch(
    () => workspace.authorizationVisible,
    (isAsked) => {
      isShown.value = isAsked
    },
  )
  // It can also go by itself, or never have come.
  watch(isShown, (isThere) => {
    if (!isThere) workspace.cancelAuthorization()
  })
}
