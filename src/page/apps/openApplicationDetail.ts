import { openDialog } from '../look/openDialog.ts'
import type { ApplicationRecord } from './definitions.ts'
import type { ApplicationDetail } from './records.ts'

/** Shows an application of the market over whatever is on the screen: an entry of any list, or no more than `{ id }`. A list can follow what changes. */
export const openApplicationDetail = (
  source: ApplicationRecord,
  onChange?: (application: ApplicationDetail) => void,
): void => void openDialog(() => import('./detail/ApplicationDrawer.vue'), { source, ...(onChange && { onChange }) })
