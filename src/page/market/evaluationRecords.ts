/** What buyers say of an agent, and the badges that it has earned, read out of every shape in which the market tells them. */
import { isRecord, readList, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { resolveMarketAgentSource } from './agentIdentity.ts'
import { firstFilled, firstSet, readFilledText, readMarketDay, resolveDateTimestamp } from './recordUtils.ts'

export interface RatingBadge {
  type: string
  apiType: string
  label: string
  color: string
  icon: string
}

const BADGES: readonly RatingBadge[] = [
  { type: 'hot', apiType: 'HOT', label: '热门', color: '#E74C3C', icon: 'trend-charts' },
  { type: 'featured', apiType: 'FEATURED', label: '精选', color: '#D4A017', icon: 'gold-medal' },
  { type: 'new', apiType: 'NEW_STAR', label: '新锐', color: '#4A90D9', icon: 'lightning' },
  { type: 'verified', apiType: 'OFFICIAL', label: '官方认证', color: '#8E44AD', icon: 'circle-check' },
]
/** The choices by which market lists are filtered. */
export const AGENT_RATING_FILTERS = [{ type: '', apiType: '', label: '全部' }, ...BADGES] as const

/** Empty for what the market has no filter for. */
export function mapRatingBadgeTypeToApi(badgeType: unknown): string {
  const wanted = readText(badgeType)
  return BADGES.find(({ type, apiType }) => type === wanted || apiType === wanted)?.apiType ?? ''
}

export interface ReviewSummary {
  averageRating: number
  reviewCount: number
  /** Whole percent. */
  favorableRate: number
  servedCount: number
  /** Five rows, five stars first. */
  ratingDistribution: { rating: number; count: number; percent: number }[]
  tagDistribution: { label: string; count: number }[]
}
export interface ReviewAttachment {
  id: string
  fileUrl: string
  fileName: string
  fileType: string
  extension: string
  sort: number
}
export interface Review {
  id: string
  agentId: string
  rating: number
  tags: string[]
  content: string
  shareLink: string
  author: { nickname: string; avatar: string; levelLabel: string }
  orderLabel: string
  createdAt: string
  /** The service decides what its reader may do. */
  canModify: boolean
  canDelete: boolean
  canFollowUp: boolean
  canReply: boolean
  followUp: { id: string; createdAt: string; content: string } | undefined
  creatorReply: { id: string; creatorUserId: string; createdAt: string; content: string } | undefined
  attachments: ReviewAttachment[]
  raw: UnknownRecord
}
export interface EvaluationProfile {
  ratingBadges: RatingBadge[]
  summary: ReviewSummary
  reviews: Review[]
}

/** A number, also of a text; 0 for null; the fallback for what is none. */
function numberOf(value: unknown, fallback = 0): number {
  const number = value === undefined || (typeof value === 'object' && value !== null) ? Number.NaN : Number(value)
  return Number.isFinite(number) ? number : fallback
}
const pickText = (record: UnknownRecord, ...fields: string[]) =>
  readFilledText(firstFilled(...fields.map((field) => record[field])))
const pickNumber = (record: UnknownRecord, fields: readonly string[], ...further: unknown[]) =>
  numberOf(firstSet(...fields.map((field) => record[field]), ...further))

// ---- badges

export function normalizeRatingBadge(value: unknown): RatingBadge | undefined {
  const record = readRecord(value)
  const named = pickText(record, 'type', 'badgeType', 'code')
  const known = BADGES.find(({ type, apiType }) => type === named || apiType === named)
  if (!named) return undefined
  const type = known?.type ?? named
  return {
    type,
    apiType: pickText(record, 'apiType', 'badgeType') || known?.apiType || '',
    label: pickText(record, 'label', 'badgeName', 'name') || known?.label || type,
    color: pickText(record, 'color', 'badgeColor') || known?.color || '#4A90D9',
    icon: pickText(record, 'icon') || known?.icon || '',
  }
}

// ---- summary

const STARS = [5, 4, 3, 2, 1]

function normalizeRatingDistribution(list: unknown, stats: UnknownRecord): ReviewSummary['ratingDistribution'] {
  const items = readList(list).map(readRecord)
  const all = pickNumber(stats, ['evaluationCount', 'reviewCount', 'total'])
  return STARS.map((rating) => {
    const item = items.find((one) => pickNumber(one, ['rating', 'score', 'star']) === rating) ?? {}
    const count = pickNumber(item, ['count', 'total'], stats[`rating${rating}Count`])
    const percent = item.percent ?? item.ratio
    return {
      rating,
      count,
      percent: percent != null ? numberOf(percent) : all > 0 ? Math.round((count / all) * 100) : 0,
    }
  })
}

const normalizeTagDistribution = (list: unknown): ReviewSummary['tagDistribution'] =>
  readList(list)
    .map(readRecord)
    .map((tag) => ({ label: pickText(tag, 'label', 'tag', 'name'), count: pickNumber(tag, ['count', 'total']) }))
    .filter(({ label }) => label !== '')

export function normalizeSummary(value: unknown, agent: UnknownRecord = {}): ReviewSummary {
  const summary = readRecord(value)
  return {
    averageRating: pickNumber(summary, ['averageRating', 'avgRating', 'ratingAvg', 'rating']),
    reviewCount: pickNumber(summary, ['reviewCount', 'evaluationCount', 'total']),
    favorableRate: Math.round(pickNumber(summary, ['favorableRate', 'goodRate', 'positiveRate'])),
    servedCount: pickNumber(summary, ['servedCount', 'serviceCount', 'hireCount'], agent.hireCount),
    ratingDistribution: normalizeRatingDistribution(
      firstSet(summary.ratingDistribution, summary.scoreDistribution),
      summary,
    ),
    tagDistribution: normalizeTagDistribution(firstSet(summary.tagDistribution, summary.topTags, summary.tags)),
  }
}

// ---- reviews

/** "PDF" of a name, an address or a type that ends in it, and of a word that is one. */
export function resolveFileExtension(value: unknown): string {
  const [text = ''] = readText(value).split(/[?#]/, 1)
  return (/\.([a-z\d]{1,12})$/i.exec(text)?.[1] ?? /^[a-z\d]{1,12}$/i.exec(text)?.[0] ?? '').toUpperCase()
}

export function normalizeAttachment(value: unknown): ReviewAttachment | undefined {
  const file = readRecord(value)
  const [fileUrl, fileName, fileType] = [
    pickText(file, 'fileUrl', 'url'),
    pickText(file, 'fileName', 'name'),
    pickText(file, 'fileType', 'mimeType'),
  ]
  if (!fileUrl && !fileName) return undefined
  return {
    id: readFilledText(firstFilled(file.id, fileUrl, fileName)),
    fileUrl,
    fileName,
    fileType,
    extension: [fileName, fileUrl, fileType].map(resolveFileExtension).find(Boolean) ?? 'FILE',
    sort: numberOf(file.sort),
  }
}

/** The day in Beijing; a text that is no time stays, shortened. */
const formatDay = (value: unknown): string =>
  readMarketDay(value) ?? readFilledText(value).replace('T', ' ').slice(0, 10)

const DAY_MS = 86_400_000
function formatAppendTime(time: unknown, reviewTime: unknown): string {
  const [later, earlier] = [resolveDateTimestamp(time), resolveDateTimestamp(reviewTime)]
  const days = later && earlier ? Math.round((later - earlier) / DAY_MS) : 0
  return days > 0 ? `追评 ${days} 天后` : formatDay(time)
}

/** What was added to a review, under the first name that holds something. */
function readRemark(review: UnknownRecord, ...fields: string[]) {
  const remark = readRecord(firstFilled(...fields.map((field) => review[field])))
  return remark.content
    ? {
        remark,
        id: pickText(remark, 'id'),
        time: firstFilled(remark.createTime, remark.createdAt),
        content: pickText(remark, 'content'),
      }
    : undefined
}

function normalizeReview(review: UnknownRecord): Review {
  const author = readRecord(review.author)
  const time = firstFilled(review.createTime, review.createdAt)
  const followUp = readRemark(review, 'append', 'followUp', 'appendComment', 'additionalReview')
  const reply = readRemark(review, 'reply', 'creatorReply')
  return {
    id: pickText(review, 'id', 'evaluationId'),
    agentId: pickText(review, 'agentId'),
    rating: numberOf(firstSet(review.rating, review.score) ?? undefined, 5),
    tags: readList(review.tags).map(readFilledText).filter(Boolean),
    content: pickText(review, 'content', 'comment'),
    shareLink: pickText(review, 'shareLink'),
    author: {
      nickname: readFilledText(
        firstFilled(author.nickname, review.displayUserName, review.userNickname, review.nickname, '匿名用户'),
      ),
      avatar: readFilledText(firstFilled(author.avatar, review.userAvatar)),
      levelLabel: readFilledText(firstFilled(author.levelLabel, review.userLevelLabel)),
    },
    orderLabel: pickText(review, 'orderLabel', 'hireLabel'),
    createdAt: formatDay(time),
    canModify: Boolean(review.canModify),
    canDelete: Boolean(review.canDelete),
    canReply: Boolean(review.canReply),
    canFollowUp: Boolean(firstSet(review.canAppend, review.canFollowUp)),
    followUp: followUp && {
      id: followUp.id,
      createdAt: formatAppendTime(followUp.time, time),
      content: followUp.content,
    },
    creatorReply: reply && {
      id: reply.id,
      creatorUserId: pickText(reply.remark, 'creatorUserId'),
      createdAt: formatDay(reply.time),
      content: reply.content,
    },
    attachments: readList(review.attachments)
      .map(normalizeAttachment)
      .filter((file) => file !== undefined),
    raw: review,
  }
}

export const normalizeAgentEvaluationReviewRecords = (records: unknown): Review[] =>
  readList(records)
    .filter(isRecord)
    .map(normalizeReview)
    .filter(({ content, rating }) => content !== '' || rating !== 0)
export const normalizeAgentEvaluationReviewRecord = (record: unknown): Review | undefined =>
  normalizeAgentEvaluationReviewRecords([record])[0]

// ---- all of it together

const readFields = (record: UnknownRecord, ...fields: string[]) => fields.map((field) => record[field])

/** What is known of an agent's reviews, from the item of a list or its detail. `known` is what was read of them on its own, and goes first. */
export function resolveAgentEvaluationProfile(
  item: UnknownRecord,
  known: { badges?: unknown; summary?: unknown; stats?: unknown; reviews?: unknown } = {},
): EvaluationProfile {
  const source = resolveMarketAgentSource(item)
  const profile =
    [item.evaluationProfile, item.reviewProfile, source.evaluationProfile, source.reviewProfile].find(isRecord) ?? {}
  const badges = firstSet(
    known.badges,
    ...readFields(profile, 'ratingBadges', 'badges'),
    ...[item, source].flatMap((one) => readFields(one, 'ratingBadges', 'agentRatingBadges', 'badgeList')),
  )
  const summary = firstSet(
    known.summary,
    known.stats,
    ...readFields(profile, 'summary', 'reviewSummary', 'evaluationSummary'),
    ...readFields(item, 'reviewSummary', 'evaluationSummary', 'evaluationStats'),
    ...readFields(source, 'reviewSummary', 'evaluationSummary', 'ratingSummary', 'evaluationStats'),
  )
  const reviews = firstSet(
    known.reviews,
    ...[profile, item, source].flatMap((one) => readFields(one, 'reviews', 'evaluations')),
  )
  return {
    ratingBadges: readList(badges)
      .map(normalizeRatingBadge)
      .filter((badge) => badge !== undefined),
    summary: normalizeSummary(summary, source),
    reviews: normalizeAgentEvaluationReviewRecords(reviews),
  }
}
