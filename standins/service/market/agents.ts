import { randomUUID } from 'node:crypto'
import { changePoints, users, type User } from '../account/users.ts'
import { CATEGORIES, CREATORS, SOLD_AGENTS, type SoldAgent } from '../content/agents.ts'
import { page, Refusal, required, route, text, wholeNumber, type Fields, type Route } from '../core/router.ts'
import { beijingTime, DAY_MS } from '../core/time.ts'
import type { World } from '../core/world.ts'
import { channelOf, describeOrder, openOrder, type Order } from '../payments/orders.ts'
import { notify } from '../messaging/notices.ts'
import { evaluationStats, mayEvaluate, myEvaluation } from './evaluations.ts'
import { packagePath } from './packages.ts'

const AUDIT = { pending: 0, approved: 1, rejected: 2 }
const POINTS = 1
const CASH = 2

export interface Version {
  id: bigint
  agentId: bigint
  version: string
  packageUrl: string
  releaseNotes: string
  createdAt: number
  auditStatus: number
  auditRemark: string
  auditModifySuggestion: string
  /** What the creator submitted with it; it becomes the agent's own when the version is approved. */
  submission: Fields
}

export interface MarketAgent {
  id: bigint
  createBy: number
  /** On the shelf. */
  status: number
  createdAt: number
  hireCount: number
  badges: string[]
  /** Fields of the publish form, as they are sold now. */
  offer: Fields
  versions: Version[]
  settledPoints: number
  settledCash: number
}

export interface Purchase {
  id: bigint
  accessKey: string
  userId: number
  agentId: bigint
  /** 1 active, 0 ended. */
  status: number
  createdAt: number
  paidPoints: number
  paidYuan: number
}

export const agents = (world: World) => world.store.of<MarketAgent>('market-agent')
export const purchases = (world: World) => world.store.of<Purchase>('purchase')

const BADGES: Record<string, { badgeName: string; badgeColor: string }> = {
  HOT: { badgeName: '热门', badgeColor: '#E74C3C' },
  FEATURED: { badgeName: '精选', badgeColor: '#D4A017' },
  NEW_STAR: { badgeName: '新锐', badgeColor: '#4A90D9' },
  OFFICIAL: { badgeName: '官方认证', badgeColor: '#8E44AD' },
}

export const agentOf = (world: World, id: unknown): MarketAgent => {
  const agent = agents(world).get(text(id))
  if (!agent) throw new Refusal('智能体不存在', 404)
  return agent
}

const newestFirst = (agent: MarketAgent): Version[] =>
  [...agent.versions].sort((one, other) => (one.id < other.id ? 1 : -1))
const onSale = (agent: MarketAgent): Version | undefined =>
  newestFirst(agent).find(({ auditStatus }) => auditStatus === AUDIT.approved)
const isListed = (agent: MarketAgent): boolean =>
  agent.status === 1 && onSale(agent) !== undefined && agent.offer.visibility !== 'SPECIFIC_REQUIREMENT'

/** What was made for one requirement is sold to whoever published that. */
const isMadeFor = (world: World, user: User, agent: MarketAgent): boolean =>
  agent.offer.visibility === 'SPECIFIC_REQUIREMENT' &&
  agent.status === 1 &&
  onSale(agent) !== undefined &&
  world.store.of<{ id: bigint; userId: number }>('demand').get(text(agent.offer.relatedDemandId))?.userId === user.id

const describeVersion = ({ createdAt, submission, ...version }: Version) => ({
  ...version,
  createTime: beijingTime(createdAt),
  ...(version.auditStatus === AUDIT.rejected ? { snapshot: { ...submission, versionId: version.id } } : {}),
})

const hasBought = (world: World, user: User, agent: MarketAgent) =>
  purchases(world).find(
    (purchase) => purchase.userId === user.id && purchase.agentId === agent.id && purchase.status === 1,
  )

function agentFields(world: World, agent: MarketAgent): Fields {
  const creator = users(world).get(agent.createBy)
  const version = onSale(agent)
  return {
    id: agent.id,
    ...agent.offer,
    status: agent.status,
    createBy: agent.createBy,
    createTime: beijingTime(agent.createdAt),
    publisherName: agent.offer.publisherName || creator?.nickname,
    publisherNickname: creator?.nickname,
    publisherPhone: creator?.phone,
    hireCount: agent.hireCount,
    latestVersionId: version?.id ?? null,
  }
}

/** An entry as every list of the market shows it. The package itself is for those who bought it. */
export function describeAgent(world: World, user: User, agent: MarketAgent): Fields {
  const version = onSale(agent)
  const bought = hasBought(world, user, agent) !== undefined
  const open = bought || agent.createBy === user.id
  return {
    agent: agentFields(world, agent),
    isBuy: bought,
    badgeList: agent.badges.map((badgeType) => ({ badgeType, ...BADGES[badgeType] })),
    evaluationStats: evaluationStats(world, agent),
    latestVersion: version
      ? {
          id: version.id,
          version: version.version,
          releaseNotes: version.releaseNotes,
          ...(open ? { packageUrl: version.packageUrl } : {}),
        }
      : null,
  }
}

const LEVELS = new Map(CREATORS.map((creator) => [creator.phone, creator]))

function creatorCard(world: World, id: unknown): Fields {
  const creator = users(world).get(text(id))
  if (!creator) throw new Refusal('创作者不存在', 404)
  const own = agents(world).filter((agent) => agent.createBy === creator.id)
  const stats = own.map((agent) => evaluationStats(world, agent)).filter(({ reviewCount }) => reviewCount > 0)
  const mean = (pick: (stat: (typeof stats)[number]) => number) =>
    stats.length ? stats.reduce((sum, stat) => sum + pick(stat), 0) / stats.length : 0
  const level = LEVELS.get(creator.phone)
  return {
    creatorId: creator.id,
    creatorName: creator.nickname,
    nickname: creator.nickname,
    avatar: creator.avatar,
    phone: creator.phone,
    level: level?.level ?? 1,
    levelName: level?.levelName ?? '创作者',
    levelBadgeText: `Lv.${level?.level ?? 1}`,
    totalOrders: own.reduce((sum, agent) => sum + agent.hireCount, 0),
    positiveRate: Math.round(mean((stat) => stat.favorableRate)),
    avgRating: Number(mean((stat) => stat.averageRating).toFixed(1)),
    settledDays: Math.max(1, Math.floor((Date.now() - creator.createdAt) / DAY_MS)),
  }
}

/** With a `user` also what was made for a requirement of theirs. */
export function searchAgents(world: World, query: URLSearchParams, user?: User): MarketAgent[] {
  const wanted = (name: string) => text(query.get(name))
  const keyword = wanted('keyword').toLowerCase()
  const found = agents(world).filter(
    (agent) =>
      (isListed(agent) || (user !== undefined && isMadeFor(world, user, agent))) &&
      [agent.offer.agentName, agent.offer.summary, agent.offer.tags].join(' ').toLowerCase().includes(keyword) &&
      (!wanted('categoryId') || text(agent.offer.categoryId) === wanted('categoryId')) &&
      (!wanted('badgeType') || agent.badges.includes(wanted('badgeType'))) &&
      (!wanted('creatorId') || String(agent.createBy) === wanted('creatorId')) &&
      (!wanted('priceType') || text(agent.offer.priceType) === wanted('priceType')),
  )
  const order: Record<string, (agent: MarketAgent) => number> = {
    SALES_DESC: (agent) => agent.hireCount,
    RATING_DESC: (agent) => evaluationStats(world, agent).averageRating,
    NEWEST: (agent) => agent.createdAt,
  }
  const rank = order[wanted('sortType')]
  return rank ? found.sort((one, other) => rank(other) - rank(one)) : found
}

/** Gives the agent to the buyer and the income to its creator. */
function deliver(world: World, userId: number, agent: MarketAgent, paid: { points: number; yuan: number }): Fields {
  const version = onSale(agent)
  if (!version) throw new Refusal('该智能体暂无可安装的版本', 409)
  purchases(world).put({
    id: world.store.nextId(),
    accessKey: randomUUID(),
    userId,
    agentId: agent.id,
    status: 1,
    createdAt: Date.now(),
    paidPoints: paid.points,
    paidYuan: paid.yuan,
  })
  agents(world).change(agent.id, {
    hireCount: agent.hireCount + 1,
    settledPoints: agent.settledPoints + paid.points,
    settledCash: agent.settledCash + paid.yuan,
  })
  return { packageUrl: version.packageUrl, latestVersionId: version.id, createBy: agent.createBy }
}

export const deliverAgent = (world: World, order: Order): Fields =>
  deliver(world, order.userId, agentOf(world, order.about.agentId), { points: 0, yuan: order.amount })

const priceOf = ({ offer }: MarketAgent) =>
  Number(offer.priceType) === CASH
    ? Number(offer.priceAmountCent ?? Number(offer.price) * 100) / 100
    : Number(offer.pricePoints ?? offer.price ?? 0)

const SUBMITTED = [
  'agentName',
  'icon',
  'publisherName',
  'summary',
  'description',
  'tags',
  'coverImage',
  'demoVideoUrl',
  'price',
  'priceType',
  'priceAmountCent',
  'pricePoints',
  'visibility',
  'relatedDemandId',
  'conversationLink',
  'attachments',
  'categoryId',
]

const submissionOf = (body: Fields): Fields =>
  Object.fromEntries(SUBMITTED.filter((name) => name in body).map((name) => [name, body[name]]))

const checkPackage = (value: unknown): string => {
  const address = required(value, '请先上传智能体安装包')
  if (!address.startsWith('https://')) throw new Refusal('安装包地址无效', 400)
  return address
}

const nextVersion = (agent: MarketAgent | undefined): string => `1.${agent?.versions.length ?? 0}.0`

function submit(world: World, agent: MarketAgent | undefined, agentId: bigint, body: Fields): Version {
  return {
    id: world.store.nextId(),
    agentId,
    version: nextVersion(agent),
    packageUrl: checkPackage(body.packageUrl),
    releaseNotes: text(body.releaseNotes) || '首次发布',
    createdAt: Date.now(),
    auditStatus: AUDIT.pending,
    auditRemark: '',
    auditModifySuggestion: '',
    submission: submissionOf(body),
  }
}

const REVIEW_MS = 20_000

/** Nobody reviews at this service: a submission passes after a moment. */
function reviewed(world: World, agent: MarketAgent): MarketAgent {
  const due = agent.versions.filter(
    (version) => version.auditStatus === AUDIT.pending && version.createdAt < Date.now() - REVIEW_MS,
  )
  return due.length ? audit(world, agent, due.at(-1)!.id, AUDIT.approved, '') : agent
}

function audit(world: World, agent: MarketAgent, versionId: bigint, auditStatus: number, remark: string): MarketAgent {
  const passed = auditStatus === AUDIT.approved
  notify(world, agent.createBy, {
    noticeType: 1,
    messageLevel: passed ? 1 : 2,
    alertStyle: passed ? 'info' : 'warning',
    noticeTitle: passed ? '智能体审核通过' : '智能体审核未通过',
    noticeContent: `“${text(agent.offer.agentName)}”${passed ? '已通过审核并上架。' : `未通过审核：${remark || '请按建议修改后重新提交'}。`}`,
    redirectParams: { target: 'creatorCenter' },
  })
  const versions = agent.versions.map((version) =>
    version.id === versionId
      ? { ...version, auditStatus, auditRemark: remark, auditModifySuggestion: remark && `请修改：${remark}` }
      : version,
  )
  const submission = versions.find(({ id }) => id === versionId)?.submission
  return agents(world).change(agent.id, {
    versions,
    ...(passed ? { offer: { ...agent.offer, ...submission }, status: 1 } : {}),
  })
}

const ownAgent = (world: World, user: User, id: unknown): MarketAgent => {
  const agent = agentOf(world, id)
  if (agent.createBy !== user.id) throw new Refusal('只能管理自己发布的智能体', 403)
  return agent
}

export const agentMarketRoutes: Route[] = [
  route('GET /agent-market/list', ({ world, user, query }) =>
    page(
      searchAgents(world, query, user).map((agent) => describeAgent(world, user, agent)),
      query,
      12,
    ),
  ),
  route('GET /agent-market/category/list', () => CATEGORIES),
  route('GET /creator-level/profile-card', ({ world, query }) => creatorCard(world, query.get('creatorId'))),

  route('GET /agent-market/my-buy', ({ world, user, query }) => {
    const shown = page(
      purchases(world)
        .filter((purchase) => purchase.userId === user.id)
        .reverse(),
      query,
    )
    const records = shown.records.flatMap((purchase) => {
      // Its creator may have deleted the agent meanwhile.
      const agent = agents(world).get(purchase.agentId)
      if (!agent) return []
      const versions = newestFirst(agent)
        .filter(({ auditStatus }) => auditStatus === AUDIT.approved)
        .map(describeVersion)
      const createTime = beijingTime(purchase.createdAt)
      const key = {
        accessKey: purchase.accessKey,
        status: purchase.status,
        createTime,
        issuedAt: createTime,
        expireAt: null,
      }
      return [{ agent: agentFields(world, agent), key, versions, latestVersion: versions[0] ?? null, createTime }]
    })
    return { ...shown, records }
  }),

  route('POST /agent-market/buy', ({ world, user, body }) => {
    const agent = agentOf(world, body.agentId)
    if (!isListed(agent) && !isMadeFor(world, user, agent)) throw new Refusal('该智能体已下架', 409)
    if (agent.createBy === user.id) throw new Refusal('不能雇佣自己发布的智能体', 409)
    if (hasBought(world, user, agent)) throw new Refusal('你已雇佣该智能体，可直接安装', 409)
    const price = priceOf(agent)
    if (Number(agent.offer.priceType) === CASH) {
      return describeOrder(
        openOrder(world, user, {
          kind: 'agent',
          amount: price,
          payChannel: channelOf(body.payChannel),
          about: { agentId: agent.id },
        }),
      )
    }
    if (user.points < price) {
      throw new Refusal('积分不足，请先充值', 400, {
        data: { errorCode: 'INSUFFICIENT_PURCHASE_POINTS', shortfallPoints: price - user.points },
      })
    }
    return world.store.together(() => {
      if (price)
        changePoints(world, user.id, -price, {
          bizType: 'AGENT_BUY',
          bizTypeText: '雇佣智能体',
          remark: text(agent.offer.agentName),
        })
      return deliver(world, user.id, agent, { points: price, yuan: 0 })
    })
  }),

  route('POST /agent-market/refund', ({ world, user, body }) => {
    const purchase = purchases(world).find(
      (known) => known.userId === user.id && known.accessKey === text(body.accessKey),
    )
    if (!purchase) throw new Refusal('雇佣记录不存在', 404)
    if (purchase.status !== 1) throw new Refusal('该雇佣记录已退款', 409)
    if (purchase.createdAt < Date.now() - DAY_MS) throw new Refusal('已超过 24 小时退款期限', 409)
    world.store.together(() => {
      purchases(world).change(purchase.id, { status: 0 })
      const agent = agents(world).get(purchase.agentId)
      if (agent) {
        agents(world).change(agent.id, {
          hireCount: agent.hireCount - 1,
          settledPoints: agent.settledPoints - purchase.paidPoints,
          settledCash: agent.settledCash - purchase.paidYuan,
        })
      }
      if (purchase.paidPoints) {
        changePoints(world, user.id, purchase.paidPoints, { bizType: 'AGENT_REFUND', bizTypeText: '雇佣退款' })
      }
    })
  }),

  route('GET /agent-market/my-publish', ({ world, user, query }) => {
    const own = agents(world)
      .filter((agent) => agent.createBy === user.id)
      .reverse()
    const shown = page(own, query)
    return {
      ...shown,
      records: shown.records.map((stored) => {
        const agent = reviewed(world, stored)
        return {
          agent: agentFields(world, agent),
          versions: newestFirst(agent).map(describeVersion),
          currentVersion: onSale(agent) && describeVersion(onSale(agent)!),
          settledPoints: agent.settledPoints,
          settledCash: agent.settledCash,
          settledIncome: agent.settledCash,
          settledBeans: 0,
          totalIncome: agent.settledCash,
        }
      }),
    }
  }),
  route('DELETE /agent-market/my-publish/:id', ({ world, user, params }) => {
    const agent = ownAgent(world, user, params.id)
    if (agent.status === 1) throw new Refusal('请先下架再删除', 409)
    return agents(world).remove(agent.id)
  }),
  route('PUT /agent-market', ({ world, user, body }) => {
    const agent = ownAgent(world, user, body.id)
    const status = wholeNumber(body.status, 0) === 1 ? 1 : 0
    if (status === 1 && !onSale(agent)) throw new Refusal('审核通过后才能上架', 409)
    agents(world).change(agent.id, { status })
  }),
  route('POST /agent-market/publish', ({ world, user, body }) => {
    required(body.agentName, '请填写智能体名称')
    const id = world.store.nextId()
    const version = submit(world, undefined, id, { ...body, releaseNotes: '' })
    agents(world).put({
      id,
      createBy: user.id,
      status: 0,
      createdAt: Date.now(),
      hireCount: 0,
      badges: [],
      offer: submissionOf(body),
      versions: [version],
      settledPoints: 0,
      settledCash: 0,
    })
    return { id, versionId: version.id }
  }),
  route('POST /agent-market/version/update', ({ world, user, body }) => {
    const agent = ownAgent(world, user, body.agentId)
    const version = submit(world, agent, agent.id, body)
    agents(world).change(agent.id, { versions: [...agent.versions, version] })
    return { id: agent.id, versionId: version.id }
  }),
  route('POST /agent-market/calculate-estimated-income', ({ body }) => {
    const cash = Number(body.priceType) === CASH
    const price = Number(body.price) || 0
    const estimatedIncome = cash ? Math.round(price * 80) / 100 : Math.floor(price * 0.8)
    return {
      estimatedIncome,
      message: `每次雇佣预计收入 ${estimatedIncome}${cash ? ' 元' : ' 积分'}（平台服务费 20%）`,
    }
  }),

  route('GET /agent-market/:id', ({ world, user, params }) => {
    const agent = reviewed(world, agentOf(world, params.id))
    if (
      !isListed(agent) &&
      !isMadeFor(world, user, agent) &&
      agent.createBy !== user.id &&
      !hasBought(world, user, agent)
    )
      throw new Refusal('该智能体已下架', 404)
    const { creatorId, creatorName, level, levelName, totalOrders } = creatorCard(world, agent.createBy)
    return {
      ...describeAgent(world, user, agent),
      canEvaluate: mayEvaluate(world, user, agent),
      myEvaluation: myEvaluation(world, user, agent),
      creatorLevel: { creatorId, creatorName, level, levelName, totalOrders },
    }
  }),

  route('GET /market/ranking', ({ world, user, query }) => {
    const limit = wholeNumber(query.get('limit'), 10, 1, 50)
    const best = searchAgents(world, new URLSearchParams({ sortType: 'SALES_DESC' })).slice(0, limit)
    const creators = [
      ...new Set(
        agents(world)
          .all()
          .map((agent) => agent.createBy),
      ),
    ].map((id) => creatorCard(world, id))
    return {
      agentRanking: best.map((agent) => {
        const stats = evaluationStats(world, agent)
        return {
          ...describeAgent(world, user, agent),
          evaluationStats: {
            ...stats,
            avgRating: stats.averageRating,
            evaluationCount: stats.reviewCount,
            totalOrders: agent.hireCount,
          },
        }
      }),
      creatorRanking: creators
        .sort((one, other) => Number(other.totalOrders) - Number(one.totalOrders))
        .slice(0, limit),
    }
  }),
]

export const agentMarketScript: Route[] = [
  route('POST /audit', ({ world, body }) => {
    const pending = agents(world)
      .all()
      .flatMap((agent) => agent.versions.map((version) => ({ agent, version })))
    const found = pending.findLast(({ version }) =>
      body.versionId ? String(version.id) === text(body.versionId) : version.auditStatus === AUDIT.pending,
    )
    if (!found) throw new Refusal('nothing waits for a review', 409, { status: 409 })
    audit(
      world,
      found.agent,
      found.version.id,
      body.approved === false ? AUDIT.rejected : AUDIT.approved,
      text(body.remark),
    )
  }),
  route('POST /agent-version', ({ world, body }) => {
    const agent = agentOf(world, body.agentId)
    const [newest] = newestFirst(agent)
    const version = {
      ...newest!,
      id: world.store.nextId(),
      version: nextVersion(agent),
      releaseNotes: text(body.releaseNotes),
      createdAt: Date.now(),
    }
    agents(world).change(agent.id, { versions: [...agent.versions, version] })
  }),
]

/** What creators may add to their agent: a film, a conversation to read, files. */
const shownWith = (world: World, sold: SoldAgent): Fields => ({
  conversationLink: `${world.filesUrl}/static/clone-cases/${encodeURIComponent('对话.html')}`,
  demoVideoUrl: `${world.filesUrl}/static/videos/tutorial.webm?v=${sold.slug}`,
  attachments: [
    {
      name: '示例成果.svg',
      url: `${world.filesUrl}/static/covers/${sold.slug}-sample.svg`,
      fileType: 'image/svg+xml',
      size: 2048,
    },
  ],
})

export function seedAgents(world: World, creators: User[]): void {
  for (const [index, sold] of SOLD_AGENTS.entries()) {
    const id = world.store.nextId()
    const createdAt = Date.now() - (SOLD_AGENTS.length - index) * 11 * DAY_MS
    const cash = sold.yuan !== undefined
    const offer: Fields = {
      agentName: sold.name,
      icon: `${world.filesUrl}/static/avatars/${sold.slug}.svg`,
      coverImage: `${world.filesUrl}/static/covers/${sold.slug}.svg?t=${encodeURIComponent(sold.name.split('·')[0] ?? '')}`,
      summary: sold.summary,
      description: `<p>${sold.soul.replace(/^你是/, '我是').replaceAll('你', '我')}</p><ul>${sold.details.map((line) => `<li>${line}</li>`).join('')}</ul>`,
      tags: sold.tags.join(','),
      categoryId: sold.categoryId,
      priceType: cash ? CASH : POINTS,
      price: sold.yuan ?? sold.points ?? 0,
      priceAmountCent: cash ? Math.round(sold.yuan! * 100) : null,
      pricePoints: cash ? null : (sold.points ?? 0),
      visibility: 'PUBLIC',
      ...(index < 2 ? shownWith(world, sold) : { conversationLink: '', demoVideoUrl: '', attachments: [] }),
    }
    const versions = sold.versions.map((releaseNotes, place): Version => ({
      id: world.store.nextId(),
      agentId: id,
      version: `1.${place}.0`,
      releaseNotes,
      packageUrl: `${world.filesUrl}/${packagePath(sold.slug, place + 1)}`,
      createdAt: createdAt + place * 9 * DAY_MS,
      auditStatus: AUDIT.approved,
      auditRemark: '',
      auditModifySuggestion: '',
      submission: {},
    }))
    agents(world).put({
      id,
      createBy: creators[sold.creator]!.id,
      status: 1,
      createdAt,
      hireCount: sold.hired,
      badges: sold.badges,
      offer,
      versions,
      settledPoints: 0,
      settledCash: 0,
    })
  }
}
