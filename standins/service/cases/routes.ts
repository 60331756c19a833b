/*
 * Keeps user-submitted cases and answers the routes for browsing, publishing, editing, shelving,
 * liking and commenting on them. A case holds the content readers see apart from its revisions: a
 * submission is appended as a pending revision, and `audit` copies it into the visible content
 * when it passes. That happens either when the owner next reads the case after a short wait, or at
 * once through the separate script route. The public lists take only cases with status `ON`, while
 * owners also see their revisions and review state. `seedCases` stores cases that are already
 * approved.
 */
import { users, type User } from '../account/users.ts'
import { CASE_CATEGORIES, SHOWN_CASES } from '../content/cases.ts'
import { addComment, commentCount, commentPage, likeComment, toggle } from '../core/comments.ts'
import { page, Refusal, route, text, type Fields, type Route } from '../core/router.ts'
import { beijingTime, DAY_MS } from '../core/time.ts'
import type { World } from '../core/world.ts'
import { agents, searchAgents } from '../market/agents.ts'
import { notify } from '../messaging/notices.ts'

/**
 * These are values of `Case.status` and differ from a revision's `auditStatus`: a rejected case is
 * 3, a rejected revision is 2. The two review states occur only while no revision has been
 * approved.
 */
const OFF = 0
const ON = 1
const IN_REVIEW = 2
const REJECTED = 3

interface Revision {
  id: bigint
  content: Fields
  /** 0 pending, 1 approved, 2 rejected. */
  auditStatus: number
  auditRemark: string
  createdAt: number
}

interface Case {
  id: bigint
  userId: number
  status: number
  /** What the market shows; a submission takes its place when it passes. */
  content: Fields
  /**
   * Oldest first and never empty: publishing and seeding store one entry, and later code only
   * appends or replaces the last. `audit` relies on this when it takes the last entry without a
   * check.
   */
  revisions: Revision[]
  /**
   * User ids. The counts shown to readers are the lengths of these lists, so a duplicate id would
   * count twice.
   */
  likedBy: number[]
  favoredBy: number[]
  createdAt: number
  updatedAt: number
}

const cases = (world: World) => world.store.of<Case>('case')

/**
 * The only body fields that reach a revision. `describe` spreads content after `id`, so adding a
 * name such as `id` here would let a submission replace the real one.
 */
const SUBMITTED = [
  'title',
  'description',
  'coverImage',
  'categoryCode',
  'mediaType',
  'mediaItems',
  'referenceLink',
  'attachments',
  'agentId',
  'tags',
]

function caseOf(world: World, id: unknown): Case {
  const found = cases(world).get(text(id))
  if (!found) throw new Refusal('案例不存在', 404)
  return found
}

/**
 * A missing case gives 404 before ownership is tested, so 403 means that the case exists but
 * belongs to someone else.
 */
function ownCase(world: World, user: User, id: unknown): Case {
  const found = caseOf(world, id)
  if (found.userId !== user.id) throw new Refusal('只能管理自己的案例', 403)
  return found
}

/**
 * Fields written after the content spread win over submitted ones of the same name. Author and
 * agent are looked up on each call, so their current details appear; without an agent the three
 * agent fields are null. The `case:` key must match the one the comment routes use, or the count
 * would belong to another thread.
 */
function describe(world: World, reader: User, shown: Case): Fields {
  const author = users(world).get(shown.userId)
  const agent = shown.content.agentId ? agents(world).get(text(shown.content.agentId)) : undefined
  return {
    id: shown.id,
    ...shown.content,
    categoryName: CASE_CATEGORIES.find(({ code }) => code === shown.content.categoryCode)?.name,
    agentName: agent?.offer.agentName ?? null,
    agentIcon: agent?.offer.icon ?? null,
    agentSummary: agent?.offer.summary ?? null,
    authorName: author?.nickname,
    authorAvatar: author?.avatar,
    createTime: beijingTime(shown.createdAt),
    updateTime: beijingTime(shown.updatedAt),
    liked: shown.likedBy.includes(reader.id),
    likeCount: shown.likedBy.length,
    favorited: shown.favoredBy.includes(reader.id),
    favoriteCount: shown.favoredBy.length,
    commentCount: commentCount(world, `case:${shown.id}`),
  }
}

/**
 * Adds the review state to the public view. In each revision `content` is flattened into the
 * entry, and `id` is set again afterwards so that it stays the revision's id.
 */
function describeOwn(world: World, user: User, own: Case): Fields {
  const latest = own.revisions.at(-1)
  const pending = own.revisions.find(({ auditStatus }) => auditStatus === 0)
  return {
    ...describe(world, user, own),
    status: own.status,
    latestAuditStatus: latest?.auditStatus ?? 1,
    latestAuditRemark: latest?.auditRemark ?? '',
    latestRevisionId: latest?.id ?? null,
    latestSubmittedRevisionId: latest?.id ?? null,
    pendingRevisionId: pending?.id ?? null,
    revisions: own.revisions.map(({ content, createdAt, ...revision }) => ({
      ...revision,
      ...content,
      id: revision.id,
      createTime: beijingTime(createdAt),
    })),
  }
}

/**
 * Builds a pending revision without storing it. An unknown or unpublishable category is refused
 * before an id is drawn. The content is a full replacement, not a patch: a body with only a title
 * and a valid category yields null for the other eight fields.
 */
function submission(world: World, body: Fields): Revision {
  const category = CASE_CATEGORIES.find(({ code }) => code === text(body.categoryCode))
  if (!category?.publishable) throw new Refusal('请选择案例分类', 400)
  const content = Object.fromEntries(SUBMITTED.map((name) => [name, body[name] ?? null]))
  return { id: world.store.nextId(), content, auditStatus: 0, auditRemark: '', createdAt: Date.now() }
}

/**
 * Milliseconds. The comparison is strict: a revision created at 100,000 passes on a read after
 * 120,000, not exactly at it.
 */
const REVIEW_MS = 20_000

/** Nobody reviews at this service: a submission passes after a moment. */
function reviewed(world: World, own: Case): Case {
  // Only the newest revision counts. Once `audit` has settled it, its status is no longer 0, so
  // further reads neither change the case nor send a second notice.
  const waiting = own.revisions.at(-1)
  return waiting?.auditStatus === 0 && waiting.createdAt < Date.now() - REVIEW_MS ? audit(world, own, true, '') : own
}

/**
 * Settles the newest revision, tells the owner and returns the changed case, so callers can
 * describe it without another lookup.
 */
function audit(world: World, own: Case, passed: boolean, remark: string): Case {
  const latest = own.revisions.at(-1)!
  const revisions = [...own.revisions.slice(0, -1), { ...latest, auditStatus: passed ? 1 : 2, auditRemark: remark }]
  // A failed edit must not hide content that passed earlier: with an approved revision the case
  // keeps its status and old content, otherwise it becomes `REJECTED`. Passing sets `ON` whatever
  // the status was.
  const shown = own.revisions.some(({ auditStatus }) => auditStatus === 1)
  notify(world, own.userId, {
    noticeType: 11,
    noticeTitle: passed ? '案例审核通过' : '案例审核未通过',
    noticeContent: `${text(latest.content.title) ? `“${text(latest.content.title)}”` : '你的案例'}${passed ? '已经展示在案例市场。' : `：${remark}`}`,
    redirectParams: { target: 'caseDetail', caseId: String(own.id) },
  })
  return cases(world).change(own.id, {
    revisions,
    updatedAt: Date.now(),
    ...(passed ? { content: latest.content, status: ON } : { status: shown ? own.status : REJECTED }),
  })
}

const listed = (world: World) =>
  cases(world)
    .filter(({ status }) => status === ON)
    .reverse()

/**
 * Takes the query first and returns a predicate for `filter`. A parameter that is absent or empty
 * lets every case through, as does the category `all`.
 */
const wanted = (query: URLSearchParams) => (shown: Case) => {
  const code = text(query.get('categoryCode'))
  // Both sides are lowercased, so the keyword `EXCEL` finds the tag `Excel`.
  const words =
    `${text(shown.content.title)} ${text(shown.content.description)} ${String(shown.content.tags)}`.toLowerCase()
  return (
    words.includes(text(query.get('keyword')).toLowerCase()) &&
    (!code || code === 'all' || shown.content.categoryCode === code) &&
    (!query.get('status') || String(shown.status) === query.get('status')) &&
    (!query.get('creatorId') || String(shown.userId) === query.get('creatorId'))
  )
}

/**
 * Builds the answer for likes and favourites alike. The result is described from the case that
 * `change` returns, so flags and counts already include this click.
 */
const mark =
  (list: 'likedBy' | 'favoredBy'): Route['answer'] =>
  ({ world, user, params }) => {
    const shown = caseOf(world, params.id)
    const { liked, likeCount, favorited, favoriteCount } = describe(
      world,
      user,
      cases(world).change(shown.id, { [list]: toggle(shown[list], user.id) }),
    )
    return { liked, likeCount, favorited, favoriteCount }
  }

/**
 * Starts from `listed`, so a case taken off the shelf leaves these pages, yet the reader's id
 * stays in its list and the case reappears once it is `ON` again.
 */
const marked =
  (list: 'likedBy' | 'favoredBy'): Route['answer'] =>
  ({ world, user, query }) =>
    page(
      listed(world)
        .filter((shown) => shown[list].includes(user.id))
        .map((shown) => describe(world, user, shown)),
      query,
      12,
    )

const shelve =
  (status: number): Route['answer'] =>
  ({ world, user, params }) => {
    const own = ownCase(world, user, params.id)
    // Both states mean that nothing has been approved yet. Without this refusal, putting the case
    // on the shelf would show content that had not passed.
    if (own.status === IN_REVIEW || own.status === REJECTED) throw new Refusal('审核通过后才能上下架', 409)
    cases(world).change(own.id, { status })
  }

export const caseRoutes: Route[] = [
  route('GET /market-case/category/list', () => CASE_CATEGORIES),
  route('GET /market-case/list', ({ world, user, query }) =>
    page(
      listed(world)
        .filter(wanted(query))
        .map((shown) => describe(world, user, shown)),
      query,
      20,
    ),
  ),
  route('GET /market-case/my-publish', ({ world, user, query }) => {
    // Reviews are settled before the filter runs, so a `status` filter sees the outcome and not
    // the state from before this request.
    const own = cases(world)
      .filter(({ userId }) => userId === user.id)
      .map((one) => reviewed(world, one))
      .reverse()
    return page(
      own.filter(wanted(query)).map((one) => describeOwn(world, user, one)),
      query,
      6,
    )
  }),
  route('GET /market-case/my-like', marked('likedBy')),
  route('GET /market-case/my-favorite', marked('favoredBy')),
  route('GET /market-case/agent-options', ({ world, query }) => {
    const wantedId = text(query.get('agentId'))
    const found = searchAgents(world, new URLSearchParams({ keyword: text(query.get('keyword')) })).filter(
      ({ id }) => !wantedId || String(id) === wantedId,
    )
    return page(
      found.map(({ id, offer }) => ({ id, agentName: offer.agentName, icon: offer.icon, summary: offer.summary })),
      query,
      20,
    )
  }),
  route('GET /market-case/:id', ({ world, user, params }) => {
    // Owners can open their case in any status, and doing so may complete its review. For other
    // readers a case that is not `ON` answers 404.
    const shown = caseOf(world, params.id)
    if (shown.userId === user.id) return describeOwn(world, user, reviewed(world, shown))
    if (shown.status !== ON) throw new Refusal('案例已下架', 404)
    return describe(world, user, shown)
  }),
  route('POST /market-case/publish', ({ world, user, body }) => {
    // Validation comes first, so a refused body stores nothing. The content is already filled in,
    // but `IN_REVIEW` keeps it out of the public lists.
    const revision = submission(world, body)
    const id = world.store.nextId()
    cases(world).put({
      id,
      userId: user.id,
      status: IN_REVIEW,
      content: revision.content,
      revisions: [revision],
      likedBy: [],
      favoredBy: [],
      createdAt: Date.now(),
      updatedAt: Date.now(),
    })
    return { id }
  }),
  route('PUT /market-case/:id', ({ world, user, params, body }) => {
    const own = ownCase(world, user, params.id)
    // An approved case stays as it is while the edit waits, old content included. One that never
    // passed returns to review, for example from 3 to 2.
    const approved = own.revisions.some(({ auditStatus }) => auditStatus === 1)
    cases(world).change(own.id, {
      revisions: [...own.revisions, submission(world, body)],
      updatedAt: Date.now(),
      ...(approved ? {} : { status: IN_REVIEW }),
    })
  }),
  route('DELETE /market-case/:id', ({ world, user, params }) =>
    cases(world).remove(ownCase(world, user, params.id).id),
  ),
  route('POST /market-case/:id/off-shelf', shelve(OFF)),
  route('POST /market-case/:id/on-shelf', shelve(ON)),
  route('POST /market-case/:id/like', mark('likedBy')),
  route('POST /market-case/:id/favorite', mark('favoredBy')),
  route('GET /market-case/:id/comments', ({ world, user, params, query }) =>
    commentPage(world, user, `case:${caseOf(world, params.id).id}`, query, 30),
  ),
  route('POST /market-case/:id/comments', ({ world, user, params, body }) =>
    addComment(world, user, `case:${caseOf(world, params.id).id}`, body),
  ),
  route('POST /market-case/comments/:id/like', ({ world, user, params }) => likeComment(world, user, params.id)),
]

export const caseScript: Route[] = [
  route('POST /audit-case', ({ world, body }) => {
    // Picks the last case in store order whose newest revision is pending, without waiting for
    // `REVIEW_MS`.
    const waiting = cases(world)
      .all()
      .findLast(({ revisions }) => revisions.at(-1)?.auditStatus === 0)
    if (!waiting) throw new Refusal('no case waits for a review', 409, { status: 409 })
    // Only a literal `false` rejects; a body without `approved` passes the case.
    audit(world, waiting, body.approved !== false, text(body.remark))
  }),
]

/**
 * Agents must be in the store before this runs, because a case finds its agent by icon path and
 * gets a null `agentId` when none matches.
 */
export function seedCases(world: World, authors: User[], reader: User): void {
  for (const [index, shown] of SHOWN_CASES.entries()) {
    const agent = agents(world).find(({ offer }) => text(offer.icon).includes(`/${shown.agent}.svg`))
    // Places cases six days apart, starting two days ago: indexes 0, 1 and 2 are 2, 8 and 14 days
    // old.
    const at = Date.now() - (index * 6 + 2) * DAY_MS
    const picture = (name: string) => `${world.filesUrl}/static/covers/${name}.svg?t=${encodeURIComponent(shown.title)}`
    // Builds all three variants and picks one by media type, with 1 as the default.
    const mediaItems = {
      1: [1, 2].map((place) => ({
        url: picture(`case-${index}-${place}`),
        name: `配图 ${place}.svg`,
        fileType: 'image/svg+xml',
        size: 2048,
      })),
      2: [
        {
          url: `${world.filesUrl}/static/videos/tutorial.webm?v=case-${index}`,
          name: '演示.webm',
          fileType: 'video/webm',
          size: 60_000,
        },
      ],
      3: [{ url: picture(`case-${index}`), name: '网页封面', fileType: 'image/jpeg', size: 2048 }],
    }[shown.mediaType ?? 1]
    const content = {
      title: shown.title,
      description: `<p>${shown.text}</p>`,
      coverImage: picture(`case-${index}`),
      categoryCode: shown.category,
      mediaType: shown.mediaType ?? 1,
      mediaItems,
      referenceLink:
        shown.mediaType === 3 ? `${world.filesUrl}/static/clone-cases/${encodeURIComponent('咖啡馆.html')}` : '',
      attachments: [],
      tags: shown.tags,
      agentId: agent?.id ?? null,
    }
    // The author index skips the first entry and wraps: with four authors, cases 0 to 3 go to 1,
    // 2, 3 and 1. At least two authors are needed, since a remainder by zero finds nobody. The
    // approved revision shares the content object and lets the owner shelve the case at once.
    cases(world).put({
      id: world.store.nextId(),
      userId: authors[(index % (authors.length - 1)) + 1]!.id,
      status: ON,
      content,
      likedBy: [...authors.slice(index % 3), ...(index % 2 ? [] : [reader])].map(({ id }) => id),
      favoredBy: [],
      createdAt: at,
      updatedAt: at,
      revisions: [{ id: world.store.nextId(), content, auditStatus: 1, auditRemark: '', createdAt: at }],
    })
  }
}
