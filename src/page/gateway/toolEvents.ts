import { readWord } from '#shared/chat/contentText.ts'
import type { PageChatMessage } from '#shared/chat/record.ts'
import { NO_TOOL_META } from '#shared/chat/toolMeta.ts'
import {
  buildToolCallText,
  buildToolResultText,
  buildToolTraceOnlyText,
  hasToolTraceText,
  stripToolTraceText,
} from '#shared/chat/toolTrace.ts'
import { isRecord, readFirstText, readRecord, readText } from '#shared/values.ts'

export { buildToolTraceOnlyText, hasToolTraceText, stripToolTraceText } from '#shared/chat/toolTrace.ts'

/** The entry that the chat shows for a tool call before its history holds it; call and result have one id. */
export function normalizeAgentToolEvent(payload: unknown): PageChatMessage | undefined {
  const event = readRecord(payload)
  const data = readRecord(event.data)
  const toolCallId = readFirstText(data.toolCallId, data.itemId)
  if (readText(event.stream) !== 'item' || readWord(data.kind) !== 'tool' || !toolCallId) return undefined

  const isError = data.isError === true || readWord(data.status) === 'error'
  const hasEnded = ['end', 'result'].includes(readWord(data.phase))
  const runId = readText(event.runId)
  const toolName = readText(data.name)
  const toolTitle = readFirstText(data.title, data.meta)
  const id = `tool-${runId || 'run'}-${toolCallId}`
  return {
    id,
    renderKey: id,
    role: 'assistant',
    text: hasEnded ? buildToolResultText(isError, toolTitle) : buildToolCallText(toolName),
    attachments: [],
    externalImages: [],
    cloudMaterials: [],
    preferredSkills: [],
    delegatedAgents: [],
    diriDuzuMediaImages: false,
    diriDuzuLocalMediaReferences: [],
    diriDuzuAssistantMediaProxy: false,
    compaction: false,
    internalRuntimeContext: false,
    optimisticFinal: false,
    idempotencyKey: '',
    clientRunId: '',
    runId,
    sourceChannel: '',
    sourceLabel: '',
    sourceMessageId: '',
    sourceChatId: '',
    sourceSenderId: '',
    timestamp: Number(data.startedAt || data.endedAt) || Date.now(),
    ...NO_TOOL_META,
    toolKind: hasEnded ? 'result' : 'call',
    toolName,
    toolCallId,
    toolStatus: hasEnded ? (isError ? 'error' : 'completed') : 'running',
    toolArguments: isRecord(data.args) ? { ...data.args } : null,
    toolTitle,
  }
}

function splitMixedToolMessage(message: PageChatMessage, position: number): PageChatMessage[] {
  if (
    message.role !== 'assistant' ||
    message.toolKind !== 'call' ||
    !message.toolCallId ||
    !hasToolTraceText(message.text)
  )
    return [message]
  const answer = stripToolTraceText(message.text)
  if (!answer) return [message]
  const id = message.id || message.renderKey || `assistant-tool-${message.timestamp || 0}-${position}`
  const renderKey = message.renderKey || id
  return [
    {
      ...message,
      id: `${id}-text`,
      renderKey: `${renderKey}-text`,
      text: answer,
      ...NO_TOOL_META,
      toolArguments: null,
    },
    {
      ...message,
      id: `${id}-tool`,
      renderKey: `${renderKey}-tool`,
      text: buildToolTraceOnlyText(message),
      attachments: [],
      externalImages: [],
      imageUrlHints: [],
      diriDuzuLocalMediaReferences: [],
      diriDuzuMediaImages: false,
      diriDuzuAssistantMediaProxy: false,
      acknowledgesAssistantText: true,
    },
  ]
}

/** Parts the answer from the tool call in messages that hold both; all others pass through as the same records. */
export function expandMixedAssistantToolMessages(messages: readonly PageChatMessage[]): PageChatMessage[] {
  return messages.flatMap(splitMixedToolMessage)
}

export interface CommittedToolProjection {
  toolCallIds: Set<string>
  /** Calls before which the history also holds the answer text. */
  textAcknowledgedToolCallIds: Set<string>
  currentTurnToolCallIds: Set<string>
}

function findSessionStart(messages: readonly PageChatMessage[]): number {
  let session = ''
  for (let index = messages.length - 1; index >= 0; index -= 1) {
    const message = messages[index]!
    if (message.sessionBoundary) return index + 1
    const messageSession = readText(message.sessionId)
    session ||= messageSession
    if (messageSession && messageSession !== session) return index + 1
  }
  return 0
}

/** The tool calls that the history of the current session holds. */
export function collectCommittedToolProjection(messages: readonly PageChatMessage[]): CommittedToolProjection {
  const start = findSessionStart(messages)
  const turnStart = Math.max(start, messages.findLastIndex((message) => message.role === 'user') + 1)
  const projection: CommittedToolProjection = {
    toolCallIds: new Set(),
    textAcknowledgedToolCallIds: new Set(),
    currentTurnToolCallIds: new Set(),
  }
  for (let index = start; index < messages.length; index += 1) {
    const message = messages[index]!
    const toolCallId = readText(message.toolCallId)
    if (!toolCallId) continue
    projection.toolCallIds.add(toolCallId)
    if (index >= turnStart) projection.currentTurnToolCallIds.add(toolCallId)
    if (message.acknowledgesAssistantText) projection.textAcknowledgedToolCallIds.add(toolCallId)
  }
  return projection
}

export function areLiveToolEntriesCommitted(
  messages: readonly PageChatMessage[],
  liveEntries: readonly PageChatMessage[],
): boolean {
  const committed = new Set(messages.map((message) => readText(message.toolCallId)))
  committed.delete('')
  return liveEntries.length > 0 && liveEntries.every((entry) => committed.has(readText(entry.toolCallId)))
}
