import { expect, it } from 'vitest'
import type { SheetPage } from './pdfAside.ts'
import { normalizePdfTextItems } from './documentText.ts'
import { joinOpenCells } from './pdfOpenCells.ts'

/**
 * Rows of 20 points below 700, each with a flat in the second column. Of the first one, `names` tells what is printed at which row,
 * and `edges` above which rows there is one.
 */
function drawPage(flats: string, names: Readonly<Record<number, string>>, edges: readonly number[]): SheetPage {
  const write = (str: string, x: number, row: number) => ({
    str,
    width: 10 * str.length,
    transform: [10, 0, 0, 10, x, 686 - 20 * row],
    hasEOL: true,
  })
  const rows = flats.split(' ')
  const foot = 700 - 20 * rows.length
  return {
    items: [
      ...rows.map((flat, row) => write(flat, 152, row)),
      ...Object.entries(names).map(([row, name]) => write(name, 70, Number(row))),
    ],
    rulings: {
      across: [...rows, ''].map((_, row) => ({
        height: 700 - 20 * row,
        start: edges.includes(row) ? 50 : 150,
        end: 250,
        depth: 0,
      })),
      upright: [50, 150, 200, 250].map((height) => ({ height, start: foot, end: 700, depth: 0 })),
    },
    width: 400,
    height: 800,
    writeOut: (text) => text,
  }
}

const read = (...pages: SheetPage[]) =>
  joinOpenCells(pages).map(({ items, rulings }) => normalizePdfTextItems(items, {}, {}, rulings).replaceAll('\t', ' '))

it('tells the name of a merged cell on all pages that it goes on over', () => {
  const first = drawPage('房号 101 102 103 104', { 0: '楼盘', 1.5: '云栖里' }, [0, 1, 3])
  const named = '楼盘 房号\n云栖里 101\n云栖里 102\n天悦府 103\n天悦府 104'
  // Spreadsheets print it in the middle of all its rows, and leave it open where a page ends.
  const middle = drawPage('房号 105 106 107', { 0: '楼盘', 2: '天悦府' }, [0, 1])
  const last = drawPage('房号 108 109 110', { 0: '楼盘', 2.5: '时代' }, [0, 1, 2, 4])
  const further = ['楼盘 房号\n天悦府 105\n天悦府 106\n天悦府 107', '楼盘 房号\n天悦府 108\n时代 109\n时代 110']
  expect(read(first, middle, last)).toEqual([named, ...further])
  // Half way over the end of a page, it is written on both.
  const half = drawPage('房号 101 102 103 104', { 0: '楼盘', 1.5: '云栖里', 4.5: '天悦府' }, [0, 1, 3])
  expect(read(half, drawPage('105 106 107', { [-0.5]: '天悦府', 2: '时代' }, [2, 3]))).toEqual([
    named,
    '天悦府 105\n天悦府 106\n时代 107',
  ])
  // Word processors close it on each page, and print it on the first.
  const closed = drawPage('房号 101 102 103 104', { 0: '楼盘', 1: '云栖里', 3: '天悦府' }, [0, 1, 3, 5])
  expect(read(closed, drawPage('105 106 107', { 2: '时代' }, [0, 2, 3]))).toEqual([
    named,
    '天悦府 105\n天悦府 106\n时代 107',
  ])
})

it('leaves a cell empty where nobody knows whether it goes on', () => {
  const remarks = drawPage('房号 101 102 103', { 0: '备注', 3: '已售' }, [0, 1, 2, 3, 4])
  expect(read(remarks, drawPage('104 105', {}, [0, 1, 2]))[1]).not.toContain('已售')
  const sold = drawPage('房号 101 102 103', { 0: '状态', 1: '在售', 2: '已售' }, [0, 1, 2, 4])
  const other = drawPage('104 105', {}, [0, 2])
  expect(read(sold, other)[1]).toContain('已售')
  const title = { str: '二期', width: 20, transform: [10, 0, 0, 10, 50, 710], hasEOL: true }
  expect(read(sold, { ...other, items: [title, ...other.items] })[1]).not.toContain('已售')
})
