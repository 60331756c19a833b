import { spawn, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { createGatewayClientFixture, findFreePort, startScriptedGateway } from '../../../test/gatewayClientFixture.ts'
import { prepareGatewayHome } from '../../../standins/gateway/harness.ts'
import { recordedTools } from '../../../test/recordedTools.ts'
import { clientPaths } from '../core/clientHome.ts'
import { machine, type Machine } from '../core/machine.ts'
import {
  readWindowsGatewayLockState,
  resolveWindowsGatewayLockInfo,
  waitForWindowsGatewayLockRelease,
} from './lockFile.ts'
import { isOwnGatewayAlive } from './portConflict.ts'
import { createWindowsManagedGatewayRunState, resetWindowsManagedGatewayRunState } from './trackedProcess.ts'
import { matchesWindowsProcessNotFound, terminateWindowsProcessTree, waitForWindowsPidExit } from './windowsProcess.ts'

let client: ReturnType<typeof createGatewayClientFixture>
afterEach(() => client.release())

const deadPid = () => spawnSync(process.execPath, ['-e', '']).pid
const OWN = process.pid

function writeLock(content: unknown, ageMs: number) {
  const { lockPath } = resolveWindowsGatewayLockInfo()
  fs.mkdirSync(path.dirname(lockPath), { recursive: true })
  fs.writeFileSync(lockPath, typeof content === 'string' ? content : JSON.stringify(content))
  const changedAt = new Date(Date.now() - ageMs)
  fs.utimesSync(lockPath, changedAt, changedAt)
}

it.each<[string, unknown, number, string, boolean, boolean]>([
  // the lock                         its content         age     owner's command   port busy  deleted
  ['a fresh one of a dead owner', { pid: deadPid() }, 1000, '', false, false],
  ['an old one of a dead owner', { pid: deadPid() }, 9000, '', true, true],
  ['one of a running gateway', { pid: OWN }, 9000, 'diriduzu gateway run', false, false],
  ['one whose number another program has now', { pid: `${OWN}` }, 9000, 'notepad.exe', false, true],
  ['the same while the port is busy', { pid: OWN }, 9000, 'notepad.exe', true, false],
  ['one of a starting gateway of which a slow system tells nothing', { pid: OWN }, 9000, '', false, false],
  ['one without an owner', 'not JSON', 9000, '', false, true],
  ['the same while the port is busy', '', 9000, '', true, false],
])('Windows: %s', async (_name, content, ageMs, command, isBusy, removedStale) => {
  client = createGatewayClientFixture({
    platform: 'win32',
    now: Date.now,
    spawnSync: recordedTools({ Win32_Process: command }).spawnSync,
  })
  const gateway = isBusy ? await startScriptedGateway(() => undefined) : undefined
  client.setGateway({ port: gateway?.port ?? (await findFreePort()) })
  writeLock(content, ageMs)
  expect(await waitForWindowsGatewayLockRelease({}, { timeoutMs: 1, intervalMs: 1 })).toMatchObject({
    released: removedStale,
    removedStale,
    state: { exists: !removedStale },
  })
  await gateway?.stop()
})

it('takes no program for the gateway that has only the number of a dead one', () => {
  client = createGatewayClientFixture({ now: Date.now })
  writeLock({ pid: OWN }, 1000)
  expect(isOwnGatewayAlive()).toBe(false)
})

it('Windows: takes its gateway for dead only when the system says so, however slow that is today', () => {
  let now = 0
  let command = ''
  let program = 'node.exe'
  const tools = recordedTools({
    Win32_Process: () => command,
    'tasklist.exe': () => `"${program}","${OWN}","Console","1","1 K"`,
  })
  client = createGatewayClientFixture({ platform: 'win32', now: () => now, spawnSync: tools.spawnSync })
  writeLock({ pid: OWN, createdAt: 'today' }, 0)
  expect([isOwnGatewayAlive(), isOwnGatewayAlive()]).toEqual([true, true])
  expect(tools.lines).toHaveLength(2)
  now += 60_000
  command = 'notepad.exe'
  expect(isOwnGatewayAlive()).toBe(false)
  command = ''
  program = 'svchost.exe'
  writeLock({ pid: OWN, createdAt: 'later' }, 0)
  expect(isOwnGatewayAlive()).toBe(false)
})

it('knows its gateway when a system has cleaned the folder with its lock, or a scanner holds that', () => {
  client = createGatewayClientFixture({
    platform: 'win32',
    now: Date.now,
    spawnSync: recordedTools({ Win32_Process: 'diriduzu gateway run' }).spawnSync,
  })
  createWindowsManagedGatewayRunState({ pid: OWN }, 'gateway run')
  expect(isOwnGatewayAlive()).toBe(true)
  resetWindowsManagedGatewayRunState()
  expect(isOwnGatewayAlive()).toBe(false)

  writeLock({ pid: OWN }, 0)
  const read = vi.spyOn(fs, 'readFileSync').mockImplementationOnce(() => {
    throw Object.assign(new Error('held'), { code: 'EBUSY' })
  })
  expect(readWindowsGatewayLockState().pid).toBe(OWN)
  read.mockRestore()
})

it('reads the lock that the gateway itself holds', async () => {
  client = createGatewayClientFixture({ now: Date.now })
  const gateway = prepareGatewayHome({
    home: clientPaths().DIRIDUZU_HOME,
    config: {},
    env: { TMPDIR: machine().tmpDir },
  })
  expect(readWindowsGatewayLockState()).toMatchObject({ exists: false, pid: null, raw: '', error: '' })
  const child = gateway.launch(['gateway', 'run', '--force', '--allow-unconfigured'])
  await new Promise<void>((resolve) => {
    child.stdout!.on('data', (chunk) => {
      if (String(chunk).includes('URL:')) resolve()
    })
  })
  expect(readWindowsGatewayLockState()).toMatchObject({
    exists: true,
    pid: child.pid,
    payloadConfigPath: gateway.configPath,
  })
  expect(await waitForWindowsGatewayLockRelease()).toMatchObject({ released: true, skipped: true })
  child.kill()
  await new Promise((resolve) => {
    child.once('exit', resolve)
  })
  expect(readWindowsGatewayLockState().exists).toBe(false)
})

/** `taskkill` as a shell script that knows the process as $PID. */
const taskkill = (script: string): Partial<Machine> => ({
  platform: 'win32',
  now: Date.now,
  spawn: ((_command: string, args: string[]) =>
    spawn('sh', ['-c', script], {
      env: { PATH: process.env.PATH, PID: /\/PID\D+(\d+)/.exec(args.join(' '))?.[1] },
    })) as unknown as Machine['spawn'],
})

it.each([
  ['kill -9 $PID', { success: true, exited: true, error: '' }],
  ['echo 没有找到进程 >&2; exit 128', { success: true, exited: true, error: '没有找到进程' }],
  ['echo Access is denied. >&2; exit 1', { success: false, exited: false, error: 'Access is denied.' }],
  ['echo Access is denied. >&2; kill -9 $PID; exit 1', { success: true, exited: true, error: '' }],
])('Windows ends a process tree: %s', async (script, result) => {
  client = createGatewayClientFixture(taskkill(script))
  const child = spawn('sleep', ['60'])
  expect(await terminateWindowsProcessTree(child.pid, { timeoutMs: 1000 })).toEqual({
    skipped: false,
    pid: child.pid,
    ...result,
  })
  child.kill()
  expect(await waitForWindowsPidExit(child.pid, 2000, 10)).toEqual({ exited: true, pid: child.pid })
  expect(await terminateWindowsProcessTree(child.pid)).toMatchObject({
    success: true,
    skipped: true,
    alreadyExited: true,
  })
  expect(await terminateWindowsProcessTree('x1')).toEqual({
    success: false,
    skipped: true,
    pid: null,
    exited: false,
    error: 'invalid-pid',
  })
})

it('knows the words for a process that is gone', () => {
  expect(
    ['ERROR: The process "1" not found.', '错误: 没有运行的任务', 'Access is denied.', ''].map(
      matchesWindowsProcessNotFound,
    ),
  ).toEqual([true, true, false, false])
})
