/** Signs that markdown takes for its own, and that say something to people. */
import type MarkdownIt from 'markdown-it'
import type Token from 'markdown-it/lib/token.mjs'

/** "3. 7. 11." are the numbers of clauses. Only "1. 1. 1." leaves the counting to others. */
function numberItems(items: readonly Token[]): void {
  const numbers = items.map(({ info }) => Number(info))
  const isCounted = numbers.every((number) => number === numbers[0])
  for (const [index, item] of items.entries()) {
    if (!item.info) continue
    const number = isCounted ? numbers[0]! + index : numbers[index]!
    if (!isCounted && index > 0 && number !== numbers[index - 1]! + 1) item.attrSet('value', String(number))
    const mark = (isCounted ? String(number) : item.info) + item.markup
    if (mark !== `${number}.`) item.attrSet('style', `list-style-type:'${mark} '`)
  }
}

function numberLists(tokens: readonly Token[]): void {
  const open: Token[][] = []
  for (const token of tokens) {
    if (token.type.endsWith('_list_open')) open.push([])
    else if (token.type === 'list_item_open') open.at(-1)!.push(token)
    else if (token.type.endsWith('_list_close')) numberItems(open.pop()!)
  }
}

/** The parser trims paragraphs, and a Chinese one begins with two wide blanks. */
function keepIndents(tokens: readonly Token[], source: string): void {
  let lines: string[] | undefined
  for (const [index, { type, map }] of tokens.entries()) {
    const words = tokens[index + 1]
    if (type !== 'paragraph_open' || !map || !words?.content) continue
    lines ??= source.split('\n')
    const line = lines[map[0]] ?? ''
    const indent = /[^\S \t\n]+$/.exec(line.slice(0, line.indexOf(words.content.split('\n', 1)[0]!)))
    if (indent) words.content = indent[0] + words.content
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

export function useWrittenSigns({ core }: MarkdownIt): void {
  core.ruler.after('block', 'written_signs', (state) => {
    const { tokens, src, Token: build } = state
    numberLists(tokens)
    if (/[^\S \t\n]/.test(src)) keepIndents(tokens, src)
    if (src.includes(GAP)) state.tokens = tokens.flatMap((token) => (token.markup.startsWith(GAP) && token.type === 'hr' ? writeGap(token, build) : [token]))
  })
  core.ruler.after('inline', 'table_cells', ({ tokens, Token: build }) => {
    for (const [index, { type }] of tokens.entries()) {
      const cell = type === 'td_open' || type === 'th_open' ? tokens[index + 1] : undefined
      if (!cell?.children) continue
      // There, "|" can only be written as "\|", also in code.
      for (const child of cell.children) if (child.type === 'code_inline') child.content = child.content.replaceAll('\\|', '|')
      if (BREAK.test(cell.content)) cell.children = breakCell(cell.children, build)
    }
  })
}
