import { isRecord, readText } from '../values.ts'
import type { UnknownRecord } from '../values.ts'
import { trimBlankLines } from './text.ts'
import { buildToolCallText, buildToolResultText } from './toolTrace.ts'

const TEXT_TYPES = new Set(['text', 'input_text', 'output_text'])
const TOOL_CALL_TYPES = new Set(['tool_use', 'tooluse', 'toolcall', 'tool_call', 'tool-call'])
const TOOL_RESULT_TYPES = new Set(['tool_result', 'toolresult', 'tool-result'])
const TOOL_ERROR_TYPES = new Set(['tool_result_error', 'toolresult_error'])

/** A word that compares without regard to blanks and letter case: block types, roles, statuses, channel names. */
export function readWord(value: unknown): string {
  return readText(value).toLowerCase()
}

export function isToolCallBlock(block: unknown): block is UnknownRecord {
  return isRecord(block) && TOOL_CALL_TYPES.has(readWord(block.type))
}

/** The text that a content block adds to its message; `readBlockText` reads the text blocks. */
function formatChatBlock(block: unknown, readBlockText: (text: string) => string): string {
  if (!isRecord(block)) return ''
  const type = readWord(block.type)
  if (TEXT_TYPES.has(type)) return typeof block.text === 'string' ? readBlockText(block.text) : ''
  if (TOOL_CALL_TYPES.has(type)) return buildToolCallText(readText(block.name))
  const isError = TOOL_ERROR_TYPES.has(type)
  if (!isError && !TOOL_RESULT_TYPES.has(type)) return ''
  return buildToolResultText(
    isError,
    [block.text, block.result].find((value) => typeof value === 'string'),
  )
}

/** The text of a message's content, a text or a list of blocks, with one empty line between the blocks. */
export function readContentText(content: unknown, readBlockText: (text: string) => string): string {
  if (typeof content === 'string') return trimBlankLines(readBlockText(content))
  if (!Array.isArray(content)) return ''
  return trimBlankLines(
    content
      .map((block) => formatChatBlock(block, readBlockText))
      .filter(Boolean)
      .join('\n\n'),
  )
}
