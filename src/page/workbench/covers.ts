/** What covers the workbench by itself: updates of the client, tutorials, the usage notice. Each waits for its turn. */
import { ref, type Ref } from 'vue'
import { useBenefits } from '../account/benefits/useBenefits.ts'
import { useVideoRewards } from '../account/rewards/flow.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import { openDialog, openDialogs } from '../look/openDialog.ts'
import { OVERLAY_PRIORITY, useOverlays } from '../look/overlays.ts'
import { resolveAccountId } from '../session/accountId.ts'
import type { Onboarding, PointsDisplay } from '../session/slices.ts'
import { markUsageNoticeEligible } from '../session/usageNotice.ts'
import { useUserStore } from '../session/user.ts'
import { useWorkbenchUpdates } from '../updates/optionalUpdate.ts'
import { clientUpdateSlice } from '../updates/slices.ts'
import { createClientUpdate, useUpdateEntry } from '../updates/updateEntry.ts'
import type { useClientPoll } from './clientPoll.ts'
import { useUsageNotice } from './usageNotice.ts'

export interface CoversNeeds {
  clientPlatform: Ref<'windows' | 'mac' | ''>
  poll: ReturnType<typeof useClientPoll>
  /** The workbench stands, and nobody is led through anything. */
  isStarted(): boolean
  points: PointsDisplay
  onboarding: Onboarding
}

export function lendCovers({ clientPlatform, poll, isStarted, points, onboarding }: CoversNeeds) {
  const user = useUserStore()
  const updates = useWorkbenchUpdates({
    platform: clientPlatform, localize: localizeRuntimeMessage,
    isReady: () => poll.clientVersionCheckResolved.value && isStarted(),
    takeTurn: (open, isStillWanted) => overlays.show(OVERLAY_PRIORITY.update, open, { isStillWanted }),
  })
  poll.afterEach(() => updates.usesMacAutoUpdate.value || updates.restoreDownloadedUpdateState())
  const isBenefitCenterOpen = ref(false)
  // Nobody is taken away from a form or a payment code.
  const overlays = useOverlays(() => isStarted() && !updates.forceUpdateRequired.value && !isBenefitCenterOpen.value && openDialogs.length === 0)
  const rewards = useVideoRewards({
    overlays, points,
    async afterNewUserVideo(end) {
      markUsageNoticeEligible(resolveAccountId(user))
      await benefits.guideToBenefits(end)
    },
  })
  poll.afterEach(() => void rewards.catchUp())
  const benefits = useBenefits({ isOpen: isBenefitCenterOpen, points, onboarding, playTutorial: rewards.openVideoRewardTask })
  useUsageNotice(overlays, (accept) => openDialog(() => import('../agents/first-run/UsageNoticeDialog.vue'), { accept }))
  const updateEntry = useUpdateEntry(updates)
  clientUpdateSlice.lend(createClientUpdate(updates, updateEntry))
  return { benefits, overlays, rewards, updateEntry, updates }
}
