import { createMarkdownStream, renderChatMarkdown } from '../src/page/text/markdown.ts'

const REPLY_LENGTH = 65_536
const STEP = 12
const SECTION = `## 门店复盘

11 月 12 家门店销售额 4,286,500 元，环比下降 3.1%。**掉单集中在滨江、下沙、城西三家**，见 https://example.com/report?month=11。

| 门店 | 销售额 | 环比 |
|---|---:|---:|
| 滨江店 | 412,680 | −18.6% |
| 下沙店 | 274,900 | −11.3% |

- 把晚高峰的接单改为自动确认
- 补齐菜单，见 \`menu.xlsx\`

\`\`\`sql
select store, count(*) as lost from orders group by store;
\`\`\`

`

/** The middle of the sorted times of each update while the last part of a long reply arrives. */
function measureUpdates(reply: string, updates: number, draw: (written: string) => unknown): number {
  const start = reply.length - updates * STEP
  draw(reply.slice(0, start))
  const times = Array.from({ length: updates }, (_, index) => {
    const written = reply.slice(0, start + (index + 1) * STEP)
    const began = performance.now()
    draw(written)
    return performance.now() - began
  }).sort((one, other) => one - other)
  return times[updates >> 1]!
}

export async function run() {
  const reply = SECTION.repeat(Math.ceil(REPLY_LENGTH / SECTION.length)).slice(0, REPLY_LENGTH)
  const whole = measureUpdates(reply, 40, (written) => renderChatMarkdown(written, { streaming: true }))
  const stream = createMarkdownStream()
  return [
    {
      name: 'a 64 KB reply grows by a few words',
      value: measureUpdates(reply, 400, (written) => stream(written)),
      unit: 'ms',
      yardstick: { name: 'drawing the whole reply again', value: whole },
      aim: 'at most 2 ms',
    },
  ]
}
