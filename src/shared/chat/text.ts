/** The one rule for line ends and blank lines: LF only, no blanks before a line end, at most one empty line, trimmed. */
export function normalizeDocumentText(text: string): string {
  return text
    .replace(/\r\n?/g, '\n')
    // Without the look-behind a long run of blanks costs its length squared.
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}
