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

it('a table that goes on over the page belongs to its own chapter, where nothing but headings and a header stand above it', () => {
  const rows = ['螺栓\t力矩', '支架螺栓\t107 N·m', '放气螺钉\t12 N·m']
  for (const header of ['维修手册', '某某汽车股份有限公司底盘维修手册']) {
    const pages = ['前制动器', '后制动器', '前悬架'].flatMap((chapter, at) => [
      [header, `${at + 1} ${chapter}`, `${at + 1}.1 拧紧力矩`, '', ...rows],
      [header, ...rows],
    ])
    expect(namePages(pages).map(({ names, start }) => names[start])).toEqual([
      '1 前制动器',
      '1 前制动器 › 1.1 拧紧力矩',
      '2 后制动器',
      '2 后制动器 › 2.1 拧紧力矩',
      '3 前悬架',
      '3 前悬架 › 3.1 拧紧力矩',
    ])
  }
})
