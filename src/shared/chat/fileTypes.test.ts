/*
 * Pins how attachments are sorted into pictures, parseable documents and link-only documents, and
 * how their icons, addresses and size labels are worked out.
 */
import { expect, it } from 'vitest'
import {
  CHAT_DOCUMENT_PARSE_MAX_SIZE,
  detectDocumentAttachmentType,
  detectLinkOnlyDocumentType,
  formatAttachmentSize,
  isDocumentAttachmentIconUrl,
  isImageAttachment,
  isLinkOnlyDocumentAttachment,
  isSupportedChatImageFile,
  resolveAttachmentIconName,
  resolveImageAttachmentUrl,
  shouldUploadDocumentAsLinkOnly,
  type FileSource,
} from './fileTypes.ts'

// The rows show where the four answers part. "notes.doc" has a Word icon but no parseable type,
// and a HEIC photo is no supported picture, so it counts as a file. As plain text, "data.bin" is a
// file by its ending, while "readme" has none to show it.
it.each<[FileSource, boolean, string, string, string]>([
  // source, picture, parseable type, link-only type, icon
  [{ name: 'Report.PDF' }, false, 'pdf', 'file', 'icon-pdf'],
  [{ name: 'notes.doc' }, false, '', 'doc', 'icon-word'],
  [{ name: 'sheet.xls' }, false, 'excel', 'file', 'icon-excel'],
  [{ name: 'scan', type: 'application/pdf' }, false, 'pdf', 'file', 'icon-pdf'],
  [{ name: 'log', type: 'text/plain' }, false, '', 'file', 'icon-papers'],
  [{ name: 'photo.heic', type: 'image/heic' }, false, '', 'file', 'icon-papers'],
  [{ name: 'image', type: 'image/webp' }, true, '', '', 'icon-papers'],
  ['readme', false, '', '', 'icon-papers'],
  ['readme.md', false, '', 'md', 'icon-readme'],
  ['data.bin', false, '', 'file', 'icon-papers'],
])('sorts %j', (source, isPicture, parseable, linkOnly, icon) => {
  expect([
    isSupportedChatImageFile(source),
    detectDocumentAttachmentType(source),
    detectLinkOnlyDocumentType(source),
    resolveAttachmentIconName(source),
  ]).toEqual([isPicture, parseable, linkOnly, icon])
})

// The limit of 20,971,520 bytes itself is still parsed; 20,971,521 is not, because the comparison
// is strict.
it('sends a document link-only from one byte above the limit', () => {
  const size = CHAT_DOCUMENT_PARSE_MAX_SIZE
  expect([size, size + 1].map((size) => shouldUploadDocumentAsLinkOnly({ name: 'a.pdf', size }))).toEqual([false, true])
  // A false linkOnly doesn't decide: ".txt" has a link-only type and no parseable one. A PDF has
  // both, and the parseable one wins.
  expect(isLinkOnlyDocumentAttachment({ kind: 'document', name: 'a.txt', linkOnly: false })).toBe(true)
  expect(isLinkOnlyDocumentAttachment({ kind: 'document', name: 'a.pdf' })).toBe(false)
})

it('never takes the icon of a document for a picture', () => {
  const icon = 'https://static.example/client/images/icon_file_pdf.png'
  expect([icon, `${icon}?v=2`, '/images/ICON_FILE_WORD.png#x'].map(isDocumentAttachmentIconUrl)).toEqual([
    true,
    true,
    true,
  ])
  // The address is checked before kind and name, so neither can turn the icon into a picture.
  expect(isImageAttachment({ kind: 'image', name: 'a.png', url: icon })).toBe(false)
  expect(isImageAttachment({ kind: 'image', name: 'a', url: 'https://a.example/b.png?v=2' })).toBe(true)
  expect(resolveImageAttachmentUrl({ dataUrl: 'http://a.example/b.png' })).toBe('https://a.example/b.png')
})

// 1536 / 1024 is 1.5 and rounds to 2. From 10 MiB on the decimal is dropped.
it.each([
  [0, ''],
  ['x', ''],
  [1023, '1023 B'],
  [1536, '2 KB'],
  [1_048_576, '1.0 MB'],
  [10_485_760, '10 MB'],
])('writes the size %j as %j', (size, label) => {
  expect(formatAttachmentSize(size)).toBe(label)
})
