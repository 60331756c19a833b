/*
 * Prices a points purchase, opens the order for it and books the points of an order. The quote
 * function works out principal and gift for one user and one amount; checkout stores that quote
 * inside the order, and deliverPoints books from the stored copy instead of pricing again. The
 * package list and the preview call the same quote function, so they show what a checkout at that
 * moment would fix. The order list is the state these steps share: it yields the number of paid
 * purchases and recognises repeated requests.
 */
import { changePoints, type User } from '../account/users.ts'
import { notify } from '../messaging/notices.ts'
import { page, Refusal, route, text, type Call, type Fields, type Route } from '../core/router.ts'
import { beijingTime, DAY_MS } from '../core/time.ts'
import type { World } from '../core/world.ts'
import { channelOf, describeOrder, openOrder, orders, type Order } from './orders.ts'

const POINTS_PER_YUAN = 100
const LEAST_YUAN = 1
const MOST_YUAN = 5000
const PRINCIPAL_VALIDITY = { value: 12, unit: 'MONTHS' }
/**
 * The value must stay a number of days: deliverPoints multiplies it by DAY_MS and does not look at
 * the unit.
 */
const GIFT_VALIDITY = { value: 30, unit: 'DAYS' }

const PACKAGES = [
  { packageId: 1, packageName: '体验包', amount: 10 },
  { packageId: 2, packageName: '轻量包', amount: 50 },
  { packageId: 3, packageName: '标准包', amount: 100 },
  { packageId: 4, packageName: '专业包', amount: 500 },
]

/**
 * Tiers must stay in rising order of minYuan, since quote takes the last one that the amount
 * reaches. orderPercents is indexed by the number of paid orders: 30 for the first purchase, 20
 * for the second, and no entry after that, which counts as 0.
 */
const PROMOTION = {
  revision: 3,
  policy: {
    firstOrders: { enabled: true, startsAt: '', endsAt: '' },
    threshold: { enabled: true, startsAt: '', endsAt: '' },
    member: { enabled: false, startsAt: '', endsAt: '' },
    tiers: [
      { minYuan: 50, percent: 5 },
      { minYuan: 100, percent: 10 },
      { minYuan: 500, percent: 15 },
    ],
    orderPercents: [30, 20],
  },
}

/** The better of the two subsidies counts, as the published rules say. */
function quote(world: World, user: User, amountYuan: number) {
  // Pending and refunded orders are left out, so the ordinal is one more than the recharges that
  // stand as paid right now.
  const paid = orders(world).filter(
    (order) => order.userId === user.id && order.kind === 'recharge' && order.tradeState === 'SUCCESS',
  ).length
  const principalPoints = amountYuan * POINTS_PER_YUAN
  const firstOrderPercent = PROMOTION.policy.orderPercents[paid] ?? 0
  // 100 yuan matches the second tier and 499 still does; 30 yuan matches none and gets 0 percent.
  const tier = PROMOTION.policy.tiers.findLast(({ minYuan }) => amountYuan >= minYuan)
  const thresholdPercent = tier?.percent ?? 0
  const platformSource = firstOrderPercent >= thresholdPercent ? (firstOrderPercent ? 'FIRST_ORDERS' : '') : 'THRESHOLD'
  // The percentages are not added up: a first order of 500 yuan gets 30, and a third one gets 15
  // from its tier.
  const percent = Math.max(firstOrderPercent, thresholdPercent)
  // A first order of 100 yuan gives 10,000 × 30 / 100 = 3000 gift points.
  const platformPoints = Math.floor((principalPoints * percent) / 100)
  const promotion = {
    revision: PROMOTION.revision,
    platformSource,
    platformPoints,
    firstOrderPercent,
    thresholdPercent,
    matchedThresholdYuan: tier?.minYuan ?? null,
    memberPoints: 0,
    memberPercent: 0,
    effectiveLevel: 1,
    principalValidity: PRINCIPAL_VALIDITY,
    giftValidity: GIFT_VALIDITY,
    lines: [
      { kind: 'PRINCIPAL', points: principalPoints, percent: 0, validity: PRINCIPAL_VALIDITY },
      ...(platformSource ? [{ kind: platformSource, points: platformPoints, percent, validity: GIFT_VALIDITY }] : []),
    ],
  }
  return {
    amountYuan,
    cashPayableYuan: amountYuan,
    principalPoints,
    estimatedGiftPoints: platformPoints,
    estimatedTotalPoints: principalPoints + platformPoints,
    estimatedOrdinal: paid + 1,
    promotion,
    ruleVersion: 2,
    formalLevel: 1,
    levelRate: 0,
  }
}

type Quote = ReturnType<typeof quote>

/**
 * A named package wins over an amount sent beside it. Its price skips the range check, which
 * guards typed amounts.
 */
function amountOf(fields: Fields): { amount: number; packageId?: number; packageName: string } {
  const wanted = text(fields.packageId)
  const found = PACKAGES.find(({ packageId }) => String(packageId) === wanted)
  // Without this refusal an unknown package would fall through and be sold as a custom amount.
  if (wanted && !found) throw new Refusal('积分包不存在', 404)
  if (found) return found
  const amount = Number(fields.amount)
  // A missing or non-numeric amount has become NaN, which isInteger rejects together with
  // fractions such as 9.9.
  if (!Number.isInteger(amount) || amount < LEAST_YUAN || amount > MOST_YUAN)
    throw new Refusal(`请输入 ${LEAST_YUAN} 到 ${MOST_YUAN} 之间的整数金额`, 400)
  return { amount, packageName: '自定义金额' }
}

/** Books bought points: the gift apart from the principal, since it ends sooner. */
export function deliverPoints(world: World, order: Order): Fields {
  // Pricing again here could count this very order among the paid ones and pick the percentage of
  // the next purchase.
  const estimate = order.about.quote as Quote
  // The type of the entry matters elsewhere: memberStatus adds up RECHARGE entries as growth, so
  // the gift, booked under its own type, adds none.
  changePoints(world, order.userId, estimate.principalPoints, {
    bizType: 'RECHARGE',
    bizTypeText: '积分充值',
    remark: text(order.about.packageName),
  })
  // A purchase without a gift leaves no zero entry in the ledger.
  if (estimate.estimatedGiftPoints) {
    changePoints(world, order.userId, estimate.estimatedGiftPoints, {
      bizType: 'RECHARGE_GIFT',
      bizTypeText: '充值赠送',
      expiresAt: Date.now() + GIFT_VALIDITY.value * DAY_MS,
    })
  }
  notify(world, order.userId, {
    noticeTitle: '积分已到账',
    noticeContent: `本次购买的 ${estimate.estimatedTotalPoints} 积分已经到账。`,
    redirectParams: { target: '/dashboard/billing' },
  })
  const {
    estimatedOrdinal: ordinal,
    principalPoints,
    estimatedGiftPoints: giftPoints,
    estimatedTotalPoints: totalPoints,
    promotion,
  } = estimate
  // The smallest purchase is 1 yuan, or 100 principal points, so the rate never divides by zero;
  // 3000 on 10,000 gives 0.3.
  return {
    creditPoints: totalPoints,
    rechargeBreakdown: {
      ...breakdown(estimate),
      posted: {
        ordinal,
        principalPoints,
        giftPoints,
        totalPoints,
        promotion,
        appliedRate: giftPoints / principalPoints,
      },
    },
  }
}

const breakdown = (estimate: Quote) => ({
  amountYuan: estimate.amountYuan,
  cashYuan: estimate.cashPayableYuan,
  withdrawablePointsUsed: 0,
  estimate,
})

function checkout({ world, user }: Call, selection: Fields, channel: unknown, requestId: string): Fields {
  // The same request may come twice when its answer was lost: it must not make a second order.
  const known = requestId && orders(world).find((order) => order.userId === user.id && order.requestId === requestId)
  // This comes before the amount is read, so a repeat that names another amount still gets the
  // first order.
  if (known) return describeOrder(known)
  const { amount, packageId, packageName } = amountOf(selection)
  const estimate = quote(world, user, amount)
  // The quote is frozen in the order, so purchases paid between checkout and delivery do not
  // change its gift.
  const order = openOrder(world, user, {
    kind: 'recharge',
    amount,
    payChannel: channelOf(channel),
    about: { packageId, packageName, quote: estimate },
    result: { rechargeBreakdown: breakdown(estimate) },
    ...(requestId ? { requestId } : {}),
  })
  return describeOrder(order)
}

/**
 * The scripted terms are spread last and win over the constants in the answer; amountOf keeps
 * checking against the constants.
 */
export const walletRoutes: Route[] = [
  route('GET /payment-order/terms', ({ world }) => ({
    campaignActive: true,
    promotion: PROMOTION,
    minAmountYuan: LEAST_YUAN,
    maxAmountYuan: MOST_YUAN,
    denominationsYuan: [20, 50, 100, 200, 500],
    pointsPerYuan: POINTS_PER_YUAN,
    ...world.script.terms,
  })),
  route('GET /recharge-package/list', ({ world, user }) =>
    PACKAGES.map((offer) => {
      // The gift depends on who asks: the 50 yuan package brings 1500 points on a first purchase,
      // 1000 on a second and 250 later.
      const {
        principalPoints,
        estimatedGiftPoints: giftPoints,
        estimatedTotalPoints,
      } = quote(world, user, offer.amount)
      return {
        id: offer.packageId,
        ...offer,
        principalPoints,
        giftPoints,
        estimatedTotalPoints,
        creditMultiplier: 1,
        bonusAmount: 0,
      }
    }),
  ),
  route('POST /payment-order/preview', ({ world, user, body }) => quote(world, user, amountOf(body).amount)),
  route('POST /payment-order/checkout', (call) => {
    const requestId = text(call.body.requestId)
    // Only the form of a version 4 UUID passes: a 4 opens the third group, and 8, 9, a or b the
    // fourth.
    if (!/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i.test(requestId))
      throw new Refusal('requestId 无效', 400)
    return checkout(call, call.body, call.body.payChannel, requestId)
  }),
  route('POST /payment-order/:channel/create', (call) =>
    checkout(call, { packageId: call.query.get('packageId') }, call.params.channel, ''),
  ),
  route('POST /payment-order/:channel/create-direct', (call) =>
    checkout(call, { amount: call.body.amount }, call.params.channel, ''),
  ),
  route('GET /payment-order/my-records', ({ world, user, query }) => {
    // Choosing by paidAt keeps a refunded purchase in the list, where it shows status 2.
    const bought = orders(world)
      .filter((order) => order.userId === user.id && order.kind === 'recharge' && order.paidAt !== undefined)
      .reverse()
    return page(
      bought.map((order) => ({
        ...describeOrder(order),
        packageId: order.about.packageId ?? null,
        packageName: order.about.packageName,
        payTime: beijingTime(order.paidAt),
        createTime: beijingTime(order.createdAt),
        status: order.tradeState === 'REFUND' ? 2 : 1,
        statusText: order.tradeState === 'REFUND' ? '已退款' : '已到账',
      })),
      query,
      20,
    )
  }),
]
