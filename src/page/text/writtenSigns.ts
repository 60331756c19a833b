/** Signs that markdown takes for its own, and that say something to people. */
import type MarkdownIt from 'markdown-it'
import type Token from 'markdown-it/lib/token.mjs'
import { hasColumns } from './code.ts'
import { INDENT, indentLines } from './lines.ts'
import { escapeHtml } from './markup.ts'

/** Hangs before the words of an item, as a mark that a browser draws. */
const drawItemMark = (mark: string): string =>
  `<span class="item-mark" style="display:inline-block;min-width:1.5em;margin-left:-1.5em;white-space:pre">${escapeHtml(mark)} </span>`

/**
 * "3. 7. 11." are the numbers of clauses, and only "1. 1. 1." leaves the counting to others. They are words of the text: a
 * browser's own numbers are missing from what somebody selects and copies, and other programs count them anew.
 */
function writeItemMarks(list: Token, items: readonly number[], tokens: readonly Token[], build: typeof Token): void {
  const isCounted = list.type === 'ordered_list_open' && items.every((item) => tokens[item]!.info === '1')
  Object.assign(list, {
    tag: 'div',
    attrs: [
      ['role', 'list'],
      ['style', 'padding-left:1.5em'],
    ],
  })
  for (const [index, place] of items.entries()) {
    const item = tokens[place]!
    const mark = (isCounted && index > 0 ? String(index + 1) : item.info) + item.markup
    Object.assign(item, { tag: 'div', attrs: [['role', 'listitem']] })
    const words = tokens[place + 1]?.type === 'paragraph_open' ? tokens[place + 2]?.children : undefined
    if (words) words.unshift(Object.assign(new build('item_mark', '', 0), { content: mark }))
    else item.content = mark
  }
}

/** The paragraphs of a story are indented like this: there "- 你听。" is said by somebody, and "* * *" ends a scene. */
const NARRATION = /^\u3000/m
/** "单价*", "2.1**" */
const REFERS_TO_NOTE = /[\p{L}\p{N}%)）]\*+(?=[\s，。；、,;）)]|$)/u
const refersToNote = ({ type, content }: Token): boolean => type === 'text' && REFERS_TO_NOTE.test(content)
/** "* Gilt nicht für Altverträge.\n** Nur mit Zustimmung.", "* 表示 p<0.1，** 表示 p<0.05", "* 为必填项" */
const IS_NOTE = /^[^*]*[\s，；、]\*\*+\s|^(?:表示|代表|为)必填/
interface Environment {
  isStory?: boolean
  /** What "* " begins. Whatever shows it first holds for the whole text. */
  stars?: 'notes' | 'points'
}

/**
 * Numbers and "+" always say something. So does "- 折扣" beside "+ 运费", "* 不含税" where a star stands behind other words, and
 * whatever begins a line of a story.
 */
function findMeantMarks(tokens: readonly Token[], env: Environment): ReadonlySet<Token> {
  const meant = new Set<Token>()
  const open: Token[] = []
  for (const [index, token] of tokens.entries()) {
    if (!env.stars && token.content.includes('*') && token.children?.some(refersToNote)) env.stars = 'notes'
    if (token.type.endsWith('_list_open')) {
      open.push(token)
      if (token.markup === '*') env.stars ??= IS_NOTE.test(tokens[index + 3]?.content ?? '') ? 'notes' : 'points'
      const isNote = token.markup === '*' && env.stars === 'notes'
      if (token.type === 'ordered_list_open' || token.markup === '+' || isNote || env.isStory) meant.add(token)
    } else if (token.type.endsWith('_list_close')) {
      const [list, next] = [open.pop()!, tokens[index + 1]]
      if (next?.type === 'bullet_list_open' && (list.markup === '+' || next.markup === '+')) meant.add(list).add(next)
    }
  }
  return meant
}

function writeMeantMarks(tokens: readonly Token[], env: Environment, build: typeof Token): void {
  const meant = findMeantMarks(tokens, env)
  const open: { list: Token; items: number[] }[] = []
  for (const [index, token] of tokens.entries()) {
    if (token.type.endsWith('_list_open')) open.push({ list: token, items: [] })
    else if (token.type === 'list_item_open') open.at(-1)!.items.push(index)
    else if (/(?:list|list_item)_close$/.test(token.type)) {
      const { list, items } = open.at(-1)!
      if (meant.has(list)) token.tag = 'div'
      if (token.type === 'list_item_close') continue
      open.pop()
      if (meant.has(list)) writeItemMarks(list, items, tokens, build)
    }
  }
}

/** In a worksheet it is the place for an answer. */
const GAP = '____'
const writeParagraph = (
  content: string,
  { map, level }: Pick<Token, 'map' | 'level'>,
  build: typeof Token,
  attrs: [string, string][] | null = null,
): Token[] => [
  Object.assign(new build('paragraph_open', 'p', 1), { map, level, attrs, block: true }),
  Object.assign(new build('inline', '', 0), { content, map, level: level + 1, children: [] }),
  Object.assign(new build('paragraph_close', 'p', -1), { level, block: true }),
]

const NUMBER = String.raw`[(（]?[\da-z一二三四五六七八九十]{1,3}[)）、]|[①-⑳]|\d{1,3}(?:\.\d{1,3})+\s`
const BEGINS_CLAUSE = new RegExp(String.raw`^\s*(?:${NUMBER})\s*\p{L}`, 'u')
/** "三十日内付款" */
const BEGINS_CHINESE = /^\s*\d*\s*[\p{Script=Han}“‘「『《【—…]/u
/** The next clause, of which nothing but its number is written. */
const BEGUN_CLAUSE = /^(?:[(（][^)）]{0,3}[)）]?|[\d.]*[①-⑳]?)$/
/** Columns stand below each other only in the letters of code. */
const HAS_COLUMNS = /\S {2,}\S.*\n.*\S {2,}\S/

/** Markdown takes "    (a) 首期款…" under its clause for code, whose long lines nobody could read to their end, and verses, too. */
function writeClauses(block: Token, source: readonly string[], build: typeof Token): Token[] {
  const lines = block.content.trimEnd().split('\n')
  const isText = lines.every(
    (line, at) =>
      !line.trim() ||
      BEGINS_CLAUSE.test(line) ||
      BEGINS_CHINESE.test(line) ||
      (at === lines.length - 1 && BEGUN_CLAUSE.test(line.trim())),
  )
  if (!isText || HAS_COLUMNS.test(block.content)) return [block]
  const first = block.map![0]
  const hasClauses = lines.some((line) => BEGINS_CLAUSE.test(line))
  return lines.flatMap((line, at) => {
    if (!line.trim() || lines[at - 1]?.trim()) return []
    const length = lines.slice(at).findIndex((next) => !next.trim())
    const end = length < 0 ? lines.length : at + length
    const place = { map: [first + at, first + end] as [number, number], level: block.level }
    if (!hasClauses && block.level === 0) return writeParagraph(source.slice(...place.map).join('\n'), place, build)
    const written = lines.slice(at, end).map((each) => each.trimEnd())
    const columns = written.map((each) => each.replaceAll('\t', '    ').search(/[^ ]/))
    const words = indentLines(written, columns, hasClauses ? Infinity : 0)
    return writeParagraph(words, place, build, [['style', `padding-left:${(INDENT + columns[0]!) / 2}em`]])
  })
}

const TEXT_KIND = /^\s*(?:te?xt|plain(?:text)?|markdown|md)?\s*$/i
const HAS_LINES = /[|│├└┌─]/
const LONG_LINE = 40
const countChinese = (line: string) => line.match(/\p{Script=Han}/gu)?.length ?? 0
/** Agents put a letter or a clause that is to be copied into a block of its own. Its sentences end beyond the window. */
const isLetter = ({ info, content }: Token) =>
  TEXT_KIND.test(info) &&
  !HAS_LINES.test(content) &&
  content.split('\n').some((line) => line.length > LONG_LINE && countChinese(line) > line.length / 3)

const BREAK = /<br\s*\/?>/i

/** Cells have no other way to write a second line. */
function breakCell(children: readonly Token[], build: typeof Token): Token[] {
  return children.flatMap((child) => {
    if (child.type !== 'text' || !BREAK.test(child.content)) return [child]
    return child.content.split(BREAK).flatMap((content, index) => {
      const text = Object.assign(new build('text', '', 0), { content, level: child.level })
      return index > 0 ? [new build('hardbreak', 'br', 0), text] : [text]
    })
  })
}

function drawCells(tokens: readonly Token[], build: typeof Token): void {
  for (const [index, { type }] of tokens.entries()) {
    const cell = type === 'td_open' || type === 'th_open' ? tokens[index + 1] : undefined
    if (!cell?.children) continue
    // There, "|" can only be written as "\|", also in code.
    for (const child of cell.children)
      if (child.type === 'code_inline') child.content = child.content.replaceAll('\\|', '|')
    if (BREAK.test(cell.content)) cell.children = breakCell(cell.children, build)
  }
}

/**
 * Whoever reads "写 &nbsp; 即可" is to write that. Other entities are read as the sign that they name, and blanks at the head
 * of a line indent it.
 */
const NAMED_BLANK = /(?<=[\p{Script=Han}“（：]|[^\n] )&(?:nbsp|ensp|emsp);(?=[\p{Script=Han}”），。、；]| \S)/uy

/** Verses stand where their poet put them, and markdown would move them all to the left. Elsewhere blanks only follow the marks of lists. */
function keepIndents({ core, inline }: MarkdownIt): void {
  core.ruler.after('gaps_and_clauses', 'indents', ({ src, tokens }) => {
    const lines = src.split('\n')
    for (const [index, token] of tokens.entries()) {
      if (token.type !== 'inline') continue
      const paragraph = tokens[index - 1]!
      if (paragraph.type !== 'paragraph_open') token.content = token.content.replace(/\n[ \t]+/g, '\n')
      else if (paragraph.level === 0 && /^\S/.test(token.content) && !paragraph.attrs)
        token.content = /^[ \t]*/.exec(lines[token.map![0]]!)![0] + token.content
    }
  })
  inline.ruler.before('newline', 'indented_line', (state, silent) => {
    if (!/^\n(?: {2}|\t)/.test(state.src.slice(state.pos, state.pos + 3))) return false
    if (!silent) {
      state.pending = state.pending.replace(/(?<! ) +$/, '')
      state.push('softbreak', 'br', 0)
    }
    state.pos += 1
    return true
  })
}

function keepNamedBlanks({ inline }: MarkdownIt): void {
  inline.ruler.before('entity', 'named_blank', (state, silent) => {
    NAMED_BLANK.lastIndex = state.pos
    if (state.src[state.pos] !== '&' || !NAMED_BLANK.test(state.src)) return false
    if (!silent) state.pending += '&'
    state.pos++
    return true
  })
}

export function useWrittenSigns(parser: MarkdownIt): void {
  const { core, renderer } = parser
  core.ruler.after('block', 'gaps_and_clauses', (state) => {
    const { src, tokens, Token: build } = state
    const env = state.env as Environment
    const lines = src.split('\n')
    env.isStory ||= NARRATION.test(src)
    state.tokens = tokens.flatMap((token) => {
      if (token.type === 'code_block') return writeClauses(token, lines, build)
      if (token.type !== 'hr') return [token]
      const [stars] = (env.isStory && /\*[* \t]*$/.exec(lines[token.map![0]]!)) || []
      const words = token.markup.startsWith(GAP) ? token.markup : stars?.trim()
      return words ? writeParagraph(words, token, build) : [token]
    })
  })
  keepIndents(parser)
  keepNamedBlanks(parser)
  core.ruler.after('inline', 'written_signs', ({ tokens, env, Token: build }) => {
    drawCells(tokens, build)
    writeMeantMarks(tokens, env as Environment, build)
  })
  const drawFence = renderer.rules.fence!
  renderer.rules.fence = (tokens, index, options, ...rest) => {
    const token = tokens[index]!
    if (!isLetter(token)) return drawFence(tokens, index, options, ...rest)
    const highlight = hasColumns(token.content) ? options.highlight : null
    const block = drawFence(tokens, index, { ...options, highlight }, ...rest)
    return block.replace('<pre>', '<pre style="white-space:pre-wrap">')
  }
  renderer.rules.item_mark = (tokens, index) => drawItemMark(tokens[index]!.content)
  renderer.rules.list_item_open = (tokens, index, options, _env, self) => {
    const { content } = tokens[index]!
    return self.renderToken(tokens, index, options) + (content && drawItemMark(content))
  }
}
