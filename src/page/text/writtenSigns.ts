/** Signs that markdown takes for its own, and that say something to people. */
import type MarkdownIt from 'markdown-it'
import type Token from 'markdown-it/lib/token.mjs'
import { explainsStars } from './marks.ts'
import { escapeHtml } from './markup.ts'

/** Hangs before the words of an item, as a mark that a browser draws. */
export const drawItemMark = (mark: string): string =>
  `<span class="item-mark" style="display:inline-block;min-width:1.5em;margin-left:-1.5em;white-space:pre">${escapeHtml(mark)} </span>`

/**
 * "3. 7. 11." are the numbers of clauses, and only "1. 1. 1." leaves the counting to others. They are words of the text: a
 * browser's own numbers are missing from what somebody selects and copies, and other programs count them anew.
 */
function numberItems(list: Token, items: readonly number[], tokens: readonly Token[], build: typeof Token): void {
  const isCounted =
    list.type === 'ordered_list_open' && items.every((item) => tokens[item]!.info === tokens[items[0]!]!.info)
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

/** "+ 运费" and the "- 折扣" beside it are parts of a sum, and "* p<0.05, ** p<0.01" explains stars. Points begin with other signs. */
function findMeantMarks(tokens: readonly Token[]): ReadonlySet<Token> {
  const meant = new Set<Token>()
  const open: Token[] = []
  for (const [index, token] of tokens.entries()) {
    if (token.type === 'bullet_list_open') {
      open.push(token)
      const isStar = token.markup === '*' && explainsStars(`* ${tokens[index + 3]?.content}`)
      if (token.markup === '+' || isStar) meant.add(token)
    } else if (token.type === 'bullet_list_close') {
      const [list, next] = [open.pop()!, tokens[index + 1]]
      if (next?.type === 'bullet_list_open' && (list.markup === '+' || next.markup === '+')) meant.add(list).add(next)
    }
  }
  return meant
}

function numberLists(tokens: readonly Token[], build: typeof Token): void {
  const open: { list: Token; items: number[] }[] = []
  const meant = findMeantMarks(tokens)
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
const writeGap = ({ markup, map, level }: Token, build: typeof Token): Token[] => [
  Object.assign(new build('paragraph_open', 'p', 1), { map, level, block: true }),
  Object.assign(new build('inline', '', 0), { content: markup, map, level: level + 1, children: [] }),
  Object.assign(new build('paragraph_close', 'p', -1), { level, block: true }),
]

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

export function useWrittenSigns({ core, renderer }: MarkdownIt): void {
  core.ruler.after('block', 'gaps', (state) => {
    const { tokens, src, Token: build } = state
    if (src.includes(GAP))
      state.tokens = tokens.flatMap((token) =>
        token.type === 'hr' && token.markup.startsWith(GAP) ? writeGap(token, build) : [token],
      )
  })
  core.ruler.after('inline', 'written_signs', ({ tokens, Token: build }) => {
    drawCells(tokens, build)
    numberLists(tokens, build)
  })
  renderer.rules.item_mark = (tokens, index) => drawItemMark(tokens[index]!.content)
  renderer.rules.list_item_open = (tokens, index, options, _env, self) => {
    const { content } = tokens[index]!
    return self.renderToken(tokens, index, options) + (content && drawItemMark(content))
  }
}
