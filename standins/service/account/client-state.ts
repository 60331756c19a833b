import { CHECK_IN_REWARDS } from '../client-config/routes.ts'
import { page, Refusal, route, text, type Route } from '../core/router.ts'
import { beijingDate, beijingTime, DAY_MS, startOfBeijingDate } from '../core/time.ts'
import { unreadMessages } from '../messaging/chat.ts'
import { unreadNotices } from '../messaging/notices.ts'
import { versionCheck } from '../updates/feed.ts'
import { changePoints, expiringPoints, ledger, users } from './users.ts'

const CHECK_IN_LIFETIME_MS = 7 * DAY_MS

export const clientStateRoutes: Route[] = [
  route('GET /user/poll', ({ world, user, query }) => ({
    nickname: user.nickname,
    avatar: user.avatar,
    isCreator: user.isCreator,
    expiringPoints7Days: expiringPoints(world, user),
    unreadSystemCount: unreadNotices(world, user),
    imSingleUnreadCount: unreadMessages(world, user),
    imGroupUnreadCount: 0,
    versionCheck: versionCheck(world, text(query.get('platform'))),
  })),

  route('PUT /user/avatar', ({ world, user, body }) => {
    const avatar = text(body.avatar) || user.avatar
    if (!/^https?:\/\//.test(avatar)) throw new Refusal('头像地址无效', 400)
    users(world).change(user.id, {
      avatar,
      nickname: text(body.nickname).slice(0, 30) || user.nickname,
      needProfileConfig: false,
    })
  }),

  route('POST /user/check-in', ({ world, user }) => {
    const today = beijingDate()
    const days = ledger(world).filter((entry) => entry.userId === user.id && entry.bizType === 'CHECK_IN')
    if (days.some((entry) => beijingDate(entry.createdAt) === today)) {
      return { checkedInToday: true, rewardGranted: false, availablePoints: user.points }
    }
    const points = CHECK_IN_REWARDS[days.length % CHECK_IN_REWARDS.length]!
    const expiresAt = Date.now() + CHECK_IN_LIFETIME_MS
    const { points: availablePoints } = changePoints(world, user.id, points, {
      bizType: 'CHECK_IN',
      bizTypeText: '每日签到',
      expiresAt,
    })
    return {
      checkedInToday: true,
      rewardGranted: true,
      points,
      availablePoints,
      rewardExpireAt: beijingTime(expiresAt),
    }
  }),

  route('GET /user/token/overview', ({ world, user }) => ({
    availablePoints: user.points,
    expiringPoints7Days: expiringPoints(world, user),
  })),

  route('POST /user/token/detail/page', ({ world, user, body }) => {
    const from = startOfBeijingDate(text(body.startDate)) || 0
    const until = startOfBeijingDate(text(body.endDate)) + DAY_MS || Infinity
    const entries = ledger(world)
      .filter((entry) => entry.userId === user.id && entry.createdAt >= from && entry.createdAt < until)
      .reverse()
      .map(({ userId: _userId, createdAt, expiresAt: _expiresAt, changePoints: change, ...entry }) => ({
        ...entry,
        changePoints: entry.pointFlow === 'OUT' ? -change : change,
        createTime: beijingTime(createdAt),
      }))
    return page(entries, body)
  }),
]
