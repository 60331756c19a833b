/** The page's text rules: what the gateway tells it over their connection. The host's stand in `hostText.ts`, what both share in `textRules.ts`. */
import { readText } from '../values.ts'
import type { UnknownRecord } from '../values.ts'
import { normalizeExternalChannelSource, resolveExternalChannelSourceFromText } from './channelSource.ts'
import { readContentText, readWord } from './contentText.ts'
import { hasInternalContextText, hasSubagentAnnounceProvenance, PAGE_CONTEXT_MARKERS } from './internalContext.ts'
import type { ChatRole, ExternalChannelSource } from './record.ts'
import { trimBlankLines } from './text.ts'
import { readChatRole, sanitizeTextByRole } from './textRules.ts'
import type { SanitizeOptions, SanitizeRules } from './textRules.ts'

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

/** Of several words, unlike a link of somebody's notes, "[[docker]]", or the matrix "[[5]]". */
const DIRECTIVE = /^\[\[[a-z]+[_:][a-z0-9_:-]+\]\]$/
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
