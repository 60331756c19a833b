/** What mails and code are made of, and markdown takes for the address of a page, whose brackets go. */
import type MarkdownIt from 'markdown-it'

/** "Li Lei <lilei@a.test>" goes into the head of a mail as it is. "vector<std::string>" and "<soap:Body>" are code. */
const ENCLOSED_ADDRESS = /<(?:[^\s<>@]+@[^\s<>@]+|(?!(?:https?|ftp|file|mailto|tel):)[a-z][\w+.-]*:[^\s<>]*)>/iy

export function useMails({ inline }: MarkdownIt): void {
  inline.ruler.before('autolink', 'enclosed_address', (state, silent) => {
    ENCLOSED_ADDRESS.lastIndex = state.pos
    if (state.src[state.pos] !== '<' || !ENCLOSED_ADDRESS.test(state.src)) return false
    if (!silent) state.pending += '<'
    state.pos++
    return true
  })
}
