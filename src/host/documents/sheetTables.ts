/** Tables that stand below each other in one sheet. */
import { findHead } from '#shared/chat/passages.ts'

/** A row of a sheet, and its place there. */
export interface SheetLine {
  at: number
  line: string
}

const readRows = (lines: readonly SheetLine[]) => lines.map(({ line }) => line)
const listCells = (rows: readonly string[]) => rows.flatMap((row) => row.split('\t')).filter(Boolean)

/** Empty rows part groups of one table, too: names of columns fill their row, and few of them are cells of the table above. */
function hasOwnNames(above: readonly string[], rows: readonly string[]): boolean {
  const head = findHead(rows)
  const known = head && findHead(above)
  if (!known || rows[head.to] === above[known.to]) return false
  const names = listCells(rows.slice(head.from, head.to + 1))
  const cells = new Set(listCells(above.slice(known.to + 1)))
  const columns = rows.slice(head.from, head.to + 1).map((row) => row.split('\t'))
  const isFilled = columns[0]!.every((_, column) => columns.some((row) => row[column]))
  return isFilled && names.filter((name) => cells.has(name)).length < names.length / 2
}

/** An empty line comes before a table with names of its own: those of the first one don't hold for its rows. */
export function partTables(lines: readonly SheetLine[]): SheetLine[] {
  const blocks: SheetLine[][] = []
  for (const [index, line] of lines.entries()) {
    if (index === 0 || line.at > lines[index - 1]!.at + 1) blocks.push([])
    blocks.at(-1)!.push(line)
  }
  let table: SheetLine[] = []
  return blocks.flatMap((block) => {
    const isOther = hasOwnNames(readRows(table), readRows(block))
    table = isOther ? block : [...table, ...block]
    return isOther ? [{ at: block[0]!.at - 1, line: '' }, ...block] : block
  })
}
