/*
 * Checks the type and bytes of an attachment, then has a reader turn it into text through
 * runApart, under a memory and a time limit. The two checks throw their own messages before a turn
 * is taken; a failure after that goes through explainFailure, which logs the raw reason and
 * returns a general sentence.
 */
import type { ParsedDocument } from '#bridge/chat.ts'
import { createTurns } from '#shared/async.ts'
import { detectDocumentAttachmentType } from '#shared/chat/fileTypes.ts'
import { readBytes, readText } from '#shared/values.ts'
import { messageOf } from '../core/failures.ts'
import { logLine } from '../core/launcherLog.ts'
import { runApart } from '../core/apart.ts'
import type { DocumentJob } from './documentText.ts'

const READER_MEMORY_MB = 1024
const READER_TIMEOUT_MS = 3 * 60_000
/** Somebody may attach thirty documents at once. */
const MOST_AT_ONCE = 3
const takeTurn = createTurns()
let requests = 0

/** What the readers say is for their developers, and in English: it goes into the log. */
const KNOWN_REASONS: ReadonlyArray<[RegExp, string]> = [
  [/password|encrypt/i, '文档受密码保护'],
  [/过大|memory/i, '文档内容过多'],
  [/超时|中止/, '文档过于复杂'],
  [/^/, '文档已损坏或格式不符'],
]

function explainFailure(error: unknown): string {
  const reason = messageOf(error)
  logLine(`[documents] an attachment could not be read: ${reason}`, 'stderr')
  // The first match wins, so the order of the list counts. Its last pattern, /^/, matches any
  // string, which is why find cannot come back empty here.
  const [, explanation] = KNOWN_REASONS.find(([known]) => known.test(reason))!
  return `${explanation}，无法读取文字`
}

/** The text of an attached document, for the agent. */
export async function parseDocumentAttachmentPayload(request: {
  fileName?: unknown
  mimeType?: unknown
  buffer?: unknown
}): Promise<ParsedDocument> {
  const type = detectDocumentAttachmentType({ name: readText(request.fileName), mimeType: readText(request.mimeType) })
  if (!type) throw new Error('当前仅支持 DOCX、Excel 和 PDF 文档')
  const bytes = readBytes(request.buffer)
  if (bytes.length === 0) throw new Error('未读取到可解析的文件内容')
  const job: Omit<DocumentJob, 'bytes'> = { type }
  const reader = new URL('./documentReader.ts', import.meta.url)
  const options = { maxMemoryMb: READER_MEMORY_MB, timeoutMs: READER_TIMEOUT_MS, bytes }
  try {
    // The keys run 0, 1, 2, 0, so the fourth request shares its key with the first. Without the
    // await, a rejection would pass the catch below by.
    return await takeTurn(String(requests++ % MOST_AT_ONCE), () => runApart<ParsedDocument>(reader, job, options))
  } catch (error) {
    throw new Error(explainFailure(error), { cause: error })
  }
}
