/** Rows of a sheet that somebody pasted among their words, with tabs between the cells. */

/** "1.\t甲方…" */
const CLAUSE = /^\s*(?:[(（]?[\da-z一二三四五六七八九十]{1,3}[.)）、]|[^\p{L}\p{N}\s])\t[^\t]*$/iu

export const isTypedRow = (line: string): boolean => line.includes('\t') && !CLAUSE.test(line)

/** Code begins with its tabs. */
const countRows = (text: string): number =>
  text.split('\n').filter((line) => /[^\t]\t/.test(line) && isTypedRow(line)).length

/** One row is known by the others of its message. */
export const hasTypedRows = (text: string, message = text): boolean => countRows(text) > 0 && countRows(message) > 1

/** Several cells that are selected in these words, with all of the first and the last one: 104,560.7 is another amount than "104,560.75". */
export function completeCells(text: string, range: Range, words: Element): string {
  const [before, behind] = [range.cloneRange(), range.cloneRange()]
  before.collapse(true)
  before.setStart(words, 0)
  behind.collapse()
  behind.setEnd(words, words.childNodes.length)
  const selected = range.toString()
  const begun = /^[^\t\n]+\t/.test(selected)
    ? before
        .toString()
        .split(/[\t\n]/)
        .at(-1)!
    : ''
  const left = /\t[^\t\n]+$/.test(selected) ? behind.toString().split(/[\t\n]/, 1)[0]! : ''
  return begun + text + left
}
