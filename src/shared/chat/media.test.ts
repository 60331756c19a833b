/*
 * Pins down how a chat reply's pictures are recognised, taken out of its text or content blocks,
 * and freed from the second copy that the gateway sends. The first tests feed single addresses,
 * whole texts and blocks to the extractors; the later ones build message records by hand and pass
 * them in order to the dedupe step, which compares each message with the latest reply that has
 * pictures. Many cases run for both sides, since page and host differ on purpose in some answers;
 * where no side is given, the page's rules apply.
 */
import { expect, test } from 'vitest'
import {
  extractAssistantMediaImagesFromText,
  extractAttachmentsFromContent,
  extractExternalImagesFromContent,
  isLocalAssistantImageReference,
  isRemoteImageUrl,
} from './media.ts'
import { dedupeDiriDuzuAssistantMediaProxyMessages } from './mediaProxy.ts'
import type { ChatMessage } from './record.ts'

test.each([
  ['https://a.example/x.PNG?y=1#z', true, true],
  ['https://a.example/x.pdf?y=.png', false, false],
  ['//a.example/x.png', false, false],
  ['data:image/png;base64,AA', false, false],
  ['http://[::1]/x.png', false, false],
  ['http://localhost:1/api/chat/media/outgoing/7', true, true],
  ['api/chat/media/outgoing/7', true, true],
  ['http://0.0.0.0/x.png', false, true],
  ['https://a.example/{{name}}.png', true, false],
  ['https://a.example/${name}.png', true, false],
  ['https://a.example/images/icon_file_pdf.png', true, false],
])('%s is a picture for page (%s) and host (%s)', (url, page, host) => {
  expect([isRemoteImageUrl(url), isRemoteImageUrl(url, 'host')]).toEqual([page, host])
})

test('media lines leave a reply when they name a picture or a local file', () => {
  const text = [
    'done  ',
    'MEDIA: <http://a.example/%E5%9B%BE.png>。',
    ' media:/api/chat/media/outgoing/7',
    'MEDIA:/home/a.png',
    'MEDIA:C:\\a.pdf',
    String.raw`MEDIA:\\server\a.png`,
    'MEDIA:http://127.0.0.1:80/a',
    'MEDIA:/home/a.png',
    '',
    '',
    'MEDIA:../a.png',
    'MEDIA:a b',
    'see MEDIA:/x.png',
  ].join('\r\n')
  // CRLF input comes back with "\n". The two empty lines behind the removed ones shrink to one,
  // while the blanks after "done" stay. "../a.png" is no accepted path, "a b" is no file name, and
  // "see" keeps the last line from starting with MEDIA.
  const { cleanText, images, localMediaReferences } = extractAssistantMediaImagesFromText(text)
  expect(cleanText).toBe('done  \n\nMEDIA:../a.png\nMEDIA:a b\nsee MEDIA:/x.png')
  expect(images).toEqual([
    { url: 'http://a.example/%E5%9B%BE.png', alt: '图.png' },
    { url: '/api/chat/media/outgoing/7', alt: '' },
  ])
  // "/home/a.png" is announced twice and listed once, in the place of its first mention.
  expect(localMediaReferences).toEqual([
    '/home/a.png',
    'C:\\a.pdf',
    String.raw`\\server\a.png`,
    'http://127.0.0.1:80/a',
  ])

  // The host rewrites web addresses to https, so port 80 of http goes as well. A drive letter
  // would parse as a scheme, hence the check that "C:/图.png" comes through unencoded.
  const host = extractAssistantMediaImagesFromText(text, 'host')
  expect(host.images[0]).toEqual({ url: 'https://a.example/%E5%9B%BE.png', alt: '图.png' })
  expect(host.localMediaReferences.at(-1)).toBe('https://127.0.0.1/a')
  expect(extractAssistantMediaImagesFromText('MEDIA:C:/图.png', 'host').localMediaReferences).toEqual(['C:/图.png'])
  const named = [
    'MEDIA: /home/李 雷/主图 B款.png',
    'MEDIA:"C:\\Users\\Li Lei\\满299减30 (新).png"。',
    'MEDIA:`createContent/周 报.docx`',
    'MEDIA: outputs/样片 1.png。',
    'MEDIA:./封面.png',
  ]
  // Each of these must stay in the text: words behind a file, two files in one line, a sentence
  // that ends in a file name, a first folder that looks like a domain, and an ending that belongs
  // to no known file type.
  const said = [
    'MEDIA:/home/a.png 见下图',
    'MEDIA:/home/a.png /home/b.png',
    'MEDIA: 明天见 a.png',
    'MEDIA:cdn.example/a.png',
    'MEDIA:v1.2',
  ]
  for (const side of ['page', 'host'] as const) {
    expect(extractAssistantMediaImagesFromText([...named, ...said].join('\n'), side)).toMatchObject({
      cleanText: said.join('\n'),
      localMediaReferences: [
        '/home/李 雷/主图 B款.png',
        'C:\\Users\\Li Lei\\满299减30 (新).png',
        'createContent/周 报.docx',
        'outputs/样片 1.png',
        './封面.png',
      ],
    })
  }
  // Escapes are decoded before the ending is read, so "%2E" counts as a dot. The "#" is part of
  // the name in "封面#032.png" but cuts "/a.pdf#b.png" down to a PDF. The last one is a picture, yet
  // not a local one.
  expect(
    ['/a%2Epng', 'file:///a.PNG?x', 'createContent/封面#032.png', '/a.pdf#b.png', 'https://a.example/a.png'].map(
      (path) => isLocalAssistantImageReference(path),
    ),
  ).toEqual([true, true, true, false, false])
})

test('pictures in blocks are shown by address, and travel as attachments in user turns', () => {
  const content = [
    { type: 'image_url', image_url: { url: 'https://a.example/1.png' }, alt: 'one' },
    {
      type: 'file',
      attachment: { mimeType: 'image/jpeg', name: 'two', url: 'https://a.example/2.jpg' },
      mediaUrls: ['https://a.example/1.png'],
    },
    { type: 'file', mimeType: 'application/pdf', url: 'https://a.example/3.png' },
    { type: 'image', source: { data: 'QUJD' }, id: 'i4' },
    { type: 'image', url: 'https://a.example/images/icon_file_word.png' },
    { type: 'image' },
  ]
  // The repeated 1.png keeps the alt of its first block. The slice leaves out the Word icon, which
  // the page would still list third.
  expect(extractExternalImagesFromContent(content).slice(0, 2)).toEqual([
    { url: 'https://a.example/1.png', alt: 'one' },
    { url: 'https://a.example/2.jpg', alt: 'two' },
  ])
  // Two entries are left of six blocks: those of type "file" are no attachments here, the icon is
  // skipped, and the last block has no data. Bare base64 gets the default type image/png. The
  // first id holds the current time, so the match is partial.
  expect(extractAttachmentsFromContent(content)).toMatchObject([
    { url: 'https://a.example/1.png', dataUrl: 'https://a.example/1.png', name: 'one', mimeType: 'image/png' },
    { id: 'i4', url: '', dataUrl: 'data:image/png;base64,QUJD' },
  ])
  expect(extractAttachmentsFromContent(content, 'host')[0]).toMatchObject({
    url: 'https://a.example/1.png',
    dataUrl: '',
  })
})

const NOW = 1_700_000_000_000
/**
 * The cast lets a record lack fields. Those that the dedupe step reads without a check, such as
 * the lists and the text, need their defaults here.
 */
const message = (fields: Partial<ChatMessage>) =>
  ({
    role: 'assistant',
    text: '',
    timestamp: NOW,
    attachments: [],
    externalImages: [],
    diriDuzuLocalMediaReferences: [],
    toolKind: '',
    ...fields,
  }) as unknown as ChatMessage
const copy = (fields: Partial<ChatMessage> = {}) =>
  message({
    diriDuzuAssistantMediaProxy: true,
    externalImages: [{ url: '/api/chat/media/outgoing/1', alt: '' }],
    text: 'a chart',
    ...fields,
  })
/**
 * The "---" line is dropped before texts are compared, so this reply equals the copy's "a chart".
 */
const reply = message({ text: 'a chart\n---', diriDuzuLocalMediaReferences: ['/tmp/chart.png'] })

// The last value is the number of messages left. A copy may be stamped from 2 s before to 5 min
// after its reply, and a missing time counts as close. A user turn ends the search, and a copy
// with two pictures can't come from a reply that names one.
test.each([
  ['right after the reply', [reply, copy()], 1],
  ['twice', [reply, copy(), copy()], 1],
  ['without words', [reply, copy({ text: '' })], 1],
  ['with other words', [reply, copy({ text: 'a table' })], 2],
  ['4 minutes later', [reply, copy({ timestamp: NOW + 240_000 })], 1],
  ['6 minutes later', [reply, copy({ timestamp: NOW + 360_000 })], 2],
  ['stamped 1 s earlier', [reply, copy({ timestamp: NOW - 1_000 })], 1],
  ['stamped 3 s earlier', [reply, copy({ timestamp: NOW - 3_000 })], 2],
  ['without a time', [reply, copy({ timestamp: 0 })], 1],
  ['after the next question', [reply, message({ role: 'user' }), copy()], 3],
  [
    'with more pictures',
    [reply, copy({ externalImages: ['1', '2'].map((id) => ({ url: `/api/chat/media/outgoing/${id}`, alt: '' })) })],
    2,
  ],
  ['of a reply whose only file is no picture', [{ ...reply, diriDuzuLocalMediaReferences: ['/tmp/a.pdf'] }, copy()], 2],
])("the gateway's copy of a picture, %s", (_case, messages, kept) => {
  expect(dedupeDiriDuzuAssistantMediaProxyMessages(messages, 'host')).toHaveLength(kept)
  expect(dedupeDiriDuzuAssistantMediaProxyMessages(messages)).toHaveLength(kept)
})

test('a picture that a reply names by its path is shown from the gateway', () => {
  const [shown] = dedupeDiriDuzuAssistantMediaProxyMessages([reply, copy()])
  expect(shown).toEqual({ ...reply, externalImages: copy().externalImages })
  // What shows its picture already keeps it.
  const externalImages = [{ url: 'https://a.example/1.png', alt: '1.png' }]
  // With no local reference there is nothing to replace, so the copy goes and the reply stays as
  // it was.
  const web = message({ ...reply, diriDuzuMediaImages: true, externalImages, diriDuzuLocalMediaReferences: [] })
  expect(dedupeDiriDuzuAssistantMediaProxyMessages([web, copy()])).toEqual([web])
  // Beside it stands one of this machine, whether the gateway has copied that one alone or both.
  const both = { ...web, diriDuzuLocalMediaReferences: ['/tmp/chart.png'] }
  const copies = ['1.png', 'chart.png'].map((alt) => ({ url: `/api/chat/media/outgoing/${alt}`, alt }))
  // With two copies for one local file, the alt "1.png" is already known and leaves chart.png; a
  // single copy is taken as it is. Both rounds share one source record, so the result remembered
  // for the first copy must not be returned for the second.
  for (const pictures of [copies, copies.slice(1)]) {
    expect(dedupeDiriDuzuAssistantMediaProxyMessages([both, copy({ externalImages: pictures })])).toEqual([
      { ...both, externalImages: [...externalImages, copies[1]] },
    ])
  }
})

test('only the page drops a reply that came again as plain text', () => {
  const repeat = message({ text: 'a chart' })
  expect(dedupeDiriDuzuAssistantMediaProxyMessages([reply, repeat])).toEqual([reply])
  // The host keeps the repeat because it compares gateway copies alone. On the page, two different
  // session ids also keep both messages, while a missing id, as above, doesn't.
  expect(dedupeDiriDuzuAssistantMediaProxyMessages([reply, repeat], 'host')).toHaveLength(2)
  expect(
    dedupeDiriDuzuAssistantMediaProxyMessages([
      { ...reply, sessionId: 'a' },
      { ...repeat, sessionId: 'b' },
    ]),
  ).toHaveLength(2)
})
