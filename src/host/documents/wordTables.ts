/** Tables of a Word document as lines, with tabs between their cells. */
import { dropLinks } from '#shared/chat/documentLinks.ts'
import { belongsToEachRow, listFurtherColumns, tellFurtherDown, type Column } from '#shared/mergedCells.ts'
import { listTexts } from './wordMarks.ts'
import {
  escapeHtml,
  findElement,
  isElement,
  listNearest,
  makeParagraph,
  makeRun,
  parseXml,
  readPlain,
  readSetting,
  readWhole,
  readWritten,
  type XmlElement,
  type XmlNode,
} from './wordXml.ts'

const MOST_COLUMNS = 63

/** Tables that only hold a page together have one column. */
export const hasColumns = (table: XmlElement): boolean =>
  listNearest(table, 'w:tr').some((row) => listNearest(row, 'w:tc').length > 1)

/** Of a row that begins further right than the others, readers would shift all cells. */
export function fillRow(row: XmlElement): void {
  const width = readWhole(readSetting(row, 'w:trPr', 'w:gridBefore')) ?? 0
  if (width > 0)
    row.children.unshift(...parseXml(`<w:tc><w:tcPr><w:gridSpan w:val="${width}"/></w:tcPr><w:p/></w:tc>`).children)
}

export function writeCell(cell: XmlElement): XmlNode[] {
  const paragraphs = listNearest(cell, 'w:p').map(({ children }) =>
    children.filter((node) => !isElement(node) || node.name !== 'w:pPr'),
  )
  return paragraphs.flatMap((children, at) => (at > 0 ? [...makeRun(' '), ...children] : children))
}

/** The further lines of a table within a cell stay in its column. */
function keepColumn(words: readonly XmlNode[], place: number): void {
  for (const { node } of listTexts(words))
    node.data = node.data.replaceAll('\n', `\n${'\t'.repeat(Math.min(place, MOST_COLUMNS))}`)
}

/**
 * Within a cell, its own columns must not pass for those around it: "品名 | 数量". `signRow` gets what the cells say that are merged with
 * those above, and answers what stands before the row. Of a deleted row, that stands before the last one that is left.
 */
export function writeTable(
  table: XmlElement,
  isInRow: boolean,
  signRow: (row: XmlElement, merged: ReadonlyMap<XmlElement, string>) => string,
): XmlElement {
  const gap = isInRow ? ' | ' : '\t'
  /** What stands beside several rows, by its column, and beside those that are deleted. */
  const beside = new Map<number, string>()
  const besideDeleted = new Map<number, string>()
  const told: Column[][] = []
  const lines: { signs: string; words: XmlNode[] }[] = [{ signs: '', words: [] }]
  for (const row of listNearest(table, 'w:tr')) {
    const isDeleted = findElement(row, 'w:trPr', 'w:del') !== undefined
    const columns: Column[] = []
    const merged = new Map<XmlElement, string>()
    const words = listNearest(row, 'w:tc').flatMap((cell) => {
      const place = columns.length
      // Some programs write 0 for a cell of one column.
      const width = Math.min(readWhole(readSetting(cell, 'w:tcPr', 'w:gridSpan')) || 1, MOST_COLUMNS)
      const merge = findElement(cell, 'w:tcPr', 'w:vMerge')
      const goesOn = merge !== undefined && merge.attribs['w:val'] !== 'restart'
      const words = goesOn ? makeRun((isDeleted ? besideDeleted : beside).get(place) ?? '') : writeCell(cell)
      const text = dropLinks(readWritten(words))
      if (goesOn) merged.set(cell, readPlain(text))
      const isName = belongsToEachRow(readPlain(text))
      if (!goesOn)
        for (const known of isDeleted ? [besideDeleted] : [beside, besideDeleted])
          known.set(place, merge ? escapeHtml(tellFurtherDown(readPlain(text), place)) : '')
      const further = isName ? listFurtherColumns(told, place, place + width - 1, columns[0]) : []
      const covered = Array.from({ length: width - 1 }, (_, next) =>
        further.includes(place + next + 1) ? text : undefined,
      )
      columns.push(text, ...covered)
      if (!isInRow) keepColumn(words, place)
      return [...makeRun(place > 0 ? gap : ''), ...words, ...makeRun(covered.map((again = '') => gap + again).join(''))]
    })
    const signs = signRow(row, merged)
    if (isDeleted) lines.at(-1)!.signs += signs
    else {
      told.push(columns)
      lines.push({ signs, words })
    }
  }
  return makeParagraph(lines.flatMap(({ signs, words }, at) => [...makeRun((at > 1 ? '\n' : '') + signs), ...words]))
}
