/** Code blocks as agents write them. */
import type MarkdownIt from 'markdown-it'
import { createCodeReader, mayHoldBlocks } from '#shared/chat/codeBlocks.ts'
import { drawCode } from './code.ts'
import { escapeHtml } from './markup.ts'

/** "php:app/Model/Order.php", "ts title="src/a.ts"": the file that the code belongs into. */
const FILE = /(?:\b[a-z]:(?=[\\/]))?[^\s:="'{}]*[./\\][^\s"'{}]+/i
const LONGEST_INFO = 300
/** "~~~~~✂~~~~~" stands over the slip that parents give back, and "~~~~~~~~" between the parts of a post. */
const TEAR_OFF = /^~{3,}[^~]+~|^~{5}/

export function useFences({ block, options, renderer }: MarkdownIt): void {
  options.highlight = drawCode
  // Tables and indented code come before them.
  const [, , readFence] = block.ruler.getRules('')
  block.ruler.at(
    'fence',
    (state, start, end, silent) => {
      const line = state.src.slice(state.bMarks[start]! + state.tShift[start]!, state.eMarks[start])
      if (TEAR_OFF.test(line) || !readFence!(state, start, end, silent)) return false
      const token = state.tokens.at(-1)
      if (silent || !mayHoldBlocks(token!.info)) return true
      const { isCode, readClosing } = createCodeReader()
      let next = start
      do isCode(state.getLines(next, ++next, state.blkIndent, false))
      while (readClosing() && next < end && (state.isEmpty(next) || state.sCount[next]! >= state.blkIndent))
      if (next <= state.line) return true
      state.line = next
      token!.map = [start, next]
      token!.content = state.getLines(start + 1, readClosing() ? next : next - 1, state.sCount[start]!, true)
      return true
    },
    { alt: ['paragraph', 'reference', 'blockquote', 'list'] },
  )
  const drawFence = renderer.rules.fence!
  renderer.rules.code_block = drawFence
  renderer.rules.fence = (tokens, index, ...rest) => {
    const [file] = FILE.exec(tokens[index]!.info.slice(0, LONGEST_INFO)) ?? []
    return (file ? `<p><code>${escapeHtml(file)}</code></p>\n` : '') + drawFence(tokens, index, ...rest)
  }
}
