import { afterEach, expect, it, vi } from 'vitest'
import { resolveBundledResourcePath } from '../core/clientHome.ts'

/** What customers and staff read of an agent's answer, which is written in markdown. */

const load = (file: string) =>
  import(resolveBundledResourcePath(`diriduzu-plugin-seed/npm/node_modules/${file}`)) as Promise<
    Record<string, (...values: unknown[]) => unknown>
  >
afterEach(() => void vi.unstubAllGlobals())

it('Weixin, which shows every sign, gets words alone', async () => {
  const { toPlainText } = await load('@tencent-weixin/diriduzu-weixin/plainText.js')
  const answer = `## 1. 小红书
**注意：**亲，**1.4*2米**只要~~199~~ 129，[下单](https://a.example/i?sku=1.4*2&s=a_b_c)
#家居好物 货号DT_2026_01
>300包邮
> 电话138****5678，2**3=8
> 3.5 kg 加运费
> 1. 包邮

| 规格 | 售价 |
|:--|---:|
| 1.4*2米 | ¥129 |

\`\`\`sh
# 1
ls **/*.md
\`\`\`
- \`a**b**\`
MEDIA: C:\\主图\\地毯 1.png
MEDIA: https://a.example/1.png`
  expect(toPlainText!(answer)).toBe(`1. 小红书
注意：亲，1.4*2米只要~~199~~ 129，下单 https://a.example/i?sku=1.4*2&s=a_b_c
#家居好物 货号DT_2026_01
>300包邮
电话138****5678，2**3=8
> 3.5 kg 加运费
1. 包邮

规格 | 售价
1.4*2米 | ¥129

# 1
ls **/*.md
- a**b**
［文件］地毯 1.png（微信里发不了，请在电脑上的对话里查看）
https://a.example/1.png`)
})

/** The messages that the platform is given. */
async function tellStaff(text: string): Promise<Array<Record<string, string>>> {
  const { openPlatform } = await load('@diriduzu/feishu/platform.js')
  const fetch = vi.fn(async (_address: string, _request: { body: string }) =>
    Response.json({ code: 0, tenant_access_token: 't', expire: 7200 }),
  )
  vi.stubGlobal('fetch', fetch)
  const { say } = openPlatform!({ appId: 'a', appSecret: 'b' }) as { say(answer: object): Promise<void> }
  await say({ id: '1', to: 'ou_staff', text, files: [], said: 0 })
  return fetch.mock.calls
    .map(([, { body }]) => JSON.parse(body) as Record<string, string>)
    .filter(({ msg_type: kind }) => kind)
}

it.each([
  ['1.4*2米 ¥129~159，1.6*2.3米 ¥169~189', 'text', '1.4*2米 ¥129~159，1.6*2.3米 ¥169~189'],
  ['**现货**，48h发，~~199~~', 'post', '**现货**，48h发，~~199~~'],
  [
    '**现货** 1.4*2米、1.6*2米，好看~~真的~~ `2*3*4` https://a.example/?sku=1.4*2*3',
    'interactive',
    '**现货** 1.4&#42;2米、1.6&#42;2米，好看&#126;&#126;真的~~ `2*3*4` https://a.example/?sku=1.4*2*3',
  ],
])('Feishu, which draws marks, takes none of the signs of %s', async (text, type, sent) => {
  const [message] = await tellStaff(text)
  expect(message!.msg_type).toBe(type)
  expect(message!.content).toContain(JSON.stringify(sent))
})

it('Feishu draws a price list as a table, also where it goes on in the next message', async () => {
  const heads = '| 规格 | 单价 |\n|---|---|\n'
  const rows = Array.from({ length: 400 }, (_, index) => `| M8×${index + 10} 304不锈钢 | ¥0.55 |\n`)
  const messages = await tellStaff(`价目表：\n\n${heads}${rows.join('')}\n以上不含税。`)
  expect(messages.map(({ msg_type: kind }) => kind)).toEqual(['interactive', 'interactive'])
  const [first, second] = messages.map(
    ({ content }) => (JSON.parse(content!) as { body: { elements: [{ content: string }] } }).body.elements[0].content,
  )
  expect(second!.startsWith(heads)).toBe(true)
  expect(`${first}\n${second!.slice(heads.length)}`).toBe(`价目表：\n\n${heads}${rows.join('')}\n以上不含税。`)
})
