/*
 * Checks when joinColumns writes the columns of one page into the rows of another, and when it
 * must leave pages alone. Pages are drawn from small text tables, with edges or without, and go
 * through joinColumns and normalizePdfTextItems, so the expectations compare one finished string
 * per page. A page whose columns were moved is expected to hold nothing but a note naming the page
 * they went to.
 */
import { describe, expect, it } from 'vitest'
import { normalizePdfTextItems } from './documentText.ts'
import { joinColumns, type SheetPage } from './pdfAside.ts'
import { NO_RULINGS } from './pdfRulings.ts'

/** A table with edges, 20 points from row to row, and figures on the right. */
function drawPage(table: string, widths: readonly number[], top = 780): SheetPage {
  const rows = table.split('\n').map((row) => row.split('|'))
  // Running sums from a left margin of 50: widths 40, 180, 60 give edges at 50, 90, 270, 330.
  // There is one more edge than columns, and the empty row added below does the same for the
  // heights.
  const columns = [0, ...widths].map((_, at) => widths.slice(0, at).reduce((sum, width) => sum + width, 50))
  const heights = [...rows, ''].map((_, at) => top - 20 * at)
  const [right, bottom] = [columns.at(-1)!, heights.at(-1)!]
  // Whole numbers end 2 points before their right edge, other text starts 2 points after its left
  // one: "30" between 270 and 330 starts at 308. In upright rulings, height holds the x position,
  // while start and end run vertically.
  return {
    items: rows.flatMap((row, at) =>
      row.map((str, column) => ({
        str,
        width: 10 * str.length,
        transform: [
          10,
          0,
          0,
          10,
          /^\d+$/.test(str) ? columns[column + 1]! - 2 - 10 * str.length : columns[column]! + 2,
          heights[at]! - 14,
        ],
        hasEOL: column === row.length - 1,
      })),
    ),
    rulings: {
      across: heights.map((height) => ({ height, start: 50, end: right, depth: 0 })),
      upright: columns.map((height) => ({ height, start: bottom, end: top, depth: 0 })),
    },
    width: 400,
    height: 800,
    writeOut: (text) => text,
  }
}

/**
 * Gives one string per page, with the note, if there is one, on its first line. Since 1 is passed,
 * the expected notes count the first page as page 1.
 */
const read = (...pages: SheetPage[]) =>
  joinColumns(pages, 1).map(({ items, rulings, note = '' }) =>
    [note, normalizePdfTextItems(items, {}, {}, rulings)].filter(Boolean).join('\n'),
  )
const noteOf = (page: number) => `（这一页印的是第 ${page} 页表格右边的列，已写在第 ${page} 页的各行里）`

const goods = drawPage('序号|名称|应收\n1|滤芯|30\n2|油封|12\n3|轴承|8', [40, 180, 60])
const more = drawPage('4|接头|5\n5|皮带|9', [40, 180, 60])

it('puts the columns that print on further pages beside their rows', () => {
  // The blank second row keeps the later ones level with goods, so 11 lands beside 油封. Rows are
  // expected without tabs for empty cells at their end, but with them in between, as in 轴承.
  const received = drawPage('实收|备注\n|\n11|破损1个\n|换货', [50, 90])
  const joined = '序号\t名称\t应收\t实收\t备注\n1\t滤芯\t30\n2\t油封\t12\t11\t破损1个\n3\t轴承\t8\t\t换货'
  expect(read(goods, received)).toEqual([joined, noteOf(1)])
  // First all pages of the left columns, or the other way round.
  const rest = drawPage('5|\n|缺货', [50, 90])
  const others = '4\t接头\t5\t5\n5\t皮带\t9\t\t缺货'
  expect(read(goods, more, received, rest)).toEqual([joined, others, noteOf(1), noteOf(2)])
  // Here the second left page is page 3 of the document, so the last note names 3 rather than 2.
  expect(read(goods, received, more, rest)).toEqual([joined, noteOf(1), others, noteOf(3)])
  // All columns may be as wide.
  const [left, right] = ['名称|应收\n滤芯|30\n油封|12', '实收|备注\n|\n9|换货'].map((table) =>
    drawPage(table, [140, 140]),
  )
  expect(read(left!, right!)).toEqual(['名称\t应收\t实收\t备注\n滤芯\t30\n油封\t12\t9\t换货', noteOf(1)])
})

it.each([
  ['goes on overleaf', drawPage('4|接头|5\n5|皮带|9\n6|阀门|2\n7|电机|1', [40, 180, 60])],
  ['has its first column again', drawPage('序号|实收\n1|30\n2|11\n3|8', [50, 90])],
  ['has other rows', drawPage('姓名|电话\n李明|138\n王芳|139', [50, 90], 770)],
  ['would have had room', drawPage('库|位\n甲|1\n乙|2\n丙|3', [15, 90])],
])('leaves a table as it is that %s', (_, page) => {
  // Each page must read exactly as it does alone, which also rules out a note.
  expect(read(goods, page)).toEqual([...read(goods), ...read(page)])
})

describe('a sheet without edges', () => {
  const drawBare = (...drawn: Parameters<typeof drawPage>) => ({ ...drawPage(...drawn), rulings: NO_RULINGS })
  const names = drawBare(
    '学号|姓名|单元1|缺课\n1|陈子涵|100|2\n2|林诺|缺考|\n3|王梓轩|97|1\n4|张怡|88|',
    [60, 60, 110, 110],
  )

  it('has all values beside their rows and under their names', () => {
    const marks = drawBare('期末|备注\n80|进步\n|\n|退步\n75|', [110, 60])
    const joined =
      '学号\t姓名\t单元1\t缺课\t期末\t备注\n1\t陈子涵\t100\t2\t80\t进步\n2\t林诺\t缺考\n3\t王梓轩\t97\t1\t\t退步\n4\t张怡\t88\t\t75'
    expect(read(names, marks)).toEqual([joined, noteOf(1)])
    // Colours behind every other row are as wide as the page.
    const colour = (page: SheetPage, end: number) => {
      // Bands at 760 to 780, 720 to 740 and 680 to 700 lie behind rows one, three and five. Their
      // edges must not pass for the edges of a table with three rows.
      const heights = [780, 740, 700].map((top) => ({ start: top - 20, end: top, depth: 20, isBare: true }))
      const across = heights.flatMap((row) =>
        [row.start, row.end].map((height) => ({ ...row, height, start: 50, end })),
      )
      return {
        ...page,
        rulings: { across, upright: heights.flatMap((row) => [50, end].map((height) => ({ ...row, height }))) },
      }
    }
    expect(read(colour(names, 390), colour(marks, 220))).toEqual([joined, noteOf(1)])
  })

  // The third pupil's baseline is 706, with neighbours at 726 and 686. At the bottom, the upper
  // line stands at 718, nearer to 726 than to its own row; at the top, the lower one at 694 is
  // nearer to 686. Taking the nearest baseline would therefore split the remark.
  it.each([
    ['bottom', [12, 0]],
    ['middle', [6, -6]],
    ['top', [0, -12]],
  ])('tells whose a remark of two lines is, where all cells stand at the %s of their rows', (_, heights) => {
    const list = drawBare('学号|姓名|电话\n1|陈子涵|139\n2|林诺|138\n3|王梓轩|137\n4|张怡|136', [60, 110, 180])
    const remarks = drawBare('备注\n\n进步\n\n退步', [120])
    // Programs draw such cells after all others: this one is in the third row.
    const lines = ['对花生和虾过敏', '午餐另备'].map((str, at) => ({
      str,
      width: 10 * str.length,
      transform: [10, 0, 0, 10, 52, 706 + heights[at]!],
      hasEOL: true,
    }))
    expect(read(list, { ...remarks, items: [...remarks.items, ...lines] })).toEqual([
      '学号\t姓名\t电话\t备注\n1\t陈子涵\t139\n2\t林诺\t138\t进步\n3\t王梓轩\t137\t对花生和虾过敏午餐另备\n4\t张怡\t136\t退步',
      noteOf(1),
    ])
  })

  it('says so where nobody can tell whose the columns on further pages are', () => {
    // Two pages of rows come before a single page of remarks. The remarks must then stay on their
    // own page, below a warning.
    const more = drawBare('5|李沐|98|3\n6|张可|缺考|缺考', [60, 60, 110, 110])
    const remarks = drawBare('备注\n进步\n\n\n退步', [120])
    const [first, next, aside] = read(names, more, remarks)
    expect([first, next]).toEqual([...read(names), '5\t李沐\t98\t3\n6\t张可\t缺考\t缺考'])
    expect(aside).toMatch(/没能接到各行后面.*请先按 url 读取原文件.*\n备注\n进步\n退步$/s)
  })

  it('has a few remarks beside their rows, even if the last rows have none', () => {
    const names = ['陈子涵', '林诺', '王梓轩', '张怡', '李沐', '张可']
    const rows = names.map((name, at) => `${at + 1}|${name}|13${at}`)
    // Seven rows here face five on the page of remarks, so the last two pupils have no counterpart
    // there.
    const list = drawBare(['学号|姓名|电话', ...rows].join('\n'), [60, 110, 180])
    const joined = ['学号|姓名|电话|备注', rows[0], `${rows[1]}|进步`, rows[2], `${rows[3]}|退步`, rows[4], rows[5]]
    const remarks = drawBare('备注\n\n进步\n\n退步', [120])
    // Their letters leave no room between the rows.
    const [left, right] = [list, remarks].map((page) => ({
      ...page,
      items: page.items.map((item) => ({ ...item, transform: item.transform!.with(0, 16).with(3, 16) })),
    }))
    expect(read(left!, right!)[0]).toBe(joined.join('\n').replaceAll('|', '\t'))
  })

  it.each([
    ['go on overleaf', '5|李沐|98|3\n6|张可|缺考|缺考', [60, 60, 110, 110]],
    ['are another table', '日期|值日\n周一|陈子涵\n周二|林诺', [30, 60]],
  ])('keeps rows on their page that %s', (_, table, widths) => {
    // No note is expected, only the page's own rows.
    const written = table.replaceAll('|', '\t')
    expect(read(names, drawBare(table, widths))).toEqual([...read(names), written])
  })
})
