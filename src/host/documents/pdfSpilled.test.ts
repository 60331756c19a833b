/*
 * Moves pieces between the cells of one column with returnSpilled, on rows 15 high with letters of
 * 11, too low for two lines. Columns 0 and 1 fill each row in use, as a row's own base is one that
 * two cells share.
 */
import { expect, it } from 'vitest'
import { returnSpilled } from './pdfSpilled.ts'

/** Rows of 15 points, from the top of the page down, with letters of 11. */
const ROWS = [0, 15, 30, 45, 60]
const write = (top: number, column: number, ...texts: [str: string, above?: number][]) => {
  const base = 60 - 15 * top - 11
  const pieces = texts.map(([str, above = 0]) => ({ str, height: 11, transform: [11, 0, 0, 11, 0, base + above] }))
  return { left: column, right: column, top, bottom: top, lines: new Map([[top * 10 + column, pieces]]) }
}

it('a remark that is longer than its low row stays with its person, and goes to nobody below', () => {
  const cells = [
    ...[0, 1, 2, 3].flatMap((top) => [write(top, 0, [`0000${top}`]), write(top, 1, [`2027/2/1${top}`])]),
    write(1, 2, ['工伤期内不得终止，拟', 7]),
    // What stands there itself begins at the same edge.
    write(2, 2, ['不续签', 6], ['同意']),
    write(3, 2, ['同意']),
  ]
  // In row 2 the base is 19, so "不续签" stands 6 off at 25. That is 16 below the 41 of row 1, within
  // 0.95 to 1.7 letters, so it moves up.
  const read = returnSpilled(cells, ROWS, ([piece]) => piece!.transform![5]!)
  const remarks = read.filter(({ left }) => left === 2)
  expect(remarks.map(({ lines }) => [...lines.values()].flat().map(({ str }) => str))).toEqual([
    ['工伤期内不得终止，拟', '不续签'],
    ['同意'],
    ['同意'],
  ])
})

it('of a cell whose words all belong above, no blank stays', () => {
  const names = [1, 2].flatMap((top) => [write(top, 0, [`0000${top}`]), write(top, 1, [`2027/2/1${top}`])])
  const cells = [...names, write(1, 2, ['工伤期内不得终止，拟', 7]), write(2, 2, ['不续签', 6], [' '])]
  // The blank left at 19 doesn't keep the cell.
  const read = returnSpilled(cells, ROWS, ([piece]) => piece!.transform![5]!)
  expect(read.flatMap(({ left, top }) => (left === 2 ? [top] : []))).toEqual([1])
})
