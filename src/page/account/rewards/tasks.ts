import { readRecord, readText } from '#shared/values.ts'

/** One tutorial as the service lists it; what else it says is carried along. */
export interface VideoRewardTask {
  videoKey: string
  title?: string
  videoUrl?: string
  rewardPoints?: number
  claimed?: boolean
  [field: string]: unknown
}

/** The spelling is the service's. */
export const VIDEO_REWARD_KEYS = {
  NEW_USER: 'new_user_tutorial',
  AI_ASSISTANT: 'ai_assitant_tutorial',
  MARKET: 'market_tutorial',
  SKILL: 'skill_tutorial',
} as const

/** The tutorials that the client always presents, in this order. */
const ACTIVITIES = [
  {
    videoKey: VIDEO_REWARD_KEYS.NEW_USER,
    title: '新人入门',
    description: '快速认识 quelvar',
    icon: 'icon-shipin',
    tone: 'amber',
  },
  {
    videoKey: VIDEO_REWARD_KEYS.AI_ASSISTANT,
    title: 'AI 助手',
    description: '掌握对话与助手使用',
    icon: 'icon-pinglun',
    tone: 'blue',
  },
  {
    videoKey: VIDEO_REWARD_KEYS.MARKET,
    title: '市场',
    description: '发现更多智能体与服务',
    icon: 'icon-dianpu_2',
    tone: 'violet',
  },
  {
    videoKey: VIDEO_REWARD_KEYS.SKILL,
    title: '技能',
    description: '为助手安装实用技能',
    icon: 'icon-mofa',
    tone: 'cyan',
  },
] as const

export type ActivityTask = VideoRewardTask & {
  title: string
  shortTitle: string
  description: string
  icon: string
  tone: string
  configured: boolean
  claimed: boolean
}

type Tasks = readonly VideoRewardTask[]

export function resolveVideoRewardTask(tasks: Tasks, videoKey: string): VideoRewardTask | undefined {
  const key = videoKey.trim()
  return key ? tasks.find((task) => readText(readRecord(task).videoKey) === key) : undefined
}

/** Where its film lies; empty for an address that may not be played. */
export function readVideoAddress(task: VideoRewardTask | undefined): string {
  const url = URL.parse(readText(task?.videoUrl))
  return url?.protocol === 'https:' ? url.href : ''
}

export const buildVideoRewardActivityTasks = (tasks: Tasks): ActivityTask[] =>
  ACTIVITIES.map(({ title, ...activity }) => {
    const task = resolveVideoRewardTask(tasks, activity.videoKey)
    return {
      ...task,
      ...activity,
      title: readText(task?.title) || title,
      shortTitle: title,
      configured: task !== undefined,
      claimed: task?.claimed === true,
    }
  })

export const buildVideoRewardDiscoveryTasks = (tasks: Tasks): ActivityTask[] =>
  buildVideoRewardActivityTasks(tasks).filter(({ claimed }) => !claimed)

export const sumRewardPoints = (tasks: Tasks): number =>
  tasks.reduce((sum, { rewardPoints }) => sum + readPoints(rewardPoints), 0)

export function summarizeVideoRewardActivityTasks(tasks: Tasks) {
  const all = buildVideoRewardActivityTasks(tasks)
  const claimed = all.filter((task) => task.claimed)
  const remaining = all.filter((task) => !task.claimed)
  return {
    totalTasks: all.length,
    completedTasks: claimed.length,
    remainingTasks: remaining.length,
    totalRewardPoints: sumRewardPoints(all),
    claimedRewardPoints: sumRewardPoints(claimed),
    remainingRewardPoints: sumRewardPoints(remaining),
  }
}

const readPoints = (value: unknown): number => {
  const points = Number(value)
  return Number.isFinite(points) && points > 0 ? points : 0
}

/** At most two decimals; empty when there is nothing to earn. */
export function formatVideoRewardPoints(value: unknown): string {
  const points = readPoints(value)
  // A hair more, because 1.005 lies below what it says.
  return points === 0 ? '' : String(Math.round(points * 100 * (1 + Number.EPSILON)) / 100)
}

export const buildVideoRewardSkipMessage = (title: unknown, rewardPoints: unknown): string =>
  `确认放弃领取“${readText(title) || '本教程'}”${formatVideoRewardPoints(rewardPoints)}积分权益吗？`

export const shouldClaimVideoReward = (
  task: VideoRewardTask | undefined,
  isRewardEnabled: unknown,
): task is VideoRewardTask =>
  task !== undefined && isRewardEnabled === true && task.claimed !== true && readText(task.videoKey) !== ''
