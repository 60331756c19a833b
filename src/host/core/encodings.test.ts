import { expect, it } from 'vitest'
import { decodeExactly, decodeReadably, decodeWebText } from './encodings.ts'

const GBK = Buffer.from('c4e3bac3a3acd0a1c2fa', 'hex')
const text = '你好，小满'
const utf16 = Buffer.from(`\uFEFF${text}`, 'utf16le')

it.each<[string, Buffer, string | undefined, string]>([
  ['UTF-8', Buffer.from(text), text, text],
  ['UTF-8 with a mark', Buffer.from(`\uFEFF${text}`), text, text],
  ['UTF-16', utf16, text, text],
  ['UTF-16, the other way round', Buffer.from(utf16).swap16(), text, text],
  ['GBK', GBK, undefined, text],
  ['Japanese', Buffer.from('97708cea8f572c8376838a8393835e815b', 'hex'), undefined, '用語集,プリンター'],
  ['Chinese from Taiwan', Buffer.from('b34ebb79a147b36ec5e9a142a64caaedbef7', 'hex'), undefined, '術語：軟體、印表機'],
  ['German', Buffer.from('Müller GmbH; Größe; Stück; 5 £', 'latin1'), undefined, 'Müller GmbH; Größe; Stück; 5 £'],
  ['traditional characters in GBK', Buffer.from('df408280dc9bf377d566c3f795f8', 'hex'), undefined, '這個軟體說明書'],
  ['half-written UTF-8', Buffer.from(text).subarray(0, -1), undefined, '你好，小\uFFFD'],
  ['UTF-8 that tells of broken characters', Buffer.from('a\uFFFD\uFFFDb'), 'a\uFFFD\uFFFDb', 'a\uFFFD\uFFFDb'],
  ['nothing', Buffer.alloc(0), '', ''],
])('reads %s', (_case, bytes, exact, readable) => {
  expect([decodeExactly(bytes), decodeReadably(bytes)]).toEqual([exact, readable])
})

it.each<[string, string, Buffer, string]>([
  ['says GBK', '<meta charset=gb2312>', GBK, text],
  ['says so the long way', '<META http-equiv="Content-Type" content="text/html; charset=gbk">', GBK, text],
  ['says another encoding', '<meta charset="big5">', Buffer.from('a741a66e', 'hex'), '你好'],
  ['says GBK and is UTF-8', '<meta charset="gbk">', Buffer.from(text), text],
  ['says GBK, of which two characters could be UTF-8 as well', '<meta charset="gbk">', Buffer.from('cda8', 'hex'), '通'],
  ['says UTF-8 and is GBK', '<meta charset="utf-8">', GBK, text],
  ['says what nobody knows', '<meta charset="klingon">', GBK, '\uFFFD'],
  ['is a style sheet', '@charset "gbk";', GBK, text],
])('reads a page that %s', (_case, head, body, expected) => {
  expect(decodeWebText(Buffer.concat([Buffer.from(head), body]))).toContain(expected)
})
