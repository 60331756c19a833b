import type { DocumentSection, ParsedDocument } from '#bridge/chat.ts'
import { dropLinks, tellLinksOnce } from '#shared/chat/documentLinks.ts'
import type { ParseableDocumentType } from '#shared/chat/fileTypes.ts'
import { BELOW, cutPassages, findHead, measureText, MOST_PASSAGE_LENGTH, tidyRows } from '#shared/chat/passages.ts'
import { BOXES, COLOURS_LABEL, REVISIONS_LABEL } from '#shared/chat/namedPlaces.ts'
import { normalizeDocumentText } from '#shared/chat/text.ts'
import type { WrittenWord } from './wordDocument.ts'
import { nameClause } from './wordRevisions.ts'
import { dropSigns, listChanges, placeSigns, readLevel } from './wordSigns.ts'
import { nameLines, namePages, truncate } from './documentHeadings.ts'
import { joinPieces, writeOutCode, type CodeBefore, type PdfStyles } from './pdfCode.ts'
import { cutLines, type PdfTextItem } from './pdfGaps.ts'
import { joinTables, type PdfPage } from './pdfOverleaf.ts'
import { readFrames } from './pdfCells.ts'
import { NO_RULINGS, type Rulings } from './pdfRulings.ts'
import { writeOutTables, type TableBefore } from './pdfTables.ts'
import { partTables } from './sheetTables.ts'

// How the text of a document is put together, whichever reader found it. Long sections come in passages, cut where no frame waits for it.

export const WORKSHEET_ROWS = 5000
export const WORKSHEET_COLUMNS = 100
const SHEET_NAMES_LENGTH = 80
const SHEET_TITLE_LENGTH = 60

export interface Worksheet {
  name: string
  rows: readonly unknown[]
  /** The number that the first of these rows has in the sheet. */
  firstRow?: number
  /** How many times as much the whole sheet holds. */
  wholeSize?: number
  /** What stands over the cells. */
  boxes?: readonly string[]
}

/** A cell with several lines would be taken for further rows. */
const writeCell = (cell: unknown) =>
  String(cell ?? '')
    .trim()
    .replace(/\s*[\n\r\t]\s*/g, ' ')

/** Rows count from the first one given, blank ones too; cells are parted by tabs. */
function listWorksheetLines(rows: readonly unknown[], mostRows = WORKSHEET_ROWS, mostColumns = WORKSHEET_COLUMNS) {
  return rows
    .slice(0, mostRows)
    .map((row, at) => {
      const cells = Array.isArray(row) ? row.slice(0, mostColumns).map(writeCell) : []
      return { at, line: cells.slice(0, cells.findLastIndex((cell) => cell !== '') + 1).join('\t') }
    })
    .filter(({ line }) => line !== '')
}

const joinLines = (lines: readonly { line: string }[]) =>
  tidyRows(tellLinksOnce(lines.map(({ line }) => line).join('\n')))

export const serializeWorksheetRows = (rows: readonly unknown[], mostRows?: number, mostColumns?: number): string =>
  joinLines(listWorksheetLines(rows, mostRows, mostColumns))

/**
 * Browsers and many office programs write "金" and "页" into a PDF as the radicals that look the same ("⾦", "⻚"): nobody would
 * find them by what they type. The first kind knows its characters; of the other, these are words by themselves. The "fi" and
 * "fl" of the most common fonts become signs that only those fonts know, and the "——", "／", "～" and "胶" of Chinese ones rare signs.
 */
const LOOKALIKES = /[〜⸺⸻㬵\u2e80-\u2fd5\uf001\uf002]|(?<=[\p{Script=Han}\d] ?)∕|∕(?= ?[\p{Script=Han}\d])/gu
const LIGATURES: Partial<Record<string, string>> = {
  '\uf001': 'fi',
  '\uf002': 'fl',
  '⸺': '——',
  '⸻': '———',
  '∕': '／',
  '〜': '～',
  㬵: '胶',
}
const SUPPLEMENT =
  '⺠民⺟母⻁虎⻄西⻅见⻆角⻉贝⻋车⻓长⻔门⻘青⻙韦⻚页⻛风⻜飞⻝食⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻬齐⻮齿⻰龙⻳龟⻑長⻫斉⻭歯⻯竜⻲亀⼾户⺒巳'
const readLookalike = (sign: string) =>
  LIGATURES[sign] ?? (SUPPLEMENT.includes(sign) ? SUPPLEMENT[SUPPLEMENT.indexOf(sign) + 1]! : sign.normalize('NFKC'))

/** "第一章 ………… 3": on a page of contents, the dots would take the room of the words. */
const SHORTEST_LEADER = 6
const LEADERS = /([.…·])(?: ?\1){6,}/g

/** A page's pieces in their order; the end of a line often comes as a piece of its own, without text. */
export function normalizePdfTextItems(
  items: readonly PdfTextItem[],
  styles: PdfStyles = {},
  before: CodeBefore & TableBefore = {},
  rulings: Rulings = NO_RULINGS,
): string {
  const { tables: framed, rest: lines } = readFrames(cutLines(items), rulings)
  const code = writeOutCode(lines, styles, before)
  const tables = writeOutTables(
    lines.map((pieces, at) => (code.has(at) ? [] : pieces)),
    before,
    rulings.across,
    framed,
  )
  const writeLine = (pieces: readonly PdfTextItem[], at: number) =>
    code.get(at) ??
    tables.get(at) ??
    joinPieces(pieces)
      .split('\n')
      .map((line) => line.trim())
  return tidyRows(
    lines
      .flatMap((pieces, at) => [
        ...framed.flatMap(({ place, text }) => (place === at ? [`\n${text}\n`] : [])),
        ...[writeLine(pieces, at)].flat(),
      ])
      .filter(Boolean)
      .join('\n')
      .replace(/^\n+/, '')
      .replace(LOOKALIKES, readLookalike)
      .replace(LEADERS, '$1'.repeat(SHORTEST_LEADER)),
  )
}

const joinSections = (sections: readonly DocumentSection[]) =>
  normalizeDocumentText(
    sections
      .filter(({ text }) => text)
      .map(({ label, text }) => `# ${label}\n${text}`)
      .join('\n\n'),
  )

/** A short section stays as it is. */
function cutSection(
  { label, text }: DocumentSection,
  describe = (_first: number, _last: number, position: number) => `${label}（${position}）`,
  headings?: ReadonlySet<number>,
  heads: readonly string[] = [],
): DocumentSection[] {
  if (text === '') return []
  const [head] = heads
  return measureText(text) > MOST_PASSAGE_LENGTH
    ? cutPassages(text, describe, headings, heads)
    : [{ label, text, ...(head && { head }) }]
}

/** Where authors forgot to end a heading, its style goes on through their text. */
const LONGEST_HEADING = 120
/**
 * Passages are called by the headings that they stand under, and what was changed in one stands behind it. `signed` has the signs of
 * Word's own headings and of the changes.
 */
function cutWordText(signed: string, revisions: readonly string[]): DocumentSection[] {
  const section = { label: 'Word 正文', text: dropSigns(signed) }
  const lines = dropLinks(section.text).split('\n')
  const signedLines = signed.split('\n')
  const levels = signedLines.map((line, at) => (lines[at]!.length > LONGEST_HEADING ? undefined : readLevel(line)))
  const names = nameLines(lines, levels)
  const headings = new Set([...levels.keys()].filter((at) => levels[at] !== undefined))
  const ends: number[] = []
  const describe = (start: number, last: number, position: number) => {
    ends.push(last)
    return names[start] || `${section.label}（${position}）`
  }
  const passages = cutSection(section, describe, headings)
  const placed = signedLines.flatMap((line, at) =>
    listChanges(line).map((place) => {
      const passage = ends.findIndex((end) => end >= at)
      return { place, passage: Math.max(0, passage), text: nameClause(revisions[place]!, lines[at]!, names[at]!) }
    }),
  )
  const write = (texts: readonly string[]) =>
    cutSection({ label: REVISIONS_LABEL, text: normalizeDocumentText(texts.join('\n')) })
  const known = new Set(placed.map(({ place }) => place))
  return [
    ...passages.flatMap((passage, at) => [
      passage,
      ...write(placed.flatMap((change) => (change.passage === at ? change.text : []))),
    ]),
    // Those of notes.
    ...write(revisions.filter((_, at) => !known.has(at))),
  ]
}

/** Its rows are lines of one paragraph. */
const isTable = (paragraph = '') => paragraph.includes('\t') && paragraph.includes('\n')
const countTabs = (paragraph = '') => paragraph.split('\t').length - 1
/** The number of an equation stands behind a tab, and that of a clause before one. Only where there are more, they part columns. */
const areBeside = (one: string | undefined, other: string | undefined) =>
  !isTable(one) && !isTable(other) && countTabs(one) === countTabs(other) && countTabs(one) !== 1

/**
 * The reader puts an empty line behind every paragraph. Where authors leave some empty themselves, only those part scenes,
 * stanzas and chapters, and tables from the text around them, whose first line would else pass for the names of their columns.
 */
function keepEmptyParagraphs(text: string): string {
  if (!/\n{4}/.test(text.trim())) return text
  const parts = text.split(/(\n{2,})/)
  return parts
    .map((part, at) => {
      if (at % 2 === 0) return part
      return part.length < 4 && areBeside(parts[at - 1], parts[at + 1]) ? '\n' : '\n\n'
    })
    .join('')
}

/** Words may part, and numbers may not: nobody who asks for "Vertragspartner" or "HT-2026-018" types such signs. */
const HYPHENS = /[\u00ad\u2011]/g

const HIDDEN_NOTE = '文中有设为隐藏的文字，这里没有列出，问到时请先按 url 读取原文件。'

export function describeWordDocument(
  rawText: string,
  {
    hasRevisions = false,
    hasHidden = false,
    revisions = [],
    coloured = [],
    header = '',
    footer = '',
  }: Partial<Omit<WrittenWord, 'bytes'>> = {},
): ParsedDocument {
  const plain = rawText.replace(HYPHENS, (sign) => (sign === '\u2011' ? '-' : ''))
  const signed = tidyRows(keepEmptyParagraphs(placeSigns(tellLinksOnce(plain))))
  const written = dropSigns(signed)
  // Of a scan people must hear that it holds no words, also when its pages have a letterhead.
  const body = /^(?:\[图\]|\s)*$/.test(written) ? '' : written
  const [above, below] = [
    { label: '页眉', text: body && tellLinksOnce(header) },
    { label: '页脚', text: body && tellLinksOnce(footer) },
  ]
  const write = ({ label, text }: DocumentSection) => (text ? [`${label}：${text}`] : [])
  const text = [...write(above), body, ...write(below)].join('\n\n')
  const colours = { label: COLOURS_LABEL, text: normalizeDocumentText(coloured.join('\n')) }
  return {
    documentType: 'word',
    text,
    summary: text
      ? `已提取 Word 正文，约 ${text.length} 字。${hasRevisions ? `文中的修订按全部接受读取${revisions.length > 0 ? `，改动见“${REVISIONS_LABEL}”` : ''}。` : ''}${hasHidden ? HIDDEN_NOTE : ''}`
      : '未从 Word 中提取到可读文字。',
    sections: [
      ...cutSection(above),
      ...cutWordText(body && signed, revisions),
      ...cutSection(below),
      ...cutSection(colours),
    ],
  }
}

/** "Sheet3" says nothing of whose rows it holds: the client's name stands above the table alone. */
function readSheetTitle(text: string): string {
  const rows = text.split('\n')
  const above = rows.slice(0, findHead(rows)?.from).map((row) => dropLinks(row).replace(/\t+/g, ' ').trim())
  return above.length > 0 && above.length < rows.length ? `《${truncate(above.join(' '), SHEET_TITLE_LENGTH)}》` : ''
}

export function describeExcelDocument(sheets: readonly Worksheet[]): ParsedDocument {
  const read = sheets.map(({ name, rows, firstRow = 1, wholeSize = 1, boxes = [] }) => {
    const lines = partTables(listWorksheetLines(rows))
    const section = { label: `工作表 ${name}`, text: joinLines(lines) }
    const title = sheets.length > 1 ? readSheetTitle(section.text) : ''
    const rowOf = (line: number) => firstRow + lines[line]!.at
    const aside = { label: `${section.label}${BOXES}`, text: normalizeDocumentText(boxes.join('\n\n')) }
    return {
      sections: [section, aside],
      unread: section.text.length * (wholeSize - 1),
      passages: [
        ...cutSection(section, (first, last) => `${section.label}${title} 第 ${rowOf(first)}–${rowOf(last)} 行`),
        ...cutSection(aside),
      ],
    }
  })
  const names = truncate(sheets.map(({ name }) => name).join('、'), SHEET_NAMES_LENGTH)
  const unreadLength = Math.ceil(read.reduce((sum, { unread }) => sum + unread, 0))
  const rowsRead = Math.max(...sheets.map(({ rows }) => rows.length))
  const cut = unreadLength > 0 ? `内容较多，每个工作表最多读取了 ${rowsRead} 行、${WORKSHEET_COLUMNS} 列。` : ''
  return {
    documentType: 'excel',
    text: joinSections(read.flatMap(({ sections }) => sections)),
    summary: sheets.length > 0 ? `共 ${sheets.length} 个工作表：${names}。${cut}` : '未识别到工作表。',
    sections: read.flatMap(({ passages }) => passages),
    ...(unreadLength > 0 && { unreadLength }),
  }
}

export function describePdfDocument(written: readonly PdfPage[]): ParsedDocument {
  const pages = written.map((page) => ({ ...page, text: tidyRows(page.text) }))
  const label = (at: number) => `第 ${at + 1} 页`
  const joined = joinTables(pages)
  const named = namePages(joined.map(({ text }) => dropLinks(text).split('\n')))
  const nameFrom = (at: number, first: number) => {
    const { names, start } = named[at]!
    const name = names[Math.max(first, start)]
    return name ? `${BELOW}${name}` : ''
  }
  return {
    documentType: 'pdf',
    text: joinSections(pages.map(({ text }, at) => ({ label: label(at), text }))),
    summary:
      pages.length > 0
        ? `共 ${pages.length} 页，提取到 ${pages.filter(({ text }) => text).length} 页文字内容。`
        : '未从 PDF 中提取到页信息。',
    sections: joined.flatMap(({ text, heads }, at) =>
      cutSection(
        { label: `${label(at)}${nameFrom(at, 0)}`, text },
        (first, _last, position) => `${label(at)}（${position}）${nameFrom(at, first)}`,
        undefined,
        heads,
      ),
    ),
  }
}

export type DocumentJob = { type: ParseableDocumentType; bytes: Uint8Array }
