import { expect, it } from 'vitest'
import { createMarkdownStream } from '../../text/markdown.ts'
import { cutMarkdown, joinBlocks } from './longText.ts'

it('joins the blocks of a long document without losing the last ones', () => {
  expect(joinBlocks(['a', 'b', 'c', 'd', 'e'], 2)).toEqual(['ab', 'cd', 'e'])
})

it.each([
  ['一\n\n二\n三\n\n**四**\n\n## 五\n六', 4],
  ['- 一\n\n  二\n\n- 三\n\n四\n\n1. 五\n\n2. 六\n\n七\n\n3. 八', 3],
  ['| a | b |\n|---|---|\n| 1 | 2 |\n\n后\n\n> 引\n\n后\n\n    码\n\n后', 4],
  ['```md\n\n# 不是标题\n\n~~~\n\n不是段落\n\n```\n\n后', 2],
  ['~~~~\n~~~\n\n里\n\n~~~~~ \n\n后\n\n``` a`b\n\n后', 3],
  ['前\n\n```\n\n没有结束\n\n# 里', 1],
  // Whether code has ended here, or an address is defined further down, only the whole tells.
  ['- 一\n  ```\n  码\n\n后\n\n```\n\n里\n\n```', 1],
  ['见 [一][1]\n\n后\n\n[1]: https://a.example', 1],
  ['一\r\n\r\n二', 1],
  ['　　一\n\n　　二\n\n- 三', 2],
])('the parts of %j read alone as they do in the whole', (text, count) => {
  const render = (part: string) => createMarkdownStream()(part, { streaming: false })
  const parts = cutMarkdown(text, 1)
  expect([parts.length, parts.join(''), parts.flatMap(render)]).toEqual([count, text, render(text)])
})

it('parts are no shorter than they should be, except the first', () => {
  const text = Array.from({ length: 40 }, (_, line) => `第 ${line} 段`).join('\n\n')
  const [first = '', ...others] = cutMarkdown(text, 50)
  expect([first.length > 0, others.length > 3, others.every(({ length }) => length >= 50 && length < 60)]).toEqual([
    true,
    true,
    true,
  ])
})
