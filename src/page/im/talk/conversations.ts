import { computed, reactive, ref, shallowReactive, shallowRef, watch } from 'vue'
import { singleFlight } from '#shared/async.ts'
import { readFirstText, readNumber, readText, type UnknownRecord } from '#shared/values.ts'
import { describeFailure } from '../../look/toast.ts'
import { fetchImFriendList, markImSingleReadAll } from '../../service/friends.ts'
import { describeMessage, formatChatTime, formatConversationTime, parseLastMessageContent } from './labels.ts'
import type { ImMessage } from './messages.ts'

/** Everything that is said with one person. The record stays the same one as long as the conversation is there. */
export interface Conversation {
  /** "friend-" and the other one's user id. */
  readonly id: string
  readonly peerUserId: string
  name: string
  avatar: string
  phone: string
  /** The user's own name for them. */
  meta: string
  /** The last thing that was said, and when. */
  preview: string
  time: string
  unread: number
  hasMentionMe: boolean
  /** Oldest first; another list whenever something in it has changed. */
  messages: readonly ImMessage[]
  messagesLoaded: boolean
  /** The number of the oldest message that was read; empty as long as nothing older waits to be read. */
  readFrom: string
  /** The line was down after this number, and what was said meanwhile is still to be read. */
  missed?: { after: string; failure: string } | undefined
  hasMoreRecords: boolean
  recordsPageNum: number
  loading: '' | 'first' | 'missed' | 'older'
  failure: string
}

const REFRESH_DEBOUNCE_MS = 200
const MARK_AGAIN_AFTER_MS = [5_000, 30_000, 120_000]

export interface ConversationsNeeds {
  currentUserId: () => string
  /** False once the page or its session has gone. */
  isLive: () => boolean
}

/** The list of conversations, newest first, and which of them the user has chosen. */
export function useConversations({ currentUserId, isLive }: ConversationsNeeds) {
  const friendConversations = shallowRef<readonly Conversation[]>([])
  const searchKeyword = ref('')
  const activeConversationId = ref('')
  const list = reactive({ isLoading: false, isLoaded: false, failure: '' })
  /** Others may write to the user, too. */
  const friends = shallowRef<ReadonlySet<Conversation>>(new Set())
  /** Names of people who may not be friends. */
  const knownNames = new Map<string, string>()
  /** What has changed since the friend list was asked for: its answer does not know of that. */
  const changed = new Set<Conversation>()
  /** Nor does it know who is a friend no longer. */
  const removed = new Set<string>()
  /** What the user has read; true once the service has heard of it. Until then it still counts those messages. */
  const read = new Map<Conversation, boolean>()
  const plannedMarks = new Set<Conversation>()

  function isFound({ name, meta, preview }: Conversation): boolean {
    const keyword = searchKeyword.value.trim().toLowerCase()
    return [name, meta, preview].some((text) => text.toLowerCase().includes(keyword))
  }
  /** Found by what was said last, and kept when something else is said: the user is writing to them. */
  const keptId = ref('')
  watch(
    [searchKeyword, activeConversationId],
    () => {
      keptId.value =
        friendConversations.value.find((each) => each.id === activeConversationId.value && isFound(each))?.id ?? ''
    },
    { flush: 'sync' },
  )
  const visibleConversations = computed(() =>
    friendConversations.value.filter((each) => each.id === keptId.value || isFound(each)),
  )
  /** Until the list is there, whoever has unread messages would stand first, and count as read. */
  const first = computed(() => (list.isLoaded || list.failure ? visibleConversations.value[0] : undefined))
  const activeConversation = computed(
    () => visibleConversations.value.find(({ id }) => id === activeConversationId.value) ?? first.value,
  )

  function createConversation(peerUserId: string): Conversation {
    const id = `friend-${peerUserId}`
    return shallowReactive<Conversation>({
      id,
      peerUserId,
      name: `用户 ${peerUserId}`,
      avatar: '',
      phone: '',
      meta: '好友会话',
      preview: '',
      time: '',
      unread: 0,
      hasMentionMe: false,
      messages: [],
      messagesLoaded: false,
      readFrom: '',
      hasMoreRecords: true,
      recordsPageNum: 0,
      loading: '',
      failure: '',
    })
  }
  const findConversation = (peerUserId: string) =>
    friendConversations.value.find((conversation) => conversation.peerUserId === peerUserId)

  /** Found, or made at the head of the list. The friend list knows where it belongs. */
  function findOrAddConversation(peerUserId: string, ...names: unknown[]): Conversation {
    const found = findConversation(peerUserId)
    if (found) return found
    const conversation = createConversation(peerUserId)
    conversation.name = readFirstText(...names, knownNames.get(peerUserId), conversation.name)
    friendConversations.value = [conversation, ...friendConversations.value]
    return conversation
  }
  /** The same for somebody who speaks, or is written to, just now: they stay at the head. */
  function ensureFriendConversation(peerUserId: string, ...names: unknown[]): Conversation {
    const isNew = !findConversation(peerUserId)
    const conversation = findOrAddConversation(peerUserId, ...names)
    if (isNew) changed.add(conversation)
    return conversation
  }

  function moveToTop(conversation: Conversation): void {
    if (friendConversations.value[0] !== conversation)
      friendConversations.value = [conversation, ...friendConversations.value.filter((each) => each !== conversation)]
  }

  /** A weak line loses the mark as well, and what was read would come back as unread. What has come since, nobody has read. */
  async function tellRead(conversation: Conversation): Promise<void> {
    for (const pauseMs of [0, ...MARK_AGAIN_AFTER_MS]) {
      if (pauseMs)
        await new Promise((resolve) => {
          setTimeout(resolve, pauseMs)
        })
      if (!isLive() || (pauseMs && conversation.unread)) break
      const isTold = await markImSingleReadAll(conversation.peerUserId).then(
        () => true,
        () => false,
      )
      if (isTold) break
    }
    read.set(conversation, true)
  }
  /** One mark for what comes within `afterMs`. If the service does not take it, it says so with a later friend list. */
  function markConversationRead(conversation: Conversation, afterMs = 0): void {
    Object.assign(conversation, { unread: 0, hasMentionMe: false })
    read.set(conversation, false)
    if (plannedMarks.has(conversation)) return
    plannedMarks.add(conversation)
    setTimeout(() => {
      plannedMarks.delete(conversation)
      void tellRead(conversation)
    }, afterMs)
  }

  /** After a message has come, gone or changed. */
  function refreshPreview(conversation: Conversation): void {
    changed.add(conversation)
    const last = conversation.messages.at(-1)
    if (last)
      Object.assign(conversation, {
        preview: describeMessage(last, conversation.name),
        time: formatConversationTime(last.timestampMs),
      })
  }

  function readFriend(record: UnknownRecord): Conversation | undefined {
    const peerUserId = readText(record.friendUserId)
    if (!peerUserId || removed.has(peerUserId)) return undefined
    const conversation = findConversation(peerUserId) ?? createConversation(peerUserId)
    const name = readFirstText(record.nickname, record.remark, `用户 ${peerUserId}`)
    Object.assign(conversation, {
      name,
      avatar: readText(record.avatar),
      phone: readText(record.phone),
      meta: readFirstText(record.remark, name),
    })
    const unread = read.has(conversation) ? conversation.unread : Math.max(0, readNumber(record.unreadCount))
    if (changed.has(conversation)) {
      conversation.unread = Math.max(conversation.unread, unread)
    } else {
      Object.assign(conversation, {
        unread,
        hasMentionMe: unread > 0 && Boolean(record.hasMentionMe),
        time: record.lastChatTime ? formatChatTime(record.lastChatTime) : '',
        preview: parseLastMessageContent(record, currentUserId()),
      })
    }
    return conversation
  }

  const loadFriendList = singleFlight(async () => {
    changed.clear()
    removed.clear()
    for (const [conversation, isTold] of read) if (isTold) read.delete(conversation)
    list.isLoading = true
    try {
      const records = await fetchImFriendList()
      if (!isLive()) return
      const listed = new Set(records.map(readFriend).filter((conversation) => conversation !== undefined))
      // Who is being written to stays until the user leaves them, unless they were a friend and are none any more.
      const hasParted = (each: Conversation) => friends.value.has(each) && !listed.has(each)
      const kept = friendConversations.value.filter(
        (each) =>
          !hasParted(each) && (changed.has(each) || (each.id === activeConversationId.value && !listed.has(each))),
      )
      friends.value = listed
      friendConversations.value = [...new Set([...kept, ...listed])]
      Object.assign(list, { isLoaded: true, failure: '' })
    } catch (error) {
      if (isLive()) list.failure = describeFailure(error, '获取好友列表失败')
    }
    list.isLoading = false
  })

  let refreshTimer: ReturnType<typeof setTimeout> | undefined
  /** A burst of news costs one request. One that is under way may have been answered before them. */
  function scheduleFriendListRefresh(): void {
    clearTimeout(refreshTimer)
    refreshTimer = setTimeout(() => {
      if (list.isLoading) scheduleFriendListRefresh()
      else void loadFriendList()
    }, REFRESH_DEBOUNCE_MS)
  }

  return {
    friendConversations,
    visibleConversations,
    activeConversation,
    activeConversationId,
    searchKeyword,
    list,
    knownNames,
    findConversation,
    isFriend: (userId: string): boolean => [...friends.value].some(({ peerUserId }) => peerUserId === userId),
    findOrAddConversation,
    ensureFriendConversation,
    moveToTop,
    refreshPreview,
    markConversationRead,
    loadFriendList,
    scheduleFriendListRefresh,
    clearFriendListRefresh: () => clearTimeout(refreshTimer),
    removeConversation(conversation: Conversation): void {
      removed.add(conversation.peerUserId)
      friendConversations.value = friendConversations.value.filter((each) => each !== conversation)
    },
  }
}
export type Conversations = ReturnType<typeof useConversations>
