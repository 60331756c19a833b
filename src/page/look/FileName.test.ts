import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import FileName from './FileName.vue'

it.each([
  ['简历.pdf', ['', '简历.pdf']],
  ['HR-2026-007 黄强（招聘专员）.docx', ['HR-2026-007 黄强', '（招聘专员）.docx']],
  ['王伟-应收会计-13010000000.pdf', ['王伟-应收会计', '-13010000000.pdf']],
  ['李𠮷 100%# 1&2.txt', ['李', '𠮷 100%# 1&2.txt']],
  ['Résumé 産品が.txt'.normalize('NFD'), ['', 'Résumé 産品が.txt']],
])('on a chip %s tells whose it is', (name, lines) => {
  expect(
    mount(FileName, { props: { name, folds: true } })
      .findAll('span > span')
      .map((line) => line.text()),
  ).toEqual(lines)
})
