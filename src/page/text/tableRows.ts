/** Tables as text: a line for each row, with a tab between its columns. */
import { belongsToEachRow, listFurtherColumns, type Column } from '#shared/mergedCells.ts'

/** What stands in each column of each row. A merged cell stands in all that it covers. */
export function layOutCells({ rows }: HTMLTableElement): HTMLTableCellElement[][] {
  const columns = Array.from(rows, (): HTMLTableCellElement[] => [])
  for (const [at, { cells }] of [...rows].entries()) {
    let column = 0
    for (const cell of cells) {
      while (columns[at]![column]) column++
      for (const covered of columns.slice(at, at + (cell.rowSpan || rows.length)))
        for (let place = column; place < column + cell.colSpan; place++) covered[place] = cell
    }
  }
  return columns
}

/** Names each column of cells that are laid out: titles, who wrote a list, and names over several columns may stand above the first row that is full. */
export function nameColumns(rows: readonly HTMLTableCellElement[][]): HTMLElement[] {
  const sizes = rows.map((cells) => new Set(cells.filter(({ textContent }) => textContent.trim())).size)
  const full = sizes.indexOf(Math.max(...sizes))
  const heads = rows.slice(0, full + 1).filter((cells) => cells.length === 1 || cells[0] !== cells.at(-1))
  return Array.from(rows[full] ?? [], (_, column) => {
    const names = new Set(heads.map((cells) => cells[column]?.textContent.trim()))
    return Object.assign(document.createElement('th'), { textContent: [...names].join('\n') })
  })
}

/** Merged cells are told as the agent reads them in a document: "王丽" beside three students in each row, a title once. */
export function writeTable(
  table: HTMLTableElement,
  readCell: (cell: HTMLTableCellElement, isAlone: boolean) => string,
): string {
  const columns = layOutCells(table)
  const told: Column[][] = []
  return Array.from(table.rows, ({ cells: own }, at) => {
    if (own.length === 0) return ''
    const hasWords = [...own].some(({ textContent }) => textContent.trim())
    // Behind the last cell that is selected there may be a gap, and names from above behind that.
    const gap = columns[at]!.findIndex((cell) => !cell)
    const row = columns[at]!.slice(0, gap < 0 ? undefined : gap)
    const isAlone = new Set(row).size === 1
    const texts = row.map((cell, column): Column => {
      if (row[column - 1] === cell) return undefined
      const text = readCell(cell, isAlone)
      return columns[at - 1]?.[column] !== cell || (hasWords && belongsToEachRow(text)) ? text : ''
    })
    for (const [column, text] of texts.entries())
      if (text && belongsToEachRow(text))
        for (const further of listFurtherColumns(told, column, row.lastIndexOf(row[column]!), texts[0]))
          texts[further] = text
    told.push(texts)
    return texts.slice(0, texts.findLastIndex((text) => text !== undefined) + 1).join('\t')
  }).join('\n')
}
