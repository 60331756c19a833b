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

/** Of "见[报告](https" only what will be read. */
const finishLink = (line: string) => line.replace(/!\[[^[\]]*(?:\](?:\([^()]*)?)?$/, '').replace(/\[([^[\]]*)\]\([^()]*$/, '$1')

function finishMarks(line: string): string {
  // What stands in finished code marks nothing.
  const blank = (code: string) => ' '.repeat(code.length)
  const open = /`+(?=[^`]*$)/.exec(line.replace(/(`+)[^`]+\1/g, blank))
  if (open) return line.endsWith('`') ? line.slice(0, open.index) : line + open[0]
  const words = finishLink(line)
  if ((words.replace(/(`+)[^`]+\1/g, blank).match(/\*\*/g)?.length ?? 0) % 2 === 0) return words.replace(/(?<!\*)\*$/, '')
  const strong = words.replace(/\*+$/, '').trimEnd()
  return words.endsWith('**') ? strong : `${strong}**`
}

const isTableRow = (line: string | undefined) => /^\s*\|/.test(line ?? '')

/** Its code block closed, or the beginnings of tables and lists left out and the last words marked to their end. */
export function finishText(text: string, missingFences: string): string {
  if (missingFences) return text.replace(/\n[`~]{1,2}$/, '') + missingFences
  const lines = text.split('\n')
  const last = lines.pop()!
  if (isTableRow(lines.at(-1)) && !isTableRow(lines.at(-2)) && /^[\s|:-]*$/.test(last)) return lines.slice(0, -1).join('\n')
  const isBeginning = /^\s*[-=+*_#>|!]+\s*$/.test(last) || (isTableRow(last) && !isTableRow(lines.at(-1)))
  return [...lines, ...(isBeginning ? [] : [finishMarks(last)])].join('\n')
}
