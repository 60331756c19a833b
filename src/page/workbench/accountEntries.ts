import { openDialog } from '../look/openDialog.ts'
import type { AccountEntries } from '../session/slices.ts'

/** What the account's own area opens over any screen, a line for each. The spine shows a way to every one of them. */
export const createAccountEntries = ({
  openInviteGiftDialog,
}: Pick<AccountEntries, 'openInviteGiftDialog'>): AccountEntries => ({
  openInviteGiftDialog,
  openPersonalCenter: () => void openDialog(() => import('../account/personal/PersonalCenterDialog.vue'), {}),
  openPointsDetailDialog: () => void openDialog(() => import('../account/PointsDetailDialog.vue'), {}),
})
