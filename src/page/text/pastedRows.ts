/** The rows of copied tables. */
import { layOutCells, writeTable } from './tableRows.ts'

/** Cells of a sheet have neither, or their places in the plain text all the same. */
const HAS_PARAGRAPHS_OR_MERGED = /<t[dh]\b[^>]*(?:rowspan|>\s*<(?:p|div|ul|ol)\b)/i
export const ENDS_LINE = 'br, p, div, li'
/** A cell with more of them is a part of a letter or of a lesson. */
const MOST_CELL_LINES = 5

/** Short words are spread with wide blanks, which are signs like others. */
const readCell = ({ textContent }: Element): string[] =>
  textContent
    .split('\v')
    .map((line) => line.replace(/[^\S\u3000]+/g, ' ').replace(/^ | $/g, ''))
    .filter(Boolean)

/** Letters are laid out with tables, too: one within the other, or a single row around a sender's name. */
const hasRows = (table: HTMLTableElement): boolean =>
  table.rows.length > 1 &&
  !table.querySelector('table') &&
  [...table.querySelectorAll('td, th')].every((cell) => readCell(cell).length <= MOST_CELL_LINES)

/** Sheets put a cell of several lines between quotation marks, and its row would end in it. A cell that is copied alone has no row. */
const QUOTED_CELL = /(?<=^|[\t\n])"([^"]*(?:""[^"]*)*)"(?=[\t\r\n]|$)/g
const joinCells = (text: string): string =>
  text.replace(QUOTED_CELL, (cell, words: string) => {
    const lines = words.replaceAll('""', '"').split(/\r?\n/)
    if (!text.includes('\t') && lines.length > 1) return lines.join('\n')
    return lines.length > 1 && lines.length <= MOST_CELL_LINES ? lines.join(' ') : cell
  })

/**
 * Browsers and LibreOffice write each paragraph of a table as a line of its own, and leave out what is empty or merged: of a shop's orders,
 * nobody could tell which cells make a row.
 */
export function keepRows(text: string, html: string): string {
  if (!HAS_PARAGRAPHS_OR_MERGED.test(html)) return /<td\b/i.test(html) ? joinCells(text) : text
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const end of body.querySelectorAll(ENDS_LINE)) {
    end.before('\v')
    end.after('\v')
  }
  const source = joinCells(text.replaceAll('\r\n', '\n'))
  // Blanks and the ends of lines differ between the two texts.
  const places = [...source.matchAll(/\S/g)].map(({ index }) => index)
  const plain = source.replace(/\s/g, '')
  let [written, told, from] = ['', 0, 0]
  for (const table of [...body.querySelectorAll('table')].filter(hasRows)) {
    const signs = table.textContent.replace(/\s/g, '')
    const first = signs ? plain.indexOf(signs, from) : -1
    const columns = layOutCells(table)[0]!.length
    if (first < 0 || columns < 2) continue
    const next = first + signs.length
    const before = source.slice(told, places[first]).trimEnd()
    const lines = source
      .slice(told + before.length, places[next])
      .trim()
      .split('\n')
    if (lines.length === table.rows.length && lines.every((line) => line.split('\t').length === columns)) continue
    written += before + (before && '\n') + writeTable(table, (cell) => readCell(cell).join(' '))
    told = Math.max(places[next - 1]! + 1, source.lastIndexOf('\n', places[next]))
    from = next
  }
  return written + source.slice(told)
}
