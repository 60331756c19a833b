/** A picture is drawn from its name; any other file lies in `CLONE_FILES`. */
interface CloneCase {
  title: string
  description: string
  prompt: string
  /**
   * A key of `CLONE_FILES`, such as the HTML page that holds the report as a conversation.
   */
  conversation?: string
  /**
   * File names that go with the prompt. Those without an entry in `CLONE_FILES`, like the SVG
   * ones, are the drawn pictures.
   */
  given?: string[]
  made?: string[]
}

/**
 * Shop, sales and lost orders, sorted by lost orders because the report takes the first three rows
 * as the worst. The lost orders add up to 315, the same as the reasons CSV (198 + 74 + 43), so
 * change both together.
 */
const SHOPS = [
  ['滨江店', 412_680, 126],
  ['下沙店', 274_905, 83],
  ['城西店', 388_040, 61],
  ['湖滨店', 451_210, 18],
  ['钱江店', 366_730, 15],
  ['文三店', 342_150, 12],
] as const
/**
 * The 86% is typed in, not computed: (126 + 83 + 61) / 315 = 0.857. Change a shop's lost orders
 * and this sentence has to follow, while the table updates itself.
 */
const REPORT = `# 六家门店的一页周报

**掉单集中在三家店，占全部的 86%。** 先把晚高峰的接单改为自动确认。

| 门店 | 销售额 | 掉单 |
| --- | ---: | ---: |
${SHOPS.slice(0, 3)
  .map(([shop, sales, lost]) => `| ${shop} | ${sales} | ${lost} |`)
  .join('\n')}

1. 周一：店长打开自动接单
2. 周三：补齐主推款库存
3. 周五：对比掉单数，决定是否推广到其他门店
`

/**
 * Five sections of 1000 px make a page long enough to scroll. Padding counts into the height
 * through `border-box`, and the lightness falls from 92% to 68% so that the sections can be told
 * apart.
 */
const CAFE = ['今天的豆子来自云南保山', '早上七点，第一炉可颂', '靠窗的四张桌子', '周三晚上读书会', '怎么找到我们']
  .map(
    (line, index) =>
      `<section style="height:1000px;padding:4em;box-sizing:border-box;background:hsl(${28 + index * 9} 45% ${92 - index * 6}%)"><h2>${line}</h2></section>`,
  )
  .join('')

/**
 * The CSV texts begin with a byte order mark, by which spreadsheet programs such as Excel
 * recognise UTF-8. Cells are joined without quoting, so a shop name must not contain a comma. The
 * report goes into the HTML page unescaped and must stay free of markup characters.
 */
export const CLONE_FILES: Record<string, string> = {
  '咖啡馆.html': `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>街角咖啡馆</title><body style="margin:0;font:18px/1.7 system-ui">${CAFE}</html>`,
  '门店销售明细.csv': `\ufeff门店,销售额,掉单\n${SHOPS.map((row) => row.join(',')).join('\n')}\n`,
  '掉单原因.csv': '\ufeff原因,次数\n接单超时,198\n主推款缺货,74\n骑手不足,43\n',
  '周报.md': REPORT,
  '对话.html': `<!doctype html><meta charset="utf-8"><title>六家门店的一页周报</title><body style="max-width:40em;margin:3em auto;font:16px/1.8 system-ui"><pre style="white-space:pre-wrap;font:inherit">${REPORT}</pre>`,
}

/** What the official assistants show as a first thing to try, by their ids. */
export const CLONE_CASES: Record<string, CloneCase[]> = {
  main: [
    {
      title: '六家门店的一页周报',
      description: '把销售和掉单放进一页，先说结论，再列三件下周要做的事',
      prompt:
        '用附件里的销售明细，写一页周报发给六位店长。\n先用一句话说结论，再列出掉单最多的三家和原因。\n最后写三件下周要做的事，每件写明哪天完成。',
      conversation: '对话.html',
      given: ['门店销售明细.csv', '掉单原因.csv', '门头照片.svg'],
      made: ['周报封面.svg', '周报.md'],
    },
    {
      title: '把一周理清楚',
      description: '从零散的想法到一张可执行的周计划',
      prompt:
        '我这周要准备客户汇报、招一位设计师，还想去三次健身房。帮我排一份周计划，写成表格，并标出最容易拖延的一件事。',
    },
    {
      title: '三分钟读懂一份材料',
      description: '结论、依据和疑问各一栏',
      prompt: '读一下我附上的材料，用“结论、依据、疑问”三栏整理成一页，最后告诉我接下来该问谁什么问题。',
    },
  ],
  'official-preset-1': [
    {
      title: '一篇有画面的短文',
      description: '从一个场景写起',
      prompt: '以“凌晨四点的早餐摊”为开头，写一篇六百字的城市短文，要有具体的声音和气味。',
    },
  ],
  'official-preset-2': [
    {
      title: '竞品对比表',
      description: '带来源的三家对比',
      prompt: '对比三款主流的在线白板产品：价格、协作人数、离线能力。做成表格，每个数据都附上来源链接。',
    },
  ],
  'official-preset-3': [
    {
      title: '看懂一只基金',
      description: '费用、波动与风险',
      prompt: '用普通人能懂的话解释指数基金的费用和波动，并列出购买前要问自己的五个问题。不要给出买卖建议。',
    },
  ],
  'official-preset-4': [
    {
      title: '老客户唤回方案',
      description: '一周内能做完的三步',
      prompt: '我有一家社区烘焙店，三成老客户两个月没来了。给我一个一周内能做完、预算五百元的唤回方案。',
    },
  ],
  'official-preset-5': [
    {
      title: '一周晚餐',
      description: '三十分钟内上桌',
      prompt: '两个大人一个孩子，不吃辣。安排一周晚餐，每顿三十分钟内完成，并列出一次买齐的购物清单。',
    },
  ],
  'official-preset-6': [
    {
      title: '十页汇报大纲',
      description: '每页一句结论',
      prompt: '为“第三季度客服改进”写一份十页的汇报大纲，每页用一句结论做标题，并说明该放什么图表。',
    },
  ],
}
