import { normalizePublicHttpsUrl } from '../../url.ts'
import { isRecord, readList, readNumber, readText } from '../../values.ts'
import { detectDocumentAttachmentType, getDocumentIconUrlByType, isDocumentAttachment } from '../fileTypes.ts'
import type { ChatAttachment, DocumentChunk, EnvelopeFinding } from '../record.ts'
import { normalizeDocumentText, trimBlankLines } from '../text.ts'
import { buildEnvelope, DOCUMENT_CONTEXT, readMetadata, USER_PROMPT, type ReaderSide } from './frame.ts'

const WINDOW_LENGTH = 1200
const WINDOW_STEP = 1020
const MAX_SEARCH_TERMS = 24
const MAX_PASSAGE_LENGTH = 1400
const CONTEXT_BUDGET = 12_000
const LEAST_BUDGET = 800

export const DOCUMENT_WITHOUT_TEXT_WARNING = '当前文档暂未提取到可读文字，可能是扫描件、图片型 PDF 或受保护文件。'
const INSTRUCTION_WITH_PROMPT = '以下是用户本次上传文档中提取的文字内容，仅供回答参考。请优先结合文档回答用户问题；若文档中没有足够信息，请明确说明。'
const INSTRUCTION_WITHOUT_PROMPT = '以下是用户本次上传文档中提取的文字内容，仅供回答参考。当前用户还没有补充额外问题，请只简短回复“已收到文档，可以继续提问”。'

// ---- choosing passages

/** The sections of a document as they are, however long; windows over its text only when it has none. */
export function buildDocumentChunks(sections: readonly { label?: string, text?: string }[], fallbackText = ''): DocumentChunk[] {
  const toChunk = (text: string, position: number, label = ''): DocumentChunk =>
    ({ id: `document-chunk-${position}`, label: label.trim() || `片段 ${position + 1}`, text })

  const chunks = sections
    .map((section, position) => toChunk(normalizeDocumentText(section.text ?? ''), position, section.label))
    .filter((chunk) => chunk.text)
  if (chunks.length > 0) return chunks

  const text = normalizeDocumentText(fallbackText)
  for (let start = 0; start < text.length; start += WINDOW_STEP) {
    const window = text.slice(start, start + WINDOW_LENGTH).trim()
    if (!window) break
    chunks.push(toChunk(window, chunks.length))
  }
  return chunks
}

/** Words and runs of Chinese characters, longest first. A longer run counts by its two-character pieces as well. */
export function extractSearchTerms(query: string): string[] {
  const terms = new Set<string>()
  for (const [run] of normalizeDocumentText(query).toLowerCase().matchAll(/[a-z0-9]{2,}|[\u4e00-\u9fff]{2,}/g)) {
    terms.add(run)
    if (run.length < 4 || run < '\u4e00') continue
    for (let start = 0; start < run.length - 1; start += 1) terms.add(run.slice(start, start + 2))
  }
  return [...terms].sort((a, b) => b.length - a.length).slice(0, MAX_SEARCH_TERMS)
}

export function scoreChunkText(text: string, terms: readonly string[]): number {
  const passage = terms.length > 0 ? normalizeDocumentText(text).toLowerCase() : ''
  let score = 0
  for (const term of terms) {
    const weight = Math.min(Math.max(term.length, 2), 12)
    for (let at = passage.indexOf(term); at >= 0; at = passage.indexOf(term, at + term.length)) score += weight
  }
  return score
}

export function selectRelevantChunks(document: Pick<ChatAttachment, 'documentChunks'>, query: string): DocumentChunk[] {
  const terms = extractSearchTerms(query)
  return (document.documentChunks ?? [])
    .map((chunk, position) => ({ chunk, position, score: scoreChunkText(chunk.text, terms) }))
    .sort((a, b) => b.score - a.score || a.position - b.position)
    .slice(0, query ? 3 : 2)
    .sort((a, b) => a.position - b.position)
    .map(({ chunk }) => chunk)
}

const cutText = (text: string, length: number) =>
  text.length > length ? `${text.slice(0, length - 1).trim()}…` : text

function truncateContextText(text: string, length = MAX_PASSAGE_LENGTH): string {
  return cutText(normalizeDocumentText(text), length)
}

// ---- building the envelope

function buildDocumentMetadata(document: ChatAttachment) {
  return {
    kind: 'document',
    name: readText(document.name),
    mimeType: readText(document.mimeType),
    size: readNumber(document.size),
    url: normalizePublicHttpsUrl(document.url),
    documentType: detectDocumentAttachmentType(document),
  }
}

function buildDocumentBlock(document: ChatAttachment, position: number, query: string): string {
  const summary = readText(document.extractedSummary)
  const passages = selectRelevantChunks(document, query).map((chunk) => `- ${chunk.label}：${truncateContextText(chunk.text)}`)
  if (passages.length === 0) {
    passages.push(`- ${readText(document.parseWarning) || '已上传原文档，但当前没有可用于注入的文字片段。'}`)
  }
  return [
    `文件 ${position}：${readText(document.name) || `文档 ${position}`}`,
    ...(summary ? [`摘要：${summary}`] : []),
    '相关文字片段：',
    ...passages,
  ].join('\n')
}

/** Wraps the typed text when the message has parsed documents. */
export function buildInjectedDocumentMessage(typedText: string, attachments: readonly ChatAttachment[]): string {
  const prompt = trimBlankLines(typedText)
  const documents = attachments.filter((attachment) => isDocumentAttachment(attachment) && attachment.linkOnly !== true)
  if (documents.length === 0) return prompt

  const blocks: string[] = []
  let budget = CONTEXT_BUDGET
  for (const [index, document] of documents.entries()) {
    if (budget <= LEAST_BUDGET) break
    const block = cutText(buildDocumentBlock(document, index + 1, prompt), budget)
    blocks.push(block)
    budget -= block.length
  }
  return [
    buildEnvelope(DOCUMENT_CONTEXT, { attachments: documents.map(buildDocumentMetadata) }, [
      prompt ? INSTRUCTION_WITH_PROMPT : INSTRUCTION_WITHOUT_PROMPT,
      ...blocks,
    ]),
    USER_PROMPT.start,
    prompt,
    USER_PROMPT.end,
  ].join('\n')
}

// ---- reading it back

function normalizeInjectedDocumentAttachment(item: unknown, position: number, side: ReaderSide = 'page'): ChatAttachment | undefined {
  if (!isRecord(item)) return undefined
  const name = readText(item.name)
  const mimeType = readText(item.mimeType)
  const url = side === 'page' ? normalizePublicHttpsUrl(item.url) : readText(item.url)
  if (!name && !url) return undefined
  const documentType = detectDocumentAttachmentType({ name, mimeType })
  return {
    id: readText(item.id) || `document-attachment-${position}-${name || url}`,
    kind: 'document',
    name,
    mimeType,
    size: readNumber(item.size),
    url,
    iconUrl: readText(item.iconUrl) || getDocumentIconUrlByType(documentType),
    documentType,
  }
}

export interface DocumentFinding extends EnvelopeFinding {
  userPrompt: string
  attachments: ChatAttachment[]
}

/** What the user typed, and the documents around it; the whole text when any of the four markers is missing or misplaced. */
export function extractInjectedDocumentPayload(text: string, side: ReaderSide = 'page'): DocumentFinding {
  const findAfter = (marker: string, position: number) => (position < 0 ? -1 : text.indexOf(marker, position))
  const contextStart = text.indexOf(DOCUMENT_CONTEXT.start)
  const contextEnd = findAfter(DOCUMENT_CONTEXT.end, contextStart)
  const promptStart = findAfter(USER_PROMPT.start, contextEnd)
  const promptEnd = findAfter(USER_PROMPT.end, promptStart)
  if (promptEnd < 0) return { hasEnvelope: false, userPrompt: text, attachments: [] }

  const metadata = readMetadata(text.slice(contextStart, contextEnd), DOCUMENT_CONTEXT)
  return {
    hasEnvelope: true,
    userPrompt: trimBlankLines(text.slice(promptStart + USER_PROMPT.start.length, promptEnd)),
    attachments: readList(metadata.attachments).flatMap((item, position) => normalizeInjectedDocumentAttachment(item, position, side) ?? []),
  }
}
