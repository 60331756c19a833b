/** A text that is still being written, drawn as if it ended here: half of a mark would flicker through the words. */
import { createCodeReader } from '#shared/chat/codeBlocks.ts'

/** What closes the code block in which a half-written text breaks off. */
export function findMissingFence(source: string): string {
  const { isCode, readClosing } = createCodeReader()
  for (const [line] of source.matchAll(/^[ \t>*+\d.)-]*(?:```|~~~).*$/gm)) isCode(line)
  const closing = readClosing()
  return closing && `\n${closing}`
}

/** Of "见[报告](https" only what will be read. */
const finishLink = (line: string) =>
  line.replace(/!\[[^[\]]*(?:\](?:\([^()]*)?)?$/, '').replace(/\[([^[\]]*)\]\([^()]*$/, '$1')

function finishMarks(line: string): string {
  // What stands in finished code marks nothing.
  const blank = (code: string) => ' '.repeat(code.length)
  const open = /`+(?=[^`]*$)/.exec(line.replace(/(`+)[^`]+\1/g, blank))
  if (open) return line.endsWith('`') ? line.slice(0, open.index) : line + open[0]
  const words = finishLink(line)
  // "a**2" is a power.
  if ((words.replace(/(`+)[^`]+\1|(?<=[a-z\d])\*\*(?=[a-z\d])/gi, blank).match(/\*\*/g)?.length ?? 0) % 2 === 0)
    return words.replace(/(?<!\*)\*$/, '')
  const strong = words.replace(/\*+$/, '').trimEnd()
  return words.endsWith('**') ? strong : `${strong}**`
}

const isTableRow = (line: string | undefined) => /^\s*\|/.test(line ?? '')

/** Its code block closed, or the beginnings of tables and lists left out and the last words marked to their end. */
export function finishText(text: string, missingFence: string): string {
  if (missingFence) return text.replace(/\n[ \t]*[`~]{1,2}$/, '') + missingFence
  const lines = text.split('\n')
  const last = lines.pop()!
  if (isTableRow(lines.at(-1)) && !isTableRow(lines.at(-2)) && /^[\s|:-]*$/.test(last))
    return lines.slice(0, -1).join('\n')
  const isBeginning = /^\s*[-=+*_#>|!]+\s*$/.test(last) || (isTableRow(last) && !isTableRow(lines.at(-1)))
  return [...lines, ...(isBeginning ? [] : [finishMarks(last)])].join('\n')
}
