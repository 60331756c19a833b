/** What mails are made of, and markdown takes for something else. */
import type MarkdownIt from 'markdown-it'

/** "-- " stands over a sender's name, and "---" below a sentence parts what follows from it. */
const UNDERLINE = /^(?:={3,}|-{3,})\s*$/
const ENDS_SENTENCE = /[，。；：…,.;:]\s*$/
const ENCLOSED_ADDRESS = /<[^\s<>@]+@[^\s<>@]+>/y

export function useMails({ block, inline }: MarkdownIt): void {
  // Whoever answers between the lines of a quotation is not quoted: only lines with their own ">" belong to it.
  block.ruler.before('blockquote', 'quotation_end', (_state, _start, _end, silent) => silent, { alt: ['blockquote'] })

  // The last rule takes whatever no other one wants.
  const readHeading = block.ruler.getRules('').at(-2)!
  block.ruler.at('lheading', (state, start, end, silent) => {
    const readLine = (line: number) => state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line])
    const isTitle = start + 1 < end && UNDERLINE.test(readLine(start + 1)) && !ENDS_SENTENCE.test(readLine(start))
    return isTitle && readHeading(state, start, end, silent)
  })

  // "Li Lei <lilei@a.example>" goes into the head of a mail as it is.
  inline.ruler.before('autolink', 'enclosed_address', (state, silent) => {
    ENCLOSED_ADDRESS.lastIndex = state.pos
    if (state.src[state.pos] !== '<' || !ENCLOSED_ADDRESS.test(state.src)) return false
    if (!silent) state.pending += '<'
    state.pos++
    return true
  })
}
