import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { measureComputing } from '../../../test/computingTime.ts'
import type { MainWindow } from '#shell/index.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { recordDiagnosticEvent, recordRendererDiagnostic } from './diagnostics.ts'
import {
  appendLauncherLogFile,
  flushLauncherLogFileQueueSync,
  flushLauncherLogIpcQueue,
  joinLogEntries,
  resetLauncherLogCapture,
  logOutput,
} from './launcherLog.ts'
import { redactSecrets, rememberSecret } from './redact.ts'
import { setMainWindow } from './shellAccess.ts'

let fixture: HostFixture
let received: unknown[][]
beforeEach(() => {
  fixture = createHostFixture()
  received = []
  setMainWindow({
    isDestroyed: () => false,
    send: (...message: unknown[]) => {
      received.push(message)
    },
  } as unknown as MainWindow)
  resetLauncherLogCapture('Launcher Install!')
})
afterEach(() => {
  flushLauncherLogFileQueueSync()
  setMainWindow(undefined)
  fixture.release()
})

const logText = () => {
  flushLauncherLogFileQueueSync()
  const folder = path.join(fixture.home, '.quelagent', '.brimlet', 'logs')
  return fs
    .readdirSync(folder)
    .map((name) => fs.readFileSync(path.join(folder, name), 'utf8'))
    .join('')
}

it('begins anew before it fills the disk, and keeps the part before', () => {
  const folder = path.dirname(resetLauncherLogCapture())
  fs.readdirSync(folder).forEach((name) => fs.rmSync(path.join(folder, name)))
  for (const part of ['first', 'second', 'third', 'fourth']) {
    appendLauncherLogFile('stdout', `${part}${'.'.repeat(6 * 2 ** 20)}\n`)
    flushLauncherLogFileQueueSync()
  }
  const parts = fs
    .readdirSync(folder)
    .sort()
    .map((name) => fs.readFileSync(path.join(folder, name), 'utf8').match(/first|second|third|fourth/g))
  expect(parts).toEqual([['first', 'second', 'third'], ['fourth']])
})

it('stamps every line in the file and tells the page where the file lies, before the text', () => {
  logOutput('stderr', 'a\r\n\nb\n')
  flushLauncherLogIpcQueue()
  const lines = logText().split('\n')
  expect(lines.slice(0, 2)).toEqual(['# Brimlet launcher log', '# label: launcher-install'])
  expect(lines.slice(4, 7).map((line) => line.replace(/^\[[\d: -]{19}\] /, ''))).toEqual([
    '[stderr] a',
    '[stderr] ',
    '[stderr] b',
  ])
  expect(lines[7]).toContain('[stdout] 当前部署日志文件: ')
  expect(received.map(([, type]) => type)).toEqual(['stdout', 'stderr'])
  expect(received[1]).toEqual(['launcher:log', 'stderr', 'a\r\n\nb\n'])
})

it('loses no line of a burst and shows no secret', () => {
  rememberSecret('s3cret-key-value')
  for (let line = 0; line < 20_000; line++) logOutput('stdout', `line ${line}\n`)
  appendLauncherLogFile(
    'stdout',
    'open http://127.0.0.1:18789/#token=abcdef with s3cret-key-value, Authorization: Bearer eyJ.x\n',
  )
  flushLauncherLogIpcQueue()
  const text = logText()
  expect(text.match(/line \d+$/gm)).toHaveLength(20_000)
  expect(text).toContain('#token=*** with ***, Authorization: Bearer ***')
  expect(
    received
      .map(([, , chunk]) => chunk)
      .join('')
      .match(/line \d+$/gm),
  ).toHaveLength(20_000)
})

it('shows no value that stands under a telling name, in whatever form, and nothing less', () => {
  const secret = 's3cr3t+value/0='
  const forms = [
    `OPENAI_API_KEY=${secret}`,
    `--api-key ${secret}`,
    `--token ${secret} --port 1`,
    `client_secret=${secret}&a=1`,
    `{"appSecret":"${secret}","a":1}`,
    `"accessToken": "${secret}"`,
    `Authorization: Basic ${secret}`,
    `token='${secret} ${secret}'`,
    `password: ${secret}`,
    `diriduzu config set gateway.auth.token ${secret} done`,
    `config set --json 'models.providers.x.apiKey' two ${secret}`,
    `config set channels.feishu.secrets.main ${secret}`,
    JSON.stringify({
      text: JSON.stringify({ provider: { apiKey: secret, text: JSON.stringify({ apiKey: secret }) } }),
    }),
  ]
  for (const form of forms) expect(redactSecrets(form)).not.toContain('s3cr3t')
  recordDiagnosticEvent('failure', {
    request: { headers: [{ satoken: secret }], body: { models: { apiKey: secret } } },
  })
  expect(logText()).not.toContain('s3cr3t')
  const plain =
    'maxTokens: 5, the token expired, Basic information, --token-file, port=1, config set gateway.port 18790, config get gateway.auth.token'
  expect(redactSecrets(plain)).toBe(plain)
  const redactLongTexts = () => {
    for (const part of ['a', 'key', '--', 'key="', '\\', 'config set ', 'config set key'])
      redactSecrets(part.repeat(100_000))
  }
  expect(measureComputing(redactLongTexts)).toBeLessThan(5000)
})

it.each([
  ['one stream joins', ['o1', 'o1', 'e1', 'o1'], ['o2', 'e1', 'o1']],
  ['up to 32,000', ['o16000', 'o16000', 'o1'], ['o32000', 'o1']],
  ['a longer text goes alone', ['o1', 'o50000', 'o1'], ['o1', 'o50000', 'o1']],
])('chunks for the page: %s', (_name, given, expected) => {
  const entries = given.map((short) => ({
    type: short.startsWith('o') ? ('stdout' as const) : ('stderr' as const),
    text: 'x'.repeat(Number(short.slice(1))),
  }))
  expect(joinLogEntries(entries).map(({ type, text }) => `${type === 'stdout' ? 'o' : 'e'}${text.length}`)).toEqual(
    expected,
  )
})

it('records an unusual event in one line, and a repeated report of the page once', () => {
  const circular: Record<string, unknown> = {}
  circular.self = circular
  const event = recordDiagnosticEvent('window-unresponsive', {
    text: 'x'.repeat(5000),
    circular,
    list: Array.from({ length: 30 }, () => circular),
    gone: undefined,
  })
  expect(event.payload).toMatchObject({ text: `${'x'.repeat(1200)}...(truncated)`, circular: '[unserializable]' })
  expect(recordRendererDiagnostic({ kind: 'error', message: 'boom', routePath: '/chat' })).toEqual({ success: true })
  expect(recordRendererDiagnostic({ kind: 'error', message: 'boom', routePath: '/chat', detail: 2 })).toEqual({
    success: true,
    rateLimited: true,
  })
  expect(logText().match(/\[diagnostic\] error .*"snapshot":\{"platform"/g)).toHaveLength(1)
})
