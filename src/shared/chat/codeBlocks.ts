/** Which parts of a markdown text are code. Nothing in them is a picture, a file or a mark. */

const FENCE = /^([\s>]*(?:(?:[-*+]|\d{1,9}[.)])\s+)*)(`{3,}|~{3,4}(?!~))(.*)/

/** A README has code blocks of its own: "```markdown" goes on behind "```bash" and its "```". */
const HOLDS_BLOCKS = /^\s*(?:markdown|md|mdx)\b/i
export const mayHoldBlocks = (info: string): boolean => HOLDS_BLOCKS.test(info)

/** Tells of one line after the other whether it belongs to a code block, fences included, and what would close it. */
export function createCodeReader() {
  const open: { marker: string; place: string; words: string }[] = []
  return {
    isCode(line: string): boolean {
      const [, place = '', marker = '', words = ''] = FENCE.exec(line) ?? []
      const around = open.at(-1)
      const isEnd = around !== undefined && marker.startsWith(around.marker) && !words.trim()
      if (isEnd) open.pop()
      if (isEnd || !marker) return isEnd || open.length > 0
      // "```a```" is code inside a line, and "~~~✂~~~" none at all.
      const isFence = !words.includes(marker[0]!)
      const isInner = open.length === 1 && mayHoldBlocks(around!.words) && marker.startsWith(around!.marker)
      if (isFence && (!around || isInner)) open.push({ marker, place, words })
      return open.length > 0
    },
    /** The lines that end the code in which the text breaks off. */
    readClosing: (): string =>
      open
        .map(({ marker, place }) => place.replace(/[^\s>]/g, ' ') + marker)
        .toReversed()
        .join('\n'),
  }
}

const MAY_HOLD_BLOCKS = /```|~~~/

/** Changes a text where it is no code, neither a block nor inside a line. */
export function mapOutsideCode(
  text: string,
  change: (words: string) => string,
  changeCode = (code: string) => code,
): string {
  const changeWords = (words: string) =>
    words
      .split(/((?<!`)(`+)(?!`)[^\n]*?(?<!`)\2(?!`))/)
      .map((piece, index) => (index % 3 === 0 ? change(piece) : index % 3 === 1 ? changeCode(piece) : ''))
      .join('')
  if (!MAY_HOLD_BLOCKS.test(text)) return changeWords(text)
  const { isCode } = createCodeReader()
  const parts: { isCode: boolean; lines: string[] }[] = []
  for (const line of text.split('\n')) {
    const isBlock = isCode(line)
    if (parts.at(-1)?.isCode === isBlock) parts.at(-1)!.lines.push(line)
    else parts.push({ isCode: isBlock, lines: [line] })
  }
  return parts
    .map(({ isCode: isBlock, lines }) => (isBlock ? changeCode(lines.join('\n')) : changeWords(lines.join('\n'))))
    .join('\n')
}

export const removeCode = (text: string): string =>
  text.includes('`') || text.includes('~~~')
    ? mapOutsideCode(
        text,
        (words) => words,
        () => '',
      )
    : text
