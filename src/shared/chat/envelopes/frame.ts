import { readRecord, type UnknownRecord } from '../../values.ts'
import type { ChatAttachment, EnvelopeFinding } from '../record.ts'
import { trimBlankLines } from '../text.ts'

/**
 * What a user turn carries besides the typed text travels inside that text, in envelopes: marked blocks with
 * one line of JSON for programs and, mostly, instructions for the agent. Host and page read stored turns back
 * with the same rules; where they differ, the reader is told its side.
 */
export type ReaderSide = 'page' | 'host'

export interface EnvelopeKind {
  start: string
  end: string
  metaPrefix: string
}

export interface AttachmentFinding extends EnvelopeFinding {
  cleanText: string
  attachments: ChatAttachment[]
}

const MARKER_OPENING = '[[QUELVAR_'

const defineKind = (word: string, metaPrefix: string): EnvelopeKind => ({
  start: `${MARKER_OPENING}${word}_START]]`,
  end: `${MARKER_OPENING}${word}_END]]`,
  metaPrefix,
})

export const DOCUMENT_CONTEXT = defineKind('DOCUMENT_CONTEXT', 'ATTACHMENTS_META:')
export const IMAGE_ATTACHMENTS = defineKind('IMAGE_ATTACHMENTS', 'IMAGE_ATTACHMENTS_META:')
export const FILE_ATTACHMENTS = defineKind('FILE_ATTACHMENTS', 'FILE_ATTACHMENTS_META:')
export const CLOUD_MATERIALS = defineKind('CLOUD_MATERIALS', 'CLOUD_MATERIALS_META:')
export const ATTACHMENT_ORDER = defineKind('ATTACHMENT_ORDER', 'ATTACHMENT_ORDER_META:')
export const PREFERRED_SKILLS = defineKind('PREFERRED_SKILLS', 'PREFERRED_SKILLS_META:')
export const AGENT_DELEGATION = defineKind('AGENT_DELEGATION', 'AGENT_DELEGATION_META:')

/** Holds what the user typed, behind the document context. */
export const USER_PROMPT = { start: `${MARKER_OPENING}USER_PROMPT_START]]`, end: `${MARKER_OPENING}USER_PROMPT_END]]` }

/**
 * Makes text from documents, file names and the like harmless inside a turn. Left as it is, a document could close
 * its envelope and show the agent, and the user, a prompt that nobody typed.
 */
export function breakMarkers(text: string): string {
  return text.replaceAll(MARKER_OPENING, '[ [QUELVAR_').replace(/^([^\S\r\n]*AGENT_DELEGATION_META):/gm, '$1 :')
}

/** One line, and free of markers; it parses back unchanged. */
function writeMetadata(metadata: object): string {
  return JSON.stringify(metadata).replaceAll(MARKER_OPENING, String.raw`\u005b\u005bQUELVAR_`)
}

export function buildEnvelope(kind: EnvelopeKind, metadata: object, body: readonly string[] = []): string {
  return [kind.start, kind.metaPrefix + writeMetadata(metadata), ...body.map(breakMarkers), kind.end].join('\n')
}

/** Envelopes follow the text on the next line, address lines after an empty one. */
export function appendToTurn(text: string, addition: string, gap: '\n' | '\n\n'): string {
  return [trimBlankLines(text), addition].filter(Boolean).join(gap)
}

/** The text stays as it is, blanks included: host, page and merge rules compare the results. */
export function prependToTurn(envelope: string, text: string): string {
  if (!envelope) return text
  return text.trim() ? `${envelope}\n\n${text}` : envelope
}

/** The JSON of the first metadata line; an empty record when it is missing or damaged. */
export function readMetadata(block: string, kind: EnvelopeKind): UnknownRecord {
  const line = block.split('\n').find((line) => line.trimStart().startsWith(kind.metaPrefix))
  return line === undefined ? {} : parseMetadata(line, kind)
}

export function parseMetadata(line: string, kind: EnvelopeKind): UnknownRecord {
  try {
    return readRecord(JSON.parse(line.trim().slice(kind.metaPrefix.length).trim()))
  } catch {
    return {}
  }
}

/**
 * Takes every whole envelope of one kind out of a text. A start without an end stays, with all that follows;
 * a damaged metadata line gives nothing, but its envelope goes all the same.
 */
export function stripEnvelopes(text: string, kind: EnvelopeKind, replacement: '' | '\n') {
  const metadata: UnknownRecord[] = []
  const kept: string[] = []
  let position = 0
  for (;;) {
    const start = text.indexOf(kind.start, position)
    const end = start < 0 ? -1 : text.indexOf(kind.end, start + kind.start.length)
    if (end < 0) break
    metadata.push(readMetadata(text.slice(start + kind.start.length, end), kind))
    kept.push(text.slice(position, start))
    position = end + kind.end.length
  }
  kept.push(text.slice(position))
  return { hasEnvelope: metadata.length > 0, text: kept.join(replacement), metadata }
}
