/*
 * Stores official notices for each user, pushes them to connected clients and serves the routes
 * that preview, page and read them. notify is the way in for the seed and the script route; it
 * saves the notice and sends it in the shape that describe also gives to the routes. Reading
 * changes readStatus and then sends a second kind of event, so that the user's other windows can
 * refresh.
 */
import type { User } from '../account/users.ts'
import { page, Refusal, route, text, wholeNumber, type Fields, type Route } from '../core/router.ts'
import { beijingTime, DAY_MS } from '../core/time.ts'
import type { World } from '../core/world.ts'

export interface Notice {
  id: bigint
  userId: number
  /** 1 review, 2 published, 3 payout, 4 complaint, 5 requirement, 6 announcement, 10 badges, 11 case review, 12 case, 13 taken down. */
  noticeType: number
  noticeTitle: string
  noticeContent: string
  redirectParams: Fields
  /** 1 light, 2 medium, 3 heavy. */
  messageLevel: number
  alertStyle: 'info' | 'warning' | 'error'
  /**
   * 0 is unread, 1 is read.
   */
  readStatus: number
  createdAt: number
}

const notices = (world: World) => world.store.of<Notice>('notice')

const describe = ({ createdAt, userId: _userId, ...notice }: Notice): Fields => ({
  ...notice,
  createTime: beijingTime(createdAt),
})

/** Keeps a notice for the user and shows it at once where the user is connected. */
export function notify(
  world: World,
  userId: number,
  fields: Pick<Notice, 'noticeTitle' | 'noticeContent'> & Partial<Notice>,
): void {
  // The order of the spread matters: fields may replace the defaults, as the seed does with
  // createdAt, but id and userId come last and cannot be overridden.
  const notice = notices(world).put({
    noticeType: 6,
    redirectParams: {},
    messageLevel: 1,
    alertStyle: 'info',
    readStatus: 0,
    createdAt: Date.now(),
    ...fields,
    id: world.store.nextId(),
    userId,
  })
  const content = { eventType: 'OFFICIAL_NOTICE_PUSH', ...describe(notice) }
  world.send(userId, {
    command: 11,
    data: { from: 'system', to: String(userId), chatType: '2', msgType: '99', content, createTime: notice.createdAt },
  })
}

/**
 * Newest first, by reversing the order in the store; the preview takes the first entry as the
 * latest.
 */
const ofUser = (world: World, user: User) =>
  notices(world)
    .filter((notice) => notice.userId === user.id)
    .reverse()

export const unreadNotices = (world: World, user: User): number =>
  ofUser(world, user).filter(({ readStatus }) => !readStatus).length

const changed = (world: World, user: User) =>
  world.send(user.id, {
    command: 11,
    data: {
      from: 'system',
      to: String(user.id),
      chatType: '2',
      msgType: '99',
      content: { eventType: 'OFFICIAL_NOTICE_CHANGED' },
    },
  })

export const noticeRoutes: Route[] = [
  route('GET /official-notice/preview', ({ world, user }) => {
    const [latest] = ofUser(world, user)
    return { unreadCount: unreadNotices(world, user), latestNotice: latest ? describe(latest) : null }
  }),
  route('POST /official-notice/page', ({ world, user, body }) => page(ofUser(world, user).map(describe), body, 20)),
  route('GET /official-notice/:id', ({ world, user, params }) => {
    const notice = notices(world).get(params.id)
    // One test covers both a missing notice and one that belongs to another user, with the same
    // 404.
    if (notice?.userId !== user.id) throw new Refusal('通知不存在', 404)
    const read = notices(world).change(notice.id, { readStatus: 1 })
    // Tests the object fetched before the change, so that opening a read notice again sends no
    // event. This holds only while change leaves that object as it was.
    if (!notice.readStatus) changed(world, user)
    return describe(read)
  }),
  route('POST /official-notice/read-all', ({ world, user, body }) => {
    const level = wholeNumber(body.messageLevel, 1)
    if (level === 3) throw new Refusal('重要通知需要逐条阅读', 400)
    // Touches just the level asked for: a call for level 2 leaves unread notices of level 1 alone.
    const unread = ofUser(world, user).filter((notice) => !notice.readStatus && notice.messageLevel === level)
    for (const { id } of unread) notices(world).change(id, { readStatus: 1 })
    if (unread.length) changed(world, user)
    return unread.length
  }),
]

export const noticeScript: Route[] = [
  route('POST /notice', ({ world, body }) => {
    // userId picks the recipient; the remaining fields go on to notify, so a script can also set
    // type, level or style.
    const { userId, ...fields } = body
    notify(world, Number(userId), {
      noticeTitle: text(fields.noticeTitle),
      noticeContent: text(fields.noticeContent),
      ...(fields as Partial<Notice>),
    })
  }),
]

/**
 * The older notice is stored first, because ofUser takes the store's order for the order in time.
 */
export function seedNotices(world: World, user: User): void {
  const day = (days: number) => Date.now() - days * DAY_MS
  notify(world, user.id, {
    noticeTitle: '欢迎使用 Quelvar',
    createdAt: day(6),
    readStatus: 1,
    noticeContent: '<p>你的工作台已经准备好了。先和全能助手打个招呼，或者去市场看看别人都在用什么。</p>',
    redirectParams: { target: '/dashboard/market-new' },
  })
  notify(world, user.id, {
    noticeTitle: '新功能：团队协作',
    createdAt: day(2),
    noticeContent: '<p>在对话里输入 <strong>@</strong>，就能把任务交给另一位智能体，它完成后会把结果带回来。</p>',
  })
}
