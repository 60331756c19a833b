import { computed } from 'vue'
import { useRoute, useRouter, type LocationQuery } from 'vue-router'
import { readText } from '#shared/values.ts'

/** The chat shows conversations, or the user's applications in their place. Its address says which, so that links and the way back lead there. */
export type WorkspaceMode = 'assistants' | 'applications'

export const resolveWorkspaceMode = (query: LocationQuery): WorkspaceMode =>
  readText(query.workspace) === 'applications' ? 'applications' : 'assistants'

export function useWorkspaceMode() {
  const [route, router] = [useRoute(), useRouter()]
  const workspaceMode = computed(() => resolveWorkspaceMode(route.query))
  const applicationId = computed(() =>
    workspaceMode.value === 'applications' ? readText(route.query.applicationId) : '',
  )

  /** What else the address says stays. Nobody waits for a navigation that another one overtakes. */
  const replace = (change: Record<string, string | undefined>) =>
    void router.replace({ name: 'Chat', query: { ...route.query, ...change } }).catch(() => undefined)
  function changeWorkspaceMode(wanted: WorkspaceMode): void {
    if (wanted !== workspaceMode.value)
      replace(wanted === 'applications' ? { workspace: wanted } : { workspace: undefined, applicationId: undefined })
  }
  /** A late answer must not lead back to where the user has left. */
  function selectApplication(id: string | undefined): void {
    if (workspaceMode.value === 'applications' && id !== (applicationId.value || undefined))
      replace({ applicationId: id })
  }
  return { workspaceMode, applicationId, changeWorkspaceMode, selectApplication }
}
