/** A text that is still being written, drawn as if it ended here: half of a mark would flicker through the words. */
import { createCodeReader } from '#shared/chat/codeBlocks.ts'
import { BACKTICK } from './backticks.ts'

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

const FINISHED_CODE = new RegExp(`${BACKTICK}|(\`+)[^\`]+\\1`, 'gi')
function finishLine(line: string): string {
  // What stands in finished code marks nothing.
  const open = /`+(?=[^`]*$)/.exec(line.replace(FINISHED_CODE, (code) => ' '.repeat(code.length)))
  if (!open) return finishLink(line)
  return line.endsWith('`') ? line.slice(0, open.index) : line + open[0]
}

const isTableRow = (line: string | undefined) => /^\s*\|/.test(line ?? '')

/** Its code block closed, or the beginnings of tables and lists left out. */
export function finishText(text: string, missingFence: string): { source: string; isBreakingOff: boolean } {
  if (missingFence) return { source: text.replace(/\n[ \t]*[`~]{1,2}$/, '') + missingFence, isBreakingOff: false }
  const lines = text.split('\n')
  const last = lines.pop()!
  if (isTableRow(lines.at(-1)) && !isTableRow(lines.at(-2)) && /^[\s|:-]*$/.test(last))
    return { source: lines.slice(0, -1).join('\n'), isBreakingOff: false }
  const isBeginning = /^\s*[-=+*_#>|!]+\s*$/.test(last) || (isTableRow(last) && !isTableRow(lines.at(-1)))
  return {
    source: [...lines, ...(isBeginning ? [] : [finishLine(last)])].join('\n'),
    isBreakingOff: !isBeginning && last.trim() !== '',
  }
}
