import { expect, it } from 'vitest'
import { resolveDownloadName } from './pagePolicies.ts'
import { resolveClientReleasePlatform } from '../core/releasePlatform.ts'
import { classifyOpenTarget, formatChatPerfLine } from './platformChannels.ts'
import { resolveLoopbackSocketOrigin, resolveWindowOpenDisposition } from './windowOpenPolicy.ts'

it.each([
  ['https://example.com/a', '', 'external'],
  [' HTTP://example.com ', '', 'external'],
  ['http://localhost:3000', '', 'deny'],
  ['http://[::1]/', '', 'deny'],
  ['http://127.0.0.2/', '', 'external'], // only the listed names are this machine
  ['https://dev.example:5173/x', 'https://dev.example:5173/', 'deny'],
  ['mailto:a@b.c', '', 'deny'],
  ['file:///etc/passwd', '', 'deny'],
  ['', '', 'deny'],
])('a new window for %j beside %j: %s', (address, rendererOrigin, expected) => {
  expect(resolveWindowOpenDisposition(address, rendererOrigin)).toBe(expected)
})

it.each([
  ['ws://127.0.0.1:18789/', 'http://127.0.0.1:18789'],
  ['wss://localhost/chat', 'https://localhost'],
  ['WS://[::1]:80/', 'http://[::1]'],
  ['wss://im.example.com/', undefined],
])('a socket to %s carries the origin %s', (address, origin) => {
  expect(resolveLoopbackSocketOrigin(address)).toBe(origin)
})

it.each([
  ['linux', '/home/a/report.pdf', 'path'],
  ['linux', 'report.pdf', 'other'],
  ['win32', 'C:\\Users\\a\\report.pdf', 'path'],
  ['win32', '\\\\host\\share\\report.pdf', 'other'], // would sign in to another machine
  ['win32', 'javascript:alert(1)', 'other'],
  ['darwin', 'https://example.com', 'web'],
] as const)('on %s the opener takes %s as %s', (platform, target, expected) => {
  expect(classifyOpenTarget(target, platform)).toBe(expected)
})

it('tells the release platform and a download name', () => {
  expect(['win32', 'darwin', 'linux'].map((platform) => resolveClientReleasePlatform(platform, () => false))).toEqual([
    'windows',
    'mac-inter',
    'linux',
  ])
  expect(resolveClientReleasePlatform('darwin', () => true)).toBe('mac-m')
  expect(['../../x/报告.pdf', '..\\a.exe', ' '].map(resolveDownloadName)).toEqual(['报告.pdf', 'a.exe', 'download'])
})

it('writes one well-formed performance line whatever it is given', () => {
  const metrics = { sendAck: 12.5, note: 'two words', ' ': 1, none: null }
  expect(formatChatPerfLine({ stage: 'send ack!', runId: '12345678901234567890', metrics })).toBe(
    '[chat-perf] stage=send-ack- agent=unknown run=123456789012 sendAck=13ms note=two_words',
  )
  expect(formatChatPerfLine({ metrics: [1] as never })).toBe('[chat-perf] stage=unknown agent=unknown')
})
