import { expect, it } from 'vitest'
import {
  applyCanonicalRemoteImageUrls,
  extractExternalImagePayload,
  hasInlineRemoteImageText,
  isTemporarySignedRemoteImageUrl,
  mergeRemoteImageEntries,
  preferStableInlineImageEntries,
} from './messageImages.ts'

const A = 'https://pictures.example/a.png'
const B = 'https://pictures.example/b.png'
const urls = (images: readonly { url: string }[]) => images.map(({ url }) => url)

it('shows a picture once, under the address that can be loaded', () => {
  expect(mergeRemoteImageEntries([A, B], [{ url: `${A}?Signature=x`, alt: '图' }])).toEqual([
    { url: `${A}?Signature=x`, alt: '图' },
    { url: B, alt: '' },
  ])
  expect(urls(mergeRemoteImageEntries([`${A}?Signature=x`], [A.replace('pictures', 'PICTURES')]))).toEqual([
    `${A}?Signature=x`,
  ])
  expect(
    mergeRemoteImageEntries(['http://localhost/a.png', 'https://pictures.example/{{name}}.png'], undefined),
  ).toEqual([])
})

it('prefers lasting addresses, place by place', () => {
  const inText = [
    { url: `${A}?Expires=1`, alt: '改前' },
    { url: B, alt: '' },
  ]
  expect(preferStableInlineImageEntries(inText, ['https://pictures.example/kept.png'])).toEqual([
    { url: 'https://pictures.example/kept.png', alt: '改前' },
    { url: B, alt: '' },
  ])
  expect(isTemporarySignedRemoteImageUrl('https://result-models.cn-1.cloud.quelvar.example/a.png')).toBe(true)
  expect(isTemporarySignedRemoteImageUrl(A)).toBe(false)
})

it('writes each picture under one address', () => {
  const code = `\`${A}\`\n\`\`\`json\n["${A}"]\n\`\`\``
  expect(applyCanonicalRemoteImageUrls(`见 ${A}， 又见 ${B}。${code}`, [`${A}?Signature=x`])).toBe(
    `见 ${A}?Signature=x， 又见 ${B}。${code}`,
  )
})

it.each([
  [`文字 ![图](${A})`, true],
  ['![图](https://example.com/page)', true],
  [`> - ${A}。`, true],
  [`见 ${A}`, false],
  [`\`\`\`\n${A}\n\`\`\``, false],
])('%j shows a picture in its text: %s', (text, shows) => {
  expect(hasInlineRemoteImageText(text)).toBe(shows)
})

it.each([
  ['a caption goes with its picture', `结果如下\n\n图1（改后）：\n${A}`, '结果如下', [A]],
  ['an address as code is a picture, and stays', `\`${A}\``, `\`${A}\``, [A]],
  [
    'code stays as it is',
    `${B}\n\`\`\`md\n# a  \n\n\n\t![b](${A})\n${A}\n\`\`\`\n\`![](${A})\``,
    `\`\`\`md\n# a  \n\n\n\t![b](${A})\n${A}\n\`\`\`\n\`![](${A})\``,
    [B],
  ],
  ['the same picture twice gives one', `![甲](${A})\n${A}`, `\n${A}`, [A]],
  ['what is no picture stays', '![图](https://example.com/page)', '![图](https://example.com/page)', []],
  ['an open block stays', `\`\`\`\n${A}`, `\`\`\`\n${A}`, []],
])('%s', (_what, source, text, images) => {
  const found = extractExternalImagePayload(source)
  expect([found.text, urls(found.images)]).toEqual([text, images])
})
