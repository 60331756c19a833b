/** Signs that markdown takes for its own, and that say something to people. */
import type MarkdownIt from 'markdown-it'
import type StateBlock from 'markdown-it/lib/rules_block/state_block.mjs'
import type Token from 'markdown-it/lib/token.mjs'
import { escapeHtml } from './markup.ts'

/** Hangs before the words of an item, as a mark that a browser draws. */
export const drawItemMark = (mark: string): string =>
  `<span class="item-mark" style="display:inline-block;min-width:1.5em;margin-left:-1.5em;white-space:pre">${escapeHtml(mark)} </span>`

/** "1. April" and "1. Mai" are days on which a rate is due. */
const MONTH = /^(?:Januar|Jänner|Februar|März|April|Mai|Juni|Juli|August|September|Oktober|November|Dezember)(?!\p{L})/u

/**
 * "3. 7. 11." are the numbers of clauses, and only "1. 1. 1." leaves the counting to others. They are words of the text: a
 * browser's own numbers are missing from what somebody selects and copies, and other programs count them anew.
 */
function numberItems(list: Token, items: readonly number[], tokens: readonly Token[], build: typeof Token): void {
  const isCounted =
    list.type === 'ordered_list_open' &&
    items.every((item) => tokens[item]!.info === tokens[items[0]!]!.info) &&
    !items.every((item) => MONTH.test(tokens[item + 2]?.content ?? ''))
  Object.assign(list, {
    tag: 'div',
    attrs: [
      ['role', 'list'],
      ['style', 'padding-left:1.5em'],
    ],
  })
  for (const [index, place] of items.entries()) {
    const item = tokens[place]!
    const mark = (isCounted && index > 0 ? String(Number(item.info) + index) : item.info) + item.markup
    Object.assign(item, { tag: 'div', attrs: [['role', 'listitem']] })
    const words = tokens[place + 1]?.type === 'paragraph_open' ? tokens[place + 2]?.children : undefined
    if (words) words.unshift(Object.assign(new build('item_mark', '', 0), { content: mark }))
    else item.content = mark
  }
}

/** The paragraphs of a story are indented like this: there "- 你听。" is said by somebody, and "* * *" ends a scene. */
const NARRATION = /^\u3000/m
interface Environment {
  isStory?: boolean
}

/** "朝南*" in a table: a note below says what its star means. */
const hasStarredWord = ({ children }: Token): boolean =>
  children?.some(({ type, content }) => type === 'text' && /[^\s*]\*+(?=$|[\s，。；、）])/.test(content)) === true

function isSingleItem(tokens: readonly Token[], list: number): boolean {
  const { level } = tokens[list]!
  const end = tokens.findIndex(
    (token, index) => index > list && token.type === 'list_item_close' && token.level === level + 1,
  )
  return tokens[end + 1]?.type === 'bullet_list_close'
}

/**
 * "+ 运费" and the "- 折扣" beside it are parts of a sum, and a lone "* 指主卧" below "朝南*" explains its star, as "** " below
 * "* " does. Points begin with other signs, but for those of a story.
 */
function findMeantMarks(tokens: readonly Token[], { isStory = false }: Environment): ReadonlySet<Token> {
  const meant = new Set<Token>()
  const open: Token[] = []
  let hasStars = false
  for (const [index, token] of tokens.entries()) {
    hasStars ||= hasStarredWord(token)
    if (token.type === 'bullet_list_open') {
      open.push(token)
      const isNote =
        token.markup === '*' &&
        ((hasStars && isSingleItem(tokens, index)) || tokens[index + 3]?.content.includes('\n** '))
      if (token.markup === '+' || isNote || isStory) meant.add(token)
    } else if (token.type === 'bullet_list_close') {
      const [list, next] = [open.pop()!, tokens[index + 1]]
      if (next?.type === 'bullet_list_open' && (list.markup === '+' || next.markup === '+')) meant.add(list).add(next)
    }
  }
  return meant
}

function numberLists(tokens: readonly Token[], env: Environment, build: typeof Token): void {
  const open: { list: Token; items: number[] }[] = []
  const meant = findMeantMarks(tokens, env)
  for (const [index, token] of tokens.entries()) {
    const list = open.at(-1)?.list
    const hasMarks = list !== undefined && (list.type === 'ordered_list_open' || meant.has(list))
    if (token.type.endsWith('_list_open')) open.push({ list: token, items: [] })
    else if (token.type === 'list_item_open') open.at(-1)!.items.push(index)
    else if (token.type === 'list_item_close' && hasMarks) token.tag = 'div'
    else if (token.type.endsWith('_list_close')) {
      const { items } = open.pop()!
      if (!hasMarks) continue
      token.tag = 'div'
      numberItems(list, items, tokens, build)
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

const ITEM = String.raw`[(（][\da-z一二三四五六七八九十]{1,3}[)）]|[①-⑳]|\d{1,3}(?:\.\d{1,3})+\s|\d{1,3}[.、)]|[一二三四五六七八九十]{1,3}、`
/** "(c) VMC-850 机床", "三十日内付款". */
const CLAUSE = new RegExp(String.raw`^\s*(?:(?:${ITEM})(?=.*\p{Script=Han})|\d*\s*[\p{Script=Han}“‘「『《【—…])`, 'u')
const BEGINS_CLAUSE = new RegExp(String.raw`^\s*(?:${ITEM})`)
/** The next clause, of which nothing but its number is written. */
const BEGUN_CLAUSE = /^\s*[(（]?[\da-z.①-⑳]{0,5}[)）]?\s*$/
/** Columns stand below each other only in the letters of code. */
const HAS_COLUMNS = /\S {2,}\S.*\n.*\S {2,}\S/
const INDENT = 4

/** Markdown takes "    (a) 首期款…" under its clause for code, whose long lines nobody could read to their end, and verses, too. */
function writeClauses(block: Token, source: readonly string[], build: typeof Token): Token[] {
  const lines = block.content.trimEnd().split('\n')
  const isText = lines.every(
    (line, at) => !line.trim() || CLAUSE.test(line) || (at > 0 && at === lines.length - 1 && BEGUN_CLAUSE.test(line)),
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
    const indent = INDENT + line.search(/\S/)
    return writeParagraph(
      lines
        .slice(at, end)
        .map((each) => each.trim())
        .join('\n'),
      place,
      build,
      [['style', `padding-left:${indent / 2}em`]],
    )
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

/** "2027. 1. 1." in Seoul, "1. 1. 2027" in Berlin: three numbers of lists within each other for markdown. */
const DATE = /^(?:\d{4}\. ?\d{1,2}\. ?\d{1,2}|\d{1,2}\. ?\d{1,2}\. ?\d{4})(?!\d)/

/** "7." over a chapter counts nothing that follows. */
export const NUMBER_ALONE = /^\s*\d{1,9}[.)]\s*$/

function keepNumbers({ block }: MarkdownIt): void {
  const readParagraph = block.ruler.getRules('').at(-1)!
  const readLine = ({ src, bMarks, tShift, eMarks }: StateBlock, line: number) =>
    src.slice(bMarks[line]! + tShift[line]!, eMarks[line])
  block.ruler.before('list', 'number', (state, start, end, silent) => {
    if (silent) return false
    const line = readLine(state, start)
    const isAlone =
      NUMBER_ALONE.test(line) &&
      start + 1 < end &&
      (state.isEmpty(start + 1) || state.sCount[start + 1]! <= state.sCount[start]!)
    return (isAlone || DATE.test(line)) && readParagraph(state, start, end, false)
  })
  // What is told behind "- 你听。" was not said.
  block.ruler.push(
    'narration',
    (state, line, _end, silent) =>
      silent && state.sCount[line]! < state.blkIndent && NARRATION.test(readLine(state, line)),
    { alt: ['paragraph'] },
  )
}

/** Verses stand where their poet put them, and markdown would move them all to the left. Elsewhere blanks only follow the marks of lists. */
function keepIndents({ core, inline }: MarkdownIt): void {
  core.ruler.after('gaps_and_clauses', 'indents', ({ src, tokens }) => {
    const lines = src.split('\n')
    for (const [index, token] of tokens.entries()) {
      if (token.type !== 'inline') continue
      const paragraph = tokens[index - 1]!
      if (paragraph.type !== 'paragraph_open' || paragraph.level > 0)
        token.content = token.content.replace(/\n[ \t]+/g, '\n')
      else if (/^\S/.test(token.content) && !paragraph.attrs)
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

/** No writer escapes a quotation mark for markdown: `msgstr "\"是\""` is a line of a program's texts. */
function keepEscapedQuotes({ inline }: MarkdownIt): void {
  inline.ruler.before('escape', 'escaped_quote', (state, silent) => {
    const sign = state.src.slice(state.pos, state.pos + 2)
    if (sign !== '\\"' && sign !== "\\'") return false
    if (!silent) state.pending += sign
    state.pos += 2
    return true
  })
}

export function useWrittenSigns(parser: MarkdownIt): void {
  const { core, renderer } = parser
  keepNumbers(parser)
  keepEscapedQuotes(parser)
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
  core.ruler.after('inline', 'written_signs', ({ tokens, env, Token: build }) => {
    drawCells(tokens, build)
    numberLists(tokens, env as Environment, build)
  })
  const drawFence = renderer.rules.fence!
  renderer.rules.fence = (tokens, index, ...rest) => {
    const block = drawFence(tokens, index, ...rest)
    return isLetter(tokens[index]!) ? block.replace('<pre>', '<pre style="white-space:pre-wrap">') : block
  }
  renderer.rules.item_mark = (tokens, index) => drawItemMark(tokens[index]!.content)
  renderer.rules.list_item_open = (tokens, index, options, _env, self) => {
    const { content } = tokens[index]!
    return self.renderToken(tokens, index, options) + (content && drawItemMark(content))
  }
}
