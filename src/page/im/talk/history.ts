import { readList, readRecord } from '#shared/values.ts'
import { describeFailure } from '../../look/toast.ts'
import { fetchImChatRecords } from '../../service/friends.ts'
import type { Conversation } from './conversations.ts'
import {
  findNewestNumber,
  findOldestNumber,
  isOlder,
  isSameMessage,
  joinMessages,
  readMessage,
  type ImMessage,
} from './messages.ts'

const PAGE_SIZE = 50
export const ONE_TO_ONE = 2
/** Whoever was away for longer begins anew at the end, and scrolls up to what was said before. */
const MOST_PAGES_MISSED = 20
/** By so much another machine may be ahead. */
const OTHER_CLOCKS_MS = 10 * 60_000

interface Page {
  messages: readonly ImMessage[]
  /** There may be older ones. */ isFull: boolean
  /** The number of its first message. */ oldest: string
}

/** Older messages are read page by page: one that comes alone would hide that others are missing behind it. */
export const isWithin = ({ readFrom }: Conversation, { serverMessageId }: ImMessage): boolean =>
  !readFrom || !serverMessageId || !isOlder(serverMessageId, readFrom)

/**
 * Brings what was said before, newest page first. What a conversation holds has no gaps: it begins with `readFrom`, and older messages
 * that come by another way wait until they are read. The newest question about a conversation counts.
 */
export function createHistory({ currentUserId, isLive }: { currentUserId: () => string; isLive: () => boolean }) {
  const newest = new WeakMap<Conversation, object>()

  async function fetchPage(peerUserId: string, place: { pageNum?: number; beforeId?: string } = {}): Promise<Page> {
    const records = readList(
      (await fetchImChatRecords({ chatType: ONE_TO_ONE, peerUserId, pageSize: PAGE_SIZE, ...place })).records,
    )
    const { messages } = joinMessages([], {
      after: records
        .map((record) => readMessage(readRecord(record), currentUserId()))
        .filter((message) => message !== undefined)
        .reverse(),
    })
    return { messages, isFull: records.length >= PAGE_SIZE, oldest: findOldestNumber(messages) }
  }

  /** The newest messages, back to the last one that is known from before the line was down. */
  async function readNewest(conversation: Conversation, isWanted: () => boolean): Promise<void> {
    const known =
      conversation.missed?.after ?? (conversation.messagesLoaded ? findNewestNumber(conversation.messages) : '')
    const isApart = ({ oldest, isFull }: Page) => isFull && (known === '' || isOlder(known, oldest))
    let page = await fetchPage(conversation.peerUserId)
    const read = [...page.messages]
    const most = known ? MOST_PAGES_MISSED : 1
    for (let count = 1; isApart(page) && page.oldest && count < most && isWanted(); count += 1) {
      page = await fetchPage(conversation.peerUserId, { beforeId: page.oldest })
      read.unshift(...page.messages)
    }
    if (!isWanted()) return
    if (!conversation.messagesLoaded || isApart(page))
      Object.assign(conversation, {
        readFrom: page.isFull ? page.oldest : '',
        hasMoreRecords: page.isFull,
        recordsPageNum: 1,
      })
    const messages = joinMessages(conversation.messages, { before: read }).messages.filter((message) =>
      isWithin(conversation, message),
    )
    Object.assign(conversation, { messages, messagesLoaded: true, missed: undefined })
  }

  async function readOlder(conversation: Conversation, isWanted: () => boolean): Promise<void> {
    const beforeId = findOldestNumber(conversation.messages)
    const pageNum = beforeId ? 1 : Math.max(1, conversation.recordsPageNum) + 1
    const page = await fetchPage(conversation.peerUserId, { pageNum, ...(beforeId && { beforeId }) })
    if (!isWanted()) return
    const { messages } = joinMessages(conversation.messages, { before: page.messages })
    const hasMoreRecords = page.isFull && messages.length > conversation.messages.length
    Object.assign(conversation, {
      messages,
      recordsPageNum: pageNum,
      hasMoreRecords,
      readFrom: hasMoreRecords ? page.oldest : '',
    })
  }

  async function load(conversation: Conversation, loading: 'first' | 'missed' | 'older'): Promise<void> {
    const turn = {}
    newest.set(conversation, turn)
    const isWanted = () => isLive() && newest.get(conversation) === turn
    Object.assign(conversation, { loading, failure: '' })
    try {
      await (loading === 'older' ? readOlder : readNewest)(conversation, isWanted)
    } catch (error) {
      const failure = describeFailure(error, '加载聊天记录失败')
      // What is on the screen stays good when it could not be read anew.
      if (isWanted() && (loading === 'older' || !conversation.messagesLoaded)) conversation.failure = failure
      else if (isWanted() && conversation.missed) conversation.missed = { ...conversation.missed, failure }
    }
    if (newest.get(conversation) === turn) conversation.loading = ''
  }

  return {
    /** As the service has it, if it does. */
    async findCopy({ peerUserId }: Conversation, message: ImMessage): Promise<ImMessage | undefined> {
      let page = await fetchPage(peerUserId)
      for (let count = 1; ; count += 1) {
        const copy = page.messages.find((each) => isSameMessage(each, message))
        const [oldest] = page.messages
        const isFurtherBack = page.isFull && oldest && oldest.timestampMs > message.timestampMs - OTHER_CLOCKS_MS
        if (copy || !isFurtherBack || count === MOST_PAGES_MISSED) return copy
        page = await fetchPage(peerUserId, { beforeId: page.oldest })
      }
    },
    /** Once; `isForced` reads it anew, and leads to its end. */
    async loadFirst(conversation: Conversation, isForced = false): Promise<void> {
      if (isForced || (!conversation.messagesLoaded && conversation.loading === '')) await load(conversation, 'first')
      else if (conversation.missed?.failure) await load(conversation, 'missed')
    },
    async loadOlder(conversation: Conversation): Promise<void> {
      if (conversation.messagesLoaded && conversation.hasMoreRecords && conversation.loading === '')
        await load(conversation, 'older')
    },
    /** The line was down, and is back: others may have written meanwhile, and the user on another device. */
    async loadMissed(conversations: readonly Conversation[]): Promise<void> {
      const loaded = conversations.filter(({ messagesLoaded }) => messagesLoaded)
      // What comes over the new line is behind the gap.
      for (const conversation of loaded)
        conversation.missed ??= { after: findNewestNumber(conversation.messages), failure: '' }
      for (const conversation of conversations) {
        if (!isLive()) return
        if (conversation.missed) await load(conversation, 'missed')
        // It was to be read while the line was down.
        else if (conversation.failure && !conversation.messagesLoaded) await load(conversation, 'first')
      }
    },
  }
}
export type History = ReturnType<typeof createHistory>
