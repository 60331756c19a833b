/** Arabic, Hebrew and their like are read from the right. Laid out from the left, a sentence with a date or a flight in it has its parts in the wrong order. */
import type MarkdownIt from 'markdown-it'

export const FROM_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/

/** A guest's name turns no Chinese sentence round, and no list of guests. */
export function isReadFromRight(words: string): boolean {
  const letters = words.match(/\p{L}/gu) ?? []
  return (
    FROM_RIGHT.test(letters[0] ?? '') && letters.filter((letter) => FROM_RIGHT.test(letter)).length > letters.length / 2
  )
}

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
