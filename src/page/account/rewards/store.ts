import { defineStore } from 'pinia'
import { readNumber, type UnknownRecord } from '#shared/values.ts'
import { describeFailure } from '../../look/toast.ts'
import { isAnswerLost } from '../../service/lostAnswer.ts'
import { resolveAccountId } from '../../session/accountId.ts'
import { useUserStore } from '../../session/user.ts'
import { claimVideoReward, fetchVideoRewardTasks } from './api.ts'
import { resolveVideoRewardTask } from './tasks.ts'
import type { VideoRewardTask } from './tasks.ts'

const VIDEO_REWARD_CACHE_TTL_MS = 30_000

const createRewards = (ownerUserId = '') => ({
  /** Whose tasks these are. */
  ownerUserId,
  rewardEnabled: false,
  userLimitPoints: null as number | null,
  grantedPoints: 0,
  remainingPoints: null as number | null,
  tasks: [] as VideoRewardTask[],
  /** A load has ended, well or not. */
  loaded: false,
  loading: false,
  loadError: '',
  loadedAt: 0,
  claimingKeys: {} as Record<string, boolean>,
})

/** Tutorials that earn points, of one account at a time. What is asked for one account never lands with the next. */
export const useVideoRewardStore = defineStore('video-reward', {
  state: () => createRewards(),
  actions: {
    taskByKey(videoKey: string) {
      return resolveVideoRewardTask(this.tasks, videoKey)
    },
    isClaiming(videoKey: string): boolean {
      return this.claimingKeys[videoKey.trim()] === true
    },
    clearForUser(userId: string) {
      this.$patch((state) => {
        Object.assign(state, createRewards(userId))
      })
    },

    async fetchTasks({ force = false } = {}): Promise<readonly VideoRewardTask[]> {
      const owner = resolveAccountId(useUserStore())
      if (owner !== this.ownerUserId) this.clearForUser(owner)
      const isFresh = this.loaded && !this.loadError && performance.now() - this.loadedAt < VIDEO_REWARD_CACHE_TTL_MS
      if (this.loading || (isFresh && !force)) return this.tasks
      this.$patch({ loading: true, loadError: '' })
      const isOurs = () => this.ownerUserId === owner
      try {
        const payload = await fetchVideoRewardTasks()
        if (isOurs())
          this.$patch((state) => {
            Object.assign(state, payload)
          })
        return this.tasks
      } catch (error) {
        if (isOurs()) this.loadError = describeFailure(error, '获取教学视频失败')
        throw error
      } finally {
        if (isOurs()) this.$patch({ loading: false, loaded: true, loadedAt: performance.now() })
      }
    },

    /** Nothing when the same reward is being claimed already, or when the account has changed meanwhile. */
    async claimTask(videoKey: string) {
      const key = videoKey.trim()
      const owner = this.ownerUserId
      if (!key || this.isClaiming(key)) return undefined
      this.claimingKeys[key] = true
      try {
        const answer = await claimVideoReward(key).catch(async (error: unknown) => {
          // The points may have been given all the same.
          const { claimed, rewardPoints } =
            (isAnswerLost(error) &&
              resolveVideoRewardTask(await this.fetchTasks({ force: true }).catch(() => []), key)) ||
            {}
          if (!claimed) throw error
          return { data: { rewardGranted: true, rewardPoints, claimed } as UnknownRecord, message: '' }
        })
        if (this.ownerUserId !== owner) return undefined
        const { claimed, grantedPoints, remainingPoints } = answer.data
        const task = this.taskByKey(key)
        if (task && typeof claimed === 'boolean') task.claimed = claimed
        if (grantedPoints != null) this.grantedPoints = readNumber(grantedPoints)
        if (remainingPoints != null) this.remainingPoints = readNumber(remainingPoints)
        return answer
      } finally {
        if (this.ownerUserId === owner) delete this.claimingKeys[key]
      }
    },
  },
})
