import { expect, it } from 'vitest'
import type { ChatMessage } from '#shared/chat/record.ts'
import {
  formatAgentChatArchiveCursorAfter,
  formatArchivedChatPageCursor,
  formatCurrentChatByteCursor,
  normalizeCurrentChatPageLimit,
  normalizeTranscriptHistoryScanLimit,
  paginateCurrentChatMessages,
  parseAgentChatArchiveCursorAfter,
  parseArchivedChatPageCursor,
  parseCurrentChatByteCursor,
} from './chatPagination.ts'

it('keeps page sizes and scan limits within bounds', () => {
  expect([0, -3, 'x', undefined, 250, 7.9].map(normalizeCurrentChatPageLimit)).toEqual([40, 1, 40, 40, 100, 7])
  expect(
    [undefined, 500, 10].map((historyScanLimit) => normalizeTranscriptHistoryScanLimit({ historyScanLimit }, 40)),
  ).toEqual([160, 200, 40])
})

it.each([
  ['', 1000],
  ['current-byte:5000', 1000],
  ['current-byte:x', 1000],
  ['current:5', 1000],
  ['current-byte:', 0],
  [' current-byte:70 ', 70],
])('the cursor %j resumes at %d', (cursor, offset) => {
  expect(parseCurrentChatByteCursor(cursor, 1000)).toBe(offset)
})

it('reads its archive cursors back, and no others', () => {
  const cursor = formatArchivedChatPageCursor(' /海/a.jsonl ', formatCurrentChatByteCursor(7))
  expect(parseArchivedChatPageCursor(cursor)).toEqual({
    transcriptPath: '/海/a.jsonl',
    messageCursor: 'current-byte:7',
  })
  expect(formatArchivedChatPageCursor('/a', 'after:x')).toBe('')
  const forged = `archive-page:${Buffer.from('["/a","after:x"]').toString('base64url')}`
  for (const wrong of ['', 'archive-page:', 'archive-page:%%', forged])
    expect(parseArchivedChatPageCursor(wrong).transcriptPath).toBe('')
  expect(parseAgentChatArchiveCursorAfter(formatAgentChatArchiveCursorAfter('/海/b'))).toBe('/海/b')
  expect(parseAgentChatArchiveCursorAfter(cursor)).toBe('')
})

const message = (role: ChatMessage['role'], text: string) =>
  ({
    role,
    text,
    toolKind: '',
    toolCallId: '',
    attachments: [],
    externalImages: [],
    diriDuzuLocalMediaReferences: [],
  }) as unknown as ChatMessage

it('widens a page in steps until it shows a turn, within the scan limit', () => {
  const traces = (count: number) => Array.from({ length: count }, () => message('assistant', '[技能结果]\nok'))
  const page = (messages: ChatMessage[], ensureConversationAnchor = true) => {
    const {
      messages: { length },
      currentNextCursor,
      hasConversationAnchor,
    } = paginateCurrentChatMessages(messages, { ensureConversationAnchor })
    return [length, currentNextCursor, hasConversationAnchor]
  }
  const older = [...traces(30), message('user', 'hi'), ...traces(69)]
  expect(page(older)).toEqual([80, 'current:20', true])
  expect(page(older, false)).toEqual([40, 'current:60', false])
  expect(page(traces(300))).toEqual([160, 'current:140', false])
  expect(page(traces(30))).toEqual([30, '', false])
})
