import { onScopeDispose, ref, watch } from 'vue'
import type { PointsDisplay } from '../session/slices.ts'
import { useUserStore } from '../session/user.ts'
import { normalizePointsValue } from '../text/points.ts'
import { refreshWallet } from './wallet.ts'

const POINTS_REWARD_COUNT_DURATION_MS = 560

/** The balance as the spine shows it: what was earned is counted up to, everything else is simply there. */
export function usePointsDisplay(): PointsDisplay {
  const user = useUserStore()
  const displayedPoints = ref(0)
  const isCounting = ref(false)
  let frame = 0

  watch(
    () => normalizePointsValue(user.availableRewardPoints),
    (points) => {
      if (!isCounting.value) displayedPoints.value = points
    },
    { immediate: true },
  )
  onScopeDispose(() => cancelAnimationFrame(frame))

  function countUpTo(points: number): void {
    // Two rewards at once: one count, to the newer balance.
    cancelAnimationFrame(frame)
    const from = displayedPoints.value
    if (points <= from || matchMedia('(prefers-reduced-motion: reduce)').matches) return settle(points)
    const startedAt = performance.now()
    const step = () => {
      const progress = Math.min(1, (performance.now() - startedAt) / POINTS_REWARD_COUNT_DURATION_MS)
      if (progress === 1) return settle(points)
      displayedPoints.value = Math.round(from + (points - from) * (1 - (1 - progress) ** 3))
      frame = requestAnimationFrame(step)
    }
    step()
  }
  function settle(points: number): void {
    displayedPoints.value = points
    isCounting.value = false
  }

  return {
    displayedPoints,
    isCounting,
    async refreshRewardBalance() {
      cancelAnimationFrame(frame)
      // Before the new balance arrives: a figure that has jumped there already leaves nothing to count.
      isCounting.value = true
      await refreshWallet(true).catch(() => undefined)
      countUpTo(normalizePointsValue(user.availableRewardPoints))
    },
  }
}
