/*
 * Stores comments in one collection and tells them apart by the text in `under`, which names the
 * thing they belong to. Answers to answers are flattened: each keeps the comment it replied to,
 * but hangs below the root of its thread. Listing, counting and removing filter the whole
 * collection by these fields, and what goes out to a client passes through one description that
 * depends on the reader.
 */
import { users, type User } from '../account/users.ts'
import { page, Refusal, required, text, type Fields } from './router.ts'
import { beijingTime } from './time.ts'
import type { World } from './world.ts'

/** Comments under anything, one level of answers deep. */
export interface Comment {
  /**
   * Ids from `nextId` lie beyond 2^53, so they come back from the store as bigints and `rootId ===
   * root.id` holds.
   */
  id: bigint
  /** What it stands under: "app:501", "case:…". */
  under: string
  userId: number
  content: string
  createdAt: number
  likedBy: number[]
  /** The root comment of an answer. */
  rootId?: bigint
  parentId?: bigint
  replyToUserId?: number
}

const comments = (world: World) => world.store.of<Comment>('comment')

/**
 * Returns a new list and leaves the given one alone: [3, 7] with 7 gives [3], with 9 it gives [3,
 * 7, 9].
 */
export const toggle = (ids: number[], id: number): number[] =>
  ids.includes(id) ? ids.filter((known) => known !== id) : [...ids, id]

function describe(world: World, reader: User, comment: Comment): Fields {
  const author = users(world).get(comment.userId)
  return {
    id: comment.id,
    userId: comment.userId,
    parentId: comment.parentId ?? null,
    userName: author?.nickname,
    userAvatar: author?.avatar,
    content: comment.content,
    createTime: beijingTime(comment.createdAt),
    likeCount: comment.likedBy.length,
    liked: comment.likedBy.includes(reader.id),
    ...(comment.replyToUserId
      ? { replyToUserId: comment.replyToUserId, replyToUserName: users(world).get(comment.replyToUserId)?.nickname }
      : {}),
  }
}

export const commentCount = (world: World, under: string): number =>
  comments(world).filter((comment) => comment.under === under).length

export function commentPage(world: World, reader: User, under: string, query: URLSearchParams, usualSize: number) {
  // Answers are needed too, since paging covers roots alone and their answers are attached
  // afterwards. The page's total therefore counts roots, whereas `commentCount` includes answers.
  const all = comments(world).filter((comment) => comment.under === under)
  // Newest roots come first, while answers keep the order of writing. `reverse` works in place,
  // but on the fresh array from `filter`, so `all` keeps its order.
  const shown = page(all.filter(({ rootId }) => !rootId).reverse(), query, usualSize)
  return {
    ...shown,
    records: shown.records.map((root) => ({
      ...describe(world, reader, root),
      replies: all.filter(({ rootId }) => rootId === root.id).map((answer) => describe(world, reader, answer)),
    })),
  }
}

export function addComment(world: World, author: User, under: string, body: Fields): Fields {
  const content = required(body.content, '请输入评论内容').slice(0, 500)
  const parent = body.parentId ? comments(world).get(text(body.parentId)) : undefined
  // Catches an unknown parent as well, because `undefined` differs from `under`. Without it an
  // answer could join a thread that stands under something else. Replying to answer 12 of root 10
  // stores parent 12 and root 10.
  if (body.parentId && parent?.under !== under) throw new Refusal('评论不存在', 404)
  const added = comments(world).put({
    id: world.store.nextId(),
    under,
    userId: author.id,
    content,
    createdAt: Date.now(),
    likedBy: [],
    ...(parent
      ? {
          parentId: parent.id,
          rootId: parent.rootId ?? parent.id,
          replyToUserId: Number(body.replyToUserId) || parent.userId,
        }
      : {}),
  })
  return describe(world, author, added)
}

const commentOf = (world: World, id: unknown): Comment => {
  const found = comments(world).get(text(id))
  if (!found) throw new Refusal('评论不存在', 404)
  return found
}

export function likeComment(world: World, reader: User, id: unknown): Fields {
  const { likedBy } = comments(world).change(commentOf(world, id).id, {
    likedBy: toggle(commentOf(world, id).likedBy, reader.id),
  })
  return { liked: likedBy.includes(reader.id), likeCount: likedBy.length }
}

export function removeComment(world: World, reader: User, id: unknown): void {
  const found = commentOf(world, id)
  if (found.userId !== reader.id) throw new Refusal('只能删除自己的评论', 403)
  // Answers go along with their root, or they would still be counted but appear on no page.
  // Removing a mere answer finds nothing here, so later replies to it stay in the thread.
  for (const answer of comments(world).filter(({ rootId }) => rootId === found.id)) comments(world).remove(answer.id)
  comments(world).remove(found.id)
}
