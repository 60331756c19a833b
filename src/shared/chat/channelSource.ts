/*
 * Works out whether a message was relayed from Feishu or Weixin, and takes the relay's own lines
 * out of its text. Hints come as a record or are dug out of the text: fenced JSON first, then a
 * message id, then a sender id before a colon. JSON and message id go through the same record
 * check, so one set of rules decides the channel. Stripping is a separate step that is handed the
 * source, because the sender id in it tells which prefix may go.
 */
import { isRecord, readFirstText, readText } from '../values.ts'
import type { UnknownRecord } from '../values.ts'
import type { ChatSourceChannel, ExternalChannelSource } from './record.ts'
import { trimBlankLines } from './text.ts'

const FEISHU_MESSAGE_ID = /^om_[a-z0-9]+$/i
const FEISHU_SENDER_ID = /^ou_[a-z0-9]+$/i
const FEISHU_CHAT_ID = /^user:ou_[a-z0-9]+$/i
const WEIXIN_ADDRESS = /@im\.wechat$/i

function resolveExternalChannelByMessageId(messageId: string): ChatSourceChannel | '' {
  const id = messageId.trim()
  if (id.toLowerCase().startsWith('diriduzu-weixin:')) return 'weixin'
  return FEISHU_MESSAGE_ID.test(id) ? 'feishu' : ''
}

/** The messaging channel that a record of hints points to; none when nothing in it names one. */
export function normalizeExternalChannelSource(value: unknown): ExternalChannelSource | undefined {
  if (!isRecord(value)) return undefined
  const messageId = readFirstText(value.messageId, value.message_id)
  const chatId = readFirstText(value.chatId, value.chat_id)
  const senderId = readFirstText(value.senderId, value.sender_id)
  const sender = readText(value.sender)
  const senderLabel = readFirstText(value.senderLabel, value.label, value.name)
  const explicit = readFirstText(
    value.sourceChannel,
    value.source_channel,
    value.channel,
    value.channelId,
    value.channel_id,
    value.platform,
    value.provider,
  ).toLowerCase()

  // A channel named outright goes before what the ids look like. A name that fits neither channel
  // is no veto: `other` with the message id `om_1a` still gives `feishu`.
  const resolveChannel = (): ChatSourceChannel | '' => {
    if (/feishu|lark/.test(explicit)) return 'feishu'
    if (/weixin|wechat|wx/.test(explicit)) return 'weixin'
    const byMessageId = resolveExternalChannelByMessageId(messageId)
    if (byMessageId) return byMessageId
    if (FEISHU_SENDER_ID.test(senderId) || FEISHU_CHAT_ID.test(chatId)) return 'feishu'
    if (FEISHU_SENDER_ID.test(sender) || FEISHU_SENDER_ID.test(senderLabel)) return 'feishu'
    return [chatId, sender, senderLabel].some((address) => WEIXIN_ADDRESS.test(address)) ? 'weixin' : ''
  }
  const sourceChannel = resolveChannel()
  if (!sourceChannel) return undefined
  return {
    sourceChannel,
    sourceMessageId: messageId,
    sourceChatId: chatId,
    sourceSenderId: senderId,
    sourceLabel: senderLabel || sender || senderId || chatId,
  }
}

function resolveExternalChannelMessageId(text: string): string {
  // Without one of these two marks, a `message_id` that merely occurs in the user's words is not
  // looked up.
  if (!text.includes('Conversation info (untrusted metadata):') && !/\[message_id:/i.test(text)) return ''
  // The bracket is optional so that a tag without one is passed over in one go, and not searched for further starts.
  const tag = [...text.matchAll(/\[message_id:\s*([^\]\s]+)(\])?/gi)].find(([, , closing]) => closing)
  return tag?.[1] ?? /"message_id"\s*:\s*"([^"]+)"/i.exec(text)?.[1]?.trim() ?? ''
}

/** The records in the fenced JSON blocks of a text. */
function parseJsonMetadataBlocks(text: string): UnknownRecord[] {
  if (!text.includes('```json')) return []
  const records: UnknownRecord[] = []
  for (const [, body = ''] of text.matchAll(/```json([\s\S]*?)```/gi)) {
    try {
      const value: unknown = JSON.parse(body)
      if (isRecord(value)) records.push(value)
    } catch {
      // A block for the reader, not for us.
    }
  }
  return records
}

export function resolveExternalChannelSourceFromText(text: string): ExternalChannelSource | undefined {
  const trimmed = text.trim()
  if (!trimmed) return undefined
  for (const record of parseJsonMetadataBlocks(trimmed)) {
    const source = normalizeExternalChannelSource(record)
    if (source) return source
  }
  // The id is all that is passed on, so its form must name the channel; an id of another form
  // leads on to the sender check below.
  const source = normalizeExternalChannelSource({ messageId: resolveExternalChannelMessageId(trimmed) })
  if (source) {
    // The record held no sender, so sender and label both come from a line such as `ou_a1: hello`,
    // or are empty.
    const senderId = /^(ou_[a-z0-9]+)\s*[:：]/im.exec(trimmed)?.[1] ?? ''
    return { ...source, sourceSenderId: senderId, sourceLabel: senderId }
  }
  // With no usable message id, a line that opens with an `ou_` id and a colon, plain or
  // full-width, still tells of Feishu.
  const senderId = /^[^\S\n]*(ou_[a-z0-9]+)\s*[:：]/im.exec(trimmed)?.[1]
  return senderId
    ? {
        sourceChannel: 'feishu',
        sourceMessageId: '',
        sourceChatId: '',
        sourceSenderId: senderId,
        sourceLabel: senderId,
      }
    : undefined
}

/** Takes what a relaying plugin put in front of the user's words back out. */
export function stripExternalChannelUserPrelude(text: string, source?: ExternalChannelSource): string {
  if (!source?.sourceChannel) return trimBlankLines(text)
  const lines = text.split(/\r?\n/)
  // The order counts: the sender prefix is looked for on the first line left, so id tags and blank
  // lines must go before it. `[message_id: om_1]`, an empty line and `ou_a1: hello` come out as
  // `hello`.
  while (lines[0] !== undefined && /^\s*\[message_id:[^\]]+\]\s*$/i.test(lines[0])) lines.shift()
  while (lines[0] !== undefined && !lines[0].trim()) lines.shift()
  if (source.sourceChannel === 'feishu' && lines[0] !== undefined)
    lines[0] = stripSenderPrefix(lines[0], source.sourceSenderId)
  return trimBlankLines(lines.join('\n'))
}

function stripSenderPrefix(line: string, senderId: string): string {
  const rest = line.trimStart()
  const start = senderId ? rest.slice(0, senderId.length) : (/^ou_[a-z0-9]+/i.exec(rest)?.[0] ?? '')
  // A known sender takes out no other id, and the colon check below stops a partial match: with
  // `ou_a1` known, `ou_a12: hi` stays as it is.
  if (!start || (senderId && start.toLowerCase() !== senderId.toLowerCase())) return line
  const colon = /^\s*[:：]\s*/.exec(rest.slice(start.length))
  return colon ? rest.slice(start.length + colon[0].length) : line
}
