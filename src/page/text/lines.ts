/** Where lists, quotations and headings begin and end for those who write them. */
import MarkdownIt from 'markdown-it'
import type StateBlock from 'markdown-it/lib/rules_block/state_block.mjs'

/** What stands in a line, without what it is indented by. */
const readLine = ({ src, bMarks, tShift, eMarks }: StateBlock, line: number): string =>
  src.slice(bMarks[line]! + tShift[line]!, eMarks[line])

const MONTH = '(?:Januar|Jänner|Februar|März|April|Mai|Juni|Juli|August|September|Oktober|November|Dezember)'
/** An item has words beside its mark: "7." stands over a chapter. "2027. 1. 1.", "1. 1. 2027" and "1. April" are days. */
const NO_ITEM = new RegExp(String.raw`^(?:[-*+]|\d{1,9}[.)])\s*$|^\d+[.)]\s+(?:\d+[.)]\s|${MONTH}(?!\p{L}))`, 'u')
const ITEM = /^(?:[-*+]|\d{1,9}[.)])\s+\S/
/** What is indented so far is code for markdown. */
export const INDENT = 4
/** Of a paragraph with a list in it. */
const MOST_LINES = 20
/** A title is underlined. Three dashes part what follows, and "-- " stands over a sender's name. */
const UNDERLINE = /^(?:={3,}|-{4,})\s*$/
/** ">20 μg/mL", "> 3倍" and ">=5" say more than; "> 1. 甲" and "> 2026年" are quoted. */
const COMPARISON = /^>\s?(?:=\s?)?[-+−±]?[$¥￥€£]?\.?\d/
const QUOTED_NUMBER = /^>\s?(?:\d{1,9}[.)]\s|\d{4}\s?[年./-])/
const ENDS_SENTENCE = /[，。；：…,.;:]\s*$/

/** Between the marks of a list nobody quotes: "- >ULN 3倍". Several lines are compared when each of them is. */
function isCompared(state: StateBlock, start: number, end: number): boolean {
  if (state.parentType === 'list' && /^>[^\s>]/.test(readLine(state, start))) return true
  for (let line = start; line < Math.min(end, start + MOST_LINES); line++) {
    const text = readLine(state, line)
    if (!text.startsWith('>')) return line > start
    if (!COMPARISON.test(text) || QUOTED_NUMBER.test(text)) return false
  }
  return true
}

export function useLines(parser: MarkdownIt): void {
  const { block } = parser
  const { ruler: quotations } = new MarkdownIt('zero').block
  quotations.enableOnly(['blockquote'])
  const [readQuotation] = quotations.getRules('')
  block.ruler.at(
    'blockquote',
    (state, start, end, silent) => !isCompared(state, start, end) && readQuotation!(state, start, end, silent),
    { alt: ['paragraph', 'reference', 'blockquote', 'list'] },
  )
  // The last rule takes whatever no other one wants.
  const [readHeading, readParagraph] = block.ruler.getRules('').slice(-2)
  // Whoever answers between the lines of a quotation is not quoted: only lines with their own ">" belong to it. And wide blanks
  // begin a paragraph: what is told behind "- 你听。" was not said.
  block.ruler.push(
    'outside',
    (state, line, _end, silent) =>
      silent &&
      (state.parentType === 'blockquote' ||
        (state.sCount[line]! < state.blkIndent && readLine(state, line).startsWith('\u3000'))),
    { alt: ['paragraph', 'blockquote'] },
  )
  block.ruler.before(
    'list',
    'no_item',
    (state, start, end, silent) =>
      !silent && NO_ITEM.test(readLine(state, start)) && readParagraph!(state, start, end, false),
  )
  // Agents mark code with fences. What they indent too far below a sentence is still a list, also right below it.
  const isIndentedItem = (state: StateBlock, line: number) =>
    state.sCount[line]! >= state.blkIndent + INDENT && ITEM.test(readLine(state, line))
  block.ruler.at('paragraph', (state, start, end, silent) => {
    let next = start + 1
    while (next < end && next < start + MOST_LINES && !state.isEmpty(next) && !isIndentedItem(state, next)) next++
    return readParagraph!(state, start, next < end && isIndentedItem(state, next) ? next : end, silent)
  })
  block.ruler.before('code', 'indented_list', (state, start, end, silent) => {
    const { blkIndent } = state
    if (silent || !isIndentedItem(state, start)) return false
    state.blkIndent = state.sCount[start]!
    state.md.block.tokenize(state, start, end)
    state.blkIndent = blkIndent
    return true
  })
  block.ruler.at('lheading', (state, start, end, silent) => {
    const isTitle =
      start + 1 < end && UNDERLINE.test(readLine(state, start + 1)) && !ENDS_SENTENCE.test(readLine(state, start))
    return isTitle && readHeading!(state, start, end, silent)
  })
}
