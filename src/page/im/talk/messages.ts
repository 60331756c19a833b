/** Messages between two people: what travels, and the record that is made of it. */
import { trimBlankLines } from '#shared/chat/text.ts'
import {
  isRecord,
  parseExactJson,
  readFirstText,
  readList,
  readNumber,
  readRecord,
  readText,
  type UnknownRecord,
} from '#shared/values.ts'
import { resolveWebAddress } from '../../text/externalLink.ts'
import { parseBeijingTime } from '../../text/times.ts'

export type MediaKind = 'image' | 'video' | 'file'
const MEDIA_TYPES: Record<string, MediaKind> = { 1: 'image', 2: 'video', 4: 'file' }
export const MSG_TYPES: Record<MediaKind | 'text', string> = { text: '0', image: '1', video: '2', file: '4' }

/** Never changes: what is learnt of a message makes another record, under the same `id`. */
export interface ImMessage {
  /** Names its row as long as it is shown, also after the service has given it a number. */
  readonly id: string
  /** Digits, longer than a number holds; empty until the service has it. */
  readonly serverMessageId: string
  /** When its sender sent it, by their own clock; 0 when they did not say. */
  readonly clientMsgTime: number
  readonly self: boolean
  readonly type: MediaKind | 'text'
  readonly msgType: string
  readonly content: string
  /** It names the user, or everybody. */
  readonly mentionsUser: boolean
  /** Of a picture, video or file; empty when it may not be opened. */
  readonly url: string
  readonly fileName: string
  readonly timestampMs: number
  readonly recalled: boolean
  readonly recallOperatorName: string
  /** 0 when nobody knows. */
  readonly recallTimestampMs: number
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
  const written = readText(content.text) ? content.text : content.content
  return {
    text: typeof written === 'string' ? trimBlankLines(written) : readText(written),
    mentions: readList(content.mentions).map(readText).filter(Boolean),
    mentionAll: Boolean(content.mentionAll),
  }
}
export function parseMediaMessageContent(raw: unknown): { url: string; name: string } {
  const content = readContent(raw)
  if (!isRecord(content)) return { url: content, name: '' }
  return {
    url: readFirstText(content.url, content.fileUrl),
    name: readFirstText(content.name, content.fileName, content.originalName),
  }
}
export const stringifyTextMessageContent = (text: string): string =>
  JSON.stringify({ text: trimBlankLines(text), mentions: [], mentionAll: false })
export const stringifyMediaMessageContent = (url: string, name: string): string =>
  JSON.stringify({ url: url.trim(), name: name.trim() })

/**
 * A message as the socket or the history brings it. Undefined when it says nothing; one that was recalled stays, whatever is left of it.
 * What others sent is opened only from the web: any other address could make this machine read a file or greet a stranger's server.
 */
export function readMessage(record: UnknownRecord, currentUserId: string): ImMessage | undefined {
  const msgType = readText(record.msgType) || MSG_TYPES.text
  const type = MEDIA_TYPES[msgType] ?? 'text'
  const raw = record.msgContent ?? record.content
  const media = type === 'text' ? { url: '', name: '' } : parseMediaMessageContent(raw)
  const { text: content, mentions, mentionAll } = parseTextMessageContent(type === 'text' ? raw : '')
  const recalled = readNumber(record.msgStatus) === 1
  if (!recalled && !content && !media.url) return undefined

  const serverMessageId = readFirstText(record.messageId, record.id)
  const from = readFirstText(record.fromUserId, record.from)
  const sentAt = readInstant(record.msgTime ?? record.createTime ?? record.time)
  const clientMsgTime = readInstant(record.clientMsgTime) || sentAt
  return {
    id: serverMessageId || `im-${crypto.randomUUID()}`,
    serverMessageId,
    clientMsgTime,
    self: from !== '' && from === currentUserId,
    type,
    msgType,
    content,
    mentionsUser: mentionAll || mentions.includes(currentUserId),
    url: resolveWebAddress(media.url),
    fileName: media.name,
    timestampMs: clientMsgTime || Date.now(),
    recalled,
    recallOperatorName: readFirstText(record.recallOperatorName, record.fromNickname, record.fromNick),
    recallTimestampMs: recalled ? readInstant(record.recallTime) : 0,
  }
}

/** Between two that the service has numbered, the number decides: people can say two things at once. */
export function isSameMessage(one: ImMessage, other: ImMessage): boolean {
  if (one.serverMessageId && other.serverMessageId) return one.serverMessageId === other.serverMessageId
  return (
    one.clientMsgTime !== 0 &&
    one.clientMsgTime === other.clientMsgTime &&
    one.self === other.self &&
    one.msgType === other.msgType
  )
}

/** What is known of a message grows; its row stays the same one, and a recalled text can still be taken back into the composer. */
const mergeMessage = (known: ImMessage, copy: ImMessage): ImMessage => ({
  ...copy,
  id: known.id,
  serverMessageId: copy.serverMessageId || known.serverMessageId,
  content: copy.content || known.content,
  recalled: known.recalled || copy.recalled,
  recallTimestampMs: copy.recallTimestampMs || known.recallTimestampMs,
})

const CONFIRMED_WITHIN_MS = 5_000
/** The service numbers what it has taken at once. What it refuses, or what was lost with the line, never gets a number. */
export const isUnconfirmed = ({ self, serverMessageId, clientMsgTime }: ImMessage, now: number): boolean =>
  self && !serverMessageId && now - clientMsgTime > CONFIRMED_WITHIN_MS

const isNumbered = ({ serverMessageId }: ImMessage): boolean => /^\d+$/.test(serverMessageId)
/** Orders numbers of the service: they are too long for a number, and there are ten thousand of them. */
const compareNumbers = (one: string, other: string): number =>
  one.length - other.length || (one < other ? -1 : Number(one > other))
export const isOlder = (one: string, other: string): boolean => compareNumbers(one, other) < 0
export const findOldestNumber = (messages: readonly ImMessage[]): string =>
  messages.find(isNumbered)?.serverMessageId ?? ''
export const findNewestNumber = (messages: readonly ImMessage[]): string =>
  messages.findLast(isNumbered)?.serverMessageId ?? ''

/**
 * What the service has numbered stands by its number, wherever it came from. A line of the user's own that is on its way stands at the end:
 * its number will be the highest. Whatever never got one stays behind the line that it followed.
 */
function arrange(messages: readonly ImMessage[], now: number): ImMessage[] {
  let followed = ''
  const places = messages.map((message) => {
    if (isNumbered(message)) followed = message.serverMessageId
    const isOnItsWay = message.self && !message.serverMessageId && !isUnconfirmed(message, now)
    return { message, isOnItsWay, followed }
  })
  return places
    .sort(
      (one, other) => Number(one.isOnItsWay) - Number(other.isOnItsWay) || compareNumbers(one.followed, other.followed),
    )
    .map(({ message }) => message)
}

/** Somebody goes on speaking, and nothing else happens. */
function isSaidLast(known: readonly ImMessage[], after: readonly ImMessage[]): boolean {
  let newest = findNewestNumber(known)
  return (
    known.every(isNumbered) &&
    after.every(
      (message) =>
        isNumbered(message) && isOlder(newest, message.serverMessageId) && (newest = message.serverMessageId),
    )
  )
}

type Joined = { messages: readonly ImMessage[]; /** Those of `after` that were not known. */ added: ImMessage[] }
/**
 * A conversation with what has arrived, each message once. `before` is what the history tells, `after` what was said just now:
 * it matters for what has no number.
 */
export function joinMessages(
  known: readonly ImMessage[],
  { before = [], after = [] }: { before?: readonly ImMessage[]; after?: readonly ImMessage[] },
): Joined {
  if (before.length === 0 && after.length > 0 && isSaidLast(known, after))
    return { messages: [...known, ...after], added: [...after] }
  const rows = new Map<string, ImMessage>()
  const numbered = new Map<string, string>()
  const unnumbered = new Set<string>()
  function put(message: ImMessage): void {
    rows.set(message.id, message)
    if (message.serverMessageId) numbered.set(message.serverMessageId, message.id)
    if (message.serverMessageId) unnumbered.delete(message.id)
    else unnumbered.add(message.id)
  }
  function findSame(message: ImMessage): ImMessage | undefined {
    const known = numbered.get(message.serverMessageId)
    if (known !== undefined) return rows.get(known)
    // Two numbers that differ are two messages.
    for (const id of message.serverMessageId ? unnumbered : rows.keys())
      if (isSameMessage(rows.get(id)!, message)) return rows.get(id)
    return undefined
  }
  known.forEach(put)
  const isNew = (message: ImMessage): boolean => {
    const same = findSame(message)
    put(same ? mergeMessage(same, message) : message)
    return !same
  }
  const told = new Set(before.filter(isNew).map(({ id }) => id))
  const added = after.filter(isNew).map(({ id }) => rows.get(id)!)
  const all = [...rows.values()]
  return {
    messages: arrange([...all.filter(({ id }) => told.has(id)), ...all.filter(({ id }) => !told.has(id))], Date.now()),
    added,
  }
}

const RECALL_WINDOW_MS = 2 * 60_000
export const canRecallMessage = ({ self, recalled, clientMsgTime, timestampMs }: ImMessage, now: number): boolean =>
  self && !recalled && now - (clientMsgTime || timestampMs) <= RECALL_WINDOW_MS
export const canReeditRecalledMessage = (
  { self, recalled, type, content, recallTimestampMs }: ImMessage,
  now: number,
): boolean =>
  self &&
  recalled &&
  type === 'text' &&
  content !== '' &&
  recallTimestampMs > 0 &&
  now - recallTimestampMs <= RECALL_WINDOW_MS

const LINE_LETTERS = 44
/** Of a message that was never drawn, with the space below it. */
export function estimateHeight({ type, recalled, content }: ImMessage): number {
  if (recalled) return 36
  if (type !== 'text') return { image: 300, video: 316, file: 106 }[type]
  return (
    38 +
    24 * content.split('\n', 100).reduce((lines, line) => lines + Math.max(1, Math.ceil(line.length / LINE_LETTERS)), 0)
  )
}
