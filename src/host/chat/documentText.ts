import type { DocumentSection, ParsedDocument } from '#bridge/chat.ts'
import type { ParseableDocumentType } from '#shared/chat/fileTypes.ts'
import { normalizeDocumentText } from '#shared/chat/text.ts'

// How the text of a document is put together, whichever reader found it.

export const WORKSHEET_ROWS = 80
export const WORKSHEET_COLUMNS = 20
const SHEET_NAMES_LENGTH = 80

/** Rows count from the first one given, blank ones too; cells are parted by tabs. */
export function serializeWorksheetRows(rows: readonly unknown[], mostRows = WORKSHEET_ROWS, mostColumns = WORKSHEET_COLUMNS): string {
  const lines = rows.slice(0, mostRows).map((row) => {
    const cells = Array.isArray(row) ? row.slice(0, mostColumns).map((cell: unknown) => String(cell ?? '').trim()) : []
    return cells.slice(0, cells.findLastIndex((cell) => cell !== '') + 1).join('\t')
  })
  return normalizeDocumentText(lines.filter((line) => line !== '').join('\n'))
}

export type PdfTextItem = { str?: string, hasEOL?: boolean }

/** A page's pieces in their order; the end of a line often comes as a piece of its own, without text. */
export function normalizePdfTextItems(items: readonly PdfTextItem[]): string {
  const text = items.map(({ str = '', hasEOL }) => (hasEOL ? `${str}\n` : str)).join('')
  return normalizeDocumentText(text.split('\n').map((line) => line.trim()).filter(Boolean).join('\n'))
}

function buildDocumentSections(sections: ReadonlyArray<Partial<DocumentSection>>, fallbackLabel: string): DocumentSection[] {
  return sections
    .map(({ label, text = '' }, at) => ({ label: label || `${fallbackLabel} ${at + 1}`, text: normalizeDocumentText(text) }))
    .filter(({ text }) => text !== '')
}

const joinSections = (sections: readonly DocumentSection[]) =>
  normalizeDocumentText(sections.map(({ label, text }) => `# ${label}\n${text}`).join('\n\n'))

const truncate = (text: string, length: number) => (text.length > length ? `${text.slice(0, length - 1).trim()}…` : text)

export function describeWordDocument(rawText: string): ParsedDocument {
  const text = normalizeDocumentText(rawText)
  return {
    documentType: 'word',
    text,
    summary: text ? `已提取 Word 正文，约 ${text.length} 字。` : '未从 Word 中提取到可读文字。',
    sections: buildDocumentSections([{ label: 'Word 正文', text }], 'Word'),
  }
}

export function describeExcelDocument(sheets: ReadonlyArray<{ name: string, rows: readonly unknown[] }>): ParsedDocument {
  const texts = sheets.map(({ name, rows }) => ({ label: `工作表 ${name}`, text: serializeWorksheetRows(rows) }))
  const sections = buildDocumentSections(texts, '工作表')
  const names = truncate(sheets.map(({ name }) => name).join('、'), SHEET_NAMES_LENGTH)
  return {
    documentType: 'excel',
    text: joinSections(sections),
    summary: sheets.length > 0 ? `共 ${sheets.length} 个工作表：${names}。` : '未识别到工作表。',
    sections,
  }
}

export function describePdfDocument(pages: readonly string[]): ParsedDocument {
  const sections = buildDocumentSections(pages.map((text, at) => ({ label: `第 ${at + 1} 页`, text })), '页面')
  return {
    documentType: 'pdf',
    text: joinSections(sections),
    summary: pages.length > 0 ? `共 ${pages.length} 页，提取到 ${sections.length} 页文字内容。` : '未从 PDF 中提取到页信息。',
    sections,
  }
}

export type DocumentJob = { type: ParseableDocumentType, bytes: Uint8Array }
