/** Messages between two people: what travels, and the record that is made of it. */
import { isRecord, parseExactJson, readFirstText, readList, readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { resolveWebAddress } from '../../text/externalLink.ts'
import { parseBeijingTime } from '../../text/times.ts'

export type MediaKind = 'image' | 'video' | 'file'
const MEDIA_TYPES: Record<string, MediaKind> = { 1: 'image', 2: 'video', 4: 'file' }
export const MSG_TYPES: Record<MediaKind | 'text', string> = { text: '0', image: '1', video: '2', file: '4' }

export interface ImMessage {
  /** Names its row as long as it is shown, also after the service has given it a number. */
  readonly id: string
  /** Digits, longer than a number holds; empty until the service has it. */
  serverMessageId: string
  /** When its sender sent it, by their own clock; 0 when they did not say. */
  clientMsgTime: number
  self: boolean
  type: MediaKind | 'text'
  msgType: string
  content: string
  /** Of a picture, video or file; empty when it may not be opened. */
  url: string
  fileName: string
  timestampMs: number
  recalled: boolean
  recallOperatorName: string
  /** 0 when nobody knows. */
  recallTimestampMs: number
}

/** Milliseconds, or a time of the service; 0 for everything else. */
export const readInstant = (value: unknown): number => {
  const instant = readNumber(value) || parseBeijingTime(value)
  return instant > 0 ? instant : 0
}

/** A record, its JSON, or the bare text. */
function readContent(raw: unknown): UnknownRecord | string {
  if (typeof raw === 'object' && raw) return readRecord(raw)
  const text = readText(raw)
  try {
    const parsed = parseExactJson(text)
    return typeof parsed === 'object' && parsed ? readRecord(parsed) : text
  } catch {
    return text
  }
}

export function parseTextMessageContent(raw: unknown): { text: string; mentions: string[]; mentionAll: boolean } {
  const content = readContent(raw)
  if (!isRecord(content)) return { text: content, mentions: [], mentionAll: false }
  return { text: readFirstText(content.text, content.content), mentions: readList(content.mentions).map(readText).filter(Boolean), mentionAll: Boolean(content.mentionAll) }
}
export function parseMediaMessageContent(raw: unknown): { url: string; name: string } {
  const content = readContent(raw)
  if (!isRecord(content)) return { url: content, name: '' }
  return { url: readFirstText(content.url, content.fileUrl), name: readFirstText(content.name, content.fileName, content.originalName) }
}
export const stringifyTextMessageContent = (text: string): string => JSON.stringify({ text: text.trim(), mentions: [], mentionAll: false })
export const stringifyMediaMessageContent = (url: string, name: string): string => JSON.stringify({ url: url.trim(), name: name.trim() })

/**
 * A message as the socket or the history brings it. Undefined when it says nothing; one that was recalled stays, whatever is left of it.
 * What others sent is opened only from the web: any other address could make this machine read a file or greet a stranger's server.
 */
export function readMessage(record: UnknownRecord, currentUserId: string): ImMessage | undefined {
  const msgType = readText(record.msgType) || MSG_TYPES.text
  const type = MEDIA_TYPES[msgType] ?? 'text'
  const raw = record.msgContent ?? record.content
  const media = type === 'text' ? { url: '', name: '' } : parseMediaMessageContent(raw)
  const content = type === 'text' ? parseTextMessageContent(raw).text : ''
  const recalled = readNumber(record.msgStatus) === 1
  if (!recalled && !content && !media.url) return undefined

  const serverMessageId = readFirstText(record.messageId, record.id)
  const from = readFirstText(record.fromUserId, record.from)
  const sentAt = readInstant(record.msgTime ?? record.createTime ?? record.time)
  const clientMsgTime = readInstant(record.clientMsgTime) || sentAt
  return {
    id: serverMessageId || `im-${crypto.randomUUID()}`, serverMessageId, clientMsgTime, self: from !== '' && from === currentUserId, type, msgType,
    content, url: resolveWebAddress(media.url), fileName: media.name, timestampMs: clientMsgTime || Date.now(),
    recalled, recallOperatorName: readFirstText(record.recallOperatorName, record.fromNickname, record.fromNick), recallTimestampMs: recalled ? readInstant(record.recallTime) : 0,
  }
}

/** Between two that the service has numbered, the number decides: people can say two things at once. */
export function isSameMessage(one: ImMessage, other: ImMessage): boolean {
  if (one.serverMessageId && other.serverMessageId) return one.serverMessageId === other.serverMessageId
  return one.clientMsgTime !== 0 && one.clientMsgTime === other.clientMsgTime && one.self === other.self && one.msgType === other.msgType
}

/** What is known of a message grows; its row stays the same one, and a recalled text can still be taken back into the composer. */
export function mergeMessage(known: ImMessage, copy: ImMessage): ImMessage {
  return Object.assign(known, copy, {
    id: known.id, serverMessageId: copy.serverMessageId || known.serverMessageId, content: copy.content || known.content,
    recalled: known.recalled || copy.recalled, recallTimestampMs: copy.recallTimestampMs || known.recallTimestampMs,
  })
}

const CONFIRMED_WITHIN_MS = 5_000
/** The service numbers what it has taken at once. What it refuses, or what was lost with the line, never gets a number. */
export const isUnconfirmed = ({ self, serverMessageId, clientMsgTime }: ImMessage, now: number): boolean =>
  self && !serverMessageId && now - clientMsgTime > CONFIRMED_WITHIN_MS

const RECALL_WINDOW_MS = 2 * 60_000
export const canRecallMessage = ({ self, recalled, clientMsgTime, timestampMs }: ImMessage, now: number): boolean =>
  self && !recalled && now - (clientMsgTime || timestampMs) <= RECALL_WINDOW_MS
export const canReeditRecalledMessage = ({ self, recalled, type, content, recallTimestampMs }: ImMessage, now: number): boolean =>
  self && recalled && type === 'text' && content !== '' && recallTimestampMs > 0 && now - recallTimestampMs <= RECALL_WINDOW_MS
