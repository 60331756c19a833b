import { readText } from '../values.ts'
import type { UnknownRecord } from '../values.ts'
import {
  normalizeExternalChannelSource,
  resolveExternalChannelSourceFromText,
  stripExternalChannelUserPrelude,
} from './channelSource.ts'
import { readContentText, readWord } from './contentText.ts'
import { hasInternalContextText, hasSubagentAnnounceProvenance, PAGE_CONTEXT_MARKERS } from './internalContext.ts'
import type { InternalContextMarkers } from './internalContext.ts'
import {
  isCompactionText,
  isInternalMemoryFlushPrompt,
  isInternalSubagentTaskPrompt,
  isInternalUserRuntimePrompt,
  stripUserExecPrelude,
} from './preludes.ts'
import type { ChatRole, ExternalChannelSource } from './record.ts'
import { trimBlankLines } from './text.ts'

const COMPACTION_LABEL = '整理记忆中'

const ROLES: Record<string, ChatRole> = {
  user: 'user',
  human: 'user',
  assistant: 'assistant',
  ai: 'assistant',
  system: 'system',
  toolresult: 'system',
  tool_result: 'system',
  'tool-result': 'system',
  tool: 'system',
}

/** The role that a role word names; none for an unknown word. */
export function readChatRole(role: unknown): ChatRole | undefined {
  const word = readWord(role)
  return Object.hasOwn(ROLES, word) ? ROLES[word] : undefined
}

export interface SanitizeOptions {
  compaction?: boolean
  externalSource?: ExternalChannelSource
}

export interface SanitizeRules {
  contextMarkers: InternalContextMarkers
  hidesSubagentTasks: boolean
}

/** With these an agent tells the gateway that nobody needs an answer. */
const SILENT_WORDS = ['no_reply', 'heartbeat_ok']

/** A reply that begins so may still turn out to be no reply. */
export const isSilentSoFar = (text: string) =>
  text.length < 20 && SILENT_WORDS.some((word) => word.toUpperCase().startsWith(text.trim()))

/** What of a message's text is meant for the user's eyes. */
export function sanitizeTextByRole(
  role: ChatRole,
  text: string,
  options: SanitizeOptions,
  rules: SanitizeRules,
): string {
  if (!text) return ''
  if (text.length < 20) {
    const word = text.trim().toLowerCase()
    if (role === 'system' && word === 'service restart') return ''
    if (role === 'assistant' && SILENT_WORDS.includes(word)) return ''
  }
  if (options.compaction || isCompactionText(text)) return COMPACTION_LABEL
  if (role !== 'user') return text
  if (hasInternalContextText(text, rules.contextMarkers)) return ''
  if (isInternalUserRuntimePrompt(text) || isInternalMemoryFlushPrompt(text)) return ''
  if (rules.hidesSubagentTasks && isInternalSubagentTaskPrompt(text)) return ''
  return stripExternalChannelUserPrelude(stripUserExecPrelude(text), options.externalSource)
}

// From here on: the rules for what the gateway tells the page.

export function extractTextFromContent(content: unknown): string {
  return readContentText(content, trimBlankLines)
}

export function extractGatewayRawText(message: UnknownRecord): string {
  return typeof message.text === 'string' ? trimBlankLines(message.text) : extractTextFromContent(message.content)
}

/** True for a message that the gateway wrote for the agent alone. */
export function isDiriDuzuInternalContextMessage(message: UnknownRecord, rawText: string): boolean {
  const role = readWord(message.role)
  if (role && role !== 'user' && role !== 'human') return false
  return hasSubagentAnnounceProvenance(message) || hasInternalContextText(rawText, PAGE_CONTEXT_MARKERS)
}

function resolveGatewaySenderLabel(message: UnknownRecord): string {
  const texts = [message.senderLabel, message.sender].filter((value) => typeof value === 'string')
  return texts.map(readText).find(Boolean) ?? ''
}

/** The names under which this client itself sends. */
const LOCAL_SENDER_LABELS = ['webchat-ui', 'quelvar 对话端', 'diriduzu-control-ui', 'control-ui']

function isLocalGatewaySenderLabel(label: string): boolean {
  const lower = label.trim().toLowerCase()
  return LOCAL_SENDER_LABELS.some((local) => lower.includes(local))
}

export function resolveGatewayMessageExternalSource(
  message: UnknownRecord,
  rawText: string,
): ExternalChannelSource | undefined {
  return (
    normalizeExternalChannelSource(message.source || message.externalSource || message) ??
    resolveExternalChannelSourceFromText(rawText || extractGatewayRawText(message))
  )
}

export function normalizeGatewayRole(message: UnknownRecord, rawText: string): ChatRole {
  const role = readChatRole(message.role)
  if (role) return role
  if (resolveGatewayMessageExternalSource(message, rawText)) return 'user'
  const sender = resolveGatewaySenderLabel(message)
  return sender && !isLocalGatewaySenderLabel(sender) ? 'user' : 'system'
}

const PAGE_RULES: SanitizeRules = { contextMarkers: PAGE_CONTEXT_MARKERS, hidesSubagentTasks: false }

const DIRECTIVE = /^\[\[[a-z0-9_:-]+\]\]$/
/** A heading of a TOML list looks the same. */
const CODE_LINE = /^\s*\n\s*[\w."-]+\s*=/

/**
 * Replies begin or end with directives for the gateway, such as "[[reply_to:12]]". Elsewhere double brackets are the
 * writer's own, as all are that a user wrote; a skill or agent pill holds a "|".
 */
function stripReplyDirectives(role: ChatRole, text: string): string {
  if (role === 'user') return text
  let words = text.replace(/^[ \t]+(?=\[\[)/, '')
  while (words.startsWith('[[')) {
    const end = words.indexOf(']]') + 2
    if (!DIRECTIVE.test(words.slice(0, end)) || CODE_LINE.test(words.slice(end, end + 200))) break
    words = trimBlankLines(words.slice(end).replace(/^[ \t]+/, ''))
  }
  while (words.trimEnd().endsWith(']]')) {
    const start = words.lastIndexOf('[[')
    if (start < 0 || !DIRECTIVE.test(words.slice(start).trimEnd())) break
    words = words.slice(0, start).trimEnd()
  }
  return words || text
}

/** The display text of a message that the gateway sent. */
export function sanitizeGatewayText(role: ChatRole, text: string, options: SanitizeOptions = {}): string {
  return sanitizeTextByRole(role, stripReplyDirectives(role, trimBlankLines(text)), options, PAGE_RULES)
}
