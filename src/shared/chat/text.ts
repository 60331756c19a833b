/** The one rule for line ends and blank lines: LF only, no blanks before a line end, at most one empty line, trimmed. */
export function normalizeDocumentText(text: string): string {
  return (
    text
      .replace(/\r\n?/g, '\n')
      // Without the look-behind a long run of blanks costs its length squared.
      .replace(/(?<![ \t])[ \t]+\n/g, '\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim()
  )
}

/**
 * What somebody wrote, word for word: only empty lines at both ends go, and line ends become LF. The first line keeps its
 * indentation, as code and Chinese paragraphs have one. A patch can end with lines that hold nothing but a blank.
 */
export function trimBlankLines(source: string): string {
  const text = source.includes('\r') ? source.replace(/\r\n?/g, '\n') : source
  const words = text.trimStart()
  if (words === '') return ''
  let end = text.length
  while (text[end - 1] === '\n') end -= 1
  return text.slice(text.lastIndexOf('\n', text.length - words.length) + 1, end)
}
