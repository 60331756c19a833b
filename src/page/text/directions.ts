/** Laid out from the left, an Arabic sentence with a date or a flight in it has its parts in the wrong order. */
import type MarkdownIt from 'markdown-it'
import type Token from 'markdown-it/lib/token.mjs'
import { FROM_RIGHT, isReadFromRight, partFigures } from '../look/readingDirection.ts'

/** A price keeps its order among words that are read from the right, and a line without any of them as a whole. */
function keepFigures(words: Token, build: typeof Token): void {
  const write = (content: string) => Object.assign(new build('html_inline', '', 0), { content })
  const isolate = (inside: readonly Token[]) => [write('<bdi dir="ltr">'), ...inside, write('</bdi>')]
  const children = words.children ?? []
  const marks = children.findLastIndex(({ type }) => type === 'item_mark') + 1
  words.children = FROM_RIGHT.test(words.content)
    ? children.flatMap((child) => {
        const parts = child.type === 'text' ? partFigures(child.content) : []
        if (parts.length < 2) return [child]
        const texts = parts.map((content) => Object.assign(new build('text', '', 0), { content, level: child.level }))
        return texts.flatMap((text, at) => (at % 2 === 0 ? [text] : isolate([text])))
      })
    : [...children.slice(0, marks), ...isolate(children.slice(marks))]
}

export function useDirections({ core }: MarkdownIt): void {
  core.ruler.push('directions', ({ src, tokens, Token: build }) => {
    if (!FROM_RIGHT.test(src)) return
    const starts = tokens.flatMap(({ level, nesting }, index) => (level === 0 && nesting >= 0 ? [index] : []))
    for (const [index, start] of starts.entries()) {
      const block = tokens.slice(start, starts[index + 1])
      const isFromRight = isReadFromRight(block.map(({ content }) => content).join(' '))
      if (isFromRight) tokens[start]!.attrSet('dir', 'rtl')
      for (const [at, words] of block.entries()) {
        if (words.type !== 'inline') continue
        // A label in four languages has one that is read from the right.
        const isOther = !isFromRight && isReadFromRight(words.content)
        const frame = block[at - 1]?.hidden ? block[at - 2] : block[at - 1]
        if (isOther) frame?.attrSet('dir', 'rtl')
        if (isFromRight || isOther) keepFigures(words, build)
      }
    }
  })
}
