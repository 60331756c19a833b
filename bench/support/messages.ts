/** A conversation as people have it, of any length: questions, steps of work, and replies with tables, lists, code and pictures. */
import { normalizeGatewayMessage } from '#page/gateway/normalize.ts'

export const PARTS = [
  (n: number) =>
    `## 门店复盘 ${n}\n\n11 月 12 家门店销售额 4,286,500 元，环比下降 3.1%。**掉单集中在滨江、下沙、城西三家**，见 https://example.com/report?month=${n}。`,
  (n: number) =>
    `| 门店 | 销售额 | 环比 |\n|---|---:|---:|\n${Array.from({ length: 3 + (n % 6) }, (_, row) => `| 滨江店 ${row} | ${412 + n},680 | −18.6% |`).join('\n')}`,
  (n: number) =>
    `- 把晚高峰的接单改为自动确认\n- 补齐菜单，见 \`menu-${n}.xlsx\`\n- 下周三之前把三家门店的排班表重新核对一遍，并把结果发到群里`,
  (n: number) => `\`\`\`sql\nselect store, count(*) as lost\nfrom orders\nwhere month = ${n}\ngroup by store;\n\`\`\``,
  () =>
    '今天的任务已经完成，请检查结果并告诉我是否需要修改。The gateway returned a partial answer; retrying with the saved cursor. '.repeat(
      4,
    ),
  (n: number) => `![图 ${n}](https://pictures.example/${n}.svg)`,
]
const write = (n: number) =>
  Array.from({ length: 1 + ((n * 7) % 5) }, (_, part) =>
    PARTS[(n * 3 + part * (1 + (n % 4))) % (n % 9 === 0 ? 6 : 5)]!(n),
  ).join('\n\n')
const CONTENTS = [
  (n: number) => ({ role: 'user', content: `第 ${n} 个问题：${'请看一下这家门店的情况。'.repeat(1 + (n % 7))}` }),
  (n: number) => ({
    role: 'assistant',
    content: [
      { type: 'text', text: '我先看一下文件。' },
      { type: 'toolCall', id: `c${n}`, name: 'ls', arguments: {} },
    ],
  }),
  (n: number) => ({ role: 'toolResult', toolCallId: `c${n - 1}`, toolName: 'ls', content: 'menu.xlsx' }),
  (n: number) => ({ role: 'assistant', content: write(n) }),
]
const EPOCH = Date.now() - 1e9
export const createMessages = (from: number, count: number) =>
  Array.from({ length: count }, (_, index) => {
    const n = from + index
    const message = normalizeGatewayMessage({
      id: `m${n}`,
      timestamp: EPOCH + n * 1000,
      ...CONTENTS[n & 3]!(Math.abs(n)),
    })
    return { ...message, sessionId: 's', historySource: 'gateway' as const }
  })
