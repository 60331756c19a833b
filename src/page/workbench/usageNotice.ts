import { computed, ref, watch } from 'vue'
import { useVideoRewardStore } from '../account/rewards/store.ts'
import { OVERLAY_PRIORITY, type Overlays } from '../look/overlays.ts'
import { toast } from '../look/toast.ts'
import { resolveAccountId } from '../session/accountId.ts'
import { acceptUsageNotice, isUsageNoticeRequired, USAGE_NOTICE_CONTENT_VERSION } from '../session/usageNotice.ts'
import { useUserStore } from '../session/user.ts'

const USAGE_NOTICE_SHOW_DELAY_MS = 180

/** True when the acceptance is kept, so that the dialog may go. */
export type AcceptNotice = (contentVersion: number) => boolean

/** Everybody accepts the current notice once on this machine, after the new user's video if there is one. */
export function useUsageNotice(overlays: Overlays, openNotice: (accept: AcceptNotice) => Promise<unknown>): void {
  const user = useUserStore()
  const rewards = useVideoRewardStore()
  const acceptances = ref(0)
  const isRequired = computed(() => acceptances.value >= 0 && isUsageNoticeRequired(resolveAccountId(user)))
  let isPlanned = false

  const accept: AcceptNotice = (contentVersion) => {
    if (contentVersion !== USAGE_NOTICE_CONTENT_VERSION) return false
    const isKept = acceptUsageNotice(resolveAccountId(user))
    if (isKept) acceptances.value++
    else toast.error('使用须知确认结果保存失败，请重试')
    return isKept
  }

  /** Until the tutorials are known, nobody can tell whether one comes before it. */
  const isDue = computed(() => isRequired.value && rewards.loaded && !rewards.loading)
  watch(
    isDue,
    async () => {
      if (!isDue.value || isPlanned) return
      isPlanned = true
      await overlays.show(OVERLAY_PRIORITY.usageNotice, () => openNotice(accept), {
        isStillWanted: () => isDue.value,
        afterMs: USAGE_NOTICE_SHOW_DELAY_MS,
      })
      isPlanned = false
    },
    { immediate: true },
  )
}
