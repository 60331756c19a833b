/** Which stars, underscores and tildes mark words, and which are signs of the text. */
import type MarkdownIt from 'markdown-it'
import type Token from 'markdown-it/lib/token.mjs'

/** Equal signs in a row. Those nearest to the words are used first. */
interface Run {
  sign: string
  start: number
  count: number
  left: number
  tags: { tag: string; nesting: 1 | -1 }[]
}
/** "138****5678" and "姓名____" have gaps. */
const MOST: Record<string, number> = { '*': 3, _: 2, '~': 2 }

/** "__init__", "__USER_NAME__" */
const NAME = /__\w*[^\W_]__/y

/** As far as a name may reach. */
const NEAR = 60
/** Nobody marks words from a comma on, or up to an opening bracket. */
const BEGINS_NOTHING = /^[\s)\]},;）】」』》、，。；：！？]/
const ENDS_NOTHING = /[\s([{（【「『《、]$/

/** "a**b", "(a)**(b)", "src/**\/*.ts" */
const IS_JOINED = /^(?:[\p{Script=Latin}\p{Script=Greek}\d]{2}|\)\(|\/\/)$/u
const ENDS_WORD = /[\p{L}\p{N}%‰\\)\]}）】」』》”’]$/u
const BEGINS_WORD = /^(?:[\p{L}\p{N}%‰\\({（【「『《“‘]|\.\w)/u
/** "(*^_^*)" and "*.log" have none. */
const BEGINS_WITH_WORD = /^["'“‘「『《【（([`*_~]*[\p{L}\p{N}\p{Extended_Pictographic}]/u

/** Science writes names and values in italics, also amid Chinese: "在*Escherichia coli*中", "其*P*值". Those of a formula are factors. */
const FOREIGN_NAME = /^[A-Z](?:\. ?)?[a-z]{3,}(?: [A-Za-z.]{2,}){0,3}$/
const isForeign = (before: string, words: string, after: string): boolean =>
  !/[\w)\]]$|[=＝][^，。；\n]*$/.test(before) &&
  /^[^\w(]/.test(after) &&
  (FOREIGN_NAME.test(words) ||
    (/^[A-Za-z]$/.test(words) && /^(?:值|检验)/.test(after)) ||
    (/^[A-Za-z][\w-]*$/.test(words) && !ENDS_WORD.test(before)))

/** "好的~~马上来~~", "亲~~您好呀~~": a tone of voice, in place of a point. */
const SINGS = /(?:[亲呀啊哦呢吧啦嘛哈哇哟喔噢嗯吗嘿咯好]|[好是]的|谢谢|收到)$/
/** What was taken out of a sentence has the rest of it behind, or is an old price. */
const isSung = (before: string, words: string, after: string): boolean =>
  SINGS.test(before) ||
  SINGS.test(words) ||
  (/[\p{L}\p{N}]$/u.test(before) && /^(?:\s|$|\p{Extended_Pictographic})/u.test(after) && !/\d/.test(words))

/**
 * Marks enclose words like brackets. Two stars may stand beside a word, as Chinese has no blanks, but not within one: there
 * they are a power. One star between words multiplies them, and an underscore joins them.
 */
function areMarks(mark: string, src: string, opening: Run, closing: Run): boolean {
  const end = closing.start + closing.count
  const before = src.slice(Math.max(0, opening.start - NEAR), opening.start)
  const after = src.slice(end, end + NEAR)
  const [from, to] = [opening.start + opening.left, end - closing.left]
  const [first, last] = [src.slice(from, Math.min(to, from + NEAR)), src.slice(Math.max(from, to - NEAR), to)]
  if (from >= to || BEGINS_NOTHING.test(first) || ENDS_NOTHING.test(last)) return false
  if (mark === '~~') return !IS_JOINED.test(before.slice(-1) + first[0]!) && !isSung(before, last, after)
  if (mark.startsWith('**'))
    return !IS_JOINED.test(before.slice(-1) + first[0]!) && !IS_JOINED.test(last.slice(-1) + after.slice(0, 1))
  if (mark === '*' && to - from < NEAR && isForeign(before, first, after)) return true
  return BEGINS_WITH_WORD.test(first) && !ENDS_WORD.test(before) && !BEGINS_WORD.test(after)
}

/** A mark ends with as many signs as it begins with: "*p<0.05，**p<0.01" explains stars. Three of them are one and two. */
const countPair = ({ left: one }: Run, { left: other }: Run): number =>
  one === other ? one : Math.min(one, other) === 1 && Math.max(one, other) === 3 ? 1 : 0
const TAGS: Record<string, readonly string[]> = {
  '*': ['em'],
  _: ['em'],
  '**': ['strong'],
  __: ['strong'],
  '***': ['strong', 'em'],
  '~~': ['s'],
}

/** Further back nobody would find the beginning. */
const MOST_OPEN = 20

function close(closing: Run, open: Run[], src: string): void {
  for (let index = open.length - 1; index >= 0 && closing.left > 0; index--) {
    const opening = open[index]!
    const count = opening.sign === closing.sign ? countPair(opening, closing) : 0
    const mark = opening.sign.repeat(count)
    if (count === 0 || !areMarks(mark, src, opening, closing)) continue
    for (const tag of TAGS[mark]!) {
      opening.tags.unshift({ tag, nesting: 1 })
      closing.tags.push({ tag, nesting: -1 })
    }
    opening.left -= count
    closing.left -= count
    open.length = opening.left > 0 ? index + 1 : index
    index = open.length
  }
  if (closing.left < closing.count) return
  if (open.length === MOST_OPEN) open.shift()
  open.push(closing)
}

function writeTags(text: Token): Token[] {
  const { sign, left, tags } = text.meta as Run
  const build = text.constructor as typeof Token
  const written = tags.map(({ tag, nesting }) => new build(`${tag}_${nesting > 0 ? 'open' : 'close'}`, tag, nesting))
  Object.assign(text, { content: sign.repeat(left), meta: null })
  return left === 0 ? written : tags[0]?.nesting === -1 ? [...written, text] : [text, ...written]
}

export function useMarks({ inline }: MarkdownIt): void {
  inline.ruler.disable('strikethrough')
  inline.ruler.at('emphasis', (state, silent) => {
    const sign = state.src[state.pos]!
    const most = MOST[sign]
    if (silent || most === undefined) return false
    let end = state.pos + 1
    while (end < state.posMax && state.src[end] === sign) end++
    const count = end - state.pos
    NAME.lastIndex = state.pos
    if (NAME.test(state.src)) end = NAME.lastIndex
    if (count > most || end - state.pos > count || (sign === '~' && count === 1))
      state.pending += state.src.slice(state.pos, end)
    else {
      const run: Run = { sign, start: state.pos, count, left: count, tags: [] }
      Object.assign(state.push('text', '', 0), { content: sign.repeat(count), meta: run })
    }
    state.pos = end
    return true
  })
  inline.ruler2.disable(['strikethrough', 'emphasis'])
  inline.ruler2.at('balance_pairs', ({ src, tokens }) => {
    // Marks within the words of a link end there.
    const open: Run[][] = [[]]
    for (const { nesting, meta } of tokens) {
      if (nesting > 0) open.push([])
      else if (nesting < 0) open.pop()
      else if (meta) close(meta as Run, open.at(-1)!, src)
    }
    const marked = tokens.flatMap((token) => (token.meta ? writeTags(token) : [token]))
    for (const [index, token] of marked.entries()) tokens[index] = token
  })
}
