import type MarkdownIt from 'markdown-it'
import type { Environment } from './definitions.ts'
import { indentWords } from './lines.ts'

/** As long as a formula may be: what never closes is not searched to the end of the text. */
const LENGTH = '{1,4000}?'
const LINES = 200
const AMOUNT_OR_WORD = String.raw`[\w$]`

/** "$x$", but no prices: "$5 to $10", "$5/$6", "单价$5，运费$", "**USD ($)** / **HKD (HK$)**". */
export const FORMULA = [
  String.raw`\$\$[^$]${LENGTH}\$\$`,
  String.raw`\$(?![\s$])(?:\\[^\n]|(?!\*\*)[^\\$\n\x60，。；：！？、])${LENGTH}(?<!\s)\$(?!${AMOUNT_OR_WORD})`,
  String.raw`\\\((?:(?!\\[()])[^])${LENGTH}\\\)`,
  String.raw`\\\[(?:(?!\\\])[^])${LENGTH}\\\]`,
].join('|')

/** "\[1\]", "\(c\)" and "\[\[页面\]\]" are brackets, kept from being marks. */
const ESCAPED_BRACKETS = /^(?:\\[([]){1,2}(?:[\p{L}\p{N}\s.,:;'"%/，。、：；“”]|(?<![a-z])-)*\\[)\]]$/iu
const CLOSING: Partial<Record<string, string>> = { $$: '$$', '\\[': '\\]' }

/** Of one that is being written, the end is still to come. */
export const isOpenFormula = (text: string, env: Environment): boolean =>
  env.isBeingWritten === true &&
  text.includes('\n') &&
  CLOSING[text.slice(0, 2)] !== undefined &&
  !text.includes(CLOSING[text.slice(0, 2)]!, 2)

/** Formulas are no markdown: "\{x\}", "a_1*b_1" and the "\\" of a matrix stand as they were written. */
export function useFormulas({ block, inline }: MarkdownIt): void {
  const formula = new RegExp(FORMULA, 'y')
  inline.ruler.before('escape', 'formula', (state, silent) => {
    const { src, pos } = state
    if (src[pos] !== '$' && src[pos] !== '\\') return false
    formula.lastIndex = pos
    const text = formula.exec(src)?.[0] ?? (pos === 0 && isOpenFormula(src, state.env) ? src : '')
    if (!text || ESCAPED_BRACKETS.test(text)) return false
    if (!silent) {
      for (const [index, line] of text.split('\n').entries()) {
        if (index > 0) state.push('softbreak', 'br', 0)
        state.push('text_special', '', 0).content = line
      }
    }
    state.pos += text.length
    return true
  })
  // One that takes several lines: "- b" and "= c" in it begin no list and underline no heading.
  block.ruler.before(
    'fence',
    'formula',
    (state, start, end, silent) => {
      const read = (line: number) => state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line])
      const closing = CLOSING[read(start).slice(0, 2)]
      if (!closing || read(start).includes(closing, 2)) return false
      let last = start + 1
      while (last < end && last - start < LINES && !state.isEmpty(last) && !read(last).includes(closing)) last += 1
      const isClosed = last < end && read(last).includes(closing)
      if (!isClosed && !(last >= end && (state.env as Environment).isBeingWritten)) return false
      if (silent) return true
      state.line = Math.min(last + 1, end)
      const content = indentWords(state, start, state.getLines(start, state.line, state.blkIndent, false).trim())
      state.push('paragraph_open', 'p', 1).map = [start, state.line]
      Object.assign(state.push('inline', '', 0), {
        content,
        map: [start, state.line],
        children: [],
      })
      state.push('paragraph_close', 'p', -1)
      return true
    },
    { alt: ['paragraph', 'blockquote', 'list'] },
  )
}
