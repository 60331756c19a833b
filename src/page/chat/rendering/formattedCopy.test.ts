import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { renderChatMarkdown } from '../../text/markdown.ts'
import MarkdownText from '../../text/MarkdownText.vue'
import { buildFormattedCopy, buildTypedCopy } from './formattedCopy.ts'

it('is a table for Word and Excel, in which no number changes', () => {
  const cells = ['¥1,234.50', '(1,200)', '12.5%', '2026-03-05', '', '1-2', '007', '144031909110']
  const html = buildFormattedCopy(
    `**账**\n\n|${cells.join('|')}|\n|${'---|'.repeat(cells.length)}\n|${cells.join('|')}|\n\n![图](createContent/a.png)`,
  )
  const template = document.createElement('template')
  template.innerHTML = html
  for (const kind of ['th', 'td'])
    expect(
      [...template.content.querySelectorAll(kind)].map((cell) => [cell.textContent, cell.hasAttribute('style')]),
    ).toEqual(cells.map((cell, index) => [cell, index > 4]))
  expect([
    template.content.querySelector('table')!.getAttribute('border'),
    template.content.querySelector('img'),
  ]).toEqual(['1', null])
})

it('lays columns of several tables out alike, as Calc would scatter them otherwise', () => {
  const [wide, narrow] = ['|库位|品名|差异|\n|-|-|-|\n|A-03-02|大豆油|-2|', '|库位|效期|\n|-|-|\n|B-01-02|2027-01-15|']
  const template = document.createElement('template')
  const readWidths = (source: string) => {
    template.innerHTML = buildFormattedCopy(source)
    return [...template.content.querySelectorAll('th')].map((head) => Number(head.getAttribute('width')))
  }
  const [first, second, third, ...others] = readWidths(`${wide}\n\n临期：\n\n${narrow}`)
  expect(others).toEqual([first, second])
  expect(second! > first! && first! > third!).toBe(true)
  expect(readWidths(`${wide}\n\n${wide}`)).toEqual([0, 0, 0, 0, 0, 0])
})

it('reads like typed words for a customer, with addresses that can be opened', () => {
  const letter =
    '您的保单 **33021900001234567890**：\n\n1. 在[官网](https://ins.example.com/p?a=1&b=2#top)付款\n2. ~~¥199~~ ¥129'
  expect(buildTypedCopy(letter).replace(/\s+/g, ' ')).toBe(
    '您的保单 33021900001234567890： 1. 在官网 https://ins.example.com/p?a=1&b=2#top 付款 2. ~~¥199~~ ¥129',
  )
  expect(buildTypedCopy('官网www.example.com/报价可以下载')).toBe('官网www.example.com/报价可以下载')
  expect(buildTypedCopy('| | 2026 |\n|---|--:|\n| 图书<br>文具 | 30 |')).toBe('\t2026\n图书 文具\t30')
})

it('keeps the figures of selected cells, in a table that Excel and LibreOffice can read', () => {
  const cells = ['25312000000012345678', '（707.96）', '**−92.04**', '￥(800.00)', '2026-01-01 08:02:37', '3-4']
  const page = mount(MarkdownText, {
    props: { source: `|${'a|'.repeat(6)}\n|${'--:|'.repeat(6)}\n|${cells.join('|')}|` },
    attachTo: document.body,
  })
  const [first, , , , , last] = page.findAll('td').map(({ element }) => element)
  getSelection()!.setBaseAndExtent(first!.firstChild!, 0, last!.firstChild!, 3)
  const clipboardData = new DataTransfer()
  first!.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  const copied = document.createElement('template')
  copied.innerHTML = clipboardData.getData('text/html')
  expect(
    [...copied.content.querySelectorAll('table tr td')].map((cell) => [
      cell.textContent,
      cell.getAttribute('style')!.includes('mso-number-format') && cell.getAttribute('sdnum') === '1033;0;@',
    ]),
  ).toEqual([
    ['25312000000012345678', true],
    ['(707.96)', false],
    ['-92.04', false],
    ['￥(800.00)', false],
    ['2026-01-01 08:02:37', false],
    ['3-4', true],
  ])
  page.unmount()
})

it.each([
  ['(1,200.50)', '-1200.5', '1033;1033;#,##0.00'],
  ['(336.00)', '-336', '1033;1033;0.00'],
  ['（7%）', '-0.07', '1033;1033;0%'],
  ['1,250%', '12.5', '1033;1033;0%'],
  ['**5.25 %**', '0.0525', '1033;1033;0.00%'],
  ['8471.30', '8471.3', '1033;1033;0.00'],
  ['17.0', null, '1033'],
  ['8.50E-04', '0.00085', '1033;1033;0.00E+00'],
  ['8.5E-04', null, '1033'],
  ['(1.2E-05)', '-0.000012', '1033;1033;0.00E+00'],
  ['1E5', null, '1033;0;@'],
  ['+1.50', null, '1033'],
  ['12,345', null, '1033'],
  ['1.234', null, '0'],
  ['+5.3%', '0.053', '1033;1033;0.00%'],
  ['-1,200.50', '-1200.5', '1033;1033;#,##0.00'],
  ['127,532.95', '127532.95', '1033;1033;#,##0.00'],
  ['-1,200.5', null, '1033'],
  ['(¥800.00)', '-800', '2052;2052;￥#,##0.00;-￥#,##0.00'],
  ['¥1,280', '1280', '2052;2052;￥#,##0;-￥#,##0'],
  ['-$3.2', '-3.2', '1033;1033;$#,##0.00;-$#,##0.00'],
  ['€1,280.00', '1280', '1082;1082;€#,##0.00;-€#,##0.00'],
  ['13800138000', null, '1033;0;@'],
  ['2027-01-05', '46392', '4105;4105;YYYY-MM-DD'],
  ['2027/1/5 6:00', '46392.25', '1041;1041;YYYY/M/D H:MM'],
  ['2027年1月5日', '46392', '2052;2052;YYYY"年"M"月"D"日"'],
  ['05.01.2027', '46392', '1033;1031;DD.MM.YYYY'],
  ['2027-02-30', null, null],
  ['10.20.0030', null, '1033;0;@'],
])('%s goes to LibreOffice with the value %s', (figure, value, format) => {
  const template = document.createElement('template')
  template.innerHTML = buildFormattedCopy(`|项目|支出|\n|---|---|\n|（1）|${figure}|`)
  const [item, cell] = template.content.querySelectorAll('td')
  expect([cell!.getAttribute('sdval'), cell!.getAttribute('sdnum')]).toEqual([value, format])
  expect([item!.textContent, item!.getAttribute('sdnum')]).toEqual(['（1）', '1033;0;@'])
  const excel = {
    '8471.30': String.raw`0\.00`,
    '17.0': String.raw`0\.0`,
    '1E5': String.raw`\@`,
    '13800138000': String.raw`\@`,
    '10.20.0030': String.raw`\@`,
    '+1.50': String.raw`\+0\.00`,
  }[figure]
  expect(cell!.getAttribute('style')).toBe(excel ? `mso-number-format:'${excel}'` : null)
})

it('adds up hours, and leaves a scale as it is', () => {
  const template = document.createElement('template')
  template.innerHTML = buildFormattedCopy('|图|比例|工时|\n|---|---|---|\n|总店|1:50|240:00|\n|二店|1:50|8:30|')
  const cells = [...template.content.querySelectorAll('td')].map((cell) => cell.getAttribute('sdnum'))
  expect(cells.slice(1, 3)).toEqual(['1033;0;@', '1033;1033;[HH]:MM:SS'])
  expect(cells.slice(4, 6)).toEqual(['1033;0;@', '1033;1033;HH:MM'])
})

it('takes "27:30" for minutes beside lengths that have seconds', () => {
  const html = buildFormattedCopy('|段|用时|\n|---|---|\n|10|27:30|\n|半程|1:57:45|')
  const lengths = Array.from(html.matchAll(/sdval="([^"]*)"[^>]*>([\d:]+)/g), ([, days, words]) => [
    words,
    Math.round(Number(days) * 86_400),
  ])
  expect(lengths).toEqual([
    ['0:27:30', 1650],
    ['1:57:45', 7065],
  ])
})

it('shows what is struck out as pale in Calc, unless something in its cell still counts', () => {
  const html = buildFormattedCopy('|茶|糖|\n|---|---|\n|~~12~~|~~15~~ 9|')
  expect(html.match(/<s>.*?<\/s>/g)).toEqual(['<s><font color="#808080">12</font></s>', '<s>15</s>'])
})

it('takes a standard error for no loss', () => {
  const template = document.createElement('template')
  template.innerHTML = buildFormattedCopy(
    '|变量|B|误差|\n|---|---|---|\n|效能|**-0.12***|(0.05)|\n\n|组|M|SD|\n|---|---|---|\n|男|(3.42)|(0.87)|',
  )
  const cells = [...template.content.querySelectorAll('td')].map((cell) => [
    cell.textContent,
    cell.getAttribute('sdval'),
  ])
  expect(cells).toEqual([
    ['效能', null],
    ['-0.12*', null],
    ['(0.05)', null],
    ['男', null],
    ['(3.42)', '-3.42'],
    ['(0.87)', null],
  ])
})

it('keeps the steps of a test case in one cell of Excel', () => {
  const step = '1. 断网<br style="mso-data-placement:same-cell">\n2. 重连'
  expect(buildFormattedCopy('|编号|步骤|\n|---|---|\n|TC_103|1. 断网<br>2. 重连|')).toContain(step)
})

it('keeps the choices of a worksheet apart, on the screen and in Word', () => {
  const source = '1. She ____ here.\n\nA. is    B. are'
  expect(renderChatMarkdown(source)).toContain('<span style="white-space:pre-wrap">A. is    B. are</span>')
  expect(buildFormattedCopy(source)).toContain('<p>A. is&nbsp; &nbsp; B. are</p>')
})

it('is a row of Calc for each point of a numbered list', () => {
  const template = document.createElement('template')
  template.innerHTML = buildFormattedCopy('1. 付款\n   - 现金\n2. 签字')
  const rows = Array.from(template.content.querySelectorAll('li, p'), ({ textContent }) => textContent)
  expect(rows).toEqual(['现金', '2. 签字'])
})

it('keeps the levels of an outline in Word', () => {
  const template = document.createElement('template')
  template.innerHTML = buildFormattedCopy('1. 绪论\n   1. 选题背景\n   2. 研究意义\n2. 综述')
  const marks = [...template.content.querySelectorAll('.item-mark')].map((mark) => mark.textContent)
  expect(marks).toEqual(['1. ', '\u00a0\u00a0\u00a01. ', '\u00a0\u00a0\u00a02. ', '2. '])
})

it('a chapter in a block to be copied keeps its paragraphs in Word', () => {
  const line = '　　他把灯拧小了一点，屋子里便只剩下炉火的声音，雨还在下，巷子里有人在唱戏，唱到一半忽然不唱了。'
  expect(buildFormattedCopy(`\`\`\`\n${line}\n\n${line}\n\`\`\``)).toContain(`<p>${line}<br><br>${line}</p>`)
})
