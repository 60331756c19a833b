import { open } from 'node:fs/promises'
import type { FileHandle } from 'node:fs/promises'
import { setImmediate } from 'node:timers/promises'

const DEFAULT_JSONL_TAIL_CHUNK_BYTES = 256 * 1024
const DEFAULT_JSONL_TAIL_MAX_BYTES = 4 * 1024 * 1024
const DEFAULT_JSONL_MAX_LINE_BYTES = 4 * 1024 * 1024
const LEAST_CHUNK_BYTES = 4096
const LINES_BETWEEN_CHECKS = 256
const LINE_FEED = 0x0a
const CARRIAGE_RETURN = 0x0d

export interface JsonLineEntry {
  record: unknown
  /** Byte offsets of the line in its file; the end lies behind the line feed. */
  startOffset: number
  endOffset: number
}

export interface JsonLineBatch {
  entries: JsonLineEntry[]
  /** Where the next batch ends. */
  startOffset: number
  endOffset: number
  bytesRead: number
  skippedOversizedLine?: true
}

export interface BatchOptions {
  chunkBytes?: number
  maxLineBytes?: number
  /** A read that has become useless stops at its next checkpoint. */
  shouldContinue?: () => boolean
}

export interface SelectorState {
  fileSize: number
  startOffset: number
  endOffset: number
  bytesRead: number
  batchesRead: number
  atStart: boolean
}

export interface TailReadOptions<Selection> extends BatchOptions {
  endOffset?: number
  maxBytes?: number
  /** Gets everything read so far, oldest first, and says when that is enough. */
  select?: (entries: JsonLineEntry[], state: SelectorState) => Selection | Promise<Selection>
}

export interface TailReadResult<Selection> extends Omit<SelectorState, 'atStart'> {
  entries: JsonLineEntry[]
  stoppedByLimit: boolean
  selection: Selection | null
}

const JSONL_READ_ABORTED_CODE = 'AGENT_CHAT_READ_ABORTED'

export function createJsonlReadAbortedError(): Error & { code: string } {
  return Object.assign(new Error('历史消息读取已取消'), { code: JSONL_READ_ABORTED_CODE })
}

function assertJsonlReadActive(shouldContinue?: () => boolean): void {
  if (shouldContinue?.() === false) throw createJsonlReadAbortedError()
}

/** Shorter than asked when the file has shrunk. */
async function readFileRange(file: FileHandle, start: number, end: number): Promise<Buffer> {
  const bytes = Buffer.alloc(end - start)
  let length = 0
  while (length < bytes.length) {
    const { bytesRead } = await file.read(bytes, length, bytes.length - length, start + length)
    if (bytesRead === 0) break
    length += bytesRead
  }
  return bytes.subarray(0, length)
}

function parseJsonLineEntries(bytes: Buffer, fileOffset: number, shouldContinue?: () => boolean): JsonLineEntry[] {
  const entries: JsonLineEntry[] = []
  let lines = 0
  for (let start = 0; start < bytes.length;) {
    const lineFeed = bytes.indexOf(LINE_FEED, start)
    const next = lineFeed < 0 ? bytes.length : lineFeed + 1
    let end = lineFeed < 0 ? bytes.length : lineFeed
    if (end > start && lineFeed >= 0 && bytes[end - 1] === CARRIAGE_RETURN) end -= 1
    const record = end > start ? parseJson(bytes.toString('utf8', start, end)) : undefined
    if (record) entries.push({ record, startOffset: fileOffset + start, endOffset: fileOffset + next })
    lines += 1
    if (lines % LINES_BETWEEN_CHECKS === LINES_BETWEEN_CHECKS - 1) assertJsonlReadActive(shouldContinue)
    start = next
  }
  return entries
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

const resolveChunkBytes = ({ chunkBytes = DEFAULT_JSONL_TAIL_CHUNK_BYTES }: BatchOptions) =>
  Math.max(LEAST_CHUNK_BYTES, Math.floor(chunkBytes))

/** The whole lines that end at an offset, as many as one chunk holds; more is read only to find the start of a long line. */
async function readJsonLineBatchBefore(
  file: FileHandle,
  endOffset: number,
  options: BatchOptions = {},
): Promise<JsonLineBatch> {
  const { shouldContinue } = options
  const chunkBytes = resolveChunkBytes(options)
  const maxLineBytes = Math.max(chunkBytes, options.maxLineBytes ?? DEFAULT_JSONL_MAX_LINE_BYTES)
  const end = Math.max(0, Math.floor(endOffset))
  const pieces: Buffer[] = []
  let bytesRead = 0
  let startOffset = end
  for (let position = end; position > 0;) {
    assertJsonlReadActive(shouldContinue)
    const chunkStart = Math.max(0, position - chunkBytes)
    const chunk = await readFileRange(file, chunkStart, position)
    bytesRead += chunk.length
    position = chunkStart
    startOffset = chunkStart
    const lineFeed = chunkStart === 0 ? -1 : chunk.indexOf(LINE_FEED)
    if (lineFeed >= 0 && lineFeed < chunk.length - 1) {
      startOffset = chunkStart + lineFeed + 1
      pieces.unshift(chunk.subarray(lineFeed + 1))
      break
    }
    pieces.unshift(chunk)
    // The next batch ends inside this line; what it finds of it is no JSON and falls away.
    if (chunkStart > 0 && bytesRead >= maxLineBytes)
      return { entries: [], startOffset, endOffset: end, bytesRead, skippedOversizedLine: true }
  }
  const bytes = pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces)
  return { entries: parseJsonLineEntries(bytes, startOffset, shouldContinue), startOffset, endOffset: end, bytesRead }
}

/** Reads a file of JSON lines from its end, or from an offset, until the selector has enough or the budget is spent. */
export async function readJsonLinesBackwardUntil<Selection extends { done?: boolean }>(
  filePath: string,
  options: TailReadOptions<Selection> = {},
): Promise<TailReadResult<Selection>> {
  const { select, shouldContinue } = options
  const result: TailReadResult<Selection> = {
    entries: [],
    fileSize: 0,
    startOffset: 0,
    endOffset: 0,
    bytesRead: 0,
    batchesRead: 0,
    stoppedByLimit: false,
    selection: null,
  }
  const trimmedPath = filePath.trim()
  if (!trimmedPath) return result

  const runSelector = async () => {
    if (!select) return
    const { fileSize, startOffset, endOffset, bytesRead, batchesRead } = result
    const state = { fileSize, startOffset, endOffset, bytesRead, batchesRead, atStart: startOffset === 0 }
    result.selection = (await select(result.entries, state)) ?? null
  }

  assertJsonlReadActive(shouldContinue)
  await using file = await open(trimmedPath, 'r')
  result.fileSize = (await file.stat()).size
  const requestedEnd = Number.isFinite(options.endOffset) ? Math.floor(options.endOffset!) : result.fileSize
  result.endOffset = Math.min(Math.max(0, requestedEnd), result.fileSize)
  result.startOffset = result.endOffset
  const budget = Math.max(resolveChunkBytes(options), options.maxBytes ?? DEFAULT_JSONL_TAIL_MAX_BYTES)

  while (result.startOffset > 0) {
    assertJsonlReadActive(shouldContinue)
    const batch = await readJsonLineBatchBefore(file, result.startOffset, options)
    result.batchesRead += 1
    result.bytesRead += batch.bytesRead
    result.startOffset = batch.startOffset
    result.entries = [...batch.entries, ...result.entries]
    await runSelector()
    if (result.selection?.done || batch.startOffset === 0) break
    if (result.bytesRead >= budget) {
      result.stoppedByLimit = true
      break
    }
    if (batch.startOffset >= batch.endOffset) break
    await setImmediate()
  }
  if (!result.selection) await runSelector()
  return result
}
