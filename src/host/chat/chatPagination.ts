import { isConversationHistoryAnchor } from '#shared/chat/anchors.ts'
import type { ChatMessage } from '#shared/chat/record.ts'
import { readNumber, readRecord, readText } from '#shared/values.ts'

const CURRENT_CHAT_CURSOR_PREFIX = 'current:'
const CURRENT_CHAT_BYTE_CURSOR_PREFIX = 'current-byte:'
const ARCHIVED_CHAT_PAGE_CURSOR_PREFIX = 'archive-page:'
export const AGENT_CHAT_ARCHIVE_INITIAL_CURSOR = '__initial__'
const AGENT_CHAT_ARCHIVE_AFTER_CURSOR_PREFIX = 'after:'
const DEFAULT_CURRENT_CHAT_PAGE_SIZE = 40
const MAX_CURRENT_CHAT_PAGE_SIZE = 100
const MAX_CURRENT_CHAT_HISTORY_SCAN_SIZE = 200

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(Math.floor(value), least), most)

export function normalizeCurrentChatPageLimit(value: unknown): number {
  return clamp(readNumber(value) || DEFAULT_CURRENT_CHAT_PAGE_SIZE, 1, MAX_CURRENT_CHAT_PAGE_SIZE)
}

/** How many messages a page may look at to find a turn of the conversation. */
export function normalizeTranscriptHistoryScanLimit(
  { historyScanLimit }: { historyScanLimit?: unknown },
  pageSize: number,
): number {
  return Math.max(pageSize, clamp(readNumber(historyScanLimit) || pageSize * 4, 0, MAX_CURRENT_CHAT_HISTORY_SCAN_SIZE))
}

// ---- cursors: the page stores them and sends them back; only the host reads them

const formatPosition = (prefix: string, position: number) => (position >= 1 ? `${prefix}${Math.floor(position)}` : '')

/** Anything but a position of this form resumes at the end. */
function parsePosition(prefix: string, cursor: unknown, end: number): number {
  const text = readText(cursor)
  const most = Math.max(0, Math.floor(end))
  const position = text.startsWith(prefix) ? Number(text.slice(prefix.length)) : Number.NaN
  return Number.isFinite(position) ? clamp(position, 0, most) : most
}

const formatCurrentChatCursor = (index: number) => formatPosition(CURRENT_CHAT_CURSOR_PREFIX, index)
export const formatCurrentChatByteCursor = (offset: number) => formatPosition(CURRENT_CHAT_BYTE_CURSOR_PREFIX, offset)
const parseCurrentChatCursor = (cursor: unknown, length: number) =>
  parsePosition(CURRENT_CHAT_CURSOR_PREFIX, cursor, length)
export const parseCurrentChatByteCursor = (cursor: unknown, fileSize: number) =>
  parsePosition(CURRENT_CHAT_BYTE_CURSOR_PREFIX, cursor, fileSize)

function isCurrentChatCursor(cursor: unknown): boolean {
  const text = readText(cursor)
  return text.startsWith(CURRENT_CHAT_CURSOR_PREFIX) || text.startsWith(CURRENT_CHAT_BYTE_CURSOR_PREFIX)
}

const encode = (text: string) => Buffer.from(text, 'utf8').toString('base64url')
const decodeAfter = (prefix: string, cursor: unknown) => {
  const text = readText(cursor)
  return text.startsWith(prefix) ? Buffer.from(text.slice(prefix.length).trim(), 'base64url').toString('utf8') : ''
}

export function formatArchivedChatPageCursor(transcriptPath: string, messageCursor: string): string {
  const path = transcriptPath.trim()
  if (!path || !isCurrentChatCursor(messageCursor)) return ''
  return ARCHIVED_CHAT_PAGE_CURSOR_PREFIX + encode(JSON.stringify([path, messageCursor.trim()]))
}

export function parseArchivedChatPageCursor(cursor: unknown): { transcriptPath: string; messageCursor: string } {
  try {
    const parts: unknown = JSON.parse(decodeAfter(ARCHIVED_CHAT_PAGE_CURSOR_PREFIX, cursor))
    if (Array.isArray(parts)) {
      const [transcriptPath, messageCursor] = parts.map(readText)
      if (transcriptPath && messageCursor && isCurrentChatCursor(messageCursor))
        return { transcriptPath, messageCursor }
    }
  } catch {
    // Falls through: a cursor of another form.
  }
  return { transcriptPath: '', messageCursor: '' }
}

export function formatAgentChatArchiveCursorAfter(transcriptPath: string): string {
  const path = transcriptPath.trim()
  return path ? AGENT_CHAT_ARCHIVE_AFTER_CURSOR_PREFIX + encode(path) : ''
}

export function parseAgentChatArchiveCursorAfter(cursor: unknown): string {
  return decodeAfter(AGENT_CHAT_ARCHIVE_AFTER_CURSOR_PREFIX, cursor).trim()
}

export interface AgentChatArchiveOptions {
  messageLimit: number
  cursor: string
  ensureConversationAnchor: boolean
  historyScanLimit?: number
}

export function normalizeAgentChatArchiveOptions(options: unknown): AgentChatArchiveOptions {
  const { messageLimit, cursor, ensureConversationAnchor, historyScanLimit } = readRecord(options)
  const scanLimit = readNumber(historyScanLimit)
  return {
    messageLimit: Math.max(1, readNumber(messageLimit) || DEFAULT_CURRENT_CHAT_PAGE_SIZE),
    cursor: readText(cursor),
    ensureConversationAnchor: Boolean(ensureConversationAnchor),
    ...(scanLimit && { historyScanLimit: scanLimit }),
  }
}

// ---- pages of a message list

export interface ChatPageOptions {
  cursor?: string
  limit?: number
  /** Widens the page until it shows a turn of the conversation. */
  ensureConversationAnchor?: boolean
  historyScanLimit?: number
  /** With messages whose lines are too long for other pages. */
  longTexts?: boolean
}

function resolveConversationHistoryPageStart(
  messages: readonly ChatMessage[],
  end: number,
  pageSize: number,
  options: Pick<ChatPageOptions, 'ensureConversationAnchor' | 'historyScanLimit'> = {},
): number {
  let start = Math.max(0, end - pageSize)
  if (!options.ensureConversationAnchor) return start
  const lowest = Math.max(0, end - normalizeTranscriptHistoryScanLimit(options, pageSize))
  for (let added = end; start > lowest && !messages.slice(start, added).some(isConversationHistoryAnchor);) {
    added = start
    start = Math.max(lowest, start - pageSize)
  }
  return start
}

export function paginateCurrentChatMessages<Message extends ChatMessage>(
  messages: readonly Message[],
  options: ChatPageOptions = {},
) {
  const end = parseCurrentChatCursor(options.cursor, messages.length)
  const start = resolveConversationHistoryPageStart(
    messages,
    end,
    normalizeCurrentChatPageLimit(options.limit),
    options,
  )
  const page = messages.slice(start, end)
  return {
    messages: page,
    currentNextCursor: formatCurrentChatCursor(start),
    hasMoreCurrent: start > 0,
    totalMessages: messages.length,
    hasConversationAnchor: page.some(isConversationHistoryAnchor),
  }
}
