import { compareIds, readList, readRecord } from '#shared/values.ts'
import { describeFailure } from '../../look/toast.ts'
import { fetchImChatRecords } from '../../service/friends.ts'
import type { Conversation } from './conversations.ts'
import { isSameMessage, mergeMessage, readMessage, type ImMessage } from './messages.ts'

const PAGE_SIZE = 50
export const ONE_TO_ONE = 2

/** The smallest number that the service gave a message of this conversation. */
function resolveOldestServerMessageId(messages: readonly ImMessage[]): string | undefined {
  const ids = messages.map(({ serverMessageId }) => serverMessageId).filter((id) => compareIds(id, 0) !== undefined)
  return ids.length ? ids.reduce((oldest, id) => (compareIds(id, oldest)! < 0 ? id : oldest)) : undefined
}

/** The messages once each; what is known already comes as the record that stands in the conversation. */
function recognise(records: readonly ImMessage[], known: readonly ImMessage[]): ImMessage[] {
  const found: ImMessage[] = []
  for (const record of records) {
    if (found.some((each) => isSameMessage(each, record))) continue
    const same = known.find((each) => isSameMessage(each, record))
    found.push(same ? mergeMessage(same, record) : record)
  }
  return found
}

/** Brings what was said before, newest page first. The newest question about a conversation counts. */
export function createHistory({ currentUserId, isLive }: { currentUserId: () => string; isLive: () => boolean }) {
  const newest = new WeakMap<Conversation, object>()

  async function load(conversation: Conversation, isOlder: boolean): Promise<void> {
    const turn = {}
    newest.set(conversation, turn)
    const isWanted = () => isLive() && newest.get(conversation) === turn
    Object.assign(conversation, { loading: isOlder ? 'older' : 'first', failure: '' })
    const before = [...conversation.messages]
    const beforeId = isOlder ? resolveOldestServerMessageId(before) : undefined
    const pageNum = isOlder && !beforeId ? Math.max(1, conversation.recordsPageNum) + 1 : 1
    try {
      const answer = await fetchImChatRecords({ chatType: ONE_TO_ONE, peerUserId: conversation.peerUserId, pageNum, pageSize: PAGE_SIZE, beforeId })
      if (!isWanted()) return
      const records = readList(answer.records)
      const page = recognise(records.map((record) => readMessage(readRecord(record), currentUserId())).filter((message) => message !== undefined).reverse(), conversation.messages)
      const current = conversation.messages.filter((message) => !page.includes(message))
      // Of a conversation that is read anew stays what has come since the question, and what the service has not numbered yet.
      const rest = isOlder ? conversation.messages : current.filter((message) => !before.includes(message) || (message.self && !message.serverMessageId))
      const added = isOlder ? page.filter((message) => !conversation.messages.includes(message)) : page
      Object.assign(conversation, {
        messages: [...added, ...rest], messagesLoaded: true, recordsPageNum: pageNum, hasMoreRecords: records.length >= PAGE_SIZE && added.length > 0,
      })
    } catch (error) {
      // What is on the screen stays good when it could not be read anew.
      if (isWanted() && (isOlder || !conversation.messagesLoaded)) conversation.failure = describeFailure(error, '加载聊天记录失败')
    }
    if (newest.get(conversation) === turn) conversation.loading = ''
  }

  return {
    /** Once; `isForced` reads it anew. */
    async loadFirst(conversation: Conversation, isForced = false): Promise<void> {
      if (isForced || (!conversation.messagesLoaded && conversation.loading === '')) await load(conversation, false)
    },
    async loadOlder(conversation: Conversation): Promise<void> {
      if (conversation.messagesLoaded && conversation.hasMoreRecords && conversation.loading === '') await load(conversation, true)
    },
  }
}
