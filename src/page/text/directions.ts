/** Laid out from the left, an Arabic sentence with a date or a flight in it has its parts in the wrong order. */
import type MarkdownIt from 'markdown-it'
import { FROM_RIGHT, isReadFromRight } from '../look/readingDirection.ts'

export function useDirections({ core }: MarkdownIt): void {
  core.ruler.push('directions', ({ src, tokens }) => {
    if (!FROM_RIGHT.test(src)) return
    const starts = tokens.flatMap(({ level, nesting }, index) => (level === 0 && nesting >= 0 ? [index] : []))
    for (const [index, start] of starts.entries()) {
      const words = tokens.slice(start, starts[index + 1]).map(({ content }) => content)
      if (isReadFromRight(words.join(' '))) tokens[start]!.attrSet('dir', 'rtl')
    }
  })
}
