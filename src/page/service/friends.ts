/** What people who write to each other ask of the service beside the messaging socket. Groups (chat type 1) are off. */
import { readExactId, readList, readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { unwrapResult } from './envelope.ts'
import { request } from './request.ts'

/** Who is meant: the other person, or a group by its code. */
export interface ChatPlace {
  chatType: unknown
  peerUserId?: unknown
  groupCode?: unknown
}
export interface FoundUser {
  userId?: unknown
  nickname?: string
  avatar?: string
  phone?: string
}

const isGroup = (chatType: unknown) => Number(chatType) === 1
const open = (answer: unknown, failure: string) => unwrapResult(answer, failure, 'msg')
const withoutEmpty = (body: UnknownRecord) =>
  Object.fromEntries(Object.entries(body).filter(([, value]) => value !== undefined && value !== '' && value !== 0))

export const fetchImFriendList = async (signal?: AbortSignal): Promise<UnknownRecord[]> =>
  readList(open(await request.get('/im/friend/list', { ...(signal && { signal }) }), '获取好友列表失败')).map(
    readRecord,
  )

/** Null when nobody has this number. */
export async function searchImFriendByPhone(phone: unknown): Promise<FoundUser | null> {
  const found = open(
    await request.get('/im/friend/search-by-phone', { params: { phone: readText(phone) } }),
    '搜索用户失败',
  )
  return found ? readRecord(found) : null
}

export const addImFriendByPhoneNoWrap = (phone: unknown): Promise<unknown> =>
  request.post('/im/friend/add-by-phone', { phone: readText(phone) })
export const addImFriendByPhone = async (phone: unknown) => open(await addImFriendByPhoneNoWrap(phone), '添加好友失败')
export const deleteImFriend = async (friendUserId: unknown) =>
  open(await request.post('/im/friend/delete', { friendUserId: readText(friendUserId) }), '删除好友失败')

export interface ChatRecordPage {
  records: unknown[]
  total: number
  pageNum: number
  pageSize: number
  totalPages: number
}
/** Newest first; with `beforeId` those that are older than that message. */
export async function fetchImChatRecords(
  {
    chatType,
    groupCode,
    peerUserId,
    pageNum,
    pageSize,
    beforeId,
  }: ChatPlace & { pageNum?: number; pageSize?: number; beforeId?: unknown },
  signal?: AbortSignal,
): Promise<ChatRecordPage> {
  const before = readText(beforeId)
  const place = isGroup(chatType) ? { groupCode } : Number(chatType) === 2 ? { peerUserId } : {}
  const body = {
    pageNum: pageNum || 1,
    pageSize: pageSize || 50,
    chatType,
    ...(before && { beforeId: before }),
    ...place,
  }
  const page = open(
    await request.post('/im/chat/records/page', body, { ...(signal && { signal }) }),
    '获取聊天记录失败',
  )
  return page ? (page as ChatRecordPage) : { records: [], total: 0, pageNum: 1, pageSize: 50, totalPages: 0 }
}

/** A refusal with the code 404 means that the service has not stored the message yet. */
export async function recallImChatMessage({
  chatType,
  messageId,
  clientMsgTime,
  msgType,
  groupCode,
  peerUserId,
}: ChatPlace & { messageId?: unknown; clientMsgTime?: unknown; msgType?: unknown }): Promise<UnknownRecord> {
  const body = withoutEmpty({
    chatType: readNumber(chatType),
    messageId: readText(messageId),
    clientMsgTime: readNumber(clientMsgTime),
    msgType: readText(msgType),
    ...(isGroup(chatType) ? { groupCode: readText(groupCode) } : { peerUserId: readExactId(peerUserId) }),
  })
  return readRecord(open(await request.post('/im/chat/recall', body), '撤回消息失败'))
}

export const markImGroupReadAll = async (groupCode: unknown) =>
  open(await request.post('/im/read/group/all', { groupCode }), '标记群聊已读失败')
export const markImSingleReadAll = async (peerUserId: unknown) =>
  open(await request.post('/im/read/single/all', { peerUserId }), '标记私聊已读失败')
