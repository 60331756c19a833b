/*
 * Lays out small pages as text items and edges, and compares what normalizePdfTextItems writes for
 * them. Heights grow upwards, so later rows have smaller ones.
 */
import { expect, it } from 'vitest'
import { normalizePdfTextItems } from './documentText.ts'
import type { Ruling } from './pdfRulings.ts'

const SIZE = 10
/** Each text at its place, with its letters half as wide as high, and Chinese ones as wide. */
const draw = (str: string, x: number, y: number) => [
  { str, height: SIZE, width: str.replace(/[\u2E80-\uFFFF]/g, 'xx').length * 5, transform: [SIZE, 0, 0, SIZE, x, y] },
  { str: '', hasEOL: true },
]
/**
 * A full grid: each line runs from the outermost line of the other direction to the opposite one.
 * For upright lines, `height` is the place across the page.
 */
const drawEdges = (heights: readonly number[], columns: readonly number[]) => {
  const [start, end] = [Math.min(...columns), Math.max(...columns)]
  const reach = { start: Math.min(...heights), end: Math.max(...heights), depth: 0 }
  return {
    across: heights.map((height) => ({ height, start, end, depth: 0 })),
    upright: columns.map((height) => ({ height, ...reach })),
  }
}

it('reads a table whose rows are lower than a text in them', () => {
  const names = ['陈子涵', '林诺', '王梓轩', '张怡']
  const items = [
    ...names.flatMap((name, at) => [...draw(name, 42, 590 - 14 * at), ...draw(`13${at}`, 102, 590 - 14 * at)]),
    ...draw('对花生和虾都过敏，', 142, 580.5),
    ...draw('午餐另备', 142, 568.5),
  ]
  // Rows are 14 high. The remark's lines at 580.5 and 568.5 fall into the second and third, off
  // the names' 576 and 562. Only whole texts are checked, not their row.
  const edges = drawEdges([601, 587, 573, 559, 545], [40, 100, 140, 232])
  const text = normalizePdfTextItems(items, {}, {}, edges)
  for (const word of [...names, '对花生和虾都过敏，', '午餐另备']) expect(text).toContain(word)
})

it('keeps the rows between two coloured lines of names apart', () => {
  // The empty entry leaves a gap at 544, as the index gives the height.
  const rows = ['门店|一月|二月', '滨江店|10|20', '城东店|11|21', '城西店|12|22', '', '门店|三月|四月', '滨江店|13|23']
  const items = rows.filter(Boolean).flatMap((row) => {
    const cells = row.split('|')
    return cells.flatMap((str, column) => {
      // Figures stand at the right.
      const x = 42 + 60 * column + (/^\d/.test(str) ? 45 : 0)
      return draw(str, x, 600 - 14 * rows.indexOf(row)).slice(0, column === cells.length - 1 ? 2 : 1)
    })
  })
  // The bands, 597 to 611 and 527 to 541, lie behind the names at 600 and 530. No line parts the
  // rows at 586, 572 and 558.
  const colours = [597, 527].flatMap((bottom): Ruling[] =>
    [bottom, bottom + 14].map((height) => ({ height, start: 40, end: 230, depth: 14, isBare: true })),
  )
  expect(normalizePdfTextItems(items, {}, {}, { across: colours, upright: [] }).replace(/\t+/g, '\t')).toBe(
    rows.filter(Boolean).join('\n').replaceAll('|', '\t'),
  )
})

it.each([
  ['li.wang@hot', 'el.com', 'li.wang@hotel.com'],
  ['user_name_1', 'user_code', 'user_name_1 user_code'],
])('joins an address that a narrow cell cut, and no two names: %s | %s', (first, second, written) => {
  // Both first parts have 11 letters, 55 wide in a column of 60, so their width can't tell the
  // cases apart. The lines at 590 and 578 share the row from 602 to 574.
  const items = [
    ...draw('账号', 42, 590),
    ...draw(first, 102, 590),
    ...draw(second, 102, 578),
    ...draw('x'.repeat(11), 102, 560),
  ]
  const edges = drawEdges([602, 574, 556], [40, 100, 160])
  expect(normalizePdfTextItems(items, {}, {}, edges)).toContain(`账号\t${written}`)
})
