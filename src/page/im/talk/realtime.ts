import { singleFlight } from '#shared/async.ts'
import { readFirstText, readList, readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { mapBetweenFrames, waitForFrame } from '../../look/frames.ts'
import { toast } from '../../look/toast.ts'
import { IM_COMMAND, readImCommand, readSystemEvent, type ImFrame } from '../socket.ts'
import type { Conversation, Conversations, ConversationsNeeds } from './conversations.ts'
import { isWithin } from './history.ts'
import { buildRecallPreviewText } from './labels.ts'
import { joinMessages, readInstant, readMessage, type ImMessage } from './messages.ts'

const LOGIN_REFUSED = 10008
const STORED_MESSAGES = [10016, 10018]
const SYSTEM_EVENT = '99'
/** Where somebody sends without end, the page is drawn anew ten times a second, and answers the user in between. */
const REST_MS = 100

/** Groups are not offered. */
const isGroup = ({ chatType, groupCode, groupId }: UnknownRecord) =>
  readText(chatType) === '1' || readFirstText(groupCode, groupId) !== ''

/** Turns what the service says into changes of the conversations. What comes together is taken up together: each line alone would draw the page anew. */
export function createRealtime(conversations: Conversations, { currentUserId, isLive }: ConversationsNeeds) {
  const { findConversation, ensureFriendConversation, moveToTop, refreshPreview } = conversations

  /** An event names both sides; the conversation is the other one's. */
  const readPeer = ({ fromUserId, toUserId }: UnknownRecord) =>
    readText(readText(fromUserId) === currentUserId() ? toUserId : fromUserId)

  /** Shows each message once, however often it comes, and answers the new ones. */
  function addMessages(conversation: Conversation, arrived: readonly ImMessage[]): ImMessage[] {
    const { messages, added } = joinMessages(conversation.messages, {
      after: arrived.filter((message) => isWithin(conversation, message)),
    })
    conversation.messages = messages
    return added
  }
  /** Answers the new ones. */
  function appendMessages(conversation: Conversation, arrived: readonly ImMessage[]): ImMessage[] {
    const added = addMessages(conversation, arrived)
    refreshPreview(conversation)
    if (added.length) moveToTop(conversation)
    const unread = added.filter(({ self, recalled }) => !self && !recalled)
    conversation.unread += unread.length
    if (unread.some(({ mentionsUser }) => mentionsUser)) conversation.hasMentionMe = true
    return added
  }
  function changeMessage(conversation: Conversation, message: ImMessage, news: Partial<ImMessage>): void {
    conversation.messages = joinMessages(
      conversation.messages.map((each) => (each === message ? { ...each, ...news } : each)),
      {},
    ).messages
  }

  /** Messages of this frame, by conversation; the one that spoke last comes last. */
  const heard = { said: new Map<Conversation, ImMessage[]>(), stored: new Map<Conversation, ImMessage[]>() }
  function addHeard(): void {
    // The service counts these itself, and more may have been said since: the friend list knows.
    for (const [conversation, messages] of heard.stored)
      if (addMessages(conversation, messages).length) conversations.scheduleFriendListRefresh()
    // Whoever answers on another device has read there what was said before.
    for (const [conversation, messages] of heard.said)
      if (appendMessages(conversation, messages).some(({ self }) => self)) conversations.scheduleFriendListRefresh()
    for (const each of Object.values(heard)) each.clear()
  }
  function hearMessage(record: UnknownRecord, isStored: boolean): void {
    const message = readMessage(record, currentUserId())
    const peerUserId = readText(message?.self ? record.to : record.from)
    if (!message || !peerUserId) return
    const names = message.self ? [record.toNick] : [record.fromNick, record.nick]
    const conversation = (isStored ? conversations.findOrAddConversation : ensureFriendConversation)(
      peerUserId,
      ...names,
    )
    if (!message.self) conversation.avatar ||= readFirstText(record.fromAvatar, record.avatar)
    const group = isStored ? heard.stored : heard.said
    const messages = group.get(conversation) ?? []
    messages.push(message)
    group.delete(conversation)
    group.set(conversation, messages)
  }

  /** The service has stored a message of the user's own. */
  function handlePersisted(event: UnknownRecord): void {
    const serverMessageId = readText(event.messageId)
    const conversation = findConversation(readPeer(event))
    if (
      !conversation ||
      !serverMessageId ||
      conversation.messages.some((message) => message.serverMessageId === serverMessageId)
    )
      return
    const [sentAt, msgType] = [readInstant(event.clientMsgTime), readText(event.msgType)]
    const waiting = conversation.messages.filter(
      (message) => message.self && !message.serverMessageId && (!sentAt || message.clientMsgTime === sentAt),
    )
    const message = waiting.find((each) => !msgType || each.msgType === msgType) ?? (sentAt ? waiting[0] : undefined)
    if (message) changeMessage(conversation, message, { serverMessageId })
  }

  function handleRecalled(event: UnknownRecord): void {
    const peerUserId = readPeer(event)
    if (!peerUserId) return
    const isOwn = readText(event.fromUserId) === currentUserId()
    const conversation = ensureFriendConversation(peerUserId, event.recallOperatorName)
    const [serverMessageId, sentAt] = [readText(event.messageId), readInstant(event.clientMsgTime)]
    const message =
      conversation.messages.find((each) => serverMessageId !== '' && each.serverMessageId === serverMessageId) ??
      conversation.messages.find(
        (each) =>
          sentAt !== 0 &&
          each.clientMsgTime === sentAt &&
          each.self === isOwn &&
          !(each.serverMessageId && serverMessageId),
      )
    if (!message) {
      conversation.preview = buildRecallPreviewText(isOwn, event.recallOperatorName)
      return
    }
    changeMessage(conversation, message, {
      recalled: true,
      serverMessageId: serverMessageId || message.serverMessageId,
      recallOperatorName: readText(event.recallOperatorName),
      recallTimestampMs: message.recallTimestampMs || readInstant(event.recallTime) || Date.now(),
    })
    refreshPreview(conversation)
  }

  function handlePayload(record: UnknownRecord, isStored: boolean): void {
    if (isGroup(record)) return
    if (readText(record.msgType) !== SYSTEM_EVENT) return hearMessage(record, isStored)
    const event = readSystemEvent(record.content)
    if (isGroup(event)) return
    // It may be about what was said just before.
    addHeard()
    const type = readText(event.eventType)
    if (type === 'FRIEND_LIST_CHANGED' && !isStored) conversations.scheduleFriendListRefresh()
    if (type === 'MESSAGE_RECALLED') handleRecalled(event)
    if (type === 'MESSAGE_PERSISTED') handlePersisted(event)
  }

  let waiting: { record: UnknownRecord; isStored: boolean }[] = []
  const takeUp = singleFlight(async () => {
    while (waiting.length) {
      await waitForFrame()
      const come = waiting
      waiting = []
      await mapBetweenFrames(
        come,
        ({ record, isStored }) => {
          try {
            handlePayload(record, isStored)
          } catch (error) {
            console.error('[IM] 消息处理失败', error)
          }
        },
        isLive,
      )
      if (!isLive()) return
      addHeard()
      await new Promise((resolve) => {
        setTimeout(resolve, REST_MS)
      })
    }
  })
  function hear(records: readonly unknown[], isStored: boolean): void {
    for (const record of records) waiting.push({ record: readRecord(record), isStored })
    void takeUp()
  }

  function handleImCommand(frame: ImFrame): void {
    const [command, code, data] = [readImCommand(frame), readNumber(frame.code), readRecord(frame.data)]
    if (command === IM_COMMAND.login && code === LOGIN_REFUSED) toast.error('IM 登录失败')
    if (command === IM_COMMAND.message) hear([data], false)
    if (command === IM_COMMAND.snapshot) {
      for (const user of readList(data.groups)
        .flatMap((group) => readList(readRecord(group).users))
        .map(readRecord)) {
        conversations.knownNames.set(
          readFirstText(user.userId, user.id),
          readFirstText(user.nick, user.nickname, user.username),
        )
      }
    }
    if (command === IM_COMMAND.stored && STORED_MESSAGES.includes(code)) {
      hear(
        Object.values(readRecord(data.friends))
          .flatMap(readList)
          .map((record) => ({ ...readRecord(record), chatType: '2' })),
        true,
      )
    }
  }

  return { handleImCommand, handleRecalled, appendMessages }
}
