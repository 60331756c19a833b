/** The rows of copied tables. */
import { layOutCells, writeTable } from './tableRows.ts'

export const ENDS_LINE = 'br, p, div, li'
/** A cell with more of them is a part of a letter or of a lesson. */
const MOST_CELL_LINES = 5

/** Short words are spread with wide blanks, which are signs like others. */
export function readCell(cell: Element): string[] {
  const copy = cell.cloneNode(true) as Element
  for (const end of copy.querySelectorAll(ENDS_LINE)) {
    end.before('\v')
    end.after('\v')
  }
  return copy.textContent
    .split('\v')
    .map((line) => line.replace(/[^\S\u3000]+/g, ' ').replace(/^ | $/g, ''))
    .filter(Boolean)
}

/** Its lines are indented, and may stand beside their numbers. */
const CODE = 'pre, [style*="mono"][style*="white-space: pre"]'
/** Letters are laid out with tables, too: one within the other, a single row around a sender's name, or words between empty edges. */
const hasRows = (table: HTMLTableElement): boolean =>
  table.rows.length > 1 &&
  !table.closest(CODE) &&
  !table.querySelector(`table, ${CODE}`) &&
  [...table.rows].some(({ cells }) => [...cells].filter(({ textContent }) => textContent.trim()).length > 1) &&
  [...table.querySelectorAll('td, th')].every((cell) => readCell(cell).length <= MOST_CELL_LINES)

/** Sheets put a cell of several lines between quotation marks, and its row would end in it. A cell that is copied alone has no row. */
const QUOTED_CELL = /(?<=^|[\t\n])"([^"]*(?:""[^"]*)*)"(?=[\t\r\n]|$)/g
const joinCells = (text: string): string =>
  text.replace(QUOTED_CELL, (cell, words: string) => {
    const lines = words.replaceAll('""', '"').split(/\r?\n/)
    if (!text.includes('\t') && lines.length > 1) return lines.join('\n')
    return lines.length > 1 && lines.length <= MOST_CELL_LINES ? lines.join(' ') : cell
  })

const countCells = (line: string) => line.split('\t').length
const fillColumns = (lines: readonly string[], columns: number): boolean =>
  columns > 1 && lines.every((line) => !line || countCells(line) === columns)

/** A merged cell stands in the table as often as in its text, so that its indices and strokes are found in each row. */
function unmergeCells(table: HTMLTableElement, text: string): void {
  const [rows, columns] = [[...table.rows], layOutCells(table)]
  for (const [at, line] of text.split('\n').entries())
    rows[at]!.replaceChildren(
      ...line.split('\t').map((words, column) => (words ? columns[at]![column]!.cloneNode(true) : '')),
    )
}

/**
 * Browsers and LibreOffice write each paragraph of a table as a line of its own, and leave out what is empty or merged: of a shop's orders,
 * nobody could tell which cells make a row. Gives the formatted text, too, with the same cells.
 */
export function keepRows(text: string, html: string): [text: string, html: string] {
  const cells = html.match(/<t[dh]\b/gi)?.length ?? 0
  if (cells === 0) return [text, html]
  // Sheets end each row with a line end, and a merged cell with those of all that it covers. One cell alone is a word of a sentence.
  if (cells === 1) return [joinCells(text).replace(/[\t\r\n]+$/, ''), html]
  const joined = joinCells(text)
  const source = `${joined.replaceAll('\r\n', '\n')}\n`
  const all = source.split('\n')
  // Sheets write each cell, and some have very many.
  if (fillColumns(all, countCells(all[0]!))) return [joined, html]
  const { body, documentElement } = new DOMParser().parseFromString(html, 'text/html')
  // Blanks and the ends of lines differ between the two texts.
  const places = Array.from(source.matchAll(/\S/g), ({ index }) => index)
  const plain = source.replace(/\s/g, '')
  // Browsers have their names among the words, Office programs don't.
  for (const picture of body.querySelectorAll('img'))
    picture.replaceWith(plain.includes(picture.alt.replace(/\s/g, '')) ? picture.alt : '')
  let [written, told, from] = ['', 0, 0]
  for (const table of [...body.querySelectorAll('table')].filter(hasRows)) {
    // A caption stays as it is.
    const signs = Array.from(table.querySelectorAll('tr'), ({ textContent }) => textContent.replace(/\s/g, '')).join('')
    const first = plain.indexOf(signs, from)
    if (first < 0) continue
    const next = first + signs.length
    const before = source.slice(told, places[first]).trimEnd()
    const end = Math.max(places[next - 1]! + 1, source.lastIndexOf('\n', places[next]))
    const lines = source.slice(told + before.length, end).split('\n')
    if (fillColumns(lines, layOutCells(table)[0]!.length)) continue
    const rows = writeTable(table, (cell) => readCell(cell).join(' '))
    if (rows.replace(/\s/g, '') !== signs) unmergeCells(table, rows)
    written += before + (before && '\n') + rows
    told = end
    from = next
  }
  return told > 0 ? [written + source.slice(told, -1), documentElement.outerHTML] : [joined, html]
}
