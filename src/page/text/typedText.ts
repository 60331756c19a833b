/** What people typed: code blocks, tables and lists are drawn, and every sign stays where they put it, so that it copies back. */
import MarkdownIt from 'markdown-it'
import type StateBlock from 'markdown-it/lib/rules_block/state_block.mjs'
import type Token from 'markdown-it/lib/token.mjs'
import { measureText } from '../look/textWidth.ts'
import { cutAtLines } from './cutAtLines.ts'
import { useDirections } from './directions.ts'
import { escapeHtml } from './markup.ts'
import type { Markup } from './markup.ts'
import { useTextLinks } from './textLinks.ts'
import { drawItemMark } from './writtenSigns.ts'

type Rule = (state: StateBlock, start: number, end: number, silent: boolean) => boolean

/** Each try can read on to the end of the text. */
const MOST_FAILURES = 50

/** What a rule makes of some lines is drawn only when it still tells all of them; else they stay text. */
function drawWhole(
  parser: MarkdownIt,
  name: string,
  isWhole: (source: string, state: StateBlock, from: number) => boolean,
): void {
  const { ruler } = parser.block
  ruler.enableOnly([name])
  const [draw] = ruler.getRules('') as Rule[]
  ruler.at(
    name,
    (state, start, end, silent) => {
      const {
        env,
        line,
        tokens: { length },
      } = state as StateBlock & { env: { failures?: number } }
      if ((env.failures ?? 0) > MOST_FAILURES || !draw!(state, start, end, silent)) return false
      if (silent || isWhole(state.getLines(start, state.line, state.blkIndent, false), state, length)) return true
      env.failures = (env.failures ?? 0) + 1
      state.line = line
      state.tokens.length = length
      return false
    },
    { alt: ['paragraph', 'blockquote', 'list'] },
  )
}

function isClosed(source: string): boolean {
  const [marker] = /`+|~+/.exec(source)!
  const last = source.trimEnd().split('\n').slice(1).at(-1)?.trim() ?? ''
  return last.startsWith(marker) && last.replaceAll(marker[0]!, '') === ''
}

const readCells = (text: string) => text.replace(/[\s|\\]/g, '')
/** Cells without a head above them would vanish. */
function holdsAllCells(source: string, { tokens }: StateBlock, from: number): boolean {
  const [head = '', , ...rows] = source.split('\n')
  return (
    readCells([head, ...rows].join('')) ===
    readCells(
      tokens
        .slice(from)
        .map(({ type, content }) => (type === 'inline' ? content : ''))
        .join(''),
    )
  )
}

/** "* * *" divides a text, and "1. 2. 3." counts. */
const SEVERAL_MARKERS = /^\s*(?:(?:[-*+]|\d+[.)])(?:\s+|$)){2}/

/** "7." over a chapter counts nothing that follows. */
const NUMBER_ALONE = /^\s*\d{1,9}[.)]\s*$/

/** The last line end of an element is neither seen nor copied. */
const endBlock = (words: string): string => (words.endsWith('\n') ? `${words}\n` : words)

/** Paragraphs with all that lies between them and around them: what was pasted may be a patch. */
function keepBlanks(tokens: readonly Token[], lines: readonly string[]): Token[] {
  const blocks: Token[][] = []
  for (const token of tokens) {
    if (token.level === 0 && token.nesting >= 0) blocks.push([])
    blocks.at(-1)!.push(token)
  }
  const isParagraph = (block: readonly Token[] | undefined) => block?.[0]!.type === 'paragraph_open'
  let end = 0
  return blocks.flatMap((block, index) => {
    const next = blocks[index + 1]
    if (!isParagraph(block)) end = block[0]!.map![1]
    if (!isParagraph(block) || isParagraph(next)) return isParagraph(block) ? [] : block
    const last = next?.[0]!.map![0] ?? lines.length
    const [open, words, close] = block as [Token, Token, Token]
    words.content = endBlock(lines.slice(end, last).join('\n'))
    // Behind a "p", browsers copy an empty line that nobody typed.
    open.tag = close.tag = 'div'
    return block
  })
}

/** A tab can end right where it begins: of the pasted cells ">20" and "2~8℃" people would read ">202~8℃". In thousands of lines this costs a second. */
export const TAB_STYLE = 'margin-left:1ch'
const drawBlanks = (text: string): string => escapeHtml(text).replaceAll('\t', `<span style="${TAB_STYLE}">\t</span>`)

/** Of letters and figures, and half of a Chinese sign. */
const SIGN_EM = 0.56
const LINE_EM = 31
const readRows = (text: string): string[][] => text.split('\n').map((line) => line.split('\t'))
/** Prices that were copied out of a table stand below their own heads when its widest cell ends before the first tab. */
export function styleTabs(text: string): string {
  const rows = readRows(text)
  const cells = rows.flatMap((row) => row.slice(0, -1))
  const findWidest = (words: readonly string[]) => words.reduce((width, cell) => Math.max(width, measureText(cell)), 0)
  const widest = findWidest(cells)
  const last = findWidest(rows.flatMap((row) => (row.length > 1 ? row.slice(-1) : [])))
  const tabs = rows.reduce((most, row) => Math.max(most, row.length - 1), 0)
  const size = Math.ceil(widest * SIGN_EM) + 1
  return widest > 0 && size * tabs + last * SIGN_EM <= LINE_EM ? `tab-size:${size}em` : ''
}

/** Longer cells take several lines. */
const WIDEST_COLUMN_EM = 12
const MOST_ROWS = 500
/**
 * With one long remark among the cells, all columns would be too wide by that: each gets its own width, so that nobody reads the
 * towels for sheets. Empty where no table needs it.
 */
export function drawColumns(text: string): string {
  const rows = readRows(text)
  const table = rows.filter((row) => row.slice(0, -1).some(Boolean))
  if (table.length < 2 || rows.length > MOST_ROWS || styleTabs(text)) return ''
  const widths: number[] = []
  for (const row of table)
    for (const [at, cell] of row.slice(0, -1).entries())
      widths[at] = Math.max(widths[at] ?? 0, Math.min(Math.ceil(measureText(cell) * SIGN_EM) + 1, WIDEST_COLUMN_EM))
  const drawCell = (cell: string, at: number) =>
    `<span style="display:inline-block;width:${widths[at] ?? 1}em;vertical-align:top;white-space:pre-wrap">${drawBlanks(`${cell}\t`)}</span>`
  const drawRow = (row: readonly string[]) =>
    row.length > 1
      ? row.slice(0, -1).map(drawCell).join('') + escapeHtml(row.at(-1)!)
      : `<span style="white-space:pre-wrap">${escapeHtml(row[0]!)}</span>`
  // Of a week's rota, each line stays one: it moves sideways.
  return `<span style="display:block;overflow-x:auto;white-space:pre">${rows.map(drawRow).join('\n')}</span>`
}

function openList(tokens: readonly Token[], index: number): string {
  const list = tokens[index]!
  return `<${list.tag}${list.attrGet('dir') ? ' dir="rtl"' : ''} style="list-style:none">\n`
}

function createParser(): MarkdownIt {
  const parser = new MarkdownIt('zero', { linkify: true }).use(useTextLinks).use(useDirections)
  parser.normalizeLinkText = (address) => address
  drawWhole(parser, 'fence', isClosed)
  drawWhole(parser, 'table', holdsAllCells)
  parser.block.ruler.enableOnly(['list'])
  const [readList] = parser.block.ruler.getRules('') as Rule[]
  parser.block.ruler.at(
    'list',
    (state, start, end, silent) => {
      const line = state.src.slice(state.bMarks[start], state.eMarks[start])
      return !SEVERAL_MARKERS.test(line) && !NUMBER_ALONE.test(line) && readList!(state, start, end, silent)
    },
    { alt: ['paragraph', 'reference', 'blockquote'] },
  )
  // A line that is not indented is no part of the item above it.
  parser.block.ruler.push(
    'unindented',
    ({ sCount, blkIndent }, line, _end, silent) => silent && sCount[line]! < blkIndent,
    { alt: ['paragraph'] },
  )
  parser.block.ruler.enableOnly(['table', 'fence', 'list', 'paragraph', 'unindented'])
  parser.core.ruler.enable('linkify')
  parser.core.ruler.after('block', 'blanks', (state) => {
    state.tokens = keepBlanks(state.tokens, state.src.split('\n'))
  })
  parser.renderer.rules = {
    ...parser.renderer.rules,
    text: (tokens, index) => {
      const { content } = tokens[index]!
      return /\n|\s{2}|^\s/.test(content)
        ? `<span style="white-space:pre-wrap;${styleTabs(content)}">${drawColumns(content) || drawBlanks(content)}</span>`
        : escapeHtml(content)
    },
    fence: (tokens, index) => {
      const { info, markup, content } = tokens[index]!
      return `<pre><small>${escapeHtml(markup + info)}</small>\n<code>${escapeHtml(content)}</code><small>${markup}</small></pre>\n`
    },
    bullet_list_open: openList,
    ordered_list_open: openList,
    list_item_open: (tokens, index) => {
      const { info, markup } = tokens[index]!
      // Its words stand beside its mark.
      if (tokens[index + 1]?.type === 'paragraph_open') tokens[index + 1]!.hidden = tokens[index + 3]!.hidden = true
      return `<li>${drawItemMark(info + markup)}`
    },
  }
  return parser
}
let sharedParser: MarkdownIt | undefined

/** A log, a transcript, a file: nobody reads it for its tables, and to draw them would take the window seconds. */
const LONG_TEXT = 20_000
const PART_LENGTH = 4000
const LINE_PX = 26
const SIGNS_IN_LINE = 60
/** What is not laid out yet may hold long lines: a bubble that grew with them would move under its reader. */
const WIDEST_PX = 1000

/**
 * Every line as it was typed, in blocks of which a browser lays out only those in sight. Without a line end, a text of
 * Chinese signs costs its length squared with "pre-wrap", but not with "break-spaces".
 */
const drawLines = (source: string): string =>
  cutAtLines(source, PART_LENGTH)
    .map(({ text, lines }) => {
      const height = LINE_PX * Math.max(lines - 1, Math.ceil(text.length / SIGNS_IN_LINE))
      return `<div style="white-space:break-spaces;content-visibility:auto;contain-intrinsic-size:${WIDEST_PX}px auto ${height}px">${escapeHtml(endBlock(text.replace(/\n$/, '')))}</div>`
    })
    .join('')

/** HTML that is safe to show. What is markup already, such as a pill, stands in its place among the words. */
export function renderTypedText(parts: readonly (string | Markup)[]): string {
  const pieces: string[] = []
  const source = parts
    .map((part) => (typeof part === 'string' ? part : `\uE000${pieces.push(part.markup) - 1}\uE001`))
    .join('')
  if (!source.trim()) return ''
  sharedParser ??= createParser()
  return (source.length > LONG_TEXT ? drawLines(source) : sharedParser.render(source)).replace(
    /\uE000(\d+)\uE001/g,
    (mark, piece: string) => pieces[Number(piece)] ?? mark,
  )
}
