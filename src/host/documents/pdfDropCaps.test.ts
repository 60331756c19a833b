/*
 * Writes small pages as strings, sends them through putDropCapsBack and normalizePdfTextItems, and
 * compares the text, with line ends as blanks. The first table expects moved characters, the
 * second an unchanged order.
 */
import { expect, it } from 'vitest'
import { normalizePdfTextItems } from './documentText.ts'
import { putDropCapsBack } from './pdfDropCaps.ts'

/** "晚@50,70,30" begins at 50, stands on 70, and has letters of 30 points, else of 10. */
const read = (page: string) =>
  normalizePdfTextItems(
    putDropCapsBack(
      page.split(' ').map((piece) => {
        // Blanks part the pieces, so none may hold one itself.
        const [str = '', place = ''] = piece.split('@')
        const [x = 0, y = 0, size = 10] = place.split(',').map(Number)
        return { str, width: str.length * size, transform: [size, 0, 0, size, x, y], hasEOL: true }
      }),
    ),
  ).replaceAll('\n', ' ')

// In the first page, 晚 ends at 80, where its lines start, and the middle of the upper one is at
// (95 + 7 - 78) / 30 = 0.8 of its height, between 0.55 and 1.
it.each([
  [
    'drawn behind its paragraph',
    '渡轮@50,120,14 上九点四十分，@80,95 江上起了雾，@80,80 老周解下缆绳来，动作@50,65 晚@50,78,30 他说：@50,50',
    '渡轮 晚上九点四十分， 江上起了雾， 老周解下缆绳来，动作 他说：',
  ],
  [
    'drawn before the title, of another column, too',
    '晚@50,78,30 据@250,78,30 渡轮@50,120,14 上九点四十分，@84,95 江上起了雾，@84,80 老周解下缆绳来@50,65 说早在十九世纪@284,95 末就有了轮渡，@284,80 每天六趟。@250,65',
    '渡轮 晚上九点四十分， 江上起了雾， 老周解下缆绳来 据说早在十九世纪 末就有了轮渡， 每天六趟。',
  ],
  [
    'of a paragraph that ends beside it',
    '上九点四十分，江上@80,95 起雾了。@80,80 晚@50,78,30 “走吧。”@70,65',
    '晚上九点四十分，江上 起雾了。 “走吧。”',
  ],
  [
    'with its quotation mark',
    '“@50,78,30 侬@80,78,30 渡轮@50,120,14 要是早来二十年，@114,95 我也不走。”@114,80 他说：@70,65',
    '渡轮 “侬要是早来二十年， 我也不走。” 他说：',
  ],
])('puts the large first character of an article before its first line: %s', (_, page, text) => {
  expect(read(page)).toBe(text)
})

// Each fails differently: 15 points are below 1.8 × 10, 简介 has two letters and no text going on
// below it, and 王 ends at 78, over 15 points before 95.
it.each([
  ['the number of a section', '上九点四十分，@80,95 江上起了雾，@80,80 老周解下缆绳来，动作@50,65 01@50,78,15'],
  ['a title beside its text', '热爱写作，做过三年校对@95,95 和两年编辑。@95,80 简介@50,82,20 电话：138@50,50'],
  ['the letter of an icon', '王老师@95,95 作业已经改好了，请查收@95,80 王@54,82,24 明天见@50,50'],
])('leaves %s where it stands', (_, page) => {
  expect(read(page)).toBe(page.replace(/@\S+/g, ''))
})
