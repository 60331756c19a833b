/** Some hundred lines each, so that a browser lays out only those in sight. */
export function cutAtLines(text: string, length = 20_000): Array<{ text: string; lines: number }> {
  const parts = []
  for (let start = 0; start < text.length;) {
    const end = text.indexOf('\n', start + length) + 1 || text.length
    const part = text.slice(start, end)
    parts.push({ text: part, lines: part.split('\n').length })
    start = end
  }
  return parts
}
