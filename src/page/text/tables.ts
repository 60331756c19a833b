import { measureText } from '../look/textWidth.ts'

/** "1", "红字", "35.00", "13010000000": a column of these takes no more room than they do, and leaves it to what would be cut off. */
const SHORT_CELL = 12
/** A teacher's comment on a pupil, behind all the marks: beside many columns it would stand two signs to a line. */
const LONG_CELL = 32

function describeCell(words: string): string {
  const width = measureText(
    words
      .replace(/<[^>]*>/g, '')
      .replace(/&\w+;/g, '.')
      .trim(),
  )
  if (width > LONG_CELL) return ' class="is-long"'
  return width <= SHORT_CELL && !words.includes('<img') ? ' class="is-short"' : ''
}

/** Each table of a drawn text in a frame of this class, where it moves when it is too wide. Its cells tell how much they hold. */
export const frameTables = (html: string, frame: string): string =>
  html.replace(new RegExp(`(?<!class="${frame}">)<table\\b[^>]*>.*?</table>`, 'gs'), (table) => {
    const cells = table.replace(
      /<(t[dh])\b([^>]*>)(.*?)(?=<\/\1>)/gs,
      (_cell, tag: string, rest: string, words: string) => `<${tag}${describeCell(words)}${rest}${words}`,
    )
    return `<div class="${frame}">${cells}</div>`
  })
