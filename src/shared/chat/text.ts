/** The one rule for line ends and blank lines: LF only, no blanks before a line end, at most one empty line, trimmed. */
export function normalizeDocumentText(text: string): string {
  return text
    .replace(/\r\n?/g, '\n')
    // Without the look-behind a long run of blanks costs its length squared.
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/**
 * What somebody wrote, word for word: only empty lines at both ends go, and line ends become LF. A patch needs its blanks,
 * and the first line its indentation, in code as in a Chinese paragraph.
 */
export function trimBlankLines(source: string): string {
  const text = source.includes('\r') ? source.replace(/\r\n?/g, '\n') : source
  const words = text.trimStart()
  if (words === '') return ''
  const end = text.indexOf('\n', text.trimEnd().length)
  return text.slice(text.lastIndexOf('\n', text.length - words.length) + 1, end < 0 ? undefined : end)
}
