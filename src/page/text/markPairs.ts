/** Finds the marks that belong together. What they may enclose tells `marks.ts`. */
import type MarkdownIt from 'markdown-it'
import type StateInline from 'markdown-it/lib/rules_inline/state_inline.mjs'
import type Token from 'markdown-it/lib/token.mjs'
import type { Environment as Definitions } from './definitions.ts'
import { ENDS_NOTHING, isMarked } from './marks.ts'

/** Equal signs in a row. Those nearest to the words are used first. */
interface Run {
  sign: string
  start: number
  end: number
  left: number
  tags: Token[]
}
interface Environment extends Definitions {
  /** These words end in the middle of a line. */
  isHalf?: boolean
}

const TAGS = new Map([
  ['*', ['em']],
  ['_', ['em']],
  ['**', ['strong']],
  ['__', ['strong']],
  ['***', ['strong', 'em']],
  ['~~', ['s']],
])
/** "__init__", "__USER_NAME__" */
const NAME = /__\w*[^\W_]__/y
/** "**0.34***" is a figure in bold letters, and its star. */
const STARRED = /(?<=(?<!\d)\*\*[-−]?\d*\.\d+\*\*)\*{1,3}(?!\*)/y
/** "**Ctrl+Shift+***" ends with a key. */
const LAST_STAR = /(?<=\b(?:Ctrl|Shift|Alt|Cmd)\+)\*(?=\*\*(?!\*))/iy
/** "罗", "欧阳", "王小", but not what stands between two hidden ones: "**村与***村", "**区某路***号" */
const NAME_BEGINS = /^(?![和与及或省市区县镇乡村路街].)\p{Script=Han}{1,3}(?<!.[和与及或])$/u
/** "**尾号****5678**", "**密码***已重置**", "**王***先生**": these stars stand amid the bold words. */
const GOES_ON = /^(?:\d{4}|(?:先生|女士|小姐)\*\*|[^*\s，。；、]+\*\*(?![*\p{L}\p{N}]))/u
/** "42*31", "(a)*b", "3 * 4" */
const IS_FACTOR = /^[\w)]|\s$/
/** Four of them end a name that is hidden, and begin nothing. */
const MOST_STARS = 4
/** Further back nobody would find the beginning. */
const MOST_OPEN = 20
/** As much of what stands around a mark tells whether it is one. */
const NEAR = 60

/** A mark ends with as many signs as it begins with: "*p<0.05，**p<0.01" explains stars. Three of them are one and two. */
const countPair = ({ left: one }: Run, { left: other }: Run): number =>
  one === other ? one : Math.min(one, other) === 1 && Math.max(one, other) === 3 ? 1 : 0

/** "**罗***和**欧阳****": behind the name stay the stars that hide the rest of it. */
const isHiddenName = (src: string, opening: Run, closing: Run): boolean =>
  closing.sign === '*' &&
  opening.sign === '*' &&
  opening.left === 2 &&
  closing.left > 2 &&
  NAME_BEGINS.test(src.slice(opening.end, closing.start)) &&
  !GOES_ON.test(src.slice(closing.end, closing.end + NEAR))

/** "fr_ _nd", "c __ __": a sign that nothing closed stands right before this one, and each is a letter that pupils fill in. */
const isGap = (src: string, { sign, start }: Run, before: Run | undefined): boolean =>
  sign === '_' && before?.sign === '_' && src.slice(before.end, start) === ' '

/** Three stars with two open ones between them are signs of the text: "***ST甲**、***ST乙**", "0.35***和0.21**与0.30***". */
const areSigns = (count: number, between: readonly Run[]): boolean =>
  count === 3 && between.some(({ sign, left }) => sign === '*' && left === 2)

function enclose({ src, Token: build }: StateInline, opening: Run, closing: Run, count: number): boolean {
  const mark = opening.sign.repeat(count)
  const before = src.slice(Math.max(0, opening.start - NEAR), opening.start)
  const words = src.slice(opening.start + opening.left, closing.end - closing.left)
  if (!isMarked(mark, before, words, src.slice(closing.end, closing.end + NEAR))) return false
  for (const tag of TAGS.get(mark)!) {
    opening.tags.unshift(new build(`${tag}_open`, tag, 1))
    closing.tags.push(new build(`${tag}_close`, tag, -1))
  }
  opening.left -= count
  closing.left -= Math.min(closing.left, count)
  return true
}

function close(state: StateInline, closing: Run, open: Run[]): void {
  const { left } = closing
  for (let index = open.length - 1; index >= 0 && closing.left > 0; index--) {
    const opening = open[index]!
    const isName = isHiddenName(state.src, opening, closing)
    const count = isName ? 2 : opening.sign === closing.sign ? countPair(opening, closing) : 0
    if (count === 0 || isGap(state.src, opening, open[index - 1]) || areSigns(count, open.slice(index + 1))) continue
    if (!enclose(state, opening, closing, count)) {
      // What is struck out holds nothing that is: "心情~~兴奋~~ 激动；~~座落~~坐落" has two of them.
      if (closing.sign === '~') break
      continue
    }
    if (isName) {
      const stars = Object.assign(new state.Token('text', '', 0), { content: '*'.repeat(closing.left) })
      closing.tags.splice(-1, 0, stars)
      closing.left = 0
    }
    open.length = opening.left > 0 ? index + 1 : index
    index = open.length
  }
  if (closing.left < left || left === MOST_STARS) return
  if (open.length === MOST_OPEN) open.shift()
  open.push(closing)
}

/** What is still being written is marked to its end: half of a mark would flicker through the words. */
function finish(state: StateInline, open: readonly Run[]): Token[] {
  let { length } = state.src
  while (length > 0 && ENDS_NOTHING.test(state.src[length - 1]!)) length--
  const end: Run = { sign: '', start: length, end: length, left: 0, tags: [] }
  const line = state.src.lastIndexOf('\n')
  for (const [index, opening] of [...open.entries()].toReversed()) {
    // "*p<0.05，**p<0.01" and "*args, **kwargs" are no marks, either. The stars of "42*31*28 cm" mark nothing.
    const isFirst = !open
      .slice(0, index)
      .some(
        ({ sign, start, end }) =>
          sign === opening.sign && !IS_FACTOR.test(state.src.slice(Math.max(0, start - 1), end + 1)),
      )
    if (opening.left === 2 && opening.sign !== '_' && isFirst && opening.start > line) enclose(state, opening, end, 2)
  }
  return end.tags
}

function writeTags(text: Token): Token[] {
  const { sign, left, tags } = text.meta as Run
  if (left === 0) return tags
  Object.assign(text, { content: sign.repeat(left), meta: null })
  return tags[0]?.nesting === -1 ? [...tags, text] : [text, ...tags]
}

function pairMarks(state: StateInline): boolean {
  const { tokens } = state
  const { isHalf } = state.env as Environment
  if (!isHalf && !tokens.some(({ meta }) => meta)) return false
  // Marks within the words of a link end there.
  const open: Run[][] = [[]]
  for (const { nesting, meta } of tokens) {
    const run = meta as Run | null
    if (nesting > 0) open.push([])
    else if (nesting < 0) open.pop()
    else if (run) close(state, run, open.at(-1)!)
  }
  const ends = isHalf ? finish(state, open[0]!) : []
  const marked = [...tokens.flatMap((token) => (token.meta ? writeTags(token) : [token])), ...ends]
  for (const [index, token] of marked.entries()) tokens[index] = token
  tokens.length = marked.length
  return true
}

export function useMarks({ core, inline }: MarkdownIt): void {
  inline.ruler.disable('strikethrough')
  inline.ruler.at('emphasis', (state, silent) => {
    const { src, env, pos, posMax } = state
    const sign = src[pos]!
    if (silent || !/[*_~]/.test(sign)) return false
    LAST_STAR.lastIndex = pos
    const [last = ''] = LAST_STAR.exec(src) ?? []
    state.pending += last
    const start = pos + last.length
    let end = start + 1
    while (end < posMax && src[end] === sign) end++
    // More of them may follow.
    const isUnfinished = (env as Environment).isHalf && end === src.length
    NAME.lastIndex = start
    if (NAME.test(src)) end = NAME.lastIndex
    STARRED.lastIndex = start + 2
    const [stars = ''] = STARRED.exec(src) ?? []
    end -= stars.length
    const signs = src.slice(start, end)
    // "138******78" and "姓名____" have gaps.
    if ((TAGS.has(signs) || signs === '****') && !isUnfinished) {
      const run: Run = { sign, start, end, left: end - start, tags: [] }
      Object.assign(state.push('text', '', 0), { content: signs, meta: run })
    } else if (!isUnfinished) state.pending += signs
    state.pending += stars
    state.pos = end + stars.length
    return true
  })
  inline.ruler2.disable(['strikethrough', 'emphasis'])
  inline.ruler2.at('balance_pairs', pairMarks)
  core.ruler.at('inline', ({ md, env, tokens }) => {
    const last = tokens.findLast(({ type }) => type === 'inline')
    for (const token of tokens) {
      if (token.type !== 'inline') continue
      Object.assign(env as Environment, { isHalf: (env as Environment).isBreakingOff && token === last })
      md.inline.parse(token.content, md, env, token.children!)
    }
  })
}
