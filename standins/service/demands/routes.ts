import { changePoints, users, type User } from '../account/users.ts'
import { SHOWN_DEMANDS } from '../content/cases.ts'
import { page, Refusal, required, route, text, type Fields, type Route } from '../core/router.ts'
import { beijingTime, DAY_MS } from '../core/time.ts'
import type { World } from '../core/world.ts'
import { describeAgent, searchAgents } from '../market/agents.ts'
import { notify } from '../messaging/notices.ts'
import { channelOf, describeOrder, openOrder, type Order } from '../payments/orders.ts'

const OPEN = 0
const UNDER_WAY = 1
const DELIVERED = 2
const COMPLETED = 3
const CANCELLED = 4
const CANCEL_ASKED = 5

const LABELS = ['待响应', '进行中', '待验收', '已完成', '已取消', '取消合作待确认', '运营下架']

interface Demand {
  id: bigint
  userId: number
  demandName: string
  demandDescription: string
  /** 1 points, 2 yuan. */
  rewardType: number
  rewardAmount: number
  status: number
  responders: number[]
  winnerUserId?: number
  createdAt: number
  deliveredAt?: number
  acceptStatus: number
  displayTag?: string
  viewCount: number
}

const demands = (world: World) => world.store.of<Demand>('demand')

const demandOf = (world: World, id: unknown): Demand => {
  const found = demands(world).get(text(id))
  if (!found) throw new Refusal('需求不存在', 404)
  return found
}

/** Checks who asks and that the demand has come to the step before. */
function step(world: World, user: User, id: unknown, role: 'publisher' | 'winner', status: number): Demand {
  const demand = demandOf(world, id)
  const expected = role === 'publisher' ? demand.userId : demand.winnerUserId
  if (expected !== user.id)
    throw new Refusal(role === 'publisher' ? '只有需求发布者可以操作' : '只有中标的开发者可以操作', 403)
  if (demand.status !== status) throw new Refusal(`需求当前状态为“${LABELS[demand.status]}”，不能进行此操作`, 409)
  return demand
}

const ago = (instant: number): string => {
  const hours = Math.floor((Date.now() - instant) / 3_600_000)
  return hours < 1 ? '刚刚' : hours < 24 ? `${hours} 小时前` : `${Math.floor(hours / 24)} 天前`
}

function describe(world: World, demand: Demand): Fields {
  const publisher = users(world).get(demand.userId)
  const winner = demand.winnerUserId ? users(world).get(demand.winnerUserId) : undefined
  return {
    demandId: demand.id,
    demandName: demand.demandName,
    demandDescription: demand.demandDescription,
    rewardType: demand.rewardType,
    rewardAmount: demand.rewardAmount,
    publisherUserId: demand.userId,
    publisherAvatar: publisher?.avatar,
    publisherNickname: publisher?.nickname,
    publisherUsername: publisher?.username,
    publisherPhone: publisher?.phone,
    status: demand.status,
    statusDesc: LABELS[demand.status],
    winnerUserId: winner?.id ?? null,
    winnerUsername: winner?.nickname ?? null,
    winnerPhone: winner?.phone ?? null,
    createTime: beijingTime(demand.createdAt),
    lastAcceptTime: demand.deliveredAt ? beijingTime(demand.deliveredAt) : null,
    acceptStatus: demand.acceptStatus,
    displayTag: demand.displayTag ?? null,
    tagPriority: demand.displayTag ? 1 : 0,
    budgetText:
      demand.rewardType === 2
        ? `¥${demand.rewardAmount.toLocaleString('en-US')}`
        : `${demand.rewardAmount.toLocaleString('en-US')} 积分`,
    responseCount: demand.responders.length,
    viewCount: demand.viewCount,
    relativeTime: ago(demand.createdAt),
  }
}

const describeWhole = (world: World, demand: Demand): Fields => {
  const publisher = users(world).get(demand.userId)
  const responders = demand.responders
    .flatMap((id) => users(world).get(id) ?? [])
    .map(({ id, avatar, nickname, username, phone }) => ({ userId: id, avatar, nickname, username, phone }))
  return {
    demand: describe(world, demand),
    publisherAvatar: publisher?.avatar,
    publisherNickname: publisher?.nickname,
    responders,
  }
}

function formOf(body: Fields) {
  const rewardType = Number(body.rewardType) === 2 ? 2 : 1
  const rewardAmount = Number(body.rewardAmount)
  if (!Number.isFinite(rewardAmount) || rewardAmount < 0) throw new Refusal('请输入有效的悬赏金额', 400)
  return {
    demandName: required(body.demandName, '请填写需求标题').slice(0, 60),
    demandDescription: text(body.demandDescription),
    rewardType,
    rewardAmount,
  }
}

function search(world: World, query: URLSearchParams): Demand[] {
  const keyword = text(query.get('keyword')).toLowerCase()
  const found = demands(world)
    .filter(
      (demand) =>
        `${demand.demandName} ${demand.demandDescription}`.toLowerCase().includes(keyword) &&
        (!query.get('status') || String(demand.status) === query.get('status')) &&
        (!query.get('rewardType') || String(demand.rewardType) === query.get('rewardType')),
    )
    .reverse()
  const sort = query.get('sortType')
  if (sort === 'AMOUNT_DESC') found.sort((one, other) => other.rewardAmount - one.rewardAmount)
  if (sort === 'AMOUNT_ASC') found.sort((one, other) => one.rewardAmount - other.rewardAmount)
  return found
}

const tell = (world: World, userId: number, demand: Demand, noticeContent: string) =>
  notify(world, userId, {
    noticeType: 5,
    noticeTitle: '需求进展',
    noticeContent: `“${demand.demandName}”${noticeContent}`,
    redirectParams: { target: '/dashboard/market-new/tasks' },
  })

function begin(world: World, demand: Demand, winnerUserId: number): void {
  demands(world).change(demand.id, { status: UNDER_WAY, winnerUserId })
  tell(world, winnerUserId, demand, '选择了你作为开发者，可以开始了。')
}

export const deliverDemand = (world: World, order: Order): Fields => {
  begin(world, demandOf(world, order.about.demandId), Number(order.about.winnerUserId))
  return { demandId: order.about.demandId }
}

const update: Route['answer'] = ({ world, user, body }) => ({
  demandId: demands(world).change(step(world, user, body.demandId, 'publisher', OPEN).id, formOf(body)).id,
})

export const demandRoutes: Route[] = [
  route('GET /demand-market/list', ({ world, query }) =>
    page(
      search(world, query)
        .filter(({ status }) => status !== 6 && status !== CANCELLED)
        .map((demand) => describe(world, demand)),
      query,
      20,
    ),
  ),
  route('GET /demand-market/my-published/page', ({ world, user, query }) =>
    page(
      search(world, query)
        .filter(({ userId }) => userId === user.id)
        .map((demand) => describe(world, demand)),
      query,
      20,
    ),
  ),
  route('GET /demand-market/my-winning-list', ({ world, user }) =>
    demands(world)
      .filter((demand) => demand.winnerUserId === user.id && demand.status === UNDER_WAY)
      .map((demand) => describe(world, demand)),
  ),
  route('GET /demand-market/communicating-demands', ({ world, user, query }) => {
    const other = Number(query.get('otherUserId'))
    const joins = (demand: Demand, publisher: number, responder: number) =>
      demand.userId === publisher && demand.responders.includes(responder)
    return demands(world)
      .filter((demand) => joins(demand, user.id, other) || joins(demand, other, user.id))
      .map((demand) => describeWhole(world, demand))
  }),
  route('GET /demand-market/:id', ({ world, params }) => {
    const { id, viewCount } = demandOf(world, params.id)
    return describeWhole(world, demands(world).change(id, { viewCount: viewCount + 1 }))
  }),
  route('POST /demand-market/publish', ({ world, user, body }) => {
    const { id } = demands(world).put({
      id: world.store.nextId(),
      userId: user.id,
      ...formOf(body),
      status: OPEN,
      responders: [],
      createdAt: Date.now(),
      acceptStatus: 0,
      viewCount: 0,
    })
    return { demandId: id }
  }),
  route('POST /demand-market/update', update),
  route('POST /demand-market/edit', update),
  route('POST /demand-market/respond', ({ world, user, body }) => {
    const demand = demandOf(world, body.demandId)
    if (demand.status !== OPEN) throw new Refusal('该需求已不再接受响应', 409)
    if (demand.userId === user.id) throw new Refusal('不能响应自己的需求', 409)
    if (demand.responders.includes(user.id)) throw new Refusal('你已响应该需求', 409)
    demands(world).change(demand.id, { responders: [...demand.responders, user.id] })
    tell(world, demand.userId, demand, `收到了${user.nickname}的响应。`)
  }),
  route('POST /demand-market/select-winner', ({ world, user, body }) => {
    const demand = step(world, user, body.demandId, 'publisher', OPEN)
    const winnerUserId = Number(body.winnerUserId ?? body.responderId)
    if (!demand.responders.includes(winnerUserId)) throw new Refusal('请选择已响应的开发者', 400)
    if (demand.rewardType === 2) {
      const about = { demandId: demand.id, winnerUserId }
      return describeOrder(
        openOrder(world, user, {
          kind: 'demand',
          amount: demand.rewardAmount,
          payChannel: channelOf(body.payChannel),
          about,
        }),
      )
    }
    if (user.points < demand.rewardAmount) {
      const data = { errorCode: 'INSUFFICIENT_PURCHASE_POINTS', shortfallPoints: demand.rewardAmount - user.points }
      throw new Refusal('积分不足，请先充值', 400, { data })
    }
    return world.store.together(() => {
      changePoints(world, user.id, -demand.rewardAmount, {
        bizType: 'DEMAND_REWARD',
        bizTypeText: '需求悬赏',
        remark: demand.demandName,
      })
      return begin(world, demand, winnerUserId)
    })
  }),
  route('POST /demand-market/submit-acceptance', ({ world, user, body }) => {
    const demand = step(world, user, body.demandId, 'winner', UNDER_WAY)
    demands(world).change(demand.id, { status: DELIVERED, deliveredAt: Date.now(), acceptStatus: 0 })
    tell(world, demand.userId, demand, '已提交验收，请在 7 天内确认。')
  }),
  route('POST /demand-market/audit-acceptance', ({ world, user, body }) => {
    const demand = step(world, user, body.demandId, 'publisher', DELIVERED)
    const passed = Number(body.auditStatus) === 1
    world.store.together(() => {
      demands(world).change(
        demand.id,
        passed ? { status: COMPLETED, acceptStatus: 1 } : { status: UNDER_WAY, acceptStatus: 2 },
      )
      if (passed && demand.rewardType === 1) {
        changePoints(world, demand.winnerUserId!, demand.rewardAmount, {
          bizType: 'DEMAND_INCOME',
          bizTypeText: '需求收入',
          remark: demand.demandName,
        })
      }
      tell(world, demand.winnerUserId!, demand, passed ? '验收通过，酬劳已结算。' : '验收被驳回，请修改后重新提交。')
    })
  }),
  route('POST /demand-market/request-cancel-cooperation', ({ world, user, body }) => {
    const demand = step(world, user, body.demandId, 'publisher', UNDER_WAY)
    demands(world).change(demand.id, { status: CANCEL_ASKED })
    tell(world, demand.winnerUserId!, demand, '的发布者申请取消合作，请确认。')
  }),
  route('POST /demand-market/audit-cancel-cooperation', ({ world, user, body }) => {
    const demand = step(world, user, body.demandId, 'winner', CANCEL_ASKED)
    const agreed = Number(body.auditStatus) === 1
    world.store.together(() => {
      demands(world).change(demand.id, { status: agreed ? CANCELLED : UNDER_WAY })
      if (agreed && demand.rewardType === 1) {
        changePoints(world, demand.userId, demand.rewardAmount, {
          bizType: 'DEMAND_REFUND',
          bizTypeText: '悬赏退回',
          remark: demand.demandName,
        })
      }
    })
  }),
  route('POST /demand-market/cancel', ({ world, user, body }) => {
    demands(world).change(step(world, user, body.demandId, 'publisher', OPEN).id, { status: CANCELLED })
  }),

  route('GET /market/search', ({ world, user, query }) => {
    const searchType = query.get('searchType') === 'demand' ? 'demand' : 'agent'
    const result =
      searchType === 'demand'
        ? page(
            search(world, query).map((demand) => describe(world, demand)),
            query,
            12,
          )
        : page(
            searchAgents(world, query, user).map((agent) => describeAgent(world, user, agent)),
            query,
            12,
          )
    return {
      keyword: text(query.get('keyword')),
      searchType,
      sortType: query.get('sortType') ?? 'DEFAULT',
      empty: result.total === 0,
      result,
    }
  }),
]

export function seedDemands(world: World, demo: User, others: User[]): void {
  for (const [index, shown] of SHOWN_DEMANDS.entries()) {
    const userId = index === 2 ? demo.id : others[(index + 1) % others.length]!.id
    demands(world).put({
      id: world.store.nextId(),
      userId,
      demandName: shown.name,
      demandDescription: shown.text,
      rewardType: shown.rewardType,
      rewardAmount: shown.rewardAmount,
      status: OPEN,
      responders: index === 2 ? others.slice(1, 3).map(({ id }) => id) : [],
      createdAt: Date.now() - (index + 1) * DAY_MS,
      acceptStatus: 0,
      displayTag: shown.tag,
      viewCount: 40 + index * 13,
    })
  }
}

export const completedDemandYuan = (world: World, userId: number): number =>
  demands(world)
    .filter((demand) => demand.winnerUserId === userId && demand.status === COMPLETED && demand.rewardType === 2)
    .reduce((sum, demand) => sum + demand.rewardAmount, 0)
