/** What the text rules of host (`hostText.ts`) and page (`pageText.ts`) share. */
import { stripExternalChannelUserPrelude } from './channelSource.ts'
import { readWord } from './contentText.ts'
import { hasInternalContextText } from './internalContext.ts'
import type { InternalContextMarkers } from './internalContext.ts'
import {
  isCompactionText,
  isInternalMemoryFlushPrompt,
  isInternalSubagentTaskPrompt,
  isInternalUserRuntimePrompt,
  stripUserExecPrelude,
} from './preludes.ts'
import type { ChatRole, ExternalChannelSource } from './record.ts'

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
  /** Sent from here: whatever it reads like, somebody typed it. */
  isOwn?: boolean
  /** When it was sent, or 0. */
  sentAt?: number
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

/** "Compaction" is also the English for 压实, which people ask for. */
export const marksCompaction = (role: ChatRole, text: string, isOwn = false): boolean =>
  role !== 'assistant' && !isOwn && isCompactionText(text)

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
  if (options.compaction || marksCompaction(role, text, options.isOwn)) return COMPACTION_LABEL
  if (role !== 'user') return text
  if (options.isOwn) return stripUserExecPrelude(text, options.sentAt)
  if (hasInternalContextText(text, rules.contextMarkers)) return ''
  if (isInternalUserRuntimePrompt(text) || isInternalMemoryFlushPrompt(text)) return ''
  if (rules.hidesSubagentTasks && isInternalSubagentTaskPrompt(text)) return ''
  return stripExternalChannelUserPrelude(stripUserExecPrelude(text), options.externalSource)
}
