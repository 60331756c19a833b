import type { UnknownRecord } from '#shared/values.ts'
import { openDialog } from '../look/openDialog.ts'

/** Shows an agent of the market over whatever is on the screen: an item of any of its lists, or no more than `{ id: marketAgentId }`. */
export const openAgentDetail = (source: UnknownRecord, signal?: AbortSignal): void =>
  void openDialog(() => import('./detail/AgentDetailDrawer.vue'), { source }, signal)
