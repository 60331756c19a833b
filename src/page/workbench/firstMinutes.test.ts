import { createPinia, setActivePinia } from 'pinia'
import { effectScope, ref } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useBenefits } from '../account/benefits/useBenefits.ts'
import { useVideoRewards } from '../account/rewards/flow.ts'
import { useOverlays } from '../look/overlays.ts'
import { toast } from '../look/toast.ts'
import { request } from '../service/request.ts'
import { useUserStore } from '../session/user.ts'
import { useUsageNotice } from './usageNotice.ts'
import type { AcceptNotice } from './usageNotice.ts'

const shown: string[] = []
let videoEnds = 'ended'
let chosenTutorials: string[] = []
type Props = { task?: { videoKey: string }; rewardPoints?: number; tasks?: unknown[]; focusVideoRewards?: boolean }
vi.mock('../look/openDialog.ts', () => ({
  openDialog: async (_load: unknown, { task, tasks, rewardPoints, focusVideoRewards }: Props) => {
    shown.push(
      task
        ? `video ${task.videoKey}`
        : tasks
          ? `guide to ${tasks.length}`
          : rewardPoints
            ? `+${rewardPoints}`
            : `centre ${focusVideoRewards}`,
    )
    await new Promise((resolve) => {
      setTimeout(resolve, 500)
    })
    return task ? videoEnds : tasks ? true : rewardPoints ? undefined : chosenTutorials.shift()
  },
}))

const task = { videoKey: 'new_user_tutorial', videoUrl: 'https://a.example/v', rewardPoints: 100, claimed: false }
let accept: AcceptNotice = () => false
const isFree = ref(true)
let scope = effectScope()
const enter = () =>
  scope.run(() => {
    const isOpen = ref(false)
    const overlays = useOverlays(() => isFree.value && !isOpen.value)
    const points = {
      refreshRewardBalance: async () => {
        shown.push('balance')
      },
    }
    const rewards = useVideoRewards({ overlays, points, afterNewUserVideo: (end) => benefits.guideToBenefits(end) })
    const benefits = useBenefits({
      isOpen,
      points,
      onboarding: { completeOnboardingTask: () => true },
      playTutorial: rewards.openVideoRewardTask,
    })
    useUsageNotice(overlays, async (acceptNotice) => {
      shown.push('notice')
      accept = acceptNotice
    })
    return rewards
  })!

beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
  setActivePinia(createPinia())
  useUserStore().$patch({ token: 't', userId: 7 })
  scope = effectScope()
  shown.length = 0
  isFree.value = true
  vi.spyOn(request, 'get').mockResolvedValue({
    code: 200,
    data: { rewardEnabled: true, tasks: [{ ...task }, { ...task, videoKey: 'skill_tutorial' }] },
  })
  vi.spyOn(request, 'post').mockResolvedValue({
    code: 200,
    data: { rewardGranted: true, rewardPoints: 100, claimed: true },
  })
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

it('the tutorial comes first, then its reward and the way to the others, each of which leads back; the notice waits for all of it, and once accepted stays away', async () => {
  chosenTutorials = ['skill_tutorial']
  const { loadVideoRewardTasksSilently } = enter()
  isFree.value = false
  void loadVideoRewardTasksSilently()
  await vi.advanceTimersByTimeAsync(1000)
  expect(shown).toEqual([])
  isFree.value = true
  await vi.advanceTimersByTimeAsync(10_000)
  expect(shown).toEqual([
    'video new_user_tutorial',
    '+100',
    'balance',
    'guide to 3',
    'centre true',
    'video skill_tutorial',
    '+100',
    'balance',
    'centre true',
    'notice',
  ])
  expect([accept(1), accept(2)]).toEqual([false, true])

  scope.stop()
  scope = effectScope()
  shown.length = 0
  vi.spyOn(request, 'get').mockResolvedValue({ code: 200, data: { tasks: [{ ...task, claimed: true }] } })
  void enter().loadVideoRewardTasksSilently({ force: true })
  await vi.advanceTimersByTimeAsync(1000)
  expect(shown).toEqual([])
})

it('a skipped tutorial earns nothing, and one without a video is said to be missing', async () => {
  videoEnds = 'skipped'
  const warned = vi.spyOn(toast, 'warning').mockReturnValue()
  const { loadVideoRewardTasksSilently, openVideoRewardTask } = enter()
  void loadVideoRewardTasksSilently()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(shown).toEqual(['video new_user_tutorial', 'guide to 4', 'centre true', 'notice'])
  expect([await openVideoRewardTask('market_tutorial'), warned.mock.calls]).toEqual([
    false,
    [['教程视频暂未配置，请稍后再试']],
  ])
})

it('whoever signs in after somebody else sees the same, in the same order, however late their tutorials are known', async () => {
  videoEnds = 'skipped'
  isFree.value = false
  await enter().loadVideoRewardTasksSilently()
  scope.stop()

  scope = effectScope()
  useUserStore().$patch({ userId: 8 })
  const { promise, resolve: answer } = Promise.withResolvers<object>()
  vi.spyOn(request, 'get').mockReturnValueOnce(promise)
  void enter().loadVideoRewardTasksSilently({ force: true })
  isFree.value = true
  await vi.advanceTimersByTimeAsync(1000)
  expect(shown).toEqual([])
  answer({ code: 200, data: { tasks: [{ ...task }] } })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(shown).toEqual(['video new_user_tutorial', 'guide to 4', 'centre true', 'notice'])
})
