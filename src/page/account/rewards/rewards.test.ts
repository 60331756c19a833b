import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import * as dialogs from '../../look/openDialog.ts'
import { toast } from '../../look/toast.ts'
import { RequestError } from '../../service/envelope.ts'
import { request } from '../../service/request.ts'
import { useUserStore } from '../../session/user.ts'
import { useVideoRewards } from './flow.ts'
import { useVideoRewardStore } from './store.ts'
import {
  buildVideoRewardActivityTasks, buildVideoRewardSkipMessage, formatVideoRewardPoints, summarizeVideoRewardActivityTasks,
} from './tasks.ts'

const skill = { videoKey: ' skill_tutorial ', title: ' ', rewardPoints: 20.5, claimed: true }

describe('tutorials', () => {
  it('are always the same four, with what the service knows of them', () => {
    const tasks = buildVideoRewardActivityTasks([skill, { videoKey: 'other' }])
    expect(tasks.map(({ videoKey, title, configured }) => [videoKey, title, configured])).toEqual([
      ['new_user_tutorial', '新人入门', false], ['ai_assitant_tutorial', 'AI 助手', false], ['market_tutorial', '市场', false], ['skill_tutorial', '技能', true],
    ])
    expect(summarizeVideoRewardActivityTasks([skill, { videoKey: 'market_tutorial', rewardPoints: 10 }])).toEqual({
      totalTasks: 4, completedTasks: 1, remainingTasks: 3, totalRewardPoints: 30.5, claimedRewardPoints: 20.5, remainingRewardPoints: 10,
    })
  })
  it('name their points', () => {
    expect([12.345, 10, 0, -1, '7', undefined].map(formatVideoRewardPoints)).toEqual(['12.35', '10', '', '', '7', ''])
    expect(buildVideoRewardSkipMessage('新人入门', 20)).toBe('确认放弃领取“新人入门”20积分权益吗？')
    expect(buildVideoRewardSkipMessage(' ', 0)).toBe('确认放弃领取“本教程”积分权益吗？')
  })
})

describe('the store', () => {
  const get = vi.spyOn(request, 'get')
  const post = vi.spyOn(request, 'post')
  const signIn = (userId: number) => useUserStore().$patch({ token: 't', userId })
  const listed = { code: 200, data: { rewardEnabled: true, tasks: [{ videoKey: 'new_user_tutorial', claimed: false }, null] } }
  beforeEach(() => {
    setActivePinia(createPinia())
    signIn(7)
    get.mockReset().mockResolvedValue(listed)
    post.mockReset()
  })

  it('asks again after 30 s, after a failure and when it must', async () => {
    const store = useVideoRewardStore()
    await store.fetchTasks()
    await store.fetchTasks()
    expect(get).toHaveBeenCalledTimes(1)
    get.mockResolvedValueOnce({ code: 500, message: '忙' })
    await expect(store.fetchTasks({ force: true })).rejects.toThrow('忙')
    expect(store).toMatchObject({ loaded: true, loading: false, loadError: '忙', tasks: [{ videoKey: 'new_user_tutorial' }] })
    await store.fetchTasks()
    expect(get).toHaveBeenCalledTimes(3)
  })

  it('drops what was asked for an account that is gone', async () => {
    const store = useVideoRewardStore()
    const { promise, resolve: answer } = Promise.withResolvers<object>()
    get.mockReturnValueOnce(promise)
    const old = store.fetchTasks()
    signIn(8)
    get.mockReturnValueOnce(new Promise(() => {}))
    void store.fetchTasks()
    answer(listed)
    await old
    expect(store).toMatchObject({ ownerUserId: '8', loading: true, loaded: false, tasks: [] })
  })

  it('claims once, and notes it on the task', async () => {
    const store = useVideoRewardStore()
    await store.fetchTasks()
    post.mockResolvedValue({ code: 200, message: '好', data: { rewardGranted: true, rewardPoints: 5, claimed: true } })
    const [first, second] = await Promise.all([store.claimTask('new_user_tutorial'), store.claimTask(' new_user_tutorial ')])
    expect([first?.message, second, store.tasks[0]?.claimed, store.isClaiming('new_user_tutorial')]).toEqual(['好', undefined, true, false])
    expect(post.mock.calls).toEqual([['/user/video-reward/claim', { videoKey: 'new_user_tutorial' }]])
  })

  it('finds out whether points came whose answer was lost', async () => {
    const store = useVideoRewardStore()
    const list = (claimed: boolean) => get.mockResolvedValue({ code: 200, data: { rewardEnabled: true, tasks: [{ videoKey: 'new_user_tutorial', claimed, rewardPoints: 100 }] } })
    list(false)
    await store.fetchTasks()
    post.mockRejectedValue(new RequestError('网络连接失败'))
    await expect(store.claimTask('new_user_tutorial')).rejects.toThrow('网络连接失败')
    list(true)
    expect((await store.claimTask('new_user_tutorial'))?.data).toMatchObject({ rewardGranted: true, rewardPoints: 100 })
  })
  it('a film that cannot be played does not vanish without a word', async () => {
    const said = vi.spyOn(toast, 'warning').mockReturnValue()
    const open = vi.spyOn(dialogs, 'openDialog').mockResolvedValue('error' as never)
    const film = (videoKey: string, videoUrl: string) => ({ videoKey, videoUrl, claimed: true })
    get.mockResolvedValue({ code: 200, data: { tasks: [film('market_tutorial', 'https://a.example/1.webm'), film('skill_tutorial', '/1.webm')] } })
    const { openVideoRewardTask } = useVideoRewards({ overlays: { show: async (_priority, run) => { await run(); return true } }, points: { refreshRewardBalance: vi.fn() }, afterNewUserVideo: vi.fn() })
    expect([await openVideoRewardTask('market_tutorial'), await openVideoRewardTask('skill_tutorial'), open.mock.calls.length]).toEqual([true, false, 1])
    expect(said.mock.calls).toEqual([['教程视频暂时无法播放，请检查网络后重试'], ['教程视频暂未配置，请稍后再试']])
  })

  it('a film that was watched without a network at its end earns its points later, also after a restart, and comes only once', async () => {
    const said = (['warning', 'success'] as const).map((tone) => vi.spyOn(toast, tone).mockReset().mockReturnValue())
    const open = vi.spyOn(dialogs, 'openDialog').mockReset().mockResolvedValue('ended' as never)
    const list = (claimed: boolean) => ({ code: 200, data: { rewardEnabled: true, tasks: [{ videoKey: 'new_user_tutorial', videoUrl: 'https://a.example/1.webm', claimed, rewardPoints: 100 }] } })
    const enter = () => useVideoRewards({ overlays: { show: async (_priority, run) => { await run(); return true } }, points: { refreshRewardBalance: vi.fn() }, afterNewUserVideo: vi.fn() })
    get.mockResolvedValueOnce(list(false)).mockRejectedValue(new RequestError('网络连接失败'))
    post.mockRejectedValue(new RequestError('网络连接失败'))
    const { catchUp, loadVideoRewardTasksSilently } = enter()
    await loadVideoRewardTasksSilently()
    await vi.waitFor(() => expect(said[0]!.mock.calls).toEqual([['网络连接中断，联网后会自动领取这份积分']]))
    await catchUp()
    expect([open.mock.calls.length, post.mock.calls.length]).toEqual([1, 1])

    setActivePinia(createPinia())
    signIn(7)
    get.mockResolvedValue(list(false))
    post.mockResolvedValue({ code: 200, data: { rewardGranted: true, rewardPoints: 100, claimed: true } })
    const next = enter()
    // The first sign of life may come while the films are still being read.
    const reading = next.loadVideoRewardTasksSilently()
    await next.catchUp()
    await reading
    await next.catchUp()
    await next.catchUp()
    expect([open.mock.calls.length, post.mock.calls.length, said[1]!.mock.calls]).toEqual([1, 2, [['已领取教程奖励的 100 积分']]])
  })
})
