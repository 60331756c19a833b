import { EventEmitter } from 'node:events'
import { beforeEach, expect, it, vi } from 'vitest'
import { createOpener } from './desktop.ts'

const started = vi.hoisted(() => vi.fn())
vi.mock('node:child_process', () => ({ spawn: started, execFile: vi.fn() }))
beforeEach(() => {
  started.mockReset().mockImplementation(() => {
    const child = Object.assign(new EventEmitter(), { stderr: new EventEmitter(), unref: () => undefined })
    setImmediate(() => child.emit('exit', 0))
    return child
  })
})

it.each([
  ['darwin', '/usr/bin/open'],
  ['linux', 'xdg-open'],
  ['win32', 'powershell.exe'],
] as const)('on %s an address reaches %s whole, and never as a command', async (platform, program) => {
  const address = 'https://example.com/?a=1&b="; calc.exe; $(x)\'%20'
  await createOpener({ PATH: 'x' }, platform).openExternal(address)
  const [[given, words, { env }]] = started.mock.calls as [[string, string[], { env: NodeJS.ProcessEnv }]]
  expect([given, env['PATH']]).toEqual([program, 'x'])
  if (platform === 'win32') expect([env['QUELVAR_TARGET'], words.join(' ').includes('calc')]).toEqual([address, false])
  else expect(words).toEqual([address])
})

it('a double click on a link opens it once', async () => {
  const { openExternal } = createOpener({}, 'darwin')
  await Promise.all(['https://a.example', 'https://a.example', 'https://b.example'].map(openExternal))
  expect(started.mock.calls.map(([, [target]]) => target)).toEqual(['https://a.example', 'https://b.example'])
})

it('tells in words of people that no program opens a file', async () => {
  started.mockImplementation(() => {
    const child = Object.assign(new EventEmitter(), { stderr: new EventEmitter(), unref: () => undefined })
    setImmediate(() => {
      child.stderr.emit('data', 'No application knows how to open URL file:///a.md (Code=-10814)')
      child.emit('exit', 1)
    })
    return child
  })
  expect(await createOpener({}, 'darwin').openPath('/a.md')).toMatch(/^系统没能打开它/)
})
