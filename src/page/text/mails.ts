/** What mails are made of, and markdown takes for something else. */
import type MarkdownIt from 'markdown-it'

const ENCLOSED_ADDRESS = /<[^\s<>@]+@[^\s<>@]+>/y

export function useMails({ inline }: MarkdownIt): void {
  // "Li Lei <lilei@a.test>" goes into the head of a mail as it is.
  inline.ruler.before('autolink', 'enclosed_address', (state, silent) => {
    ENCLOSED_ADDRESS.lastIndex = state.pos
    if (state.src[state.pos] !== '<' || !ENCLOSED_ADDRESS.test(state.src)) return false
    if (!silent) state.pending += '<'
    state.pos++
    return true
  })
}
