import { openDialog } from '../../look/openDialog.ts'
import type { Requirement } from './records.ts'

/** The form in which a requirement is published, or the given one changed. Lists of them learn of it by `followRequirements`. True when it was sent. */
export const openRequirementForm = async (
  options: { requirement?: Requirement; variant?: 'bounty' | 'default' } = {},
  signal?: AbortSignal,
): Promise<boolean> => (await openDialog(() => import('./RequirementFormDialog.vue'), options, signal)) === true
