import { spawn } from 'node:child_process'
import { createServer, type AddressInfo } from 'node:net'
import { afterEach, expect, it } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { recordedTools } from '../../../test/recordedTools.ts'
import { machine } from '../core/machine.ts'
import {
  detectGatewayStartLockConflict,
  isLikelyDiriDuzuGatewayProcessCommand,
  listLikelyDiriDuzuGatewayProcesses,
  listListeningPortPids,
  readProcessCommand,
  waitForLikelyDiriDuzuGatewayProcessExit,
} from './processDiscovery.ts'

let host: HostFixture | undefined
afterEach(() => host?.release())

it.each([
  ['node diriduzu.mjs gateway run --force --allow-unconfigured', 0, true],
  ['"C:\\Client\\client.exe" C:\\x\\node_modules\\DiriDuzu\\diriduzu.mjs gateway run', 0, true],
  ['diriduzu gateway', 0, true],
  ['diriduzu-gateway', 0, true],
  ['diriduzu gateway --port 1', 0, true],
  ['diriduzu gateway status', 0, false],
  ['diriduzu gateway --force', 0, false],
  ['diriduzu gateway stop && diriduzu gateway run', 0, false],
  ['other gateway --port 18789', 18789, true],
  ['other gateway --port 18789', 1878, false],
  ['other gateway --port 18789', 0, false],
  ['vim /home/me/diriduzu/gateway', 0, false],
  ['', 18789, false],
])('%j for port %i is a running gateway: %j', (command, port, answer) => {
  expect(isLikelyDiriDuzuGatewayProcessCommand(command, port)).toBe(answer)
})

it('reads the tools of Windows', () => {
  const netstat = [
    '  Proto  Local Address          Foreign Address        State           PID',
    '  TCP    0.0.0.0:18789          0.0.0.0:0              LISTENING       4242',
    '  TCP    [::]:18789             [::]:0                 LISTENING       4242',
    '  TCP    127.0.0.1:18789        127.0.0.1:50000        ESTABLISHED     7',
    '  TCP    127.0.0.1:50000        127.0.0.1:18789        LISTENING       8',
    '  TCP    127.0.0.1:118789       0.0.0.0:0              LISTENING       9',
    '  TCP    127.0.0.1:18789        0.0.0.0:0              LISTENING       0',
  ].join('\r\n')
  const tools = recordedTools({
    'netstat.exe': netstat,
    'ProcessId=4242': '\r\n',
    'tasklist.exe': '"node.exe","4242","Console","1","1 K"\r\n',
    'Get-CimInstance Win32_Process |': [
      '4242\tclient.exe diriduzu.mjs gateway run',
      `${process.pid}\tdiriduzu gateway run`,
      '4242\tdiriduzu gateway',
      '5\tother gateway run',
      'noise',
    ].join('\r\n'),
  })
  host = createHostFixture({ platform: 'win32', spawnSync: tools.spawnSync })
  expect(listListeningPortPids(18789)).toEqual([4242])
  expect(readProcessCommand(4242)).toBe('"node.exe","4242","Console","1","1 K"')
  expect(readProcessCommand(0)).toBe('')
  expect(listLikelyDiriDuzuGatewayProcesses()).toEqual([{ pid: 4242, command: 'client.exe diriduzu.mjs gateway run' }])
})

it('finds a real gateway process by its command line and its port, and sees it go', async () => {
  host = createHostFixture({ now: Date.now })
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)', 'gateway', '--port', '64999'])
  const server = createServer().listen(0, '127.0.0.1')
  await new Promise((resolve) => {
    server.once('listening', resolve)
  })
  try {
    expect(listListeningPortPids((server.address() as AddressInfo).port)).toEqual([process.pid])
    expect(listLikelyDiriDuzuGatewayProcesses(64999).map(({ pid }) => pid)).toEqual([child.pid])
    expect(readProcessCommand(child.pid!)).toContain('gateway --port 64999')
    expect(await waitForLikelyDiriDuzuGatewayProcessExit(64999, 1, 1)).toMatchObject({
      exited: false,
      remaining: [{ pid: child.pid }],
    })
  } finally {
    child.kill()
    server.close()
  }
  expect(await waitForLikelyDiriDuzuGatewayProcessExit(64999, 5000, 20)).toEqual({ exited: true, remaining: [] })
})

it('shows a test no process that it did not start', () => {
  // Ending gateways for real is safe in a test only as long as this holds.
  const isListed = (pid: number) =>
    machine()
      .spawnSync('ps', ['-ax', '-o', 'pid=', '-o', 'command='], { encoding: 'utf8' })
      .stdout.split('\n')
      .some((row) => Number.parseInt(row, 10) === pid)
  host = createHostFixture()
  expect([isListed(process.pid), isListed(process.ppid), isListed(1)]).toEqual([true, false, false])
})

it('finds nothing without the tools', () => {
  host = createHostFixture({ spawnSync: (() => ({ status: null, stdout: null, error: new Error('ENOENT') })) as never })
  expect([listListeningPortPids(1), listLikelyDiriDuzuGatewayProcesses(1), readProcessCommand(1)]).toEqual([[], [], ''])
})

it.each([
  [
    'x Gateway already running (pid  12);\n lock timeout after 5000ms y',
    'Gateway already running (pid 12); lock timeout after 5000ms',
  ],
  [
    'gateway service appears registered. stop it first.\ngateway failed to start: port in use\nmore',
    'gateway failed to start: port in use',
  ],
  ['gateway service appears registered. Stop it first.', 'gateway service appears registered. Stop it first.'],
  ['all is well', ''],
])('from %j takes the conflict %j', (output, reason) => {
  expect(detectGatewayStartLockConflict(output)).toBe(reason)
})
