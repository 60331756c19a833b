import { isRecord, readList, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { units } from '../../text/amounts.ts'
import { parseBeijingTime } from '../../text/times.ts'

/** What the running promotions add to bought points. The service reckons; this only tells it. */

const policyOf = (rules: unknown): UnknownRecord => readRecord(readRecord(rules).policy)
const isPositive = (value: unknown): boolean => readText(value) !== '' && Number(value) > 0
const percentText = (rate: unknown): string => `${units(rate)}%`

// ---- rules and their time

/** From its start until just before its end; a side that is empty is open, one that cannot be read shuts the rule. */
export function isActive(rule: unknown, now = Date.now()): boolean {
  const { enabled, startsAt, endsAt } = readRecord(rule)
  return (
    enabled === true && (!startsAt || parseBeijingTime(startsAt) <= now) && (!endsAt || parseBeijingTime(endsAt) > now)
  )
}

/** The next moment at which other promotions are in force than now. */
export function nextRuleChange(rules: unknown, now = Date.now()): number | undefined {
  const { firstOrders, threshold, member } = policyOf(rules)
  const changes = [firstOrders, threshold, member]
    .map(readRecord)
    .filter(({ enabled }) => enabled === true)
    .flatMap(({ startsAt, endsAt }) => [startsAt, endsAt])
    .map(parseBeijingTime)
    .filter((time) => time > now)
  return changes.length ? Math.min(...changes) : undefined
}

export interface ThresholdTier extends UnknownRecord {
  minYuan: unknown
  percent: unknown
}

export function activeThresholdTiers(rules: unknown, now = Date.now()): ThresholdTier[] {
  const { threshold, tiers } = policyOf(rules)
  if (!isActive(threshold, now)) return []
  return readList(tiers)
    .filter((tier): tier is ThresholdTier => isRecord(tier) && isPositive(tier.minYuan) && isPositive(tier.percent))
    .sort((one, other) => Number(one.minYuan) - Number(other.minYuan))
}

// ---- the points of one order

const VALIDITY_UNITS: Record<string, string> = { DAYS: '天', MONTHS: '个月' }

export function validityText(validity: unknown): string {
  const { value, unit } = readRecord(validity)
  const name = VALIDITY_UNITS[readText(unit)]
  return isPositive(value) && name ? units(value) + name : ''
}

export interface PromotionRow {
  kind: string
  label: string
  positive: boolean
  percent: string
  points: string
  duration: string
  validity: string
}

/** Base points, what the platform adds, what the member's level adds. A priced line of the service goes before the snapshot's own fields. */
export function promotionRows(promotion: unknown, principal: unknown): PromotionRow[] {
  const snapshot = readRecord(promotion)
  const { platformSource, effectiveLevel, principalValidity, giftValidity } = snapshot
  const isFirstOrders = platformSource === 'FIRST_ORDERS'
  const kinds = [
    { kind: 'PRINCIPAL', label: '基础积分', points: principal, rate: undefined, validity: principalValidity },
    {
      kind: readText(platformSource),
      label: isFirstOrders ? '新客专享补贴' : '平台活动补贴',
      points: snapshot.platformPoints,
      rate: isFirstOrders ? snapshot.firstOrderPercent : snapshot.thresholdPercent,
      validity: giftValidity,
    },
    {
      kind: 'MEMBER',
      label: isPositive(effectiveLevel) ? `Lv${units(effectiveLevel)}会员补贴` : '会员补贴',
      points: snapshot.memberPoints,
      rate: snapshot.memberPercent,
      validity: giftValidity,
    },
  ]
  return kinds
    .map(({ kind, label, ...own }) => {
      const line = readRecord(readList(snapshot.lines).find((entry) => readRecord(entry).kind === kind))
      const points = line.points ?? own.points
      const rate = line.percent ?? own.rate
      const positive = isPositive(points)
      const duration = positive ? validityText(line.validity ?? own.validity) : ''
      return {
        kind,
        label,
        positive,
        duration,
        validity: duration && `${duration}有效`,
        percent: positive && isPositive(rate) ? percentText(rate) : '',
        points: points == null ? '—' : `${positive && kind !== 'PRINCIPAL' ? '+' : ''}${units(points)}`,
      }
    })
    .filter(({ kind, positive }) => kind !== 'MEMBER' || positive)
}

export interface OrderPoints {
  posted: boolean
  ordinal: unknown
  principal: unknown
  gift: unknown
  total: unknown
  promotion: UnknownRecord | undefined
}

/** What an order has brought, or will by its quote. */
export function orderPoints(split: unknown): OrderPoints | undefined {
  const { posted, estimate } = readRecord(split)
  const snapshot = isRecord(posted) ? posted : isRecord(estimate) ? estimate : undefined
  if (!snapshot) return undefined
  const isQuote = 'estimatedTotalPoints' in snapshot
  return {
    posted: isRecord(posted),
    principal: snapshot.principalPoints,
    promotion: isRecord(snapshot.promotion) ? snapshot.promotion : undefined,
    ordinal: isQuote ? snapshot.estimatedOrdinal : snapshot.ordinal,
    gift: isQuote ? snapshot.estimatedGiftPoints : snapshot.giftPoints,
    total: isQuote ? snapshot.estimatedTotalPoints : snapshot.totalPoints,
  }
}

// ---- what the chosen purchase gains by the rules

export interface NewcomerOffer {
  ordinal: number
  count: number
  benefit: string
}

function newcomerOffer(rules: unknown, quote: unknown, now = Date.now()): NewcomerOffer | undefined {
  const { promotion, estimatedOrdinal } = readRecord(quote)
  const { revision, platformSource, lines, firstOrderPercent } = readRecord(promotion)
  const { firstOrders, orderPercents } = policyOf(rules)
  const percents = readList(orderPercents)
  const ordinal = Number(estimatedOrdinal)
  if (
    !isRecord(promotion) ||
    revision !== readRecord(rules).revision ||
    platformSource !== 'FIRST_ORDERS' ||
    !isActive(firstOrders, now)
  )
    return undefined
  if (!Number.isInteger(ordinal) || ordinal < 1 || ordinal > percents.length) return undefined
  const rate =
    readRecord(readList(lines).find((line) => readRecord(line).kind === 'FIRST_ORDERS')).percent ??
    firstOrderPercent ??
    percents[ordinal - 1]
  if (!isPositive(rate)) return undefined
  const isSameForAll = percents.every((percent) => units(percent) === units(rate))
  return {
    ordinal,
    count: percents.length,
    benefit: `${isSameForAll ? `前${percents.length}单每单加赠` : '本单加赠'}${percentText(rate)}`,
  }
}

export interface PurchaseBenefits {
  platform: string
  member: string
  offer: NewcomerOffer | undefined
}

/** Only for a quote that was made under the very rules that are known. */
export function purchaseBenefits(rules: unknown, quote: unknown, now = Date.now()): PurchaseBenefits | undefined {
  const { promotion, principalPoints } = readRecord(quote)
  const { revision, policy } = readRecord(rules)
  if (!isRecord(policy) || !isRecord(promotion) || promotion.revision !== revision) return undefined
  const rows = promotionRows(promotion, principalPoints).filter(({ positive }) => positive)
  const platform = rows.find(({ kind }) => kind !== 'PRINCIPAL' && kind === promotion.platformSource)
  const member = rows.find(({ kind }) => kind === 'MEMBER')
  const gain = ({ percent, points }: PromotionRow) => `加赠 ${percent || `${points} 积分`}`
  const offer = platform?.kind === 'FIRST_ORDERS' ? newcomerOffer(rules, quote, now) : undefined
  const { matchedThresholdYuan, effectiveLevel } = promotion
  const reached = isPositive(matchedThresholdYuan) ? `满 ${units(matchedThresholdYuan)} 元` : '满额'
  return {
    offer,
    platform: offer
      ? `新客${offer.benefit}`
      : platform?.kind === 'THRESHOLD' && isActive(policy.threshold, now)
        ? reached + gain(platform)
        : '',
    member:
      member && isActive(policy.member, now)
        ? `${isPositive(effectiveLevel) ? `Lv.${units(effectiveLevel)} ` : ''}会员${gain(member)}`
        : '',
  }
}
