import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createGatewayClientFixture } from '../../../test/gatewayClientFixture.ts'
import { rememberSecret } from '../core/redact.ts'
import { currentDashboardUrl } from './consoleAddress.ts'
import {
  appendWindowsManagedGatewayRunOutput,
  createWindowsManagedGatewayRunState,
  diriduzuProcess,
  getWindowsManagedGatewayRunStateSnapshot,
  runningGatewayPid,
  signalDiriduzuProcess,
  spawnTrackedGatewayProcess,
} from './trackedProcess.ts'

let host: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  host = createGatewayClientFixture()
})
afterEach(() => {
  signalDiriduzuProcess()
  host.release()
})

const run = (script: string, settleMs = 5000) =>
  spawnTrackedGatewayProcess(process.execPath, ['-e', script], { settleMs })

it('tells a child that ended from one that lives, and forgets it when it ends', async () => {
  expect(
    await run(
      'console.log("out"); console.error("GATEWAY ALREADY running (pid 7); lock timeout after 5ms"); process.exitCode = 3',
    ),
  ).toMatchObject({ success: false, code: 3, stdout: 'out\n' })
  expect(getWindowsManagedGatewayRunStateSnapshot()).toMatchObject({
    exitCode: 3,
    conflictReason: 'GATEWAY ALREADY running (pid 7); lock timeout after 5ms',
  })
  expect([diriduzuProcess(), runningGatewayPid()]).toEqual([undefined, null])

  const living = await run('setInterval(() => {}, 1000)', 300)
  expect(living).toEqual({ success: true, pid: diriduzuProcess()!.pid, stdout: '', stderr: '' })
  expect(runningGatewayPid()).toBe(living.pid)
  signalDiriduzuProcess()
  await vi.waitFor(() => expect(diriduzuProcess()).toBeUndefined())
  await expect(spawnTrackedGatewayProcess('no-such-program')).rejects.toThrow('ENOENT')
})

it('finds the console address and hides the token, however the output is cut', async () => {
  rememberSecret('secret-of-the-gateway')
  const pieces = [
    'Gateway URL: https://elsewhere.example/\nDashboard UR',
    'L: http://127.0.0.1:1234/#tok',
    'en=secret-of-the',
    '-gateway\nfor',
    'ce: none\n',
  ]
  const script = `(async () => { for (const piece of ${JSON.stringify(pieces)}) { process.stdout.write(piece); await new Promise((next) => setTimeout(next, 15)) } })()`
  expect(await run(script)).toMatchObject({ success: true, stdout: expect.stringContaining('Dashboard URL') })
  await vi.waitFor(() => expect(getWindowsManagedGatewayRunStateSnapshot()!.stdout).toBe(pieces.join('')))
  expect(currentDashboardUrl()).toBe('http://127.0.0.1:1234/#token=secret-of-the-gateway')
  expect(getWindowsManagedGatewayRunStateSnapshot()!.forceLogObservedAt).toBeGreaterThan(0)
  const log = host.readLog()
  expect(log).toContain('✓ 控制台地址: http://127.0.0.1:1234/\n')
  expect(
    log
      .split('\n')
      .filter((line) => line.includes('[spawn-detached]'))
      .join(),
  ).toContain('"(async')
  expect(log.replace(/.*\[spawn-detached\].*/g, '')).not.toMatch(/secret-of|-gateway/)
})

it('keeps the start-up output and the latest, not the days between', () => {
  const state = createWindowsManagedGatewayRunState({ pid: 1 }, 'x')
  appendWindowsManagedGatewayRunOutput(state, 'stdout', 'force: first\n')
  for (let line = 0; line < 20_000; line++)
    appendWindowsManagedGatewayRunOutput(state, 'stdout', `a chat line ${line}\n`)
  expect(state.stdout.length).toBeLessThan(100_000)
  expect(state.stdout).toMatch(/^force: first\n[^]*a chat line 19999\n$/)
  appendWindowsManagedGatewayRunOutput(state, 'stdout', 'somebody writes: gateway failed to start: why?\n')
  expect(state.conflictReason).toBe('')
})
