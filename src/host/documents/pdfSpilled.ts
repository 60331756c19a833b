import { heightOf, type PdfTextItem } from './pdfGaps.ts'

/** One that stands in a single row, with its lines by their places on the page. */
export interface LowCell {
  left: number
  right: number
  top: number
  bottom: number
  lines: ReadonlyMap<number, readonly PdfTextItem[]>
}

/**
 * In heights of the letters. Rows below `twoLines` have room for one, the cells of a row stand `level`, be they aligned to the top or not,
 * and lines of one text are from `closest` to `furthest` apart.
 */
const SIZES = { twoLines: 1.9, level: 0.3, closest: 0.95, furthest: 1.7 }

/**
 * Where somebody made the rows as low as one line, a longer text goes over the next person's row, or begins in the one before: "…拟" and "不续签"
 * would stand beside two names. It doesn't stand at the height of that row.
 */
export function returnSpilled<Cell extends LowCell>(
  cells: readonly Cell[],
  rows: readonly number[],
  baseOf: (line: readonly PdfTextItem[]) => number,
): Cell[] {
  const own = new Map(cells.map((cell) => [cell, new Map(cell.lines)]))
  const low = cells.filter(({ top, bottom }) => top === bottom)
  const byPlace = new Map(low.map((cell) => [`${cell.top} ${cell.left} ${cell.right}`, cell]))
  const bases = new Map(
    [...Map.groupBy(low, ({ top }) => top)].map(([top, row]) => {
      const alone = row.flatMap(({ lines }) => (lines.size === 1 ? baseOf([...lines.values()][0]!) : []))
      const isShared = (base: number) => alone.filter((other) => Math.abs(other - base) < 0.5).length > 1
      return [top, alone.find(isShared)]
    }),
  )
  for (const cell of low) {
    const base = bases.get(cell.top)
    const height = rows.at(-1 - cell.top)! - rows.at(-2 - cell.top)!
    // Both may begin at the same edge, and pass for one line.
    const texts = [...cell.lines].flatMap(([place, line]) =>
      [...Map.groupBy(line, ({ transform }) => transform?.[5]).values()].map((pieces) => ({ place, pieces })),
    )
    for (const { place, pieces } of texts) {
      const size = Math.max(...cell.lines.get(place)!.map(heightOf))
      // An exponent stands higher, too.
      if (Math.max(...pieces.map(heightOf)) < SIZES.closest * size) continue
      const off = baseOf(pieces) - (base ?? baseOf(pieces))
      if (height > SIZES.twoLines * size || Math.abs(off) < SIZES.level * size) continue
      const other = byPlace.get(`${cell.top - Math.sign(off)} ${cell.left} ${cell.right}`)
      const isClose = [...(other?.lines.values() ?? [])].some((near) => {
        const gap = Math.abs(baseOf(near) - baseOf(pieces))
        return gap > SIZES.closest * size && gap < SIZES.furthest * size
      })
      if (!isClose) continue
      own.get(other!)!.set(place, pieces)
      const left = own
        .get(cell)!
        .get(place)!
        .filter((piece) => !pieces.includes(piece))
      if (left.some(({ str }) => str?.trim())) own.get(cell)!.set(place, left)
      else own.get(cell)!.delete(place)
    }
  }
  return cells.flatMap((cell) => {
    const lines = own.get(cell)!
    return lines.size > 0 ? { ...cell, lines } : []
  })
}
