/** The backtick itself, which else would begin code and turn all that follows inside out. */
import type MarkdownIt from 'markdown-it'

/** "按 Ctrl+` 打开终端", but not "Ctrl+`C`" */
const KEY = String.raw`(?<=(?:Ctrl|Cmd|Control|[⌃⌘]) ?\+? ?)\x60(?!\x60|[^\s\x60*，。]{1,12}\x60)`
/** "反引号（`）", but not "（`)`）" */
const SIGN = String.raw`(?:(?<=（)\x60(?=）)|(?<=\()\x60(?=\))|(?<=“)\x60(?=”))(?!.\x60)`
/** "It`s me, don`t worry" */
const APOSTROPHE = String.raw`(?<=[a-z])\x60(?=(?:s|t|m|d|re|ve|ll)[\s,.!?])`
/** "`Ctrl+``": code that ends with it. */
const ENDS_WITH_KEY = String.raw`\x60[^\x60\n]*(?:\+ ?|\\)\x60\x60(?!\x60)`
export const BACKTICK = `${KEY}|${SIGN}|${APOSTROPHE}|${ENDS_WITH_KEY}`

export function useBackticks({ inline }: MarkdownIt): void {
  const backtick = new RegExp(BACKTICK, 'iy')
  inline.ruler.before('backticks', 'backtick', (state, silent) => {
    backtick.lastIndex = state.pos
    const [text] = (state.src[state.pos] === '`' && backtick.exec(state.src)) || []
    if (!text) return false
    if (!silent && text.length > 1)
      Object.assign(state.push('code_inline', 'code', 0), { markup: '`', content: text.slice(1, -1) })
    else if (!silent) state.pending += text
    state.pos += text.length
    return true
  })
}
