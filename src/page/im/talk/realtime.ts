import { readFirstText, readList, readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { toast } from '../../look/toast.ts'
import { IM_COMMAND, readImCommand, readSystemEvent, type ImFrame } from '../socket.ts'
import type { Conversation, Conversations } from './conversations.ts'
import { buildRecallPreviewText } from './labels.ts'
import { isSameMessage, mergeMessage, parseTextMessageContent, readInstant, readMessage, type ImMessage } from './messages.ts'

const LOGIN_REFUSED = 10008
const STORED_MESSAGES = [10016, 10018]
const SYSTEM_EVENT = '99'

/** Groups are not offered. */
const isGroup = ({ chatType, groupCode, groupId }: UnknownRecord) => readText(chatType) === '1' || readFirstText(groupCode, groupId) !== ''

/** Turns what the service says into changes of the conversations. */
export function createRealtime(conversations: Conversations, currentUserId: () => string) {
  const { findConversation, ensureFriendConversation, moveToTop, refreshPreview } = conversations

  /** An event names both sides; the conversation is the other one's. */
  const readPeer = ({ fromUserId, toUserId }: UnknownRecord) => readText(readText(fromUserId) === currentUserId() ? toUserId : fromUserId)

  /** Shows a message once, however often it comes. True for a new one. */
  function appendMessage(conversation: Conversation, message: ImMessage): boolean {
    const isNew = addMessage(conversation, message)
    refreshPreview(conversation)
    if (isNew) moveToTop(conversation)
    return isNew
  }
  function addMessage({ messages }: Conversation, message: ImMessage): boolean {
    const known = messages.find((each) => isSameMessage(each, message))
    if (known) mergeMessage(known, message)
    else messages.push(message)
    return !known
  }

  function handleChatMessage(record: UnknownRecord, isStored: boolean): void {
    const message = readMessage(record, currentUserId())
    const peerUserId = readText(message?.self ? record.to : record.from)
    if (!message || !peerUserId) return
    const conversation = ensureFriendConversation(peerUserId, ...(message.self ? [record.toNick] : [record.fromNick, record.nick]))
    if (!message.self) conversation.avatar ||= readFirstText(record.fromAvatar, record.avatar)
    if (isStored) {
      // The service counts these itself, and more may have been said since: the friend list knows.
      if (addMessage(conversation, message)) conversations.scheduleFriendListRefresh()
      return
    }
    if (!appendMessage(conversation, message) || message.self || message.recalled) return
    conversation.unread += 1
    const { mentions, mentionAll } = parseTextMessageContent(record.content)
    if (mentionAll || mentions.includes(currentUserId())) conversation.hasMentionMe = true
  }

  /** The service has stored a message of the user's own. */
  function handlePersisted(event: UnknownRecord): void {
    const serverMessageId = readText(event.messageId)
    const messages = findConversation(readPeer(event))?.messages ?? []
    if (!serverMessageId || messages.some((message) => message.serverMessageId === serverMessageId)) return
    const [sentAt, msgType] = [readInstant(event.clientMsgTime), readText(event.msgType)]
    const waiting = messages.filter((message) => message.self && !message.serverMessageId && (!sentAt || message.clientMsgTime === sentAt))
    const message = waiting.find((each) => !msgType || each.msgType === msgType) ?? (sentAt ? waiting[0] : undefined)
    if (message) message.serverMessageId = serverMessageId
  }

  function handleRecalled(event: UnknownRecord): void {
    const peerUserId = readPeer(event)
    if (!peerUserId) return
    const isOwn = readText(event.fromUserId) === currentUserId()
    const conversation = ensureFriendConversation(peerUserId, event.recallOperatorName)
    const [serverMessageId, sentAt] = [readText(event.messageId), readInstant(event.clientMsgTime)]
    const message = conversation.messages.find((each) => serverMessageId !== '' && each.serverMessageId === serverMessageId)
      ?? conversation.messages.find((each) => sentAt !== 0 && each.clientMsgTime === sentAt && each.self === isOwn && !(each.serverMessageId && serverMessageId))
    if (!message) {
      conversation.preview = buildRecallPreviewText(isOwn, event.recallOperatorName)
      return
    }
    Object.assign(message, {
      recalled: true, serverMessageId: serverMessageId || message.serverMessageId, recallOperatorName: readText(event.recallOperatorName),
      recallTimestampMs: message.recallTimestampMs || readInstant(event.recallTime) || Date.now(),
    })
    refreshPreview(conversation)
  }

  function handlePayload(record: UnknownRecord, isStored = false): void {
    if (isGroup(record)) return
    if (readText(record.msgType) !== SYSTEM_EVENT) return handleChatMessage(record, isStored)
    const event = readSystemEvent(record.content)
    if (isGroup(event)) return
    const type = readText(event.eventType)
    if (type === 'FRIEND_LIST_CHANGED' && !isStored) conversations.scheduleFriendListRefresh()
    if (type === 'MESSAGE_RECALLED') handleRecalled(event)
    if (type === 'MESSAGE_PERSISTED') handlePersisted(event)
  }

  function handleImCommand(frame: ImFrame): void {
    const [command, code, data] = [readImCommand(frame), readNumber(frame.code), readRecord(frame.data)]
    if (command === IM_COMMAND.login && code === LOGIN_REFUSED) toast.error('IM 登录失败')
    if (command === IM_COMMAND.message) handlePayload(data)
    if (command === IM_COMMAND.snapshot) {
      for (const user of readList(data.groups).flatMap((group) => readList(readRecord(group).users)).map(readRecord)) {
        conversations.knownNames.set(readFirstText(user.userId, user.id), readFirstText(user.nick, user.nickname, user.username))
      }
    }
    if (command === IM_COMMAND.stored && STORED_MESSAGES.includes(code)) {
      for (const records of Object.values(readRecord(data.friends))) for (const record of readList(records)) handlePayload({ ...readRecord(record), chatType: '2' }, true)
    }
  }

  return { handleImCommand, handleRecalled, appendMessage }
}
