import fs from 'node:fs'
import path from 'node:path'
import type { WorkSheet } from '@e965/xlsx'
import sanitizeHtml from 'sanitize-html'
import { workApart } from '../core/apart.ts'
import { describeWorkbook, refuseArchiveBomb } from '../documents/documentBytes.ts'
import { listNotes, prepareSheets } from '../documents/sheetCells.ts'
import { loadSheetReader, SHEET_READING } from '../documents/sheetReader.ts'
import { CELL_GROUND, GROUND } from '../documents/wordColours.ts'
import { writeOutWord } from '../documents/wordDocument.ts'
import { SIDE } from '../documents/wordLines.ts'
import { DOTTED } from '../documents/wordMarks.ts'
import { REMARKED } from '../documents/wordNotes.ts'
import { DEEPER } from '../documents/wordRewriter.ts'
import { escapeHtml } from '../documents/wordXml.ts'

/** Runs apart: turns a document into HTML that a page can show as it is. Only the reader that is needed is loaded. */

const MOST_SHEETS = 8
const MOST_ROWS = 600

const CELLS = ['table', 'thead', 'tbody', 'tr', 'th', 'td']
/** Whoever copies ID numbers into LibreOffice would lose their last figures without it. */
const AS_TEXT = '1033;0;@'
const ALLOWED: sanitizeHtml.IOptions = {
  allowedTags: [
    'h1',
    'h2',
    'h3',
    'h4',
    'h5',
    'h6',
    'p',
    'br',
    'strong',
    'em',
    'u',
    's',
    'sup',
    'sub',
    'ul',
    'ol',
    'li',
    'dl',
    'dt',
    'dd',
    'a',
    'img',
    'span',
    ...CELLS,
  ],
  allowedAttributes: {
    a: ['href', 'id'],
    img: ['src', 'alt'],
    table: ['id'],
    td: ['colspan', 'rowspan', 'data-t', 'sdnum', 'title'],
    th: ['colspan', 'rowspan'],
    li: ['id'],
  },
  allowedClasses: { span: ['dotted', 'look-*'], sup: ['remarked'] },
  allowedSchemes: ['http', 'https', 'mailto'],
  // Pictures come inside the document; one from the net would tell its sender who reads it.
  allowedSchemesByTag: { img: ['data'] },
  allowProtocolRelative: false,
  // What is text in its sheet stays text where it is pasted.
  transformTags: {
    td: (tagName, attribs) => ({
      tagName,
      attribs: { ...attribs, ...(attribs['data-t'] === 's' && { sdnum: AS_TEXT }) },
    }),
  },
}
const clean = (html: string) => sanitizeHtml(html, ALLOWED)
/** Ids of a document must not meet the page's. */
const ID_PREFIX = 'agent-content-'
/** Tables of Word don't tell which figures count and which are names. */
const NAMING_FIGURES = /<td(?=[^<>]*>(?:<(?:p|strong|span)[^<>]*>)*(?:0\d+|\d{16,})<)/g
/** Only deeper points stand in it: in the document it has no sign. */
const EMPTY_POINT = /<li(?=><ul>)/g
const PLACED = new RegExp(
  `<(p|h\\d|li)>(?:<a id="${ID_PREFIX}${GROUND}(\\w+)"></a>)?(?:<a id="${ID_PREFIX}${SIDE}(\\w+)"></a>)?(${DEEPER}*)`,
  'g',
)
function place(
  _: string,
  tag: string,
  ground: string | undefined,
  side: string | undefined,
  { length: level }: string,
): string {
  const looks = [
    ...(side ? [`text-align:${side}`] : []),
    // Headings stay at the margin.
    ...(tag === 'p' && level > 0 ? [`margin-left:${level * 28}px`] : []),
  ]
  return `<${tag}${ground ? ` class="look--${ground}"` : ''}${looks.length > 0 ? ` style="${looks.join(';')}"` : ''}>`
}
/** A number can have the colour of its paragraph, and its level stands before it. */
const COLOURED_LABEL = new RegExp(`(<span class="look-[^<>]*>)(${DEEPER}+)`, 'g')
const SHADED_CELL = new RegExp(`(<t[dh][^<>]*)><a id="${ID_PREFIX}${CELL_GROUND}(\\w+)"></a>`, 'g')
const LAST_EMPTY_LINES = /(?:<p><br \/><\/p>)+$/

const NOTES = /<ol>(<li id="agent-content-(?:foot|end)note-.*)<\/ol>$/s
const NOTE = /<li id="([^"]*)">(?:<p>)?(.*?) *<a href="(#[^"]*)">↑<\/a>(?:<\/p>)?<\/li>/gs
const REFERENCE = new RegExp(`(<a href="#${ID_PREFIX}((?:foot|end)note-[^"]*)" id="[^"]*">)\\[\\d+\\]`, 'g')
/**
 * Whoever copies some of them needs their numbers: browsers count a list from 1, or leave them out. The reader counts through, also
 * where each chapter begins anew, and people would write about another note than the agent.
 */
function numberNotes(html: string, signs: ReadonlyMap<string, string>): string {
  const call = (id: string) => `[${signs.get(id) ?? '注'}]`
  return html
    .replace(REFERENCE, (_, link: string, id: string) => link + call(id))
    .replace(NOTES, (_, notes: string) =>
      notes.replace(
        NOTE,
        (_note, id: string, words: string, place: string) =>
          `<p id="${id}"><a href="${place}">${call(id.slice(ID_PREFIX.length))}</a> ${words}</p>`,
      ),
    )
}

const writeNote = (text: string) => `<p class="preview-note">${escapeHtml(text).replaceAll('\n', '<br />')}</p>`

async function convertWordDocument(file: Buffer): Promise<string> {
  const { default: mammoth } = await import('mammoth')
  const {
    bytes: buffer,
    hasRevisions,
    looks,
    noteSigns,
    comments,
    header,
    footer,
  } = await writeOutWord(file, 'preview')
  // A document can bring rules for its own conversion.
  const { value } = await mammoth.convertToHtml(
    { buffer },
    {
      includeEmbeddedStyleMap: false,
      idPrefix: ID_PREFIX,
      // Questions ask about the underlined sentence, and about the dotted character.
      styleMap: [
        "p[style-name='Title'] => h1:fresh",
        'u => u',
        `r.${DOTTED} => span.dotted`,
        `r.${REMARKED} => sup.remarked`,
        ...Array.from(looks, (look) => `highlight[color='${look}'] => span.look-${look}`),
      ],
    },
  )
  const body = numberNotes(clean(value).trim(), noteSigns)
    .replace(LAST_EMPTY_LINES, '')
    .replace(EMPTY_POINT, '<li style="list-style:none"')
    .replace(SHADED_CELL, '$1 class="look--$2">')
    .replace(COLOURED_LABEL, '$2$1')
    .replace(PLACED, place)
    .replace(NAMING_FIGURES, `<td sdnum="${AS_TEXT}"`)
  return [
    hasRevisions ? writeNote('文档中有修订，这里按全部接受后的样子显示。') : '',
    comments.length > 0 ? writeNote(`文档中有 ${comments.length} 条批注，列在文末。`) : '',
    header && writeNote(`页眉：${header}`),
    body || '<p>文档暂无可预览内容</p>',
    ...comments.map(writeNote),
    footer && writeNote(`页脚：${footer}`),
  ].join('')
}

/** Whoever adds up a column must know that there is more of it. The programs of web shops don't write down how much. */
function cutFurtherRows(sheet: WorkSheet): string {
  const lastRow = (range = '') => Number(/\d+$/.exec(range)?.[0] ?? 0)
  const { '!ref': read = '', '!fullref': whole } = sheet as Record<string, string | undefined>
  const shown = Math.min(lastRow(read), MOST_ROWS)
  if (lastRow(whole ?? read) <= shown) return ''
  sheet['!ref'] = read.replace(/\d+$/, String(shown))
  return `<p class="preview-note">其余${whole ? ` ${lastRow(whole) - shown} 行` : '各行'}请使用默认应用查看。</p>`
}

/** As in the sheet, a note shows when somebody points at its cell. */
function addNotes(html: string, sheet: WorkSheet): string {
  const notes = listNotes(sheet)
  return html.replace(/ id="agent-content-sheet-\d+-(\w+)"/g, (id, address: string) =>
    notes.has(address) ? ` title="${escapeHtml(notes.get(address)!)}"` : id,
  )
}

async function buildAgentContentExcelPreview(file: Buffer): Promise<string> {
  const XLSX = await loadSheetReader(file)
  const shown = Array.from({ length: MOST_SHEETS }, (_, index) => index)
  const { data, ...kind } = describeWorkbook(file)
  const workbook = XLSX.read(data, {
    ...kind,
    ...SHEET_READING,
    // One more tells that there are more.
    sheetRows: MOST_ROWS + 1,
    sheets: shown,
  })
  const names = workbook.SheetNames
  if (names.length === 0) return '<p>工作簿暂无可预览内容</p>'
  const writeOutSheet = prepareSheets(XLSX, file, workbook, 'preview')
  const sections = names.slice(0, MOST_SHEETS).map((name, index) => {
    const sheet = workbook.Sheets[name]
    const boxes = sheet ? writeOutSheet(name, index, sheet) : []
    const note = sheet ? cutFurtherRows(sheet) : ''
    const table = sheet?.['!ref']
      ? clean(
          addNotes(
            XLSX.utils.sheet_to_html(sheet, { id: `agent-content-sheet-${index}`, header: '', footer: '' }),
            sheet,
          ),
        )
      : ''
    return `<section class="sheet"><h2>${escapeHtml(name)}</h2>${table || '<p>该工作表暂无内容</p>'}${note}${boxes.map(writeNote).join('')}</section>`
  })
  const more = names.length - MOST_SHEETS
  return sections.join('') + (more > 0 ? `<p class="preview-note">其余 ${more} 个工作表请使用默认应用查看。</p>` : '')
}

workApart(async ({ filePath }: { filePath: string }) => {
  const file = fs.readFileSync(filePath)
  await refuseArchiveBomb(file)
  const isWord = path.extname(filePath).toLowerCase() === '.docx'
  return (isWord ? convertWordDocument : buildAgentContentExcelPreview)(file)
})
