/** How messages are told in lists: in few words, and on this machine's clock. */
import { readFirstText, readNumber, readText, type UnknownRecord } from '#shared/values.ts'
import { formatLocalTime } from '../../text/times.ts'
import { parseMediaMessageContent, parseTextMessageContent, readInstant, type ImMessage } from './messages.ts'

function tellDay(instant: number, today: (label: string) => string): string {
  const midnight = new Date().setHours(0, 0, 0, 0)
  const label = formatLocalTime(instant)
  if (new Date(instant).setHours(0, 0, 0, 0) === midnight) return today(label)
  return instant < midnight && instant >= midnight - 24 * 3_600_000 ? '昨天' : label.slice(0, 5)
}
/** After a message has come or gone. */
export const formatConversationTime = (instant: number): string => tellDay(instant, (label) => label)
/** As the friend list tells it. */
export function formatChatTime(value: unknown): string {
  const instant = readInstant(value)
  return instant ? tellDay(instant, (label) => label.slice(-5)) : '--:--'
}
/** The chip above a conversation: when it was last spoken. */
export function formatTimeline(instant: number | undefined): string {
  const label = formatLocalTime(instant ?? Date.now())
  return new Date(instant ?? Date.now()).toDateString() === new Date().toDateString()
    ? `今天${instant ? ` ${label}` : ''}`
    : label
}

export const buildRecallPreviewText = (isOwn: boolean, ...names: unknown[]): string =>
  isOwn ? '你撤回了一条消息' : `${readFirstText(...names) || '对方'}撤回了一条消息`

/** The last message as the friend list brings it. */
export function parseLastMessageContent(
  { lastMsgType, lastMsgContent, lastMsgStatus, lastFromUserId, lastFromNickname }: UnknownRecord,
  currentUserId: string,
): string {
  if (readNumber(lastMsgStatus) === 1)
    return buildRecallPreviewText(readText(lastFromUserId) === currentUserId, lastFromNickname)
  if (!lastMsgContent) return ''
  const fixed: Record<string, string> = { 1: '[图片]', 2: '[视频]', 3: '[语音]', 5: '[位置]' }
  const type = readText(lastMsgType)
  return type === '4'
    ? `[文件] ${parseMediaMessageContent(lastMsgContent).name || '文件'}`
    : (fixed[type] ?? parseTextMessageContent(lastMsgContent).text.trim())
}

/** The last message of a conversation whose messages are here. */
export function describeMessage(
  { type, self, recalled, content, fileName, recallOperatorName }: ImMessage,
  peerName: string,
): string {
  if (recalled) return buildRecallPreviewText(self, recallOperatorName, peerName)
  const who = self ? '我' : peerName
  if (type === 'text') return content.trim()
  return `${who}：${{ image: '[图片]', video: '[视频]', file: `[文件] ${fileName}`.trim() }[type]}`
}

/** 11 digits as "138****6620"; everything else as it is. */
export const maskPhone = (phone: string): string => phone.trim().replace(/^(\d{3})\d{4}(\d{4})$/, '$1****$2')
export const formatUnreadBadgeCount = (count: number): string => (count > 99 ? '99+' : String(count))

/** For the small tile before a file's name: its ending, or the beginning of a name without one. It has room for two Chinese letters. */
export const labelFile = (name: string): string => {
  const ending = name
    .trim()
    .slice(name.trim().lastIndexOf('.') + 1)
    .toUpperCase()
  return ending.slice(0, /\p{Script=Han}/u.test(ending) ? 2 : 4) || 'FILE'
}

/** What stands beside the names of people who share one, by id: the user's own word for them, else the end of their number. */
export function tellNamesakesApart(
  people: readonly { id: string; name: string; meta: string; phone: string }[],
): ReadonlyMap<string, string> {
  const sharing = Map.groupBy(people, ({ name }) => name)
  return new Map(
    people
      .filter(({ name }) => sharing.get(name)!.length > 1)
      .map(({ id, name, meta, phone }) => [id, meta === name ? phone.trim().slice(-4) : meta]),
  )
}
