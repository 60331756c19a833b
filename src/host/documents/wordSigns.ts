/** What the text of a Word document has no place for: which lines are headings, and which ones somebody changed. */

/** No text that people exchange holds such signs. One for each of the nine levels stands before the words of a heading. */
const FIRST_LEVEL = 0xfdd0
const LEVEL = /[\ufdd0-\ufdd8]/
/** Four figures name a change, which stands in the list of all changes. */
const FIRST_FIGURE = 0xfde0
const CHANGE = /[\ufde0-\ufdef]{4}/g
const SIGNS = /[\ufdd0-\ufdef]+/g
const SIGNS_BEFORE_BLANKS = /(?<![\ufdd0-\ufdef])(?:[\ufdd0-\ufdef]+\s+)+/g
const LAST_SIGNS = /(?<!\s)(\s+)([\ufdd0-\ufdef]+)$/

export const signLevel = (level: number): string => String.fromCharCode(FIRST_LEVEL + level)
export const signChange = (place: number): string =>
  (place % 0x10000)
    .toString(16)
    .padStart(4, '0')
    .replace(/./g, (figure) => String.fromCharCode(FIRST_FIGURE + Number.parseInt(figure, 16)))

export const dropSigns = (text: string): string => text.replace(SIGNS, '')
/** Many headings begin with the break of a page, and some paragraphs have lost all words: their signs belong to the next line that has some. */
export const placeSigns = (text: string): string =>
  text.replace(SIGNS_BEFORE_BLANKS, (found) => dropSigns(found) + found.replace(/\s+/g, '')).replace(LAST_SIGNS, '$2$1')

/** Counted from 0, the highest. */
export function readLevel(line: string): number | undefined {
  const at = line.search(LEVEL)
  return at < 0 ? undefined : line.charCodeAt(at) - FIRST_LEVEL
}
export const listChanges = (line: string): number[] =>
  (line.match(CHANGE) ?? []).map((signs) =>
    [...signs].reduce((place, sign) => place * 16 + sign.charCodeAt(0) - FIRST_FIGURE, 0),
  )
