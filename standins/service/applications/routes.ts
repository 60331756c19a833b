import { readFileSync } from 'node:fs'
import path from 'node:path'
import { secret, type User } from '../account/users.ts'
import { APPLICATION_CATEGORIES, APPLICATIONS, type SoldApplication } from '../content/applications.ts'
import { addComment, commentCount, commentPage, likeComment, removeComment, toggle } from '../core/comments.ts'
import { page, Refusal, route, text, wholeNumber, type Fields, type Route } from '../core/router.ts'
import { beijingTime, DAY_MS } from '../core/time.ts'
import type { World } from '../core/world.ts'
import { channelOf, describeOrder, openOrder, type Order } from '../payments/orders.ts'

interface Subscription {
  /** "<user>:<application>" */
  id: string
  userId: number
  appId: number
  active: boolean
  grantType: 'FREE' | 'TRIAL' | 'PAID'
  /** Free ones have no end. */
  expiresAt?: number
  trialUsed: boolean
}

interface Opinion {
  id: string
  likedBy: number[]
  ratings: Record<string, number>
}

const subscriptions = (world: World) => world.store.of<Subscription>('subscription')
const opinions = (world: World) => world.store.of<Opinion>('app-opinion')

const opinionOf = (world: World, appId: number): Opinion =>
  opinions(world).get(appId) ?? { id: String(appId), likedBy: [], ratings: {} }

function applicationOf(id: unknown): SoldApplication {
  const found = APPLICATIONS.find((sold) => String(sold.id) === text(id))
  if (!found) throw new Refusal('应用不存在', 404)
  return found
}

const subscriptionOf = (world: World, user: User, app: SoldApplication) =>
  subscriptions(world).get(`${user.id}:${app.id}`)
const isOpen = (subscription: Subscription | undefined): boolean =>
  subscription?.active === true && (subscription.expiresAt === undefined || subscription.expiresAt > Date.now())

const pageOf = (world: World, app: SoldApplication) => `${world.filesUrl}/apps/${app.page}/index.html`

function describe(world: World, user: User, app: SoldApplication): Fields {
  const kept = subscriptionOf(world, user, app)
  const open = isOpen(kept)
  const ratings = Object.values(opinionOf(world, app.id).ratings)
  const sign = encodeURIComponent([...app.name][0] ?? '')
  return {
    appId: app.id,
    name: app.name,
    logoUrl: `${world.filesUrl}/static/apps/${app.page}.svg?t=${sign}`,
    category: app.category,
    categoryLabel: APPLICATION_CATEGORIES.find(({ code }) => code === app.category)?.label,
    description: app.summary,
    avgRating: ratings.length
      ? Number((ratings.reduce((sum, score) => sum + score, 0) / ratings.length).toFixed(1))
      : 4.8,
    ratingCount: ratings.length,
    subscriberCount: app.users,
    accessMode: app.price ? 'PAID' : 'FREE',
    wechatPayEnabled: app.price > 0,
    alipayPayEnabled: app.price > 0,
    price: app.price,
    subscribeDurationDays: app.days,
    trialDays: app.trialDays,
    trialEligible: app.trialDays > 0 && !kept?.trialUsed && !open,
    ...entitlement(kept),
    redirectUris: [pageOf(world, app)],
  }
}

const entitlement = (kept: Subscription | undefined): Fields => ({
  subscribed: isOpen(kept),
  expireAt: kept?.expiresAt ? beijingTime(kept.expiresAt) : null,
  grantType: isOpen(kept) ? kept!.grantType : null,
})

function describeWhole(world: World, user: User, app: SoldApplication): Fields {
  const { likedBy, ratings } = opinionOf(world, app.id)
  const own = APPLICATIONS.filter(({ supplier }) => supplier === app.supplier)
  return {
    ...describe(world, user, app),
    introduction: `<p>${app.introduction}</p>`,
    demoMedia: [1, 2].map((place) => ({
      id: place,
      type: 'image',
      title: app.name,
      url: `${world.filesUrl}/static/covers/${app.page}-${place}.svg?t=${encodeURIComponent(app.name)}`,
    })),
    coreFeatures: app.features.map(([title, description], index) => ({ id: index + 1, title, description })),
    security: app.security.map((title, index) => ({ id: index + 1, title, description: '' })),
    supplier: {
      name: app.supplier,
      slogan: '认真做小工具',
      verified: true,
      settledDuration: { mode: 'YEAR_MONTH', years: 1, months: 4, days: 0 },
      applicationCount: own.length,
      totalUsers: own.reduce((sum, { users }) => sum + users, 0),
    },
    liked: likedBy.includes(user.id),
    likeCount: likedBy.length,
    myRating: ratings[user.id] ?? 0,
    version: '1.0.0',
    commentCount: commentCount(world, `app:${app.id}`),
  }
}

function subscribe(
  world: World,
  userId: number,
  app: SoldApplication,
  grantType: Subscription['grantType'],
  days: number,
): Fields {
  const id = `${userId}:${app.id}`
  const old = subscriptions(world).get(id)
  // A renewal adds to the time that is left.
  const from = isOpen(old) && old?.expiresAt ? old.expiresAt : Date.now()
  const kept = subscriptions(world).put({
    id,
    userId,
    appId: app.id,
    active: true,
    grantType,
    trialUsed: old?.trialUsed === true || grantType === 'TRIAL',
    ...(days ? { expiresAt: from + days * DAY_MS } : {}),
  })
  return { appId: app.id, status: 1, ...entitlement(kept) }
}

export const deliverApplication = (world: World, order: Order): Fields => {
  const app = applicationOf(order.about.appId)
  return subscribe(world, order.userId, app, 'PAID', app.days)
}

export const applicationRoutes: Route[] = [
  route('GET /app/categories', () => APPLICATION_CATEGORIES),
  route('GET /app/market/list', ({ world, user, query }) => {
    const keyword = text(query.get('keyword')).toLowerCase()
    const found = APPLICATIONS.filter(
      (app) =>
        `${app.name} ${app.summary}`.toLowerCase().includes(keyword) &&
        (!query.get('category') || app.category === query.get('category')) &&
        (!query.get('subscribed') || String(isOpen(subscriptionOf(world, user, app))) === query.get('subscribed')),
    )
    return page(
      found.map((app) => describe(world, user, app)),
      query,
      20,
    )
  }),
  route('GET /app/market/:id', ({ world, user, params }) => describeWhole(world, user, applicationOf(params.id))),
  route('POST /app/subscribe', ({ world, user, body }) => {
    const app = applicationOf(body.appId)
    if (body.action === 'trial') {
      if (!app.trialDays || subscriptionOf(world, user, app)?.trialUsed) throw new Refusal('试用机会已用完', 409)
      return subscribe(world, user.id, app, 'TRIAL', app.trialDays)
    }
    if (app.price) throw new Refusal('请先试用或支付后再使用', 402)
    return subscribe(world, user.id, app, 'FREE', 0)
  }),
  route('POST /app/subscribe/pay', ({ world, user, body }) => {
    const app = applicationOf(body.appId)
    if (!app.price) throw new Refusal('该应用免费，无需支付', 409)
    return describeOrder(
      openOrder(world, user, {
        kind: 'application',
        amount: app.price,
        payChannel: channelOf(body.payChannel),
        about: { appId: app.id },
      }),
    )
  }),
  route('POST /app/unsubscribe', ({ world, user, body }) => {
    const kept = subscriptionOf(world, user, applicationOf(body.appId))
    if (kept) subscriptions(world).change(kept.id, { active: false })
  }),
  route('POST /app/authorize', ({ world, user, body }) => {
    const app = applicationOf(body.appId)
    const kept = subscriptionOf(world, user, app)
    if (!isOpen(kept)) throw new Refusal(kept ? '订阅已过期，请重新订阅' : '未订阅该应用', 403)
    if (text(body.redirectUri) !== pageOf(world, app)) throw new Refusal('回调地址未登记', 400)
    const state = text(body.state)
    return {
      redirectUrl: `${pageOf(world, app)}?code=${secret(18)}${state ? `&state=${encodeURIComponent(state)}` : ''}`,
    }
  }),
  route('POST /app/:id/like', ({ world, user, params }) => {
    const app = applicationOf(params.id)
    const opinion = opinionOf(world, app.id)
    const { likedBy } = opinions(world).put({ ...opinion, likedBy: toggle(opinion.likedBy, user.id) })
    return { liked: likedBy.includes(user.id), likeCount: likedBy.length }
  }),
  route('POST /app/:id/rating', ({ world, user, params, body }) => {
    const app = applicationOf(params.id)
    const opinion = opinionOf(world, app.id)
    opinions(world).put({ ...opinion, ratings: { ...opinion.ratings, [user.id]: wholeNumber(body.score, 5, 1, 5) } })
    const { avgRating, ratingCount, myRating } = describeWhole(world, user, app)
    return { avgRating, ratingCount, myRating }
  }),
  route('GET /app/:id/comments', ({ world, user, params, query }) =>
    commentPage(world, user, `app:${applicationOf(params.id).id}`, query, 5),
  ),
  route('POST /app/:id/comments', ({ world, user, params, body }) =>
    addComment(world, user, `app:${applicationOf(params.id).id}`, body),
  ),
  route('POST /app/comments/:id/like', ({ world, user, params }) => likeComment(world, user, params.id)),
  route('DELETE /app/comments/:id', ({ world, user, params }) => removeComment(world, user, params.id)),
]

/** The page of an application, at "apps/<page>/index.html". */
export function applicationPage(key: string): Buffer | undefined {
  const [, name] = /^apps\/([a-z]+)\/index\.html$/.exec(key) ?? []
  return APPLICATIONS.some((app) => app.page === name)
    ? readFileSync(path.join(import.meta.dirname, `../content/apps/${name}.html`))
    : undefined
}
