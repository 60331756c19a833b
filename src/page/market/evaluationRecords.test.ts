import { expect, it } from 'vitest'
import {
  mapRatingBadgeTypeToApi,
  normalizeAgentEvaluationReviewRecord,
  normalizeAgentEvaluationReviewRecords,
  normalizeAttachment,
  normalizeRatingBadge,
  normalizeSummary,
  resolveAgentEvaluationProfile,
} from './evaluationRecords.ts'

it.each([
  [{ badgeType: 'HOT' }, { type: 'hot', apiType: 'HOT', label: '热门', color: '#E74C3C', icon: 'trend-charts' }],
  [
    { type: 'hot', name: '爆款', badgeColor: '#123456' },
    { type: 'hot', apiType: 'HOT', label: '爆款', color: '#123456', icon: 'trend-charts' },
  ],
  [{ code: 'promo' }, { type: 'promo', apiType: '', label: 'promo', color: '#4A90D9', icon: '' }],
  [{ label: '热门' }, undefined],
])('reads the badge %j', (badge, expected) => {
  expect(normalizeRatingBadge(badge)).toEqual(expected)
})

it.each([
  ['verified', 'OFFICIAL'],
  ['OFFICIAL', 'OFFICIAL'],
  ['official', ''],
  ['top', ''],
  ['', ''],
])('filters by the badge "%s" as "%s"', (type, apiType) => {
  expect(mapRatingBadgeTypeToApi(type)).toBe(apiType)
})

it('counts the stars out of single fields, and leaves a percentage that is told as it is', () => {
  const rows = (summary: object) =>
    normalizeSummary(summary).ratingDistribution.map(({ rating, count, percent }) => [rating, count, percent])
  expect(rows({ evaluationCount: 10, rating5Count: 8, rating4Count: 2 })).toEqual([
    [5, 8, 80],
    [4, 2, 20],
    [3, 0, 0],
    [2, 0, 0],
    [1, 0, 0],
  ])
  expect(rows({ total: 3, scoreDistribution: [{ star: '4', total: 2, ratio: 0.8 }] })[1]).toEqual([4, 2, 0.8])
  expect(
    normalizeSummary(
      { ratingAvg: '4.5', goodRate: 91.5, topTags: [{ tag: '响应快', total: '3' }, { name: ' ' }] },
      { hireCount: 7 },
    ),
  ).toMatchObject({
    averageRating: 4.5,
    reviewCount: 0,
    favorableRate: 92,
    servedCount: 7,
    tagDistribution: [{ label: '响应快', count: 3 }],
  })
})

it.each([
  [{ fileUrl: '/files/x/report.final.PDF?sig=1#p' }, 'PDF'],
  [{ url: '/files/x/download?id=7', fileType: 'image/png' }, 'FILE'],
  [{ name: 'readme' }, 'README'],
  [{ fileType: 'pdf' }, undefined],
])('knows the kind of the file %j', (file, extension) => {
  expect(normalizeAttachment(file)?.extension).toBe(extension)
})

it('reads a review with all that was added to it, and reads its own record again', () => {
  const review = normalizeAgentEvaluationReviewRecord({
    evaluationId: 12,
    score: '4',
    tags: ['响应快', '', null],
    comment: ' 好用 ',
    displayUserName: '陈默',
    createTime: '2026-03-01 10:00:00',
    canModify: 1,
    canAppend: false,
    canFollowUp: true,
    append: { content: '', createTime: 1 },
    additionalReview: { content: '另一条' },
    creatorReply: { id: 3, content: '谢谢', createdAt: '2026-03-02T09:00:00' },
  })!
  expect(review).toMatchObject({
    id: '12',
    rating: 4,
    tags: ['响应快'],
    content: '好用',
    author: { nickname: '陈默' },
    createdAt: '2026-03-01',
    canModify: true,
    canFollowUp: false,
    creatorReply: { content: '谢谢', createdAt: '2026-03-02' },
  })
  // The first remark that is there counts, also when nothing stands in it.
  expect(review.followUp).toBeUndefined()
  expect(normalizeAgentEvaluationReviewRecord(review)).toMatchObject({ ...review, raw: review })
})

it.each([
  ['2026-03-02 22:00:00', '追评 2 天后'],
  ['2026-03-01 21:00:00', '2026-03-01'],
])('tells when something was added: %s is "%s"', (createTime, label) => {
  expect(
    normalizeAgentEvaluationReviewRecord({
      createTime: '2026-03-01 10:00:00',
      append: { content: '还好用', createTime },
    })?.followUp?.createdAt,
  ).toBe(label)
})

it('drops what says nothing at all', () => {
  expect(
    normalizeAgentEvaluationReviewRecords([{ rating: 0 }, null, { rating: 0, content: '差' }, {}]).map(
      ({ rating, author }) => [rating, author.nickname],
    ),
  ).toEqual([
    [0, '匿名用户'],
    [5, '匿名用户'],
  ])
})

it('looks for reviews wherever the market tells them; what was read on its own goes first', () => {
  const item = {
    agent: { hireCount: 3, ratingBadges: [{ type: 'new' }], reviewProfile: { reviews: [{ content: '一' }] } },
    evaluationStats: { total: 5 },
  }
  expect(resolveAgentEvaluationProfile(item, { stats: null })).toMatchObject({
    ratingBadges: [{ label: '新锐' }],
    summary: { reviewCount: 5, servedCount: 3 },
    reviews: [{ content: '一' }],
  })
  // A value of the wrong kind stands for an empty list.
  expect(resolveAgentEvaluationProfile(item, { stats: { total: 6 }, badges: 'hot', reviews: {} })).toMatchObject({
    ratingBadges: [],
    summary: { reviewCount: 6 },
    reviews: [],
  })
})
