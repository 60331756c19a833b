import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  describeMessage,
  formatChatTime,
  formatConversationTime,
  formatTimeline,
  labelFile,
  maskPhone,
  parseLastMessageContent,
  tellNamesakesApart,
} from './labels.ts'
import {
  canRecallMessage,
  canReeditRecalledMessage,
  parseMediaMessageContent,
  parseTextMessageContent,
  readMessage,
} from './messages.ts'

const NOW = new Date(2026, 11, 30, 14, 36).getTime()
beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
})
afterEach(() => {
  vi.useRealTimers()
})

it('tells times as people do', () => {
  const [today, yesterday, earlier] = [NOW - 3_600_000, NOW - 86_400_000, NOW - 5 * 86_400_000]
  expect([today, yesterday, earlier].map(formatConversationTime)).toEqual(['12/30 13:36', '昨天', '12/25'])
  expect([today, yesterday, 'soon'].map(formatChatTime)).toEqual(['13:36', '昨天', '--:--'])
  expect([undefined, today, earlier].map(formatTimeline)).toEqual(['今天', '今天 12/30 13:36', '12/25 14:36'])
})

it.each([
  ['hello', 'hello'],
  ['12', '12'],
  ['{"content":"\\n　　他走了。\\n"}', '　　他走了。'],
  [{ text: 'b' }, 'b'],
  ['[1]', ''],
  [undefined, ''],
])('the text %j says %j', (raw, text) => {
  expect(parseTextMessageContent(raw).text).toBe(text)
})

it.each([
  ['https://a.example/x', { url: 'https://a.example/x', name: '' }],
  ['{"fileUrl":"u","originalName":" n "}', { url: 'u', name: 'n' }],
])('the medium %j is %j', (raw, media) => {
  expect(parseMediaMessageContent(raw)).toEqual(media)
})

it.each([
  ['报价.2026.xlsx', 'XLSX'],
  ['Makefile', 'MAKE'],
  ['报价单', '报价'],
  ['a.', 'FILE'],
  ['', 'FILE'],
])('the file %j is labelled %s', (name, label) => {
  expect(labelFile(name)).toBe(label)
})

it('opens nothing of this machine or of its neighbours', () => {
  const urls = [
    'file:///etc/passwd',
    '\\\\evil\\share\\x.png',
    '//evil/x.png',
    'x.png',
    'http://localhost/x',
    'javascript:alert(1)',
    'https://a.example/x.png',
  ]
  expect(
    urls.map(
      (url) => readMessage({ msgType: '1', content: JSON.stringify({ url }), from: 5, createTime: 1 }, '7')?.url,
    ),
  ).toEqual(['', '', '', '', '', '', 'https://a.example/x.png'])
  expect([readMessage({ msgType: '1', content: '{}' }, '7'), readMessage({ content: ' ' }, '7')]).toEqual([
    undefined,
    undefined,
  ])
})

it.each([
  [{ lastMsgType: 0, lastMsgContent: '{"text":"好"}' }, '好'],
  [{ lastMsgType: '1', lastMsgContent: '{}' }, '[图片]'],
  [{ lastMsgType: 4, lastMsgContent: '{"url":"u"}' }, '[文件] 文件'],
  [{ lastMsgType: 0, lastMsgContent: null }, ''],
  [{ lastMsgStatus: 1, lastFromUserId: 7 }, '你撤回了一条消息'],
  [{ lastMsgStatus: '1', lastFromUserId: 5, lastFromNickname: '陈' }, '陈撤回了一条消息'],
])('the friend list shows %j as %j', (record, text) => {
  expect(parseLastMessageContent(record, '7')).toBe(text)
})

it('what was sent can be taken back for two minutes, and a text written anew for two more', () => {
  const own = readMessage({ from: '7', content: 'a', clientMsgTime: NOW, msgType: '0' }, '7')!
  const recalled = { ...own, recalled: true, recallTimestampMs: NOW }
  const times = [NOW + 120_000, NOW + 120_001]
  expect(times.map((now) => [canRecallMessage(own, now), canReeditRecalledMessage(recalled, now)])).toEqual([
    [true, true],
    [false, false],
  ])
  expect([
    canRecallMessage({ ...own, self: false }, NOW),
    canReeditRecalledMessage({ ...recalled, type: 'image' }, NOW),
  ]).toEqual([false, false])
  expect([
    describeMessage(recalled, '陈'),
    describeMessage({ ...own, type: 'image' }, '陈'),
    describeMessage({ ...own, self: false, type: 'file', fileName: 'a.pdf' }, '陈'),
  ]).toEqual(['你撤回了一条消息', '我：[图片]', '陈：[文件] a.pdf'])
  expect([maskPhone('13812346620'), maskPhone('1381234662')]).toEqual(['138****6620', '1381234662'])
})

it('two people of one name are told apart, and nobody else is marked', () => {
  const people = [
    { id: 'a', name: '王磊', meta: '王磊', phone: '13920000137' },
    { id: 'b', name: '王磊', meta: '宏达采购', phone: '13920000274' },
    { id: 'c', name: '陈静', meta: '华东', phone: '13920000411' },
  ]
  expect([...tellNamesakesApart(people)]).toEqual([
    ['a', '0137'],
    ['b', '宏达采购'],
  ])
})
