import type { MarketViews } from '../account/personal/marketViews.ts'
import { openDialog } from '../look/openDialog.ts'
import { openAgentDetail } from '../market/openAgentDetail.ts'
import type { AccountEntries } from '../session/slices.ts'

/** What the market shows over the personal centre, as soon as it can. */
const MARKET_VIEWS: MarketViews = {
  openAgent: (agent) => openAgentDetail(agent),
}

/** What the account's own area opens over any screen, a line for each. The spine shows a way to every one of them. */
export const createAccountEntries = ({ openInviteGiftDialog }: Pick<AccountEntries, 'openInviteGiftDialog'>): AccountEntries => ({
  openInviteGiftDialog,
  openPersonalCenter: () => void openDialog(() => import('../account/personal/PersonalCenterDialog.vue'), MARKET_VIEWS),
  openPointsDetailDialog: () => void openDialog(() => import('../account/PointsDetailDialog.vue'), {}),
})
