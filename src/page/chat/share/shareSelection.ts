/** Which messages of a conversation can be shown to others, which of them belong together, and what they are called. */
import { toReadableText } from '#shared/chat/envelopes/inlineSentinels.ts'
import { trimBlankLines } from '#shared/chat/text.ts'
import { startsWithToolTrace } from '#shared/chat/toolTrace.ts'
import { cutText } from '#shared/values.ts'
import { readDisplayText } from '../rendering/displayText.ts'
import { isStandaloneCronMessage } from '../rendering/messagePresentation.ts'
import type { ChatRow } from '../row.ts'

const MAX_TITLE_LENGTH = 28

/** Asked of every message whenever the conversation changes, so it looks at the ends of the text only. */
export function isShareableChatMessage(message: ChatRow): boolean {
  const { role, text, attachments, imageUrlHints = [], externalImages } = message
  if (
    role === 'system' ||
    message.pending ||
    message.streaming ||
    message.compaction ||
    message.sessionBoundary ||
    message.groupedNoise
  )
    return false
  const words = text.trim()
  if (message.toolKind || startsWithToolTrace(words)) return false
  return words !== '' || [attachments, imageUrlHints, externalImages].some(({ length }) => length > 0)
}

/** A question and its answers are shared together; the result of a scheduled task stands alone. */
export function buildShareSelectionGroups(messages: readonly ChatRow[]): ChatRow[][] {
  const groups: ChatRow[][] = []
  let open: ChatRow[] | undefined
  for (const message of messages.filter(isShareableChatMessage)) {
    const standsAlone = isStandaloneCronMessage(message)
    if (!open || standsAlone || message.role === 'user') groups.push((open = []))
    open.push(message)
    if (standsAlone) open = undefined
  }
  return groups
}

/** What a message says to people who have no client: a pill is the words on it. */
export const readSharedText = (message: ChatRow): string =>
  trimBlankLines(toReadableText(readDisplayText(message).text))

const stripMarkdownDecorations = (text: string) =>
  text
    .replace(/!\[[^\]]*\]\([^)]*\)/g, ' ')
    .replace(/\[([^\]]+)\]\([^)]*\)/g, '$1')
    .replace(/[`*_>#~-]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
const truncateText = (text: string) =>
  text.length > MAX_TITLE_LENGTH ? `${cutText(text, MAX_TITLE_LENGTH - 1).trimEnd()}…` : text

/** The first question as it was typed, else the first words of all. */
export function deriveShareTitle(messages: readonly ChatRow[], fallback = ''): string {
  const question = messages.find(({ role }) => role === 'user')
  const typed = question ? readSharedText(question).replace(/\s+/g, ' ').trim() : ''
  return (
    truncateText(typed || stripMarkdownDecorations(messages.map(readSharedText).find(Boolean) ?? '')) ||
    truncateText(fallback.trim()) ||
    '对话分享'
  )
}
