/** Where lists, quotations and headings begin and end for those who write them. */
import type MarkdownIt from 'markdown-it'
import type StateBlock from 'markdown-it/lib/rules_block/state_block.mjs'

/** What stands in a line, without what it is indented by. */
const readLine = ({ src, bMarks, tShift, eMarks }: StateBlock, line: number): string =>
  src.slice(bMarks[line]! + tShift[line]!, eMarks[line])

/** Lines belong to an item when they are indented, and to a quotation when they have its ">". */
export function endAtUnindented({ block }: MarkdownIt): void {
  block.ruler.push(
    'unindented',
    ({ sCount, blkIndent, parentType }, line, _end, silent) =>
      silent && (parentType === 'blockquote' || sCount[line]! < blkIndent),
    { alt: ['paragraph', 'blockquote'] },
  )
}

/** An item has words beside its mark: "7." stands over a chapter, and "2027. 1. 1." and "1. 1. 2027" are days. */
const NO_ITEM = /^(?:[-*+]|\d{1,9}[.)])(?:\s*$|(?<=\d.)\s+\d+[.)]\s)/
const ITEM = /^(?:[-*+]|\d{1,9}[.)])\s+\S/
const INDENT = 4

export function useLines(parser: MarkdownIt): void {
  const { block } = parser
  // The last rule takes whatever no other one wants.
  const [readHeading, readParagraph] = block.ruler.getRules('').slice(-2)
  endAtUnindented(parser)
  block.ruler.before(
    'list',
    'no_item',
    (state, start, end, silent) => !silent && NO_ITEM.test(readLine(state, start)) && readParagraph!(state, start, end, false),
  )
  // Agents mark code with fences. What they indent too far below a sentence is still a list.
  block.ruler.before('code', 'indented_list', (state, start, end, silent) => {
    const { blkIndent } = state
    if (silent || state.sCount[start]! < blkIndent + INDENT || !ITEM.test(readLine(state, start))) return false
    state.blkIndent = state.sCount[start]!
    state.md.block.tokenize(state, start, end)
    state.blkIndent = blkIndent
    return true
  })
  // Dashes draw a line below the words, and "-- " stands over a sender's name.
  block.ruler.at(
    'lheading',
    (state, start, end, silent) =>
      start + 1 < end && /^={3,}\s*$/.test(readLine(state, start + 1)) && readHeading!(state, start, end, silent),
  )
}
