import { isRecord, readList, readNumber, readRecord, readText } from '#shared/values.ts'
import { unwrapResult } from '../../service/envelope.ts'
import { request } from '../../service/request.ts'
import type { VideoRewardTask } from './tasks.ts'

const readLimit = (value: unknown): number | null => (value == null ? null : readNumber(value))

export async function fetchVideoRewardTasks() {
  const { rewardEnabled, userLimitPoints, grantedPoints, remainingPoints, tasks } = readRecord(
    unwrapResult(await request.get('/user/video-reward/tasks'), '获取教学视频失败'),
  )
  return {
    rewardEnabled: rewardEnabled === true,
    userLimitPoints: readLimit(userLimitPoints),
    grantedPoints: readNumber(grantedPoints),
    remainingPoints: readLimit(remainingPoints),
    tasks: readList(tasks).filter(isRecord) as VideoRewardTask[],
  }
}

export async function claimVideoReward(videoKey: string) {
  if (!videoKey.trim()) throw new Error('视频标识不能为空')
  const answer = await request.post('/user/video-reward/claim', { videoKey: videoKey.trim() })
  return { data: readRecord(unwrapResult(answer, '领取视频积分失败')), message: readText(readRecord(answer).message) }
}
