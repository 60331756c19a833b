import type { ChatHistoryPage } from '#bridge/chat.ts'
import { readNumber, readRecord, readText } from '#shared/values.ts'
import { takeChatSnapshot } from './chatMemory.ts'
import type { AgentChatMetaSource } from './chatMemory.ts'
import {
  AGENT_CHAT_ARCHIVE_INITIAL_CURSOR,
  formatAgentChatArchiveCursorAfter,
  formatArchivedChatPageCursor,
  formatCurrentChatByteCursor,
  normalizeAgentChatArchiveOptions,
  parseAgentChatArchiveCursorAfter,
  parseArchivedChatPageCursor,
} from './chatPagination.ts'
import type { AgentChatArchiveOptions } from './chatPagination.ts'
import { createJsonlReadAbortedError } from './jsonlTailReader.ts'
import { listArchivedSessions, loadAgentChatMetaSource } from './sessionMeta.ts'
import {
  measureTranscript,
  readArchivedAgentTranscriptPage,
  readCurrentAgentTranscriptPage,
} from './transcriptPages.ts'
import { buildAgentArchiveBoundaryMessage, resolveTranscriptPath } from './transcripts.ts'
import type { ArchivedTranscriptEntry } from './transcripts.ts'

// The one door to what agents and users have said: the current session, and the sessions before it.

/** Older callers say `true` for "read anew". */
const readOptions = (options: unknown) => (options === true ? { force: true } : readRecord(options))

/** A reply about the session; without pages it only tells where reading can begin. */
function describeSession(source: AgentChatMetaSource, rest: Partial<ChatHistoryPage> = {}): ChatHistoryPage {
  const { agentId, sessionKey, sessionId, storePath, updatedAt, exists, contextUsage, hasArchives } = source
  return {
    agentId,
    sessionKey,
    sessionId,
    storePath,
    updatedAt,
    exists,
    contextUsage,
    messages: [],
    nextCursor: hasArchives ? AGENT_CHAT_ARCHIVE_INITIAL_CURSOR : '',
    hasMore: hasArchives,
    currentNextCursor: '',
    hasMoreCurrent: false,
    totalMessages: 0,
    pageHasConversationAnchor: false,
    ...rest,
  }
}

export async function loadAgentChatSessionMeta(agentId: unknown, options?: unknown): Promise<ChatHistoryPage> {
  const { force, includeCurrentCursor } = readOptions(options)
  const source = await loadAgentChatMetaSource(agentId, Boolean(force))
  const transcriptPath = includeCurrentCursor === false ? '' : resolveTranscriptPath(source.storePath, source)
  const size = transcriptPath ? ((await measureTranscript(transcriptPath))?.size ?? 0) : 0
  return describeSession(source, { currentNextCursor: formatCurrentChatByteCursor(size), hasMoreCurrent: size > 0 })
}

/** One page of the current session. */
export async function loadAgentChat(agentId: unknown, options?: unknown): Promise<ChatHistoryPage> {
  const { force, cursor, limit, ensureConversationAnchor, historyScanLimit, longTexts } = readOptions(options)
  const snapshot = takeChatSnapshot(readText(agentId))
  const source = await loadAgentChatMetaSource(agentId, Boolean(force))
  if (!snapshot.isCurrent()) throw createJsonlReadAbortedError()
  const page = await readCurrentAgentTranscriptPage(
    {
      agentId: source.agentId,
      transcriptPath: resolveTranscriptPath(source.storePath, source),
      sessionId: source.sessionId,
      options: {
        cursor: readText(cursor),
        limit: readNumber(limit),
        ensureConversationAnchor: Boolean(ensureConversationAnchor),
        historyScanLimit: readNumber(historyScanLimit),
        longTexts: Boolean(longTexts),
      },
      snapshot,
    },
    Boolean(force),
  )
  const { messages, currentNextCursor, hasMoreCurrent, totalMessages, hasConversationAnchor } = page
  return describeSession(source, {
    messages,
    currentNextCursor,
    hasMoreCurrent,
    totalMessages,
    pageHasConversationAnchor: hasConversationAnchor,
  })
}

/** A cursor came from the page: it only selects among the listed archives. What it does not find there begins at the newest. */
function findWalkStart(
  archives: readonly ArchivedTranscriptEntry[],
  cursor: string,
): { index: number; cursor: string } {
  const find = (wanted: string) => archives.findIndex(({ transcriptPath }) => transcriptPath === wanted)
  const inside = parseArchivedChatPageCursor(cursor)
  const index = find(inside.transcriptPath)
  return index < 0
    ? { index: find(parseAgentChatArchiveCursorAfter(cursor)) + 1, cursor: '' }
    : { index, cursor: inside.messageCursor }
}

type ArchivedPage = Pick<ChatHistoryPage, 'messages' | 'nextCursor' | 'pageHasConversationAnchor'>

/** From the place that the cursor names, the first page that shows something. No page spans two sessions. */
async function findArchivedPage(
  agentId: string,
  archives: readonly ArchivedTranscriptEntry[],
  request: AgentChatArchiveOptions,
): Promise<ArchivedPage> {
  const { messageLimit: limit, ensureConversationAnchor, historyScanLimit } = request
  const start = findWalkStart(archives, request.cursor)
  for (const [offset, archive] of archives.slice(start.index).entries()) {
    const { transcriptPath, sessionId, startedAt } = archive
    const cursor = offset === 0 ? start.cursor : ''
    const options = { cursor, limit, ensureConversationAnchor, historyScanLimit }
    const page = await readArchivedAgentTranscriptPage({
      agentId,
      transcriptPath,
      sessionId,
      options,
      snapshot: takeChatSnapshot(agentId),
    })
    if (!page || (page.messages.length === 0 && !page.hasMoreCurrent)) continue
    const { messages, currentNextCursor, hasMoreCurrent, hasConversationAnchor } = page
    const isNewestPage = cursor === '' && messages.length > 0
    const isOldestArchive = start.index + offset === archives.length - 1
    const afterThis = isOldestArchive ? '' : formatAgentChatArchiveCursorAfter(transcriptPath)
    return {
      messages: isNewestPage
        ? [...messages, buildAgentArchiveBoundaryMessage(sessionId, messages.at(-1)!.timestamp || startedAt, '0-end')]
        : messages,
      nextCursor: hasMoreCurrent ? formatArchivedChatPageCursor(transcriptPath, currentNextCursor) : afterThis,
      pageHasConversationAnchor: hasConversationAnchor,
    }
  }
  return { messages: [], nextCursor: '', pageHasConversationAnchor: false }
}

/** One page of one earlier session; its newest page ends with a boundary. */
export async function loadArchivedAgentChat(agentId: unknown, options?: unknown): Promise<ChatHistoryPage> {
  const source = await loadAgentChatMetaSource(agentId, Boolean(readRecord(options).force))
  const archives = await listArchivedSessions(source)
  const page = await findArchivedPage(source.agentId, archives, normalizeAgentChatArchiveOptions(options))
  return describeSession(source, { ...page, hasMore: page.nextCursor !== '', totalMessages: archives.length })
}
