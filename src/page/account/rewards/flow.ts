import { computed, watch } from 'vue'
import { readNumber } from '#shared/values.ts'
import { attempt, noteSession } from '../../look/act.ts'
import { openDialog } from '../../look/openDialog.ts'
import { OVERLAY_PRIORITY, type Overlays } from '../../look/overlays.ts'
import { toast } from '../../look/toast.ts'
import { isAnswerLost } from '../../service/lostAnswer.ts'
import type { PointsDisplay } from '../../session/slices.ts'
import { oweReward, readOwedRewards, settleReward } from './owedRewards.ts'
import { useVideoRewardStore } from './store.ts'
import type { VideoEnd } from './showing.ts'
import { formatVideoRewardPoints, readVideoAddress, shouldClaimVideoReward, VIDEO_REWARD_KEYS } from './tasks.ts'

export interface VideoRewardNeeds {
  overlays: Overlays
  points: Pick<PointsDisplay, 'refreshRewardBalance'>
  /** The new user's video is over, however it ended. */
  afterNewUserVideo(end: VideoEnd): unknown
}

/** Tutorials: the new user's one plays by itself, the others when they are chosen. Watched to the end, they earn points. */
export function useVideoRewards({ overlays, points, afterNewUserVideo }: VideoRewardNeeds) {
  const store = useVideoRewardStore()
  let wasIntroduced = false

  const loadVideoRewardTasksSilently = async ({ force = false } = {}) => {
    await store.fetchTasks({ force }).catch((error: unknown) => {
      console.warn('[quelvar] video reward tasks load failed:', error)
    })
  }

  async function play(videoKey: string): Promise<VideoEnd | undefined> {
    const task = store.taskByKey(videoKey)
    if (!task) return undefined
    const end = await openDialog(() => import('./VideoRewardPlayer.vue'), { task, rewardEnabled: store.rewardEnabled })
    if (end === 'ended') await claim(videoKey)
    // Otherwise the film would vanish without a word, after up to 15 s behind its curtain.
    if (end === 'error' || end === 'timeout') toast.warning('教程视频暂时无法播放，请检查网络后重试')
    return end
  }

  async function claim(videoKey: string): Promise<void> {
    if (!shouldClaimVideoReward(store.taskByKey(videoKey), store.rewardEnabled)) return
    oweReward(videoKey)
    await attempt('领取视频积分失败', async () => {
      const answer = await askFor(videoKey)
      if (answer === 'lost') return { warning: '网络连接中断，联网后会自动领取这份积分' }
      const rewardPoints = readNumber(answer?.data.rewardPoints)
      if (answer?.data.rewardGranted !== true) return { info: answer?.message || '视频积分状态已更新' }
      await (rewardPoints > 0 ? celebrate(rewardPoints) : points.refreshRewardBalance())
    })
  }

  /** "lost": nobody knows whether the points came. They stay owed. */
  async function askFor(videoKey: string) {
    const isSameUser = noteSession()
    const outcome = await store.claimTask(videoKey).catch((error: unknown) => {
      if (isAnswerLost(error)) return 'lost' as const
      if (isSameUser()) settleReward(videoKey)
      throw error
    })
    if (outcome && outcome !== 'lost') settleReward(videoKey)
    return outcome
  }

  /** After each sign of life of the service: what the network kept from somebody comes now. */
  async function catchUp(): Promise<void> {
    const owed = readOwedRewards().filter((videoKey) => !store.isClaiming(videoKey))
    if (owed.length === 0 && !store.loadError) return
    const isSameUser = noteSession()
    await loadVideoRewardTasksSilently({ force: true })
    // Another read may be under way, before which nobody knows the films.
    if (store.loading || store.loadError) return
    for (const videoKey of owed) {
      if (!isSameUser()) return
      await attempt('领取视频积分失败', async () => {
        const task = store.taskByKey(videoKey)
        if (shouldClaimVideoReward(task, store.rewardEnabled)) {
          const answer = await askFor(videoKey)
          if (!answer || answer === 'lost' || !isSameUser()) return undefined
        }
        settleReward(videoKey)
        if (task?.claimed !== true) return undefined
        await points.refreshRewardBalance()
        const earned = formatVideoRewardPoints(task.rewardPoints)
        return earned ? `已领取教程奖励的 ${earned} 积分` : '已领取教程奖励'
      })
    }
  }

  /** The points reach the balance while the number still stands on the screen. */
  async function celebrate(rewardPoints: number): Promise<void> {
    let hasLanded = false
    const land = () => {
      if (!hasLanded) void points.refreshRewardBalance()
      hasLanded = true
    }
    await openDialog(() => import('./VideoRewardSuccess.vue'), { rewardPoints, land })
    land()
  }

  /** Ends with the video and its reward. False when there is nothing to play. */
  async function openVideoRewardTask(videoKey: string, { silent = false } = {}): Promise<boolean> {
    if (!store.loaded || store.loadError) await loadVideoRewardTasksSilently({ force: store.loadError !== '' })
    if (!readVideoAddress(store.taskByKey(videoKey))) {
      if (!silent) toast.warning('教程视频暂未配置，请稍后再试')
      return false
    }
    return overlays.show(OVERLAY_PRIORITY.chosenVideo, () => play(videoKey))
  }

  const isNewUserVideoDue = computed(() => {
    const task = store.taskByKey(VIDEO_REWARD_KEYS.NEW_USER)
    return (
      store.loaded &&
      !store.loading &&
      task !== undefined &&
      task.claimed !== true &&
      !readOwedRewards().includes(task.videoKey)
    )
  })
  watch(
    isNewUserVideoDue,
    async (isDue) => {
      if (!isDue || wasIntroduced) return
      wasIntroduced = true
      // Its turn may come while the tasks are read anew, as after a sign-out: then it waits for them.
      wasIntroduced = await overlays.show(
        OVERLAY_PRIORITY.newUserVideo,
        async () => {
          const end = await play(VIDEO_REWARD_KEYS.NEW_USER)
          if (end) await afterNewUserVideo(end)
        },
        { isStillWanted: () => isNewUserVideoDue.value },
      )
    },
    { immediate: true },
  )

  return { loadVideoRewardTasksSilently, openVideoRewardTask, catchUp }
}
