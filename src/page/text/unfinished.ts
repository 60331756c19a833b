/** A text that is still being written, drawn as if it ended here: half of a mark would flicker through the words. */

/** The markers that close what a half-written text left open, so that its last code block does not swallow what follows. */
export function findMissingFences(source: string): string {
  const open: string[] = []
  for (const [line] of source.matchAll(/^(?:```|~~~).*$/gm)) {
    const marker = line.includes('~~~') ? '~~~' : '```'
    if (open.at(-1) === marker) open.pop()
    else open.push(marker)
  }
  return open.reverse().map((marker) => `\n${marker}`).join('')
}

function finishMarks(line: string): string {
  // What stands in finished code marks nothing.
  const words = line.replace(/(`+)[^`]+\1/g, (code) => ' '.repeat(code.length))
  const code = /`+(?=[^`]*$)/.exec(words)
  if (code) return words.endsWith('`') ? line.slice(0, code.index) : line + code[0]
  const link = /(!?)\[([^[\]]*)\]\([^()]*$|!\[[^[\]]*\]?$/.exec(words)
  if (link) return finishMarks(line.slice(0, link.index) + (link[1] === '' ? link[2] : ''))
  if ((words.match(/\*\*/g)?.length ?? 0) % 2 === 0) return line.replace(/(?<!\*)\*$/, '')
  const strong = line.replace(/\*+$/, '').trimEnd()
  return line.endsWith('**') ? strong : `${strong}**`
}

const isTableRow = (line: string | undefined) => /^\s*\|/.test(line ?? '')

/** Outside code blocks: without the beginnings of tables, lists and lines, and with its last words marked to their end. */
export function finishLastLine(text: string): string {
  const lines = text.split('\n')
  const last = lines.pop()!
  if (isTableRow(lines.at(-1)) && !isTableRow(lines.at(-2)) && /^[\s|:-]*$/.test(last)) return lines.slice(0, -1).join('\n')
  const isBeginning = /^\s*[-=+*_#>]+\s*$/.test(last) || (isTableRow(last) && !isTableRow(lines.at(-1)))
  return [...lines, ...(isBeginning ? [] : [finishMarks(last)])].join('\n')
}
