import { beforeEach, expect, it, vi } from 'vitest'
import { createRichTextExcerpt, extractPlainTextFromRichText, normalizeRichTextHtml } from './richText.ts'

beforeEach(() => vi.stubGlobal('launcher', { buildValues: { apiBaseUrl: 'http://api.example' } }))

it.each([
  ['plain text', '1 < 2\r\n二\n\n三', '<p>1 &lt; 2<br>二</p><p>三</p>'],
  ['no tags', 'Li Lei <li@a.example>, List<String>', '<p>Li Lei &lt;li@a.example&gt;, List&lt;String&gt;</p>'],
  ['what can run', 'a<script>alert(1)</script><object>b</object><style>p{}</style><svg><script>c</script></svg>', 'a'],
  [
    'attributes that can run',
    '<p onclick="x()" style="text-align:center;position:fixed">a</p>',
    '<p style="text-align: center">a</p>',
  ],
  [
    'foreign elements',
    '<div><font color="red">a</font></div><div><b>b</b><i>c</i></div>',
    'a<strong>b</strong><em>c</em>',
  ],
  ['a comment', 'a<!-- <b>x</b> -->b<br>', 'ab<br>'],
  ['empty blocks', '<p>&nbsp;</p><ul></ul><p><br></p>', '<p><br></p>'],
  ['a script link', '<a href=" java&#10;script:alert(1)">a</a>', 'a'],
  [
    'a mail link',
    '<a href="mailto:a@b.example" class="x">a</a>',
    '<a href="mailto:a@b.example" target="_blank" rel="noopener noreferrer">a</a>',
  ],
  [
    'a public picture',
    '<img src="http://a.example:80/x.png" onerror="x()" width="300px">',
    '<img src="https://a.example/x.png" width="300" data-align="left">',
  ],
  [
    'a picture nearby',
    '<img src="http://192.168.1.10/x.png" align="right" width="50%" alt=" a ">',
    '<img src="http://192.168.1.10/x.png" alt="a" data-align="right">',
  ],
  ['a picture of the service', '<img src="/x.png">', '<img src="https://api.example/x.png" data-align="left">'],
  ['inline data', '<img src="DATA:image/png;base64,AA">a', 'a'],
  ['a colour name', '<span style="color: red">a</span>', 'a'],
  [
    'colour and size',
    '<span style="color:#FFF; font-size: 40px; COLOR: #ABC; font-size: 14px">a</span>',
    '<span style="color: #abc; font-size: 14px">a</span>',
  ],
])('keeps what is safe of %s', (_name, source, html) => {
  expect(normalizeRichTextHtml(source)).toBe(html)
})

it('reads plain text, and cuts it for cards', () => {
  expect(
    extractPlainTextFromRichText('<p>一&nbsp; 二 </p><p>三<br>四</p><table><tr><td>a</td><td>b</td></tr></table>'),
  ).toBe('一 二\n三\n四\nab')
  expect(extractPlainTextFromRichText('a\n\n\n\nb')).toBe('a\n\nb')
  expect([
    createRichTextExcerpt('123456789012', 10),
    createRichTextExcerpt('1234567890', 10),
    createRichTextExcerpt(null),
  ]).toEqual(['123456789…', '1234567890', ''])
})
