import type { SpawnOptions } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createScriptRuntimeShell, writeExecutable, writeGatewayPackage } from '../../../test/gatewayPackageFixture.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { flushLauncherLogFileQueueSync, resetLauncherLogCapture } from '../core/launcherLog.ts'
import { machine, useMachine, type Machine } from '../core/machine.ts'
import { useShell } from '../core/shellAccess.ts'
import {
  createChildStreamTextDecoder,
  decodeChildProcessBuffer,
  isDiriDuzuCommandLike,
  prepareCommandSpawn,
  runCommand,
  runCommandNoSudo,
  runCommandSilent,
  runCommandSync,
  runJsonCommandSilent,
  runStrictManagedDiriDuzu,
  tokenizeShellCommandLine,
} from './commands.ts'
import { invalidatePathCache } from './environment.ts'

let host: HostFixture
let logFile: string
const readLog = () => {
  flushLauncherLogFileQueueSync()
  return fs.readFileSync(logFile, 'utf8')
}
const node = (script: string) => ['-e', script]

beforeEach(() => {
  host = createHostFixture()
  useShell(createScriptRuntimeShell({ RUN_AS_SCRIPT: '1' }))
  logFile = resetLauncherLogCapture()
})
afterEach(() => host.release())

it.each([
  ['diriduzu', true],
  ['"/opt/x/diriduzu.mjs"', true],
  ['/opt/x/DIRIDUZU.JS', true],
  ['diriduzu-tools', false],
  ['diriduzud', false],
  ['/opt/diriduzu.sh', false],
  ['', false],
])('%s is a gateway command: %s', (command, expected) => expect(isDiriDuzuCommandLike(command)).toBe(expected))

it('refuses a gateway command before any child starts while the pinned runtime is missing', async () => {
  writeGatewayPackage(clientPaths().BRIMLET_NODE_RUNTIME_HOME, '2026.6.10')
  const message = 'DiriDuzu runtime 未就绪：未找到 2026.6.1 的内置/托管 runtime'
  expect(() => prepareCommandSpawn('diriduzu', ['--version'])).toThrow(message)
  expect(() => runCommandSync('diriduzu')).toThrow(message)
  await expect(runStrictManagedDiriDuzu(['--version'], { label: 'X' })).rejects.toThrow(/^X runtime 未就绪/)
})

it("runs the pinned package in the client's script runtime, never the decoy on the PATH", async () => {
  writeGatewayPackage(clientPaths().BRIMLET_NODE_RUNTIME_HOME)
  const trace = path.join(host.home, 'decoy-ran')
  const decoy = writeExecutable(path.join(host.home, 'bin', 'diriduzu'), `touch "${trace}"`)
  machine().env.PATH = `${path.dirname(decoy)}:${machine().env.PATH}`
  await invalidatePathCache()

  for (const command of ['diriduzu', decoy]) {
    const env = { RUN_AS_SCRIPT: 'no', PATH: '/nowhere', DIRIDUZU_PROFILE: 'dev', DIRIDUZU_STATE_DIR: '/elsewhere' }
    const answer = (await runJsonCommandSilent(command, ['gateway', 'a b"c'], { env })) as {
      args: string[]
      env: Record<string, string>
    }
    expect(answer.args).toEqual(['gateway', 'a b"c'])
    expect(answer.env).toMatchObject({
      RUN_AS_SCRIPT: '1',
      DIRIDUZU_HOME: '',
      DIRIDUZU_STATE_DIR: '/elsewhere',
      PYTHONIOENCODING: 'utf-8',
    })
    expect(answer.env.PATH).not.toContain('/nowhere')
    expect(answer.env.DIRIDUZU_PROFILE).toBeUndefined()
  }
  expect((await runStrictManagedDiriDuzu(['--version'])).stdout.trim()).toBe('2026.6.1')
  expect(fs.existsSync(trace)).toBe(false)
})

it.each([
  ['echo bad >&2; exit 3', 'bad\n', 'bad\n'],
  ['printf "only out"; exit 3', 'only out', 'only out'],
  ['exit 3', 'Exit code 3', 'Exit 3'],
  ['kill -9 $$', 'Exit code null', 'Exit null'],
])("fails with the child's own output: %s", async (script, loud, silent) => {
  await expect(runCommandNoSudo('sh', ['-c', script])).rejects.toThrow(expect.objectContaining({ message: loud }))
  await expect(runCommandSilent('sh', ['-c', script])).rejects.toThrow(expect.objectContaining({ message: silent }))
})

it('ends a child that outlives its limit, and its heartbeat with it', async () => {
  const pidFile = path.join(host.home, 'pid')
  const run = runCommandNoSudo('sh', ['-c', `echo $$ > '${pidFile}'; exec sleep 30`], {
    timeoutMs: 1500,
    heartbeatMs: 500,
    heartbeatText: 'still busy',
    streamOutput: false,
  })
  await expect(run).rejects.toMatchObject({ code: 'timeout', message: '命令执行超时（2 秒）' })
  const pid = Number(fs.readFileSync(pidFile, 'utf8'))
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow())
  const beats = readLog().match(/still busy/g)?.length
  expect(beats).toBeGreaterThanOrEqual(2)
  await new Promise((resolve) => setTimeout(resolve, 600))
  expect(readLog().match(/still busy/g)).toHaveLength(beats!)
})

it('logs output line by line, with no secret that was cut in two', async () => {
  const pieces = ['好 token=abc', 'defgh\n', 'tail'].map((piece) => JSON.stringify(piece))
  const write = pieces.map((piece, at) => `setTimeout(() => process.stdout.write(${piece}), ${at * 60})`).join(';')
  expect((await runCommandNoSudo(process.execPath, node(write))).stdout).toBe('好 token=abcdefgh\ntail')
  expect(readLog().match(/(?<=\[stdout\] ).*/g)).toEqual([
    '好 token=***',
    expect.stringContaining('当前部署日志文件'),
    'tail',
  ])
})

it('keeps the last words of a program that says more than a memory holds', async () => {
  const flood =
    "const part = 'x'.repeat(2 ** 20); for (let turn = 0; turn < 80; turn++) require('fs').writeSync(1, part); console.log('the end')"
  const { stdout } = await runCommandSilent(process.execPath, ['-e', flood])
  expect([stdout.length < 70 * 2 ** 20, stdout.endsWith('the end\n')]).toEqual([true, true])
})

it('ends the whole process tree on Windows', async () => {
  const real = machine().spawn
  const ended: string[][] = []
  const spawn = ((command: string, args: string[], options: SpawnOptions) => {
    if (!command.endsWith('taskkill.exe')) return real(command, args, options)
    ended.push(args)
    return real('kill', ['-9', args[1]!], options)
  }) as Machine['spawn']
  const goBack = useMachine({
    platform: 'win32',
    spawn,
    spawnSync: (() => ({ status: 1 })) as unknown as Machine['spawnSync'],
  })
  const sleeper = path.join(host.home, 'sleeper.exe')
  fs.copyFileSync('/bin/sleep', sleeper)
  await expect(runCommandSilent(sleeper, ['30'], { timeoutMs: 200 })).rejects.toMatchObject({ code: 'timeout' })
  expect(ended).toEqual([['/PID', expect.stringMatching(/^\d+$/), '/T', '/F']])
  goBack()
})

it('hands the password to the privilege tool on its input, and runs no gateway as root', async () => {
  const seen = path.join(host.home, 'seen')
  const sudo = writeExecutable(
    path.join(host.home, '.local', 'node', 'bin', 'sudo'),
    `read -r line; echo "$line|$*" >> "${seen}"`,
  )
  await invalidatePathCache()
  await runCommand('sudo', ['mkdir', '-p', '/a b'], { password: 'secret word' })
  await runCommand('mkdir', ['-p', '/a b'], { password: 'secret word' })
  expect(fs.readFileSync(seen, 'utf8')).toBe('secret word|-S mkdir -p /a b\n'.repeat(2))
  expect(readLog()).not.toContain('secret word')
  await expect(runCommand('diriduzu', ['gateway', 'install'], { password: 'x' })).rejects.toMatchObject({
    code: 'gateway-as-root',
  })
  // A tool that never reads its input must not bring the host down.
  writeExecutable(sudo, 'exec 0<&-; exit 0')
  await runCommand('true', [], { password: 'x'.repeat(200_000) })
})

it('takes JSON from between warnings and from the error output', async () => {
  const answers = (script: string) => runJsonCommandSilent(process.execPath, node(script))
  expect(await answers('console.log("warning: {x\\n{\\"a\\":\\"}\\"} done")')).toEqual({ a: '}' })
  expect(await answers('console.error("[1]")')).toEqual([1])
  await expect(answers('console.log("null")')).rejects.toThrow('null')
  await expect(answers('')).rejects.toThrow('命令未返回合法 JSON')
})

it('answers a synchronous run whatever happens', () => {
  expect(runCommandSync('/no/such/program')).toMatchObject({
    status: 1,
    stdout: '',
    stderr: '',
    error: { code: 'ENOENT' },
  })
  expect(runCommandSync('sh', ['-c', 'pwd; exit 4'])).toMatchObject({
    status: 4,
    stdout: `${host.home}\n`,
    error: null,
  })
  expect(runCommandSync('sleep', ['5'], { timeout: 100 })).toMatchObject({ status: 1, error: { code: 'ETIMEDOUT' } })
})

it('decodes output as the platform writes it', () => {
  const gbk = Uint8Array.from([0xd6, 0xd0, 0xce, 0xc4])
  expect(decodeChildProcessBuffer(gbk)).toContain('\ufffd')
  const goBack = useMachine({ platform: 'win32' })
  expect(decodeChildProcessBuffer(gbk)).toBe('中文')
  goBack()
  expect(decodeChildProcessBuffer(Buffer.from('\ufeff好'))).toBe('好')
  const decode = createChildStreamTextDecoder()
  const bytes = Buffer.from('好')
  expect(decode(bytes.subarray(0, 2)) + decode(bytes.subarray(2))).toBe('好')
})

it.each([
  ['agents add "my name"', ['agents', 'add', 'my name']],
  ['a "" b', ['a', '', 'b']],
  ['one\\ word \'a\\b\'"c"d', ['one word', 'a\\bcd']],
  ['say "a \\" b" tail\\', ['say', 'a " b', 'tail\\']],
  ['   ', []],
])('splits %s', (line, tokens) => expect(tokenizeShellCommandLine(line)).toEqual(tokens))

it('reports an open quote', () => expect(() => tokenizeShellCommandLine('say "hi')).toThrow('命令中存在未闭合的引号'))
