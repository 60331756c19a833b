/*
 * Follows a user from real-name certification through payroll authorisation to the income from
 * sold agents. The certification record, stored under the user's id, is the shared state: it
 * exists once the user is certified, and its `payroll` number drives the status answers.
 * Certification has to come first, since a payroll review needs the record. Both status routes and
 * the review request load it through `certificationOf`, which also moves a finished review on. A
 * separate control route lets a test set the payroll state and the pending cash.
 */
import { users, type User } from '../account/users.ts'
import { page, Refusal, required, route, text, type Fields, type Route } from '../core/router.ts'
import { beijingTime } from '../core/time.ts'
import type { World } from '../core/world.ts'
import { completedDemandYuan } from '../demands/routes.ts'
import { agents, purchases } from '../market/agents.ts'
import { renderSVG } from 'uqr'

interface Certification {
  /** The user's id. */
  id: number
  realName: string
  idNo: string
  phone: string
  /** 0 not authorised, 1 under review, 2 approved, 3 rejected. */
  payroll: number
  payrollAskedAt?: number
  rejectReason: string
}

const certifications = (world: World) => world.store.of<Certification>('certification')

const REVIEW_MS = 15_000
const CREATOR_SHARE = 0.8

/**
 * Keeps `shown` characters at both ends: an 18-character ID number with 3 shown gets 12 stars in
 * between, a three-character name with 1 shown gets one. `shown` must be at least 1, because
 * `slice(-0)` returns the whole value.
 */
const covered = (value: string, shown: number) =>
  value.slice(0, shown) + '*'.repeat(Math.max(0, value.length - 2 * shown)) + value.slice(-shown)

/**
 * No timer runs for a review; it ends when somebody looks. Asked 10 seconds ago, the state is
 * still 1; at 20 seconds this call stores 2 and returns the changed record.
 */
function certificationOf(world: World, user: User): Certification | undefined {
  const own = certifications(world).get(user.id)
  const passes = own?.payroll === 1 && (own.payrollAskedAt ?? 0) < Date.now() - REVIEW_MS
  return passes ? certifications(world).change(user.id, { payroll: 2 }) : own
}

/**
 * Indexed by the `payroll` number, so the order must match its states 0 to 3.
 */
const HINTS = ['请先完成发薪平台授权', '授权审核中，请稍候', '已授权，每月 10 日结算', '授权未通过，请重新提交']

function payrollStatus(own: Certification | undefined): Fields {
  // -1 stands for a user without certification. It matches no hint, which brings up the fallback
  // text, and leaves both flags below false.
  const status = own?.payroll ?? -1
  return {
    authStatus: status,
    authorized: status === 2,
    withdrawClickable: status === 0 || status === 3,
    qrcodeUrl: own
      ? `data:image/svg+xml;base64,${Buffer.from(renderSVG(`quelvar-demo-payroll:${own.id}`, { border: 2 })).toString('base64')}`
      : '',
    rejectReason: own?.rejectReason ?? '',
    statusHint: HINTS[status] ?? '请先完成实名认证',
  }
}

function onboarding({ world, user }: { world: World; user: User }): Fields {
  const own = certificationOf(world, user)
  const payroll = payrollStatus(own)
  return {
    realnameVerified: own !== undefined,
    auditStatus: own ? 1 : 0,
    currentStep: own ? 0 : 1,
    currentStepHint: own ? '' : '完成实名认证后即可发布智能体',
    realName: own ? covered(own.realName, 1) : '',
    idNo: own ? covered(own.idNo, 3) : '',
    phone: own ? covered(own.phone, 3) : user.phone,
    realnameInfo: own ? { realName: covered(own.realName, 1) } : null,
    payrollAuthStatus: payroll.authStatus,
    payrollAuthorized: payroll.authorized,
    payrollWithdrawClickable: payroll.withdrawClickable,
    payrollQrcodeUrl: payroll.qrcodeUrl,
    payrollRejectReason: payroll.rejectReason,
    payrollStatusHint: payroll.statusHint,
  }
}

/**
 * Rounds to two decimals: 19.99 × 0.8 = 15.992 becomes 15.99.
 */
const cent = (yuan: number) => Math.round(yuan * 100) / 100

export const creatorScript: Route[] = [
  route('POST /creator', ({ world, body }) => {
    // A body without this field leaves the amount as it was; a text that is no number sets it to
    // 0.
    if (body.pendingCash !== undefined) world.script.pendingCash = Number(body.pendingCash) || 0
    const payroll = Number(body.payroll)
    // Asked for in the future, a review does not end by itself.
    for (const { id } of body.payroll === undefined ? [] : certifications(world).all())
      certifications(world).change(id, {
        payroll,
        payrollAskedAt: Number.MAX_SAFE_INTEGER,
        rejectReason: text(body.rejectReason),
      })
  }),
]

export const creatorRoutes: Route[] = [
  route('GET /creator/onboarding/status', onboarding),
  route('GET /creator/onboarding', onboarding),
  route('POST /user-realname-auth', ({ world, user, body }) => {
    const idNo = required(body.idNo, '请填写身份证号')
    if (!/^\d{17}[\dXx]$/.test(idNo)) throw new Refusal('身份证号格式不正确', 400)
    // Certifying again replaces the record and puts payroll back to 0. The name and phone are
    // checked while the record is being built, so a missing one stops the call before anything is
    // written.
    certifications(world).put({
      id: user.id,
      realName: required(body.realName, '请填写真实姓名'),
      idNo,
      phone: required(body.phone, '请填写手机号'),
      payroll: 0,
      rejectReason: '',
    })
    users(world).change(user.id, { isCreator: true })
  }),
  route('GET /creator/payroll-auth/status', ({ world, user }) => payrollStatus(certificationOf(world, user))),
  route('POST /creator/payroll-auth/submit-review', ({ world, user }) => {
    // `change` throws an ordinary error for a missing record, which the client would see as a 500;
    // this gives a clear refusal instead.
    if (!certificationOf(world, user)) throw new Refusal('请先完成实名认证', 409)
    // Asking again restarts the 15 seconds and clears the reason of an earlier rejection.
    certifications(world).change(user.id, { payroll: 1, payrollAskedAt: Date.now(), rejectReason: '' })
  }),
  route('POST /creator/onboarding/getCashRewardPage', ({ world, user, body }) => {
    // Purchases without a payment in yuan are left out, and the latest sale comes first.
    const sold = purchases(world)
      .filter((purchase) => purchase.paidYuan > 0 && agents(world).get(purchase.agentId)?.createBy === user.id)
      .reverse()
    return page(
      sold.map((purchase) => ({
        id: purchase.id,
        orderId: String(purchase.id),
        agentName: agents(world).get(purchase.agentId)?.offer.agentName,
        buyerNickname: users(world).get(purchase.userId)?.nickname,
        creatorShare: cent(purchase.paidYuan * CREATOR_SHARE),
        status: purchase.status === 1 ? 1 : 4,
        statusDesc: purchase.status === 1 ? '已支付' : '已退款',
        createTime: beijingTime(purchase.createdAt),
      })),
      body,
    )
  }),
  route('GET /agent-market/my-total-income', ({ world, user }) => {
    const own = agents(world).filter((agent) => agent.createBy === user.id)
    // The share applies to agent sales alone, while completed demands count in full. Settled cash
    // of 100 and 49.5 with 200 from demands gives 149.5 × 0.8 + 200 = 319.6. Rounding happens
    // once, on the sum, so that errors of single agents do not add up.
    const cash = cent(
      own.reduce((sum, agent) => sum + agent.settledCash, 0) * CREATOR_SHARE + completedDemandYuan(world, user.id),
    )
    // Points are summed as they are, without the creator's share.
    const settledPoints = own.reduce((sum, agent) => sum + agent.settledPoints, 0)
    return {
      totalIncome: cash,
      pendingCash: world.script.pendingCash,
      withdrawableCash: cash,
      settledIncome: 0,
      settledPoints,
      pendingPoints: 0,
    }
  }),
]
