/** Which parts of a markdown text are code. Nothing in them is a picture, a file or a mark. */

const FENCE = /^([\s>]*(?:(?:[-*+]|\d{1,9}[.)])\s+)*)(`{3,}|~{3,})(.*)/

/** Tells of one line after the other whether it belongs to a code block, fences included, and what would close it. */
export function createCodeReader() {
  let open: { marker: string; place: string } | undefined
  return {
    isCode(line: string): boolean {
      const [, place = '', marker = '', words = ''] = FENCE.exec(line) ?? []
      if (open) {
        if (marker.startsWith(open.marker) && !words.trim()) open = undefined
        return true
      }
      // "```a```" is code inside a line.
      if (marker && !(marker.startsWith('`') && words.includes('`'))) open = { marker, place }
      return open !== undefined
    },
    /** The line that ends the code in which the text breaks off. */
    readClosing: (): string => (open ? open.place.replace(/[^\s>]/g, ' ') + open.marker : ''),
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
