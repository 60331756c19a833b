/*
 * Keeps one-to-one friendships and messages in the world's store and serves the routes that list,
 * search, add and delete friends, page through records, recall messages and mark them read. A
 * friendship is two records, one for each side, so remark and read mark are personal, while a
 * message is a single record that both sides share. deliverMessage stores a message first and then
 * pushes its frame through world.send; system events tell clients what else has changed. Unread
 * counts are worked out from message ids against a side's readUntil, so there is no counter to
 * keep in step.
 */
import { users, type User } from '../account/users.ts'
import { page, Refusal, route, text, type Fields, type Route } from '../core/router.ts'
import { beijingTime } from '../core/time.ts'
import type { World } from '../core/world.ts'

interface Friendship {
  /** "<user>:<friend>"; each side has its own. */
  id: string
  userId: number
  friendUserId: number
  remark: string
  /** Messages up to this one are read. */
  readUntil: bigint
}

export interface Message {
  /**
   * Also gives the order: read marks and beforeId are compared with it, so a later message must
   * have a larger id.
   */
  id: bigint
  from: number
  to: number
  msgType: string
  content: string
  /**
   * The sender's own clock, echoed in frames and accepted by recall in place of an id. The
   * two-minute limit on recalls uses sentAt instead.
   */
  clientMsgTime: number
  sentAt: number
  /**
   * A recall sets this and leaves the record and its content in place; frameOf turns it into
   * msgStatus 1.
   */
  recalledAt?: number
}

const ONE_TO_ONE = '2'

const friendships = (world: World) => world.store.of<Friendship>('friendship')
const messages = (world: World) => world.store.of<Message>('message')

const between = (one: number, other: number) => (message: Message) =>
  (message.from === one && message.to === other) || (message.from === other && message.to === one)

/**
 * Writes both directions, because each side is looked up under its own key: users 1 and 2 get
 * "1:2" and "2:1". A side that already exists is left alone, which keeps its remark and read mark.
 */
function befriend(world: World, one: number, other: number): void {
  for (const [userId, friendUserId] of [
    [one, other],
    [other, one],
  ] as const) {
    const id = `${userId}:${friendUserId}`
    if (!friendships(world).get(id)) friendships(world).put({ id, userId, friendUserId, remark: '', readUntil: 0n })
  }
}

/**
 * Counts what the friend sent to this side, never the user's own lines. With readUntil 5n and ids
 * 4n, 6n and a recalled 7n from the friend, the result is 1.
 */
const unreadFrom = (world: World, friendship: Friendship): number =>
  messages(world).filter(
    (message) =>
      message.from === friendship.friendUserId &&
      message.to === friendship.userId &&
      message.id > friendship.readUntil &&
      !message.recalledAt,
  ).length

export const unreadMessages = (world: World, user: User): number =>
  friendships(world)
    .filter(({ userId }) => userId === user.id)
    .reduce((sum, friendship) => sum + unreadFrom(world, friendship), 0)

/**
 * Pushes an event without storing it. The content is an object with an eventType, where a person's
 * message carries a string; clients and isOwnCopy in the socket code tell them apart by that
 * field.
 */
const systemEvent = (world: World, userId: number, eventType: string, fields: Fields = {}) =>
  world.send(userId, {
    command: 11,
    data: {
      from: 'system',
      to: String(userId),
      chatType: ONE_TO_ONE,
      msgType: '99',
      content: { eventType, ...fields },
      createTime: Date.now(),
    },
  })

/** A message as the socket carries it. */
function frameOf(world: World, message: Message): Fields {
  // Either user may be missing from the store; nick and avatar are then undefined and the frame is
  // still built.
  const from = users(world).get(message.from)
  return {
    messageId: message.id,
    from: String(message.from),
    to: String(message.to),
    chatType: ONE_TO_ONE,
    msgType: message.msgType,
    content: message.content,
    createTime: message.clientMsgTime,
    clientMsgTime: message.clientMsgTime,
    msgStatus: message.recalledAt ? 1 : 0,
    fromNick: from?.nickname,
    fromAvatar: from?.avatar,
    toNick: users(world).get(message.to)?.nickname,
    ...(message.recalledAt
      ? {
          recallByUserId: message.from,
          recallTime: beijingTime(message.recalledAt),
          recallOperatorName: from?.nickname,
        }
      : {}),
  }
}

/** Keeps a message and brings it to both sides: the sender's other windows want it too. */
export function deliverMessage(
  world: World,
  fields: Pick<Message, 'from' | 'to' | 'msgType' | 'content' | 'clientMsgTime'>,
): Message | undefined {
  // The recipient's side decides: from 1 to 2 needs the record "2:1". Undefined tells the caller
  // that nothing was stored or sent.
  if (!friendships(world).get(`${fields.to}:${fields.from}`)) return undefined
  // Storing comes before frameOf, since the frame carries the new id.
  const message = messages(world).put({ ...fields, id: world.store.nextId(), sentAt: Date.now() })
  const frame = { command: 11, code: 10000, data: frameOf(world, message) }
  world.send(message.from, frame)
  world.send(message.to, frame)
  // Goes to the sender alone, after the message is stored. The clientMsgTime lets the client match
  // it to the line it sent before it knew an id.
  systemEvent(world, message.from, 'MESSAGE_PERSISTED', {
    chatType: ONE_TO_ONE,
    fromUserId: message.from,
    toUserId: message.to,
    messageId: message.id,
    clientMsgTime: message.clientMsgTime,
    msgType: message.msgType,
  })
  return message
}

/** Unread messages of all friends, for a client that has just connected. */
export function waitingMessages(world: World, userId: number): Record<string, Fields[]> {
  const waiting: Record<string, Fields[]> = {}
  for (const { friendUserId, readUntil } of friendships(world).filter((friendship) => friendship.userId === userId)) {
    // Recalled messages are included here, with msgStatus 1, although unreadFrom leaves them out
    // of its count.
    const unread = messages(world).filter(
      (message) => message.from === friendUserId && message.to === userId && message.id > readUntil,
    )
    // Friends with nothing unread get no key, so the record may be empty.
    if (unread.length) waiting[String(friendUserId)] = unread.map((message) => frameOf(world, message))
  }
  return waiting
}

export const friendsOf = (world: World, userId: number): User[] =>
  friendships(world)
    .filter((friendship) => friendship.userId === userId)
    .flatMap(({ friendUserId }) => users(world).get(friendUserId) ?? [])

/**
 * Guards the routes that take a friend's id from the body. The key starts with the caller's own
 * id, so it can only find the caller's side; anything else ends in a 404.
 */
const friendship = (world: World, user: User, friend: unknown): Friendship => {
  const found = friendships(world).get(`${user.id}:${text(friend)}`)
  if (!found) throw new Refusal('对方还不是你的好友', 404)
  return found
}

const findByPhone = (world: World, phone: unknown) => users(world).find((user) => user.phone === text(phone))

export const chatRoutes: Route[] = [
  route('GET /im/friend/list', ({ world, user }) =>
    friendships(world)
      .filter(({ userId }) => userId === user.id)
      .flatMap((kept) => {
        const friend = users(world).get(kept.friendUserId)
        if (!friend) return []
        // The last match is taken as the newest, which relies on the store giving messages in the
        // order they were put in.
        const last = messages(world).filter(between(user.id, friend.id)).at(-1)
        // The raw time in `at` exists for the sort and is removed by the final map. A friend
        // without messages has 0 and sinks to the end.
        return [
          {
            at: last?.sentAt ?? 0,
            friendUserId: friend.id,
            nickname: friend.nickname,
            remark: kept.remark,
            avatar: friend.avatar,
            phone: friend.phone,
            unreadCount: unreadFrom(world, kept),
            hasMentionMe: false,
            lastMsgType: last?.msgType ?? null,
            lastMsgContent: last?.content ?? null,
            lastMsgStatus: last?.recalledAt ? 1 : 0,
            lastFromUserId: last?.from ?? null,
            lastFromNickname: last ? users(world).get(last.from)?.nickname : null,
            lastChatTime: last ? beijingTime(last.sentAt) : null,
          },
        ]
      })
      .sort((one, other) => other.at - one.at)
      .map(({ at: _at, ...friend }) => friend),
  ),
  route('GET /im/friend/search-by-phone', ({ world, query }) => {
    const found = findByPhone(world, query.get('phone'))
    return found ? { userId: found.id, nickname: found.nickname, avatar: found.avatar, phone: found.phone } : null
  }),
  route('POST /im/friend/add-by-phone', ({ world, user, body }) => {
    const found = findByPhone(world, body.phone)
    if (!found) throw new Refusal('没有找到该用户', 404)
    if (found.id === user.id) throw new Refusal('不能添加自己为好友', 400)
    if (friendships(world).get(`${user.id}:${found.id}`)) throw new Refusal('对方已经是你的好友', 409)
    befriend(world, user.id, found.id)
    for (const id of [user.id, found.id]) systemEvent(world, id, 'FRIEND_LIST_CHANGED')
  }),
  route('POST /im/friend/delete', ({ world, user, body }) => {
    // Looking up the friendship first means that only an existing friend can be deleted. Both
    // sides are then removed, while the messages stay and show again if the two become friends
    // once more.
    const { friendUserId } = friendship(world, user, body.friendUserId)
    friendships(world).remove(`${user.id}:${friendUserId}`)
    friendships(world).remove(`${friendUserId}:${user.id}`)
    for (const id of [user.id, friendUserId]) systemEvent(world, id, 'FRIEND_LIST_CHANGED')
  }),

  route('POST /im/chat/records/page', ({ world, user, body }) => {
    // Type '1' gets an empty page before any friend is looked up.
    if (text(body.chatType) === '1') return page([], body, 50)
    const peer = friendship(world, user, body.peerUserId).friendUserId
    const before = text(body.beforeId)
    // BigInt throws on text such as '12a', so anything but digits is refused first. An empty
    // beforeId means starting from the newest message.
    if (before && !/^\d+$/.test(before)) throw new Refusal('beforeId 无效', 400)
    // Newest first. The bound is exclusive: beforeId '40' gives ids up to 39.
    const records = messages(world)
      .filter((message) => between(user.id, peer)(message) && (!before || message.id < BigInt(before)))
      .reverse()
      .map((message) => {
        // Records use other names than socket frames: messageId becomes id, from becomes
        // fromUserId and content becomes msgContent. The time shown is sentAt, not the sender's
        // clock.
        const { messageId, content, createTime: _createTime, from, ...fields } = frameOf(world, message)
        return {
          id: messageId,
          ...fields,
          fromUserId: from,
          msgContent: content,
          msgTime: beijingTime(message.sentAt),
          fromNickname: fields.fromNick,
        }
      })
    return page(records, body, 50)
  }),
  route('POST /im/chat/recall', ({ world, user, body }) => {
    const peer = friendship(world, user, body.peerUserId).friendUserId
    const wanted = text(body.messageId)
    // Finds only messages the caller sent to this peer. A messageId takes precedence; without one,
    // clientMsgTime is compared. Ids are compared as strings because the stored one is a bigint.
    const message = messages(world).find(
      (known) =>
        known.from === user.id &&
        known.to === peer &&
        (wanted ? String(known.id) === wanted : known.clientMsgTime === Number(body.clientMsgTime)),
    )
    if (!message) throw new Refusal('消息不存在', 404)
    if (message.sentAt < Date.now() - 2 * 60_000) throw new Refusal('发送超过 2 分钟的消息不能撤回', 400)
    // Repeating a recall within the limit keeps the first time, though both sides are told again.
    const recalledAt = message.recalledAt ?? Date.now()
    messages(world).change(message.id, { recalledAt })
    const recalled = {
      messageId: message.id,
      fromUserId: user.id,
      toUserId: peer,
      clientMsgTime: message.clientMsgTime,
      recallByUserId: user.id,
      recallTime: beijingTime(recalledAt),
      recallOperatorName: user.nickname,
      chatType: ONE_TO_ONE,
    }
    for (const id of [user.id, peer]) systemEvent(world, id, 'MESSAGE_RECALLED', recalled)
    return recalled
  }),
  route('POST /im/read/single/all', ({ world, user, body }) => {
    const kept = friendship(world, user, body.peerUserId)
    // Either side's last message may set the mark; what arrives later has a larger id and counts
    // as unread again. Without messages the mark stays as it was.
    const last = messages(world).filter(between(user.id, kept.friendUserId)).at(-1)
    if (last) friendships(world).change(kept.id, { readUntil: last.id })
  }),
  route('POST /im/read/group/all', () => null),
]

/**
 * Needs at least three friends, as the lines are spoken by friends[1] and friends[2].
 */
export function seedChats(world: World, user: User, friends: User[]): void {
  const said: [User, string][] = [
    [friends[1]!, '你好，行程规划师更新了 1.1，新增了雨天备选，可以在市场里更新。'],
    [user, '太好了，周末就用得上。'],
    [friends[2]!, '周报助手用得还顺手吗？有想要的格式可以告诉我。'],
  ]
  for (const friend of friends.slice(0, 3)) befriend(world, user.id, friend.id)
  for (const [index, [from, line]] of said.entries()) {
    const to = from.id === user.id ? friends[1]!.id : user.id
    // One hour apart, oldest first: with three lines they lie 3, 2 and 1 hours back.
    const sentAt = Date.now() - (said.length - index) * 3_600_000
    const content = JSON.stringify({ text: line, mentions: [], mentionAll: false })
    // Put straight into the store, because deliverMessage would stamp the present time and push
    // frames.
    messages(world).put({
      id: world.store.nextId(),
      from: from.id,
      to,
      msgType: '0',
      content,
      clientMsgTime: sentAt,
      sentAt,
    })
  }
}
