import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import FileName from './FileName.vue'

it.each([
  ['简历.pdf', ['', '简历.pdf']],
  ['HR-2026-007 黄强（招聘专员）.docx', ['HR-2026-007 黄强', '（招聘专员）.docx']],
  ['王伟-应收会计-13010000000.pdf', ['王伟-应收会计-', '13010000000.pdf']],
  ['2026年度预算表.xlsx', ['2026年度预算', '表.xlsx']],
  ['IMG_20260101_1234567.jpeg', ['IMG_2026', '0101_1234567.jpeg']],
  ['销售数据汇总表（华东区）.csv', ['销售数据汇总表', '（华东区）.csv']],
  ['关于2026年度预算编制的通知（征求意见稿）.pdf', ['关于2026年度预算编制的通知（', '征求意见稿）.pdf']],
  ['李𠮷 100%# 1&2.txt', ['李𠮷 100%# 1&', '2.txt']],
  ['Welcome Nguyễn Thị Châu.pdf', ['Welcome Nguyễn', 'Thị Châu.pdf']],
  ['Résumé 産品が.txt'.normalize('NFD'), ['', 'Résumé 産品が.txt']],
])('on a chip %s tells whose it is', (name, lines) => {
  expect(
    mount(FileName, { props: { name, folds: true } })
      .findAll('span > span')
      .map((line) => line.text()),
  ).toEqual(lines)
})

it('keeps the words of an Arabic name together', () => {
  const pieces = mount(FileName, { props: { name: 'رسالة ترحيب – الحربي.docx' } }).findAll('span > span')
  expect(pieces.map((piece) => piece.text())).toEqual(['رسالة ترحيب – الحربي', '.docx'])
})
