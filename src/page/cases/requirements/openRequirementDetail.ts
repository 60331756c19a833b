import { openDialog } from '../../look/openDialog.ts'
import type { DemandId, Requirement } from './records.ts'

/** Shows a requirement in full over whatever is on the screen: one of a list, or no more than its id. */
export const openRequirementDetail = (requirement: Requirement | { demandId: DemandId | undefined }, signal?: AbortSignal): void =>
  void openDialog(() => import('./RequirementDetailDrawer.vue'), { requirement }, signal)
