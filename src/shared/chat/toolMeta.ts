/*
 * Reduces a stored message to one flat record about tool use. Content blocks come first: a message
 * with a call block is a call, whatever its role. Without one the role decides whether it is a
 * result, and anything else gets a copy of the empty record.
 */
import { readList, readNumber, readRecord, readText } from '../values.ts'
import type { UnknownRecord } from '../values.ts'
import { isToolCallBlock, readWord } from './contentText.ts'
import type { ChatToolMeta, ToolCall } from './record.ts'

const STATUS_SYNONYMS: Record<string, string> = {
  'in-progress': 'in_progress',
  complete: 'completed',
  done: 'completed',
  success: 'completed',
  canceled: 'cancelled',
}

function normalizeToolExecutionStatus(status: unknown, fallback = ''): string {
  const word = readWord(status) || readWord(fallback)
  // Own keys only, or a status such as "constructor" would fetch something inherited. Words
  // without a synonym pass unchanged.
  return Object.hasOwn(STATUS_SYNONYMS, word) ? STATUS_SYNONYMS[word]! : word
}

export const NO_TOOL_META: ChatToolMeta = {
  toolKind: '',
  toolName: '',
  toolCallId: '',
  toolStatus: '',
  toolSessionId: '',
  toolPid: 0,
  toolAction: '',
}

const TOOL_RESULT_ROLES = new Set(['toolresult', 'tool_result', 'tool-result', 'tool'])

const LONGEST_ARGUMENT = 500

function describeCall({ id, name, arguments: given }: UnknownRecord): ToolCall {
  // The limit counts the JSON form, quotes included: a string of 498 plain letters stays, one of
  // 499 goes. Without the fallback an undefined value would have no length to read.
  const toolArguments = Object.fromEntries(
    Object.entries(readRecord(given)).filter(([, value]) => JSON.stringify(value ?? '').length <= LONGEST_ARGUMENT),
  )
  return {
    toolCallId: readText(id),
    toolName: readText(name),
    toolAction: readText(toolArguments.action),
    toolArguments,
  }
}

export function findToolCallBlock(message: UnknownRecord): UnknownRecord | undefined {
  return readList(message.content).find(isToolCallBlock)
}

/** What a stored message tells about its first tool call, or about the result that it is. */
export function extractToolMeta(message: UnknownRecord): ChatToolMeta {
  // With two or more calls the flat fields tell of the first, and toolCalls lists them all, the
  // first included.
  const [call, ...others] = readList(message.content).filter(isToolCallBlock)
  if (call) {
    const { sessionId, action } = readRecord(call.arguments)
    return {
      toolKind: 'call',
      toolName: readText(call.name),
      toolCallId: readText(call.id),
      toolStatus: normalizeToolExecutionStatus(call.status, 'pending'),
      toolSessionId: readText(sessionId),
      toolPid: 0,
      toolAction: readText(action),
      ...(others.length > 0 && { toolCalls: [call, ...others].map(describeCall) }),
    }
  }
  if (!TOOL_RESULT_ROLES.has(readWord(message.role))) return { ...NO_TOOL_META }
  const details = readRecord(message.details)
  // A status in the details wins over isError.
  return {
    toolKind: 'result',
    toolName: readText(message.toolName),
    toolCallId: readText(message.toolCallId),
    toolStatus: normalizeToolExecutionStatus(details.status, message.isError ? 'error' : ''),
    toolSessionId: readText(details.sessionId),
    toolPid: readNumber(details.pid),
    toolAction: '',
  }
}
