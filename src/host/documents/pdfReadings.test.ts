import { expect, it } from 'vitest'
import { cutLines, type PdfTextItem } from './pdfGaps.ts'
import { joinReadings } from './pdfReadings.ts'

/** "chūn@50^" stands over its line, and "|" ends it. */
const read = (drawn: string) => {
  const items = drawn.split(' ').flatMap((piece, at): PdfTextItem[] => {
    const [, str = '', left, over, line = 0] = /^(.+)@([\d.]+)(\^?)(?:\/(\d))?$/.exec(piece)!
    const size = over ? 5 : 10
    const transform = [size, 0, 0, size, Number(left), 700 - 20 * Number(line) + (over ? 12 : 0)]
    const width = str.length * (over && /[a-z]/.test(str) ? 2.5 : size)
    return [...(at > 0 ? [{ str: '', hasEOL: true }] : []), { str, width, transform }]
  })
  return cutLines(joinReadings(items))
    .map((line) => line.map(({ str }) => str).join(''))
    .filter(Boolean)
    .join('|')
}

it.each([
  ['请读：@20 chūn@50^ 春@50 mián@60^ 眠@60 bù@72.5^ 不觉晓。@70', '请读：春（chūn）眠（mián）不（bù）觉晓。'],
  // Its reading may be drawn behind the word.
  ['山田@50 やまだ@52.5^ さん@70 東京@50/1 とう@55^/1', '山田（やまだ）さん|東京（とう）'],
  // The English name of a dish, and what stands beside a word.
  ['soup@50^ 例汤十元起@80 menu@50^/1 12@50/1', 'soup|例汤十元起|menu|12'],
  // That of the dish above.
  ['米饭@50 Rice@50^/1 啤酒@50/1', '米饭|Rice|啤酒'],
  ['我@50 de@62.5^/1 的@60/1 shū@70^/1 书@70/1', '我|的（de）书（shū）'],
])('tells how a word is spoken behind it: %s', (drawn, told) => {
  expect(read(drawn)).toBe(told)
})
