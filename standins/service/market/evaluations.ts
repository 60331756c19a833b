/*
 * Keeps the ratings that users give to agents they have bought, and serves them as lists,
 * statistics and single entries. Evaluations sit in one collection of the world's store, and lists
 * and statistics are worked out from it on request. A write first settles who is asking: a
 * purchase and no earlier review for a new one, authorship for a change or follow-up, and the
 * agent's creator for a reply. What goes back to the client passes through one describing step
 * that fits the record to its reader.
 */
import { users, type User } from '../account/users.ts'
import { page, Refusal, route, text, wholeNumber, type Fields, type Route } from '../core/router.ts'
import { beijingTime, DAY_MS } from '../core/time.ts'
import type { World } from '../core/world.ts'
import { agentOf, purchases, type MarketAgent } from './agents.ts'

interface Remark {
  id: bigint
  content: string
  createdAt: number
}

/**
 * A follow-up and a reply are each held once, inside the evaluation. Their absence is what the
 * routes and the can… flags test.
 */
interface Evaluation {
  id: bigint
  agentId: bigint
  userId: number
  rating: number
  tags: string[]
  content: string
  shareLink: string
  attachments: Fields[]
  createdAt: number
  append?: Remark
  reply?: Remark & { creatorUserId: number }
}

const evaluations = (world: World) => world.store.of<Evaluation>('evaluation')

/**
 * Keyed by rating. A number without an entry makes the tag-options route answer with an empty
 * list.
 */
const TAGS: Record<number, string[]> = {
  5: ['实用性强', '响应快', '输出质量高', '性价比高', '易上手', '值得回购', '超出预期', '专业可靠'],
  4: ['实用性强', '响应快', '输出质量高', '性价比高', '易上手', '值得回购'],
  3: ['效果一般', '响应较慢', '有待改进', '性价比低', '符合预期'],
  2: ['效果不佳', '响应慢', '输出质量差', '不值这个价', '与描述不符'],
  1: ['完全无用', '无响应', '输出质量差', '虚假宣传', '极差体验'],
}

/**
 * Ids are bigints in the store but strings in a query, so both sides are compared as strings; a
 * strict comparison of the two would never match.
 */
const ofAgent = (world: World, agentId: unknown): Evaluation[] =>
  evaluations(world)
    .filter((evaluation) => String(evaluation.agentId) === String(agentId))
    .reverse()

export function evaluationStats(world: World, agent: MarketAgent) {
  const all = ofAgent(world, agent.id)
  const count = (rating: number) => all.filter((evaluation) => evaluation.rating === rating).length
  // Without reviews the share is 0, where dividing would give NaN.
  const percent = (part: number) => (all.length ? Math.round((part / all.length) * 100) : 0)
  const tags = new Map<string, number>()
  for (const tag of all.flatMap((evaluation) => evaluation.tags)) tags.set(tag, (tags.get(tag) ?? 0) + 1)
  // Shares are rounded one by one. With ratings 5, 4 and 3 each star shows 33 percent, 99 in
  // total, while favorableRate rounds 2 of 3 once and gives 67. The average keeps one decimal: 5,
  // 5 and 4 give 4.7.
  return {
    averageRating: all.length ? Number((all.reduce((sum, { rating }) => sum + rating, 0) / all.length).toFixed(1)) : 0,
    reviewCount: all.length,
    favorableRate: percent(count(5) + count(4)),
    servedCount: agent.hireCount,
    ratingDistribution: [5, 4, 3, 2, 1].map((rating) => ({
      rating,
      count: count(rating),
      percent: percent(count(rating)),
    })),
    tagDistribution: [...tags]
      .sort(([, one], [, other]) => other - one)
      .slice(0, 8)
      .map(([label, times]) => ({ label, count: times })),
  }
}

const myReview = (world: World, user: User, agent: MarketAgent) =>
  ofAgent(world, agent.id).find(({ userId }) => userId === user.id)

/**
 * Asks for a purchase of this very agent and no review by the user yet. Removing one's review
 * therefore makes a new one possible.
 */
export const mayEvaluate = (world: World, user: User, agent: MarketAgent): boolean =>
  !myReview(world, user, agent) &&
  purchases(world).find((purchase) => purchase.userId === user.id && purchase.agentId === agent.id) !== undefined

/**
 * Swaps the stored milliseconds for formatted time under two names. Being generic, it lets the
 * creatorUserId of a reply through untouched.
 */
const describeRemark = <T extends Remark>({ createdAt, ...remark }: T) => ({
  ...remark,
  createTime: beijingTime(createdAt),
  createdAt: beijingTime(createdAt),
})

function describe(world: World, reader: User, evaluation: Evaluation): Fields {
  // The follow-up and the reply are taken out because they still hold raw times; they come back
  // below, formatted, only if they exist. userId is taken out so that the author appears as a
  // nickname and avatar.
  const { append, reply, createdAt, userId, ...fields } = evaluation
  const author = users(world).get(userId)
  const own = userId === reader.id
  const creator = agentOf(world, evaluation.agentId).createBy
  return {
    ...fields,
    author: { nickname: author?.nickname, avatar: author?.avatar, levelLabel: '认证雇主' },
    orderLabel: '已雇佣',
    createTime: beijingTime(createdAt),
    createdAt: beijingTime(createdAt),
    canModify: own && !reply,
    canDelete: own,
    canAppend: own && !append,
    canFollowUp: own && !append,
    canReply: creator === reader.id && !reply,
    ...(append ? { append: describeRemark(append), followUp: describeRemark(append) } : {}),
    ...(reply ? { reply: describeRemark(reply), creatorReply: describeRemark(reply) } : {}),
  }
}

export function myEvaluation(world: World, user: User, agent: MarketAgent): Fields | null {
  const own = myReview(world, user, agent)
  return own ? describe(world, user, own) : null
}

/**
 * Shared by creating and editing, so an edit replaces the whole form: tags or attachments left out
 * become empty lists. The fallback rating 0 lies outside 1 to 5 and ends in the refusal.
 */
function formOf(body: Fields) {
  const rating = wholeNumber(body.rating, 0)
  if (rating < 1 || rating > 5) throw new Refusal('请选择评分', 400)
  // Overlong input is cut silently. An attachment's own id and sort, if sent, override the ones
  // numbered here, because the file is spread last.
  return {
    rating,
    tags: (Array.isArray(body.tags) ? body.tags : []).map(String).slice(0, 3),
    content: text(body.content).slice(0, 500),
    shareLink: text(body.shareLink),
    attachments: (Array.isArray(body.attachments) ? (body.attachments as Fields[]) : [])
      .slice(0, 3)
      .map((file, sort) => ({ id: sort + 1, sort, ...file })),
  }
}

const evaluationOf = (world: World, id: unknown): Evaluation => {
  const found = evaluations(world).get(text(id))
  if (!found) throw new Refusal('评价不存在', 404)
  return found
}

/**
 * An unknown id is refused with 404 before ownership is looked at, so 403 means the evaluation
 * exists but belongs to someone else.
 */
const ownEvaluation = (world: World, user: User, id: unknown): Evaluation => {
  const found = evaluationOf(world, id)
  if (found.userId !== user.id) throw new Refusal('只能修改自己的评价', 403)
  return found
}

/**
 * Both bounds are inclusive, and text outside them is refused, not cut as in the main form.
 */
function remarkOf(world: World, value: unknown, least: number, most: number): Remark {
  const content = text(value)
  if (content.length < least || content.length > most) throw new Refusal(`请输入 ${least} 到 ${most} 个字`, 400)
  return { id: world.store.nextId(), content, createdAt: Date.now() }
}

export const evaluationRoutes: Route[] = [
  route('GET /agent-evaluation/page', ({ world, user, query }) => {
    const waiting = query.get('onlyUnreplied') === 'true'
    // Filtering comes before paging, so pages are cut from the evaluations still waiting for a
    // reply.
    const all = ofAgent(world, query.get('agentId')).filter((evaluation) => !waiting || !evaluation.reply)
    return page(
      all.map((evaluation) => describe(world, user, evaluation)),
      query,
      5,
    )
  }),
  route('GET /agent-evaluation/stats', ({ world, query }) =>
    evaluationStats(world, agentOf(world, query.get('agentId'))),
  ),
  route('GET /agent-evaluation/tag-options', ({ query }) => ({
    tags: TAGS[wholeNumber(query.get('rating'), 5)] ?? [],
  })),
  route('POST /agent-evaluation', ({ world, user, body }) => {
    const agent = agentOf(world, body.agentId)
    if (!mayEvaluate(world, user, agent)) throw new Refusal('雇佣后才能评价，且只能评价一次', 403)
    // A bad rating throws while this record is being built, before put runs, so nothing is stored.
    const made = evaluations(world).put({
      id: world.store.nextId(),
      agentId: agent.id,
      userId: user.id,
      createdAt: Date.now(),
      ...formOf(body),
    })
    return describe(world, user, made)
  }),
  route('PUT /agent-evaluation/:id', ({ world, user, params, body }) =>
    describe(world, user, evaluations(world).change(ownEvaluation(world, user, params.id).id, formOf(body))),
  ),
  route('DELETE /agent-evaluation/:id', ({ world, user, params }) =>
    evaluations(world).remove(ownEvaluation(world, user, params.id).id),
  ),
  route('POST /agent-evaluation/:id/append', ({ world, user, params, body }) => {
    const own = ownEvaluation(world, user, params.id)
    // A second follow-up would overwrite the first, since there is one place for it.
    if (own.append) throw new Refusal('已经追评过了', 409)
    return describe(world, user, evaluations(world).change(own.id, { append: remarkOf(world, body.content, 10, 200) }))
  }),
  route('POST /agent-evaluation/:id/reply', ({ world, user, params, body }) => {
    const found = evaluationOf(world, params.id)
    // The right to reply comes from the agent's creator, not from the evaluation's author.
    if (agentOf(world, found.agentId).createBy !== user.id) throw new Refusal('只有创作者可以回复', 403)
    if (found.reply) throw new Refusal('已经回复过了', 409)
    const reply = { ...remarkOf(world, body.content, 1, 50), creatorUserId: user.id }
    return describe(world, user, evaluations(world).change(found.id, { reply }))
  }),
]

const SAID: [number, string, string[]][] = [
  [5, '第一次用就省了我一个下午，结果可以直接拿去用。', ['实用性强', '输出质量高']],
  [5, '问的问题很到位，不啰嗦。已经推荐给同事。', ['响应快', '专业可靠']],
  [4, '整体很好，个别细节还需要自己核对一下。', ['性价比高', '易上手']],
  [5, '比我预期的好，尤其是会主动说明不确定的地方。', ['超出预期']],
  [3, '基本符合描述，希望以后能更快一些。', ['符合预期', '响应较慢']],
]

/**
 * The agent's place shifts the starting remark, so neighbouring agents don't open with the same
 * one: place 3 and author 2 give 5 % 5 = 0, the first remark. Creators don't rate their own
 * agents. The first author's review is 5 days old, the second's 10.
 */
export function seedEvaluations(world: World, all: MarketAgent[], authors: User[]): void {
  for (const [place, agent] of all.entries()) {
    const others = authors.filter((author) => author.id !== agent.createBy)
    for (const [index, author] of others.entries()) {
      const [rating, content, tags] = SAID[(place + index) % SAID.length]!
      evaluations(world).put({
        id: world.store.nextId(),
        agentId: agent.id,
        userId: author.id,
        rating,
        content,
        tags,
        shareLink: '',
        attachments: [],
        createdAt: Date.now() - (index + 1) * 5 * DAY_MS,
      })
    }
  }
}
