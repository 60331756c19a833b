import { spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createGatewayClientFixture, findFreePort, startScriptedGateway } from '../../../test/gatewayClientFixture.ts'
import { createFastClock, createSteppingClock, playWindowsTools } from '../../../test/windowsTools.ts'
import { clientPaths } from '../core/clientHome.ts'
import { machine, useMachine } from '../core/machine.ts'
import { readWindowsGatewayLockState } from './lockFile.ts'
import { startGateway } from './startRequest.ts'
import { stopGateway } from './commandRequests.ts'
import {
  createWindowsManagedGatewayRunState,
  diriduzuProcess,
  signalDiriduzuProcess,
  type GatewayRunState,
} from './trackedProcess.ts'
import {
  extractWindowsManagedGatewayRunFatalMessage,
  startWindowsManagedGatewayRun,
  waitForWindowsManagedGatewayRunReady,
} from './windowsRun.ts'

// Real programs start and end here, which takes a busy machine its time.
vi.setConfig({ testTimeout: 60_000 })

let host: ReturnType<typeof createGatewayClientFixture>
let tools: ReturnType<typeof playWindowsTools>
beforeEach(async () => {
  tools = playWindowsTools(() => host.home)
  host = createGatewayClientFixture(tools.machine)
  machine().env.TMPDIR = machine().tmpDir
  host.setGateway({ port: await findFreePort() })
})
afterEach(async () => {
  signalDiriduzuProcess()
  const { pid } = readWindowsGatewayLockState()
  if (pid) process.kill(pid, 'SIGKILL')
  host.release()
})

/** Takes the gateway's place with a program that only does what the test needs. */
function installProgram(script: string) {
  const modules = path.join(clientPaths().BRIMLET_NODE_RUNTIME_HOME, 'node_modules', 'diriduzu')
  fs.rmSync(modules, { recursive: true })
  fs.mkdirSync(path.join(modules, 'dist', 'plugin-sdk'), { recursive: true })
  fs.writeFileSync(path.join(modules, 'package.json'), '{"name":"diriduzu","version":"2026.6.1"}')
  fs.writeFileSync(path.join(modules, 'dist', 'plugin-sdk', 'channel-entry-contract.js'), '')
  fs.writeFileSync(path.join(modules, 'diriduzu.mjs'), script)
}

it('starts the gateway, reuses it, and replaces one that an old task runs', async () => {
  expect(await startGateway()).toMatchObject({
    success: true,
    gatewayHandshakeReady: true,
    gatewayReadyDegraded: false,
  })
  const pid = diriduzuProcess()!.pid
  expect(await startWindowsManagedGatewayRun()).toMatchObject({
    success: true,
    alreadyRunning: true,
    ready: { degraded: false },
  })
  expect(diriduzuProcess()!.pid).toBe(pid)

  tools.task.isRegistered = true
  fs.writeFileSync(path.join(clientPaths().BRIMLET_HOME, 'setup-state.json'), '{}')
  const taken = await startWindowsManagedGatewayRun({ phase: 'reload' })
  expect(taken).toMatchObject({ success: true, ready: { via: 'gateway-rpc' } })
  expect(taken.alreadyRunning).toBeUndefined()
  expect(diriduzuProcess()!.pid).not.toBe(pid)
  expect(tools.ran).toEqual(['/End', '/Delete', `taskkill ${pid}`])
  expect(await stopGateway()).toEqual({ success: true })
})

it('gives up at once when the gateway ends with an error', async () => {
  // Ended within the moment that the client gives a start, also on a machine that takes seconds to begin a program of Node.js.
  const goBack = useMachine({ spawn: (() => spawn('sh', ['-c', 'echo port is broken >&2; exit 1'])) as never })
  const result = await startWindowsManagedGatewayRun()
  goBack()
  expect(result).toMatchObject({ success: false, url: '', error: 'port is broken', runResult: { code: 1 } })
  expect(host.readLog().match(/spawn-detached\] \S+ gateway run/g)).toHaveLength(1)
})

it('tries again after a conflict, and cleans up only between the attempts', async () => {
  installProgram('console.log("gateway already running (pid 1); lock timeout after 5ms"); setInterval(() => {}, 1000)')
  const goBack = useMachine({ now: createFastClock(12) })
  const result = await startWindowsManagedGatewayRun({ maxAttempts: 2 })
  goBack()
  expect(result).toMatchObject({
    success: false,
    error: 'gateway already running (pid 1); lock timeout after 5ms',
    retryResult: { success: true },
  })
  expect(host.readLog().match(/attempt \d\/2 cleanup: stopping/g)).toEqual(['attempt 1/2 cleanup: stopping'])
})

describe('a run that says nothing', () => {
  it.each([
    [false, { stalled: true, stallReason: 'missing-force-log' }],
    [true, { success: false, error: expect.not.stringContaining('stalled') }],
  ])('is given up after 90 s, unless its port is open (%s)', async (isOpen, expected) => {
    const gateway = isOpen
      ? await startScriptedGateway(({ method }) =>
          method === 'health' ? { ok: false, error: { message: 'not yet' } } : undefined,
        )
      : undefined
    if (gateway) host.setGateway({ port: gateway.port })
    const goBack = useMachine({ now: createSteppingClock(1500) })
    createWindowsManagedGatewayRunState({ pid: 1 }, 'x')
    expect(await waitForWindowsManagedGatewayRunReady(undefined, 'p', 150_000)).toMatchObject(expected)
    expect(host.readLog().match(/still waiting for the initial gateway force-log/g)).toHaveLength(1)
    goBack()
    await gateway?.stop()
  })
})

it.each<[string, Partial<GatewayRunState>, string]>([
  ['a running child', { stdout: 'force: none\nerror in a chat' }, ''],
  ['a failed force line', { stdout: 'x\nforce:  could not,\tfailed\nmore' }, 'force: could not, failed'],
  ['only the first force line', { stdout: 'force: ok\nforce: failed' }, ''],
  ['a conflict', { conflictReason: 'locked', stdout: 'x', exitCode: 1 }, 'locked'],
  ['a signal without output', { signalCode: 'SIGKILL' }, 'gateway run exited with signal SIGKILL'],
  ['an exit code without output', { exitCode: 2 }, 'gateway run exited with code 2'],
  ['an exit code with output', { exitCode: 2, stderr: ' why ' }, 'why'],
  ['a clean end', { exitCode: 0, stdout: 'bye' }, ''],
])('the fatal message of %s', (_name, fields, message) => {
  expect(
    extractWindowsManagedGatewayRunFatalMessage({ ...createWindowsManagedGatewayRunState({ pid: 1 }, 'x'), ...fields }),
  ).toBe(message)
})
