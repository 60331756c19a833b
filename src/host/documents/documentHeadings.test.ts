import { expect, it } from 'vitest'
import { nameLines, namePages } from './documentHeadings.ts'

it('a page that begins amid a week of a plan belongs to that week, although all its days look alike', () => {
  const day = (number: number) => [`周${'一二三'[number % 3]}：热身 ${number}00m`, `主项：${number}×50m 自由泳`]
  const pages = [
    ['训练计划 第 1 页', '一、第一周训练', ...day(3), ...day(4), '二、第二周训练', ...day(6)],
    ['训练计划 第 2 页', ...day(7), ...day(8), '三、第三周训练', ...day(9)],
    ['训练计划 第 3 页', ...day(10), ...day(11), '四、第四周训练', ...day(12)],
  ]
  expect(namePages(pages).map(({ names, start }) => names[start])).toEqual([
    '一、第一周训练',
    '二、第二周训练',
    '三、第三周训练',
  ])
})

it('a question of an interview, with its time before it, is no heading of what is said later', () => {
  const lines = ['一、采访', '00:07:05 苏晴：可以引用吗？', '00:07:40 周建国：不行。', '08:00-08:30 早餐']
  expect(nameLines(lines)).toEqual(lines.map(() => '一、采访'))
})
