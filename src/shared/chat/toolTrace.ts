/** The one form in which a chat's text tells about tool calls: a marker at the start of a line. */
import type { ChatToolMeta } from './record.ts'
import { trimBlankLines } from './text.ts'

const TOOL_CALL_MARKER = '[调用技能]'
const TOOL_RESULT_MARKER = '[技能结果]'
const TOOL_ERROR_MARKER = '[技能报错]'
const MARKERS = [TOOL_CALL_MARKER, TOOL_RESULT_MARKER, TOOL_ERROR_MARKER]
export const startsWithToolTrace = (text: string): boolean => MARKERS.some((marker) => text.startsWith(marker))

export function hasToolTraceText(text: string): boolean {
  return startsWithToolTrace(text) || MARKERS.some((marker) => text.includes(`\n${marker}`))
}

/** A trace reaches from its marker to the next blank line, which goes with it. */
export function stripToolTraceText(text: string): string {
  let inTrace = false
  const kept = text.split(/\r?\n/).filter((line) => {
    const words = line.trim()
    if (startsWithToolTrace(words)) {
      inTrace = true
      return false
    }
    if (!inTrace) return true
    inTrace = words !== ''
    return false
  })
  return trimBlankLines(kept.join('\n'))
}

export function buildToolCallText(toolName: string): string {
  return `${TOOL_CALL_MARKER} ${toolName}`.trimEnd()
}

export function buildToolResultText(isError: boolean, result = ''): string {
  const marker = isError ? TOOL_ERROR_MARKER : TOOL_RESULT_MARKER
  return result ? `${marker}\n${result}` : marker
}

export function buildToolTraceOnlyText(message: Pick<ChatToolMeta, 'toolKind' | 'toolStatus' | 'toolName'>): string {
  if (message.toolKind.trim() !== 'result') return buildToolCallText(message.toolName.trim())
  return buildToolResultText(message.toolStatus.trim().toLowerCase() === 'error')
}
