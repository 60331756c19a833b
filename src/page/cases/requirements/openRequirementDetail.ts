import { openDialog } from '../../look/openDialog.ts'
import { toast } from '../../look/toast.ts'
import type { ServiceId, Requirement } from './records.ts'

/** Shows a requirement in full over whatever is on the screen: one of a list, or no more than its id. */
export function openRequirementDetail(
  requirement: Requirement | { demandId: ServiceId | undefined },
  signal?: AbortSignal,
): void {
  if (requirement.demandId === undefined) toast.warning('需求 ID 无效')
  else void openDialog(() => import('./RequirementDetailDrawer.vue'), { requirement }, signal)
}
