import type { UnknownRecord } from '#shared/values.ts'
import { openDialog } from '../../look/openDialog.ts'

/** Shows who a creator is and what else they made. An agent that the user picks there is handed to `showAgent` as the market's list tells it. */
export async function openCreatorProfile(
  creatorId: string,
  showAgent: (item: UnknownRecord) => unknown,
): Promise<void> {
  const item = await openDialog(() => import('./CreatorProfileDrawer.vue'), { creatorId })
  if (item) showAgent(item)
}
