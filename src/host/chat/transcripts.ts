import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { forEachAtOnce } from '#shared/async.ts'
import { isSentByClient } from '#shared/chat/anchors.ts'
import { resolveExternalChannelSourceFromText } from '#shared/chat/channelSource.ts'
import { readContentText, readWord } from '#shared/chat/contentText.ts'
import type { HostChatMessage } from '#shared/chat/record.ts'
import { normalizeChatTimestamp, resolveChatMessageTimestamp } from '#shared/chat/time.ts'
import { NO_TOOL_META } from '#shared/chat/toolMeta.ts'
import { isRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import {
  formatCurrentChatByteCursor,
  normalizeCurrentChatPageLimit,
  normalizeTranscriptHistoryScanLimit,
  paginateCurrentChatMessages,
  parseCurrentChatByteCursor,
} from './chatPagination.ts'
import type { ChatPageOptions } from './chatPagination.ts'
import { readJsonLinesBackwardUntil } from './jsonlTailReader.ts'
import type { JsonLineEntry } from './jsonlTailReader.ts'
import { normalizeChatMessagesForSession } from './normalizeMessage.ts'
import { isTaskSessionKey, isNoConversation } from './taskTranscripts.ts'

// The gateway owns these files. Nothing here writes to them.

// ---- where a session's transcript lies

function resolveTranscriptCandidates(storePath: string, entry: UnknownRecord | undefined): string[] {
  const sessionId = readText(entry?.sessionId)
  if (!sessionId) return []
  const folder = path.dirname(storePath)
  const sessionFile = readText(entry?.sessionFile)
  return [...(sessionFile ? [path.resolve(folder, sessionFile)] : []), path.resolve(folder, `${sessionId}.jsonl`)]
}

/** The path that the transcript of an entry would have, whether or not it exists. */
function resolveSessionEntryTranscriptPath(storePath: string, entry: UnknownRecord | undefined): string {
  return resolveTranscriptCandidates(storePath, entry)[0] ?? ''
}

export function resolveTranscriptPath(storePath: string, entry: UnknownRecord | undefined): string {
  return resolveTranscriptCandidates(storePath, entry).find((candidate) => existsSync(candidate)) ?? ''
}

// ---- from transcript records to messages

/** Adds to each record the place of its line in the file. */
function annotateTranscriptRecordEntries(entries: readonly JsonLineEntry[]): UnknownRecord[] {
  return entries.flatMap(({ record, startOffset }) =>
    isRecord(record) ? { ...record, __brimletTranscriptOffset: startOffset } : [],
  )
}

/** The stored messages among the records of a transcript, in file order, ready to be normalized. */
export function buildTranscriptMessagesFromRecords(records: readonly UnknownRecord[]): UnknownRecord[] {
  const messages: UnknownRecord[] = []
  const positionById = new Map<string, number>()
  const waitingSources = new Map<string, unknown>()

  for (const record of records) {
    const { message, type, __brimletTranscriptOffset } = record
    if (isRecord(message)) {
      const id = readText(record.id)
      const source = waitingSources.get(id)
      waitingSources.delete(id)
      positionById.set(id, messages.length)
      messages.push({
        ...message,
        ...(!resolveChatMessageTimestamp(message) && { timestamp: normalizeChatTimestamp(record.timestamp) }),
        ...(source !== undefined && { __brimletExternalSource: source }),
        // As the gateway names it: the page meets the same message on both roads.
        __diriduzu: { id },
        __brimletTranscriptOffset,
      })
    } else if (type === 'custom_message' && record.customType === 'diriduzu.runtime-context') {
      // The gateway describes the messaging channel of a relayed message in a record beside it.
      const source = resolveExternalChannelSourceFromText(readContentText(record.content, (text) => text))
      const parentId = readText(record.parentId)
      if (!source || !parentId) continue
      const position = positionById.get(parentId)
      if (position === undefined) waitingSources.set(parentId, source)
      else messages[position] = { ...messages[position], __brimletExternalSource: source }
    } else if (type === 'compaction') {
      messages.push({
        role: 'system',
        content: [{ type: 'text', text: 'Compaction' }],
        timestamp: normalizeChatTimestamp(record.timestamp) || Date.now(),
        __brimletMetaType: 'compaction',
        __diriduzu: { id: record.id },
        __brimletTranscriptOffset,
      })
    }
  }
  return messages
}

/** Tool calls and results without text are no part of a page. */
export function isRenderableTranscriptMessage(message: HostChatMessage): boolean {
  // A reply that only points at a picture on this machine has neither text nor images, and shows the picture all the same.
  return (
    message.compaction ||
    message.text !== '' ||
    Boolean(message.failure) ||
    isSentByClient(message) ||
    [message.attachments, message.externalImages, message.cloudMaterials, message.diriDuzuLocalMediaReferences].some(
      (list) => list.length > 0,
    )
  )
}

// ---- one page

export interface TranscriptPage {
  /** Oldest first. */
  messages: HostChatMessage[]
  /** Where the next older page ends; empty when nothing older is left. */
  currentNextCursor: string
  hasMoreCurrent: boolean
  /** What this read has seen, not what the file holds. */
  totalMessages: number
  hasConversationAnchor: boolean
}

export const createEmptyTranscriptPage = (): TranscriptPage => ({
  messages: [],
  currentNextCursor: '',
  hasMoreCurrent: false,
  totalMessages: 0,
  hasConversationAnchor: false,
})

export interface TranscriptPageOptions extends ChatPageOptions {
  transcriptStat?: { size: number }
  shouldContinue?: () => boolean
}

/** Decides after each step back whether the records read so far make a page. */
function buildTranscriptMessagePageSelection(
  entries: readonly JsonLineEntry[],
  sessionId: string,
  options: ChatPageOptions,
  { atStart }: { atStart: boolean },
) {
  const pageSize = normalizeCurrentChatPageLimit(options.limit)
  const records = annotateTranscriptRecordEntries(entries)
  const messages = normalizeChatMessagesForSession(buildTranscriptMessagesFromRecords(records), sessionId).filter(
    isRenderableTranscriptMessage,
  )
  const page = paginateCurrentChatMessages(messages, { ...options, cursor: '', limit: pageSize })
  const wanted =
    options.ensureConversationAnchor && !page.hasConversationAnchor
      ? normalizeTranscriptHistoryScanLimit(options, pageSize)
      : pageSize
  return { done: atStart || messages.length >= wanted, messages, page }
}

/** A pasted file. In large steps, since each one looks at all that was read. */
const LONG_TEXTS = { chunkBytes: 4 * 1024 * 1024, maxLineBytes: 16 * 1024 * 1024, maxBytes: 16 * 1024 * 1024 }

/** One page of a transcript, read backwards from its cursor. A file that is not there makes an empty page. */
export async function readTranscriptMessagePage(
  transcriptPath: string,
  sessionId: string,
  options: TranscriptPageOptions = {},
): Promise<TranscriptPage> {
  if (!transcriptPath.trim() || !sessionId.trim()) return createEmptyTranscriptPage()
  const transcriptStat = options.transcriptStat ?? (await stat(transcriptPath).catch(() => undefined))
  if (!transcriptStat) return createEmptyTranscriptPage()

  const { selection, startOffset } = await readJsonLinesBackwardUntil(transcriptPath, {
    ...(options.longTexts && LONG_TEXTS),
    endOffset: parseCurrentChatByteCursor(options.cursor, transcriptStat.size),
    shouldContinue: options.shouldContinue,
    select: (entries, state) => buildTranscriptMessagePageSelection(entries, sessionId, options, state),
  })
  const { messages, totalMessages, hasConversationAnchor } = selection!.page
  // Without a message to show, the next request goes on where this one has spent its budget. What stands before the first message is none.
  const isFirst = startOffset === 0 && !selection!.page.hasMoreCurrent
  const nextOffset = isFirst ? 0 : (messages[0]?.__brimletTranscriptOffset ?? startOffset)
  return {
    messages: messages.map(({ __brimletTranscriptOffset, ...message }) => message),
    currentNextCursor: formatCurrentChatByteCursor(nextOffset),
    hasMoreCurrent: nextOffset > 0,
    totalMessages,
    hasConversationAnchor,
  }
}

export async function collectCurrentAgentTranscriptPage(
  storePath: string,
  entry: UnknownRecord | undefined,
  options: TranscriptPageOptions = {},
): Promise<TranscriptPage> {
  return readTranscriptMessagePage(resolveTranscriptPath(storePath, entry), readText(entry?.sessionId), options)
}

// ---- the sessions before the current one

export interface ArchivedTranscriptEntry {
  sessionId: string
  transcriptPath: string
  archiveTimestamp: number
  startedAt: number
}

const TRANSCRIPT_NAME = /^(.+?)\.jsonl(?:\.reset\..+)?$/i
const TRAJECTORY_NAME = /\.trajectory\.jsonl(?:\.reset\..+)?$/i

/** The instant in the name that a session reset gives to a transcript; 0 when there is none. */
export function extractAgentChatArchiveTimestamp(transcriptPath: string): number {
  const [, instant = ''] = /\.reset\.([^.]+(?:\.[^.]+)?)$/i.exec(path.basename(transcriptPath)) ?? []
  const [, date, hours, minutes, seconds] =
    /^(\d{4}-\d{2}-\d{2})T(\d{2})-(\d{2})-(\d{2}(?:\.\d+)?)Z$/.exec(instant) ?? []
  return (date && Date.parse(`${date}T${hours}:${minutes}:${seconds}Z`)) || 0
}

function isSubagentSessionStoreEntry(key: string, entry: UnknownRecord): boolean {
  return (
    key.toLowerCase().includes(':subagent:') ||
    readWord(entry.runtime) === 'subagent' ||
    Boolean(readText(entry.subagentRole) || readText(entry.spawnedBy))
  )
}

/** The agent's earlier sessions, newest first. Those of its sub-agents and scheduled tasks are no part of its conversation. */
export async function collectArchivedAgentTranscriptEntries(
  storePath: string,
  currentEntry: UnknownRecord | undefined,
  store: UnknownRecord,
): Promise<ArchivedTranscriptEntry[]> {
  const excluded = currentEntry ? [currentEntry] : []
  for (const [key, entry] of Object.entries(store)) {
    if (isRecord(entry) && (isTaskSessionKey(key) || isSubagentSessionStoreEntry(key, entry))) excluded.push(entry)
  }
  const excludedIds = new Set(excluded.map((entry) => readText(entry.sessionId)))
  const excludedPaths = new Set(excluded.map((entry) => resolveSessionEntryTranscriptPath(storePath, entry)))

  const folder = path.dirname(storePath)
  const files = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const archives = files
    .filter((file) => file.isFile() && !TRAJECTORY_NAME.test(file.name))
    .flatMap(({ name }) => {
      const sessionId = TRANSCRIPT_NAME.exec(name)?.[1] ?? ''
      const transcriptPath = path.join(folder, name)
      if (!sessionId || excludedIds.has(sessionId) || excludedPaths.has(path.resolve(transcriptPath))) return []
      const archiveTimestamp = extractAgentChatArchiveTimestamp(name)
      return { sessionId, transcriptPath, archiveTimestamp, startedAt: archiveTimestamp }
    })
  // A task that runs every few minutes leaves thousands.
  const others = new Set<string>()
  await forEachAtOnce(archives, 16, async ({ transcriptPath }) => {
    if (await isNoConversation(transcriptPath)) others.add(transcriptPath)
  })
  return archives
    .filter(({ transcriptPath }) => !others.has(transcriptPath))
    .sort((a, b) => b.archiveTimestamp - a.archiveTimestamp || (a.transcriptPath < b.transcriptPath ? 1 : -1))
}

/** Closes an archived session in the history. */
export function buildAgentArchiveBoundaryMessage(
  sessionId: string,
  timestamp: number,
  indexLabel: string,
): HostChatMessage {
  return {
    ...NO_TOOL_META,
    id: `archived-session-boundary-${sessionId || timestamp}-${indexLabel}-end`,
    idempotencyKey: '',
    internalRuntimeContext: false,
    role: 'system',
    text: '以上为上一轮会话的归档记录',
    attachments: [],
    externalImages: [],
    cloudMaterials: [],
    preferredSkills: [],
    diriDuzuMediaImages: false,
    diriDuzuLocalMediaReferences: [],
    diriDuzuAssistantMediaProxy: false,
    timestamp: timestamp || Date.now(),
    compaction: false,
    sourceChannel: '',
    sourceLabel: '',
    sourceMessageId: '',
    sourceChatId: '',
    sourceSenderId: '',
    sessionId,
    sessionBoundary: true,
  }
}
