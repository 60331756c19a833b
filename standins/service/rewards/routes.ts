/*
 * Pays points for watching tutorials and works out a member's level. Neither part keeps counters:
 * both read the points ledger again at each request, and a claim is remembered solely by the entry
 * that changePoints writes. The type and remark of ledger entries are therefore the link between
 * writing and reading, and changing them alters what counts as claimed or as growth.
 */
import { changePoints, ledger, type User } from '../account/users.ts'
import { Refusal, route, text, type Fields, type Route } from '../core/router.ts'
import { beijingDate, beijingTime, DAY_MS } from '../core/time.ts'
import type { World } from '../core/world.ts'

/**
 * This equals the four rewards of 100 below, so the remaining points reach 0 when every video is
 * claimed. The claim route does not check it, so both must change together.
 */
const LIMIT = 400

/**
 * The title is also the key of a claim, stored as the remark of its ledger entry. Renaming a video
 * makes it claimable again.
 */
const VIDEOS = [
  { videoKey: 'new_user_tutorial', title: '三分钟认识工作台', rewardPoints: 100 },
  { videoKey: 'ai_assitant_tutorial', title: '和智能体一起完成一件事', rewardPoints: 100 },
  { videoKey: 'market_tutorial', title: '在市场里找到合适的帮手', rewardPoints: 100 },
  { videoKey: 'skill_tutorial', title: '给智能体装上新技能', rewardPoints: 100 },
]

const grants = (world: World, user: User) =>
  ledger(world).filter((entry) => entry.userId === user.id && entry.bizType === 'VIDEO_REWARD')

const progress = (world: World, user: User) => {
  const grantedPoints = grants(world, user).reduce((sum, entry) => sum + entry.changePoints, 0)
  return { userLimitPoints: LIMIT, grantedPoints, remainingPoints: LIMIT - grantedPoints }
}

/**
 * Thresholds must rise and levels must follow one another without a gap, since memberStatus takes
 * the last threshold reached and looks up level + 1.
 */
const LEVELS = [
  { level: 1, name: '青铜会员', growthThreshold: 0, badgeText: 'V1' },
  { level: 2, name: '白银会员', growthThreshold: 500, badgeText: 'V2' },
  { level: 3, name: '黄金会员', growthThreshold: 2000, badgeText: 'V3' },
  { level: 4, name: '钻石会员', growthThreshold: 8000, badgeText: 'V4' },
]

const GROWTH = {
  enabled: true,
  growthSource: 'RECHARGE',
  rechargeGrowthRatio: 1,
  rechargeGrowthPerYuan: 10,
  consumeGrowthRatio: 0,
  checkinThreshold: 0,
  checkinGrowthPerDay: 5,
  checkinGrowthCap: 150,
}

function memberStatus(world: World, user: User): Fields {
  const own = ledger(world).filter((entry) => entry.userId === user.id)
  const days = own.filter(({ bizType }) => bizType === 'CHECK_IN')
  // At 5 per day the cap of 150 is reached after 30 check-ins.
  const growthCheckin = Math.min(GROWTH.checkinGrowthCap, days.length * GROWTH.checkinGrowthPerDay)
  // A purchase of 100 yuan books 10,000 principal points and so gives 1000 growth. The divisor 10
  // has to agree with the 10 per yuan announced in GROWTH and the 100 points per yuan of the
  // wallet.
  const growthRecharge = Math.floor(
    own.filter(({ bizType }) => bizType === 'RECHARGE').reduce((sum, entry) => sum + entry.changePoints, 0) / 10,
  )
  const growthTotal = growthCheckin + growthRecharge
  const level = LEVELS.findLast(({ growthThreshold }) => growthTotal >= growthThreshold) ?? LEVELS[0]!
  // A growth of 1000 is level 2 with 1000 to go; at the top level there is no next one, and the
  // fields below become null or 0.
  const next = LEVELS.find((known) => known.level === level.level + 1)
  const today = beijingDate()
  return {
    ...GROWTH,
    level: level.level,
    levelName: level.name,
    effectiveLevel: level.level,
    effectiveLevelName: level.name,
    badgeText: level.badgeText,
    trialEffective: world.script.trialBenefits.length > 0,
    trialBenefits: world.script.trialBenefits,
    growthTotal,
    growthRecharge,
    growthCheckin,
    checkinDays: days.length,
    checkedInToday: days.some((entry) => beijingDate(entry.createdAt) === today),
    dayConsumed: own
      .filter((entry) => entry.pointFlow === 'OUT' && beijingDate(entry.createdAt) === today)
      .reduce((sum, entry) => sum + entry.changePoints, 0),
    nextLevel: next?.level ?? null,
    nextLevelName: next?.name ?? null,
    nextThreshold: next?.growthThreshold ?? null,
    growthToNext: next ? next.growthThreshold - growthTotal : 0,
  }
}

export const rewardRoutes: Route[] = [
  route('GET /user/video-reward/tasks', ({ world, user }) => {
    const claimed = new Set(grants(world, user).map((entry) => entry.remark))
    // The script can show every video as claimed without any entry in the ledger, and progress is
    // unaffected by that.
    const tasks = VIDEOS.map((video) => ({
      ...video,
      videoUrl: `${world.filesUrl}/static/videos/tutorial.webm?v=${video.videoKey}`,
      claimed: world.script.tutorialsWatched || claimed.has(video.title),
    }))
    return { rewardEnabled: true, ...progress(world, user), tasks }
  }),
  route('POST /user/video-reward/claim', ({ world, user, body }) => {
    const video = VIDEOS.find(({ videoKey }) => videoKey === text(body.videoKey))
    if (!video) throw new Refusal('视频任务不存在', 404)
    // The ledger is asked before booking, so a repeated claim succeeds but reports 0 points.
    const claimed = grants(world, user).some((entry) => entry.remark === video.title)
    if (!claimed) {
      changePoints(world, user.id, video.rewardPoints, {
        bizType: 'VIDEO_REWARD',
        bizTypeText: '观看教程奖励',
        remark: video.title,
        expiresAt: Date.now() + 30 * DAY_MS,
      })
    }
    // Progress is read after the booking: a first claim answers with 100 granted and 300
    // remaining.
    return {
      rewardGranted: !claimed,
      rewardPoints: claimed ? 0 : video.rewardPoints,
      claimed: true,
      claimedAt: beijingTime(),
      ...progress(world, user),
    }
  }),
  route('GET /client/member/status', ({ world, user }) => memberStatus(world, user)),
  route('GET /client/member/levels', () => ({ ...GROWTH, levels: LEVELS })),
]
