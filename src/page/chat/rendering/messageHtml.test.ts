import { expect, it } from 'vitest'
import { renderChatMarkdown } from '../../text/markdown.ts'
import { createMessageHtmlRenderer, decorateRenderedMarkdown } from './messageHtml.ts'

const OPTIONS = {
  fileReferenceActions: true,
  workspacePath: '/home/me/agent',
  isThere: (path: string) => /\.(?:html|md|zip|png)$/.test(path),
}
function draw(source: string, options: object = OPTIONS) {
  const html = decorateRenderedMarkdown(renderChatMarkdown(source), options)
  expect(decorateRenderedMarkdown(html, options)).toBe(html)
  const body = document.createElement('div')
  body.innerHTML = html
  return body
}
const readButtons = (body: Element) =>
  [...body.querySelectorAll<HTMLElement>('.chat-inline-file-action')].map(
    ({ textContent, dataset }) => `${textContent} ${dataset.path}`,
  )

it.each<[string, string, string[], object?]>([
  ['a page', '见 `~/a.html`', ['点击预览 ~/a.html']],
  [
    'a page that can be published',
    '见 `~/a.html`',
    ['点击预览 ~/a.html', '发布为案例 ~/a.html'],
    { casePublishable: true },
  ],
  ['a file that nobody can preview', '`/tmp/a.zip`', ['打开目录 /tmp/a.zip']],
  ['a file with a size in its name', '`/tmp/地毯1.4*2米.zip` `/tmp/*.zip`', ['打开目录 /tmp/地毯1.4*2米.zip']],
  [
    'a picture of this machine',
    '![店铺](/tmp/店铺.png) ![](https://a.example/b.png) ![](/api/chat/media/outgoing/c/d.png)',
    ['打开目录 /tmp/店铺.png'],
  ],
  ['a line of plain text', 'createContent/a.md', ['点击预览 createContent/a.md']],
  [
    'a sentence that names two',
    '文件在 /tmp/a.md 和 createContent/b.md 里',
    ['点击预览 /tmp/a.md', '点击预览 createContent/b.md'],
  ],
  ['a path behind a word', '周报已保存在/home/me/a.md，见 `C:/b.md`', ['点击预览 /home/me/a.md', '点击预览 C:/b.md']],
  ['a list of documents', '```\n/a.md\n/b.md\n```', ['点击预览 /a.md', '点击预览 /b.md']],
  ['a block with a command', '```\ncat ~/a.md\n```', []],
  [
    'what only looks like a path',
    '`/users/:id` `/^1[3-9]\\d{9}$/g` `/* 注释 */` `见 /tmp/a.md`\n\n```\n/api\n/b.md\n```',
    [],
  ],
  ['HTML in the source', '<code>/tmp/a.zip</code>', []],
])('%s gets its buttons', (_what, source, buttons, more = {}) => {
  expect(readButtons(draw(source, { ...OPTIONS, ...more }))).toEqual(buttons)
})

it('puts the buttons of a block below it', () => {
  expect(
    draw('```\n/tmp/a.md\n```').querySelector('.chat-local-file-reference > pre + .chat-inline-file-action-row'),
  ).toBeTruthy()
})

it('turns links to files into actions, and leaves those to the web', () => {
  const [file, folder, web, address] = draw(
    '[a](/tmp/a.md) [b](/tmp/b) [c](https://example.com/c.md) [d](file:///C:/报告.md)',
  ).querySelectorAll('a')
  expect([file!.title, file!.getAttribute('href'), file!.target, file!.dataset.path]).toEqual([
    '点击预览',
    '#',
    '',
    '/tmp/a.md',
  ])
  expect([folder!.title, folder!.dataset.action]).toEqual(['打开目录', 'open-directory'])
  expect([web!.getAttribute('href'), web!.target]).toEqual(['https://example.com/c.md', '_blank'])
  expect(address!.dataset).toMatchObject({ path: 'C:/报告.md', action: 'preview-document-local' })
})

it('shows pictures of this machine where the host serves them', () => {
  const picture = draw('![K线](createContent/K 线#3.png)', {
    ...OPTIONS,
    mediaAddress: 'http://127.0.0.1:1/s/',
  }).querySelector('img')!
  expect([picture.alt, picture.src, picture.dataset.path]).toEqual([
    'K线',
    `http://127.0.0.1:1/s/K%20%E7%BA%BF%233.png?${new URLSearchParams({ path: 'createContent/K 线#3.png', workspace: '/home/me/agent' })}`,
    'createContent/K 线#3.png',
  ])
  const beside = draw('![海报](秋拍海报 Lot0123.svg)', { ...OPTIONS, mediaAddress: 'http://127.0.0.1:1/s/' })
  expect(beside.querySelector('img')!.dataset.path).toBe('秋拍海报 Lot0123.svg')
})

it('frames tables, also where files have no actions', () => {
  expect(draw('| a |\n|---|\n| `~/a.md` |', {}).innerHTML).toMatch(
    /<div class="chat-markdown-table-scroll"><table>.*<code>~\/a.md<\/code>/s,
  )
  // A comment of that length beside the marks would else stand two signs to a line.
  const cells = draw(`| 王子轩 | **评语** |\n|---|--:|\n| 0.5&1 | ${'上课认真'.repeat(5)} |`, {}).querySelectorAll(
    'th, td',
  )
  expect([...cells].map(({ className }) => className)).toEqual(['is-short', 'is-short', 'is-short', 'is-long'])
})

it('keeps the finished blocks of a reply that grows, and remembers only the finished reply', () => {
  const render = createMessageHtmlRenderer()
  const options = { ...OPTIONS, cacheIdentity: 'growing' }
  expect(render('一 `~/a.md`\n\n二', { ...options, streaming: true })).toEqual(render('一 `~/a.md`\n\n二', options))
  expect(createMessageHtmlRenderer()('一 `~/a.md`\n\n二', options)).toBe(render('一 `~/a.md`\n\n二', options))
  expect(render('一 `~/a.md`\n\n二', { ...options, workspacePath: '/other' })).not.toBe(
    render('一 `~/a.md`\n\n二', options),
  )
})
