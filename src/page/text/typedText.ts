/** What people typed: code blocks, tables and lists are drawn, and every sign stays where they put it, so that it copies back. */
import MarkdownIt from 'markdown-it'
import type StateBlock from 'markdown-it/lib/rules_block/state_block.mjs'
import type Token from 'markdown-it/lib/token.mjs'
import { measureText } from '../look/textWidth.ts'
import { drawCode } from './code.ts'
import { cutAtLines } from './cutAtLines.ts'
import { useDirections } from './directions.ts'
import { escapeHtml } from './markup.ts'
import type { Markup } from './markup.ts'
import { useTextLinks } from './textLinks.ts'

type Rule = (state: StateBlock, start: number, end: number, silent: boolean) => boolean

/** Each try can read on to the end of the text. */
const MOST_FAILURES = 50

/** Markdown takes what is indented by one more for code. Here that may be code with its fences, below "10. " */
const MOST_INDENT = 3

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
      if ((env.failures ?? 0) > MOST_FAILURES) return false
      state.blkIndent = Math.max(0, state.sCount[start]! - MOST_INDENT)
      const isDrawn = draw!(state, start, end, silent)
      state.blkIndent = 0
      if (!isDrawn) return false
      if (silent || isWhole(state.getLines(start, state.line, 0, false), state, length)) return true
      env.failures = (env.failures ?? 0) + 1
      state.line = line
      state.tokens.length = length
      return false
    },
    { alt: ['blockquote'] },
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

/**
 * What a point of a list begins with. "* * *" divides a text, "1. 2. 3." counts, "1.\t茶叶\t¥760" is a row, "7." stands over a
 * chapter, and "-        return" is a line of a patch.
 */
const ITEM = /^(\s{0,12})([-+*] {1,3}|\d{1,9}[.)](?: {1,3}|\t))(?!(?:[-+*]|\d+[.)])(?:\s|$))(?=\S)[^\t]*$/

/** The last line end of an element is neither seen nor copied. */
const endBlock = (words: string): string => (/(?:^|\n)$/.test(words) ? `${words}\n` : words)

/** Each point is a block, so that its second line begins below its words. Empty lines stay with what is above them. */
function partItems(lines: readonly string[]): string[][] {
  const parts: string[][] = []
  for (const line of lines) {
    const isBehindItem = ITEM.test(parts.at(-1)?.[0] ?? '') && line.trim() !== ''
    if (parts.length === 0 || isBehindItem || ITEM.test(line)) parts.push([])
    parts.at(-1)!.push(line)
  }
  return parts
}

const drawBlock = (build: typeof Token, level: number, inside: readonly Token[]): Token[] => [
  Object.assign(new build('paragraph_open', 'div', 1), { level }),
  ...inside,
  Object.assign(new build('paragraph_close', 'div', -1), { level, block: true }),
]

/** Every line begins as it was typed: what was pasted may be a patch, or settings whose blanks say what belongs to what. */
function writeText(lines: readonly string[], build: typeof Token): Token[] {
  if (!lines.some((line) => line.trim())) return []
  const parts = partItems(lines)
  const level = parts.length > 1 ? 1 : 0
  const blocks = parts.flatMap((part) => {
    const [, before = '', mark = ''] = ITEM.exec(part[0]!) ?? []
    const beginning = before + mark
    const content = endBlock(part.join('\n').slice(beginning.length))
    const words = Object.assign(new build('inline', '', 0), { content, level: 2, children: [] })
    if (!mark) return drawBlock(build, level, [words])
    const begin = Object.assign(new build('item_mark', '', 0), { content: beginning, level: 2, hidden: true })
    const block = drawBlock(build, level, [begin, words])
    block[0]!.attrSet('style', `padding-inline-start:${measureBeginning(beginning)}em`)
    return block
  })
  // An Arabic list is read from the right as a whole.
  return level > 0 ? drawBlock(build, 0, blocks) : blocks
}

/** A tab can end right where it begins: of the pasted cells ">20" and "2~8℃" people would read ">202~8℃". */
export const TAB_STYLE = 'margin-left:1ch'
const drawTabs = (markup: string): string => markup.replaceAll('\t', `<span style="${TAB_STYLE}">\t</span>`)
/** As wide as in the letters of code: there a line begins below the words that it belongs to. */
const measureBeginning = (text: string): number => measureText(text.replaceAll('\t', '   ')) / 2
const drawBeginning = (text: string, style = ''): string =>
  `<span class="typed-beginning" style="white-space:pre-wrap;display:inline-block;min-width:${measureBeginning(text)}em;tab-size:1.5em;word-spacing:.25em;${style}">${text}</span>`
const drawBlanks = (text: string): string =>
  drawTabs(escapeHtml(text).replace(/^[-+*]? {2,24}(?! )/gm, (blanks) => drawBeginning(blanks)))

/** Of letters and figures, and half of a Chinese sign. */
const SIGN_EM = 0.56
const measureColumn = (words: string): number => Math.ceil(measureText(words) * SIGN_EM) + 1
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
const WIDEST_LAST_EM = 24
/** Of an invoice's 20 figures nobody would look for the last one in the next line. */
const LONG_NUMBER = /[A-Z\d]{20,32}/
const measureWidest = (cell: string): number =>
  Math.max(WIDEST_COLUMN_EM, measureColumn(LONG_NUMBER.exec(cell)?.[0] ?? ''))
const MOST_ROWS = 500
const isRow = (row: readonly string[] | undefined) => row !== undefined && row.length > 1
/**
 * With one long remark among the cells, all columns would be too wide by that: each gets its own width, so that nobody reads the
 * towels for sheets. Empty where there is no table.
 */
export function drawColumns(text: string): string {
  const rows = readRows(text)
  const table = rows.filter((row) => row.slice(0, -1).some(Boolean))
  if (table.length < 2 || rows.length > MOST_ROWS) return ''
  const widths: number[] = []
  for (const row of table)
    for (const [at, cell] of row.slice(0, -1).entries())
      widths[at] = Math.max(widths[at] ?? 0, Math.min(measureColumn(cell), measureWidest(cell)))
  // The heads stand beside the end of a sentence that was typed right before the table.
  const drawCell = (cell: string, width: number, isHead = false, end = '') =>
    `<span style="display:inline-block;box-sizing:border-box;width:${width}em;padding-inline-end:1em;vertical-align:${isHead ? 'bottom' : 'top'};white-space:pre-wrap">${drawBlanks(cell)}${end}</span>`
  const drawLast = (cell: string) =>
    measureText(cell) * SIGN_EM > WIDEST_LAST_EM ? drawCell(cell, WIDEST_LAST_EM) : escapeHtml(cell)
  const drawRow = (row: readonly string[], line: number) =>
    row
      .slice(0, -1)
      .map((cell, at) => drawCell(cell, widths[at] ?? 1, line === 0, '\t'))
      .join('') + drawLast(row.at(-1)!)
  const parts: string[][][] = []
  for (const [at, row] of rows.entries()) {
    if (at === 0 || isRow(row) !== isRow(rows[at - 1])) parts.push([])
    parts.at(-1)!.push(row)
  }
  // Of a week's rota, each line stays one: it moves sideways, and the words around it stay.
  return parts
    .map((part, at) => {
      const end = at < parts.length - 1 ? '\n' : ''
      return isRow(part[0])
        ? `<span class="typed-rows">${part.map(drawRow).join('\n')}${end}</span>`
        : `<span class="typed-words">${drawBlanks(part.join('\n'))}${end}</span>`
    })
    .join('')
}

function createParser(): MarkdownIt {
  const parser = new MarkdownIt('zero', { linkify: true }).use(useTextLinks).use(useDirections)
  parser.normalizeLinkText = (address) => address
  drawWhole(parser, 'fence', isClosed)
  drawWhole(parser, 'table', holdsAllCells)
  // What is typed right below a table is none of its rows.
  parser.block.ruler.push(
    'typed',
    (state, start, _end, silent) => {
      const line = state.src.slice(state.bMarks[start], state.eMarks[start])
      if (silent) return !line.includes('|') || ITEM.test(line)
      state.line = start + 1
      return true
    },
    { alt: ['blockquote'] },
  )
  parser.block.ruler.enableOnly(['table', 'fence', 'typed'])
  parser.core.ruler.enable('linkify')
  parser.core.ruler.after('block', 'text', (state) => {
    const lines = state.src.split('\n')
    let end = 0
    const drawn = state.tokens.flatMap((token) => {
      if (token.level > 0 || token.nesting < 0) return [token]
      const text = lines.slice(end, token.map![0])
      end = token.map![1]
      return [...writeText(text, state.Token), token]
    })
    state.tokens = [...drawn, ...writeText(lines.slice(end), state.Token)]
  })
  parser.renderer.rules = {
    ...parser.renderer.rules,
    text: (tokens, index) => {
      const { content } = tokens[index]!
      if (!/\n|\s{2}|^\s/.test(content)) return escapeHtml(content)
      // A link among the cells stands in their line.
      const columns = tokens.length === 1 ? drawColumns(content) : ''
      return `<span style="white-space:pre-wrap;${styleTabs(content)}">${columns || drawBlanks(content)}</span>`
    },
    fence: (tokens, index) => {
      const { info, markup, content } = tokens[index]!
      return `<pre><small>${escapeHtml(markup + info)}</small>\n<code>${drawCode(content)}</code><small>${markup}</small></pre>\n`
    },
    item_mark: (tokens, index) => {
      const { content } = tokens[index]!
      return drawBeginning(content, `margin-inline-start:-${measureBeginning(content)}em`)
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
      return `<div style="white-space:break-spaces;content-visibility:auto;contain-intrinsic-size:${WIDEST_PX}px auto ${height}px">${drawTabs(escapeHtml(endBlock(text.replace(/\n$/, ''))))}</div>`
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
