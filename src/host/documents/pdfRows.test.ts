/*
 * Checks that addresses and account numbers cut by a narrow cell are joined without a blank, while
 * two whole addresses stay apart.
 */
import { expect, it } from 'vitest'
import { joinLinesOfCell, readRow } from './pdfRows.ts'

it.each([
  ['hujianguo1987@1', '63.com', 'hujianguo1987@163.com'],
  ['https://www.hote', 'l-sonne.de/rooms', 'https://www.hotel-sonne.de/rooms'],
  ['FR1420041010050500013M', '02606', 'FR1420041010050500013M02606'],
  ['1.li@163.com', '2.wang@163.com', '1.li@163.com 2.wang@163.com'],
])('of a full line in a narrow cell, "%s" and "%s" are read as "%s"', (first, second, whole) => {
  const lines = [first, second].map((str) => {
    const width = 5.5 * str.length
    return { words: readRow([{ str, width, transform: [11, 0, 0, 11, 0, 0] }], 0), size: 11, start: 0, end: width }
  })
  // Leaves 2 units free beside the first line, more than the 0.07 × 11 = 0.77 that marks an
  // exactly fitting column.
  expect(joinLinesOfCell(lines, lines[0]!.end, lines[0]!.end + 2)).toBe(whole)
})
