/*
 * Checks on two-row tables, with the second and third cell of the lower row merged, when
 * repeatMergedTexts fills the covered cell.
 */
import { expect, it } from 'vitest'
import { repeatMergedTexts } from './mergedCells.ts'

it('a training holds for everybody whose name is above it, and a break of a programme or a remark on a bill is told once', () => {
  const read = (rows: string[][]) => {
    repeatMergedTexts(rows, [{ s: { r: 1, c: 1 }, e: { r: 1, c: 2 } }])
    return rows[1]
  }
  expect(
    read([
      ['时间', '王丽', '李强', '备注'],
      ['10:00', '培训', '', ''],
    ]),
  ).toEqual(['10:00', '培训', '培训', ''])
  expect(
    read([
      ['时间', '内容', '地点', '主讲人'],
      ['10:30-10:45', '茶歇', '', ''],
    ]),
  ).toEqual(['10:30-10:45', '茶歇', '', ''])
  // "茶叶" is no time, and "数量" and "单价" end differently, so the text stands once.
  expect(
    read([
      ['品名', '数量', '单价', '金额'],
      ['茶叶', '见附件', '', '300'],
    ]),
  ).toEqual(['茶叶', '见附件', '', '300'])
})
