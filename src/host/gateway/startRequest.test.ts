/*
 * Puts start requests to gateways that mostly run as real child processes, and to a scripted
 * gateway, a broken package or a foreign program where a certain failure is wanted. A test begins
 * with a fixture of its own and a free port. The lock file tells which process is the gateway: the
 * same pid afterwards means it was reused, another one that it was replaced. Whatever gateway the
 * lock still names at the end is killed before the fixture goes.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createGatewayClientFixture, findFreePort, startScriptedGateway } from '../../../test/gatewayClientFixture.ts'
import { prepareGatewayHome } from '../../../standins/gateway/harness.ts'
import { packageGateway } from '../../../scripts/packageGateway.ts'
import { createScriptRuntimeShell } from '../../../test/gatewayPackageFixture.ts'
import { createFastClock } from '../../../test/windowsTools.ts'
import { clientPaths } from '../core/clientHome.ts'
import { writeRuntimeAuthPayload } from '../core/homeAuth.ts'
import { machine, useMachine } from '../core/machine.ts'
import { sleep } from '../core/wait.ts'
import { isProcessAlive } from '../core/processes.ts'
import { useShell } from '../core/shellAccess.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { isRuntimeWhole } from '../runtime/runtimeFiles.ts'
import { hasNewCopyLostFiles, writeManagedDiriDuzuRuntimeState } from '../runtime/runtimeInstall.ts'
import { stopGateway } from './commandRequests.ts'
import { closeGatewayControlRpc } from './controlConnection.ts'
import { readWindowsGatewayLockState } from './lockFile.ts'
import * as reload from './reload.ts'
import { startGateway, stopGatewayOfFormerAccount } from './startRequest.ts'

// Real programs start and end here, which takes a busy machine its time.
vi.setConfig({ testTimeout: 180_000 })

let host: ReturnType<typeof createGatewayClientFixture>
beforeEach(async () => {
  host = createGatewayClientFixture()
  // Node takes its temporary folder from TMPDIR on POSIX systems, so programs started with this
  // environment use the same folder as the host.
  machine().env.TMPDIR = machine().tmpDir
  host.setGateway({ port: await findFreePort() })
})
afterEach(async () => {
  vi.restoreAllMocks()
  // The lock has to be read before the fixture is released, as its pid is the only handle on a
  // gateway that a test left running.
  const { pid } = readWindowsGatewayLockState()
  if (pid) process.kill(pid, 'SIGKILL')
  host.release()
})

it('starts one gateway for all who ask, reuses it afterwards, and stops it', async () => {
  const first = startGateway({ reason: 'setup-run-step4' })
  // Gives the first start time to get under way, so that the second request meets it in the middle
  // and not at its very beginning.
  await new Promise((resolve) => {
    setTimeout(resolve, 100)
  })
  const [one, two] = await Promise.all([first, startGateway({ reason: 'dashboard-ensure' })])
  expect(two).toEqual(one)
  expect(one).toMatchObject({ success: true, serviceAccessible: true, gatewayHandshakeReady: true })
  expect((await fetch(one.url!)).status).toBe(200)
  const { pid } = readWindowsGatewayLockState()
  // A console that answers too late for this way is reused by another one.
  await vi.waitFor(
    async () => {
      expect(await startGateway()).toMatchObject({
        success: true,
        reusedExistingGateway: true,
        gatewayReadyDegraded: false,
      })
    },
    { timeout: 60_000 },
  )
  // The pid is what proves the reuse: a quick restart would have given a successful answer, too.
  expect(readWindowsGatewayLockState().pid).toBe(pid)

  expect(await stopGateway()).toEqual({ success: true })
  expect(readWindowsGatewayLockState().exists).toBe(false)
  const log = host.readLog()
  // One line for one request that joined a running start; the later starts came when none was
  // under way.
  expect(log.match(/启动流程进行中/g)).toHaveLength(1)
  expect(log).not.toContain('test-gateway-token')
})

it('ends the gateway whose account has left, and a start in the middle of that brings a new one', async () => {
  writeRuntimeAuthPayload({ API_KEY: 'key-of-the-account', TOKEN: 't' })
  await startGateway()
  const { pid } = readWindowsGatewayLockState()
  // An account is still signed in at this point, so the call has to return without touching the
  // gateway.
  await stopGatewayOfFormerAccount()
  expect(readWindowsGatewayLockState().pid).toBe(pid)
  writeRuntimeAuthPayload({ API_KEY: '', TOKEN: '' })
  // Deliberately not awaited: the start below has to arrive while the old gateway is still ending,
  // wait for that end and not reuse what it finds on the port.
  const ending = stopGatewayOfFormerAccount()
  expect(await startGateway()).toMatchObject({ success: true, gatewayHandshakeReady: true })
  await ending
  // The old process is gone and yet a lock exists, so the lock belongs to the gateway that the
  // start brought up.
  expect([isProcessAlive(pid!), readWindowsGatewayLockState().exists]).toEqual([false, true])
})

it("while a channel is being bound, the workbench's own repairs leave a living gateway alone, and start a dead one", async () => {
  vi.spyOn(laterSteps, 'hasActiveMessagingChannelBindingSession').mockReturnValue(true)
  // The spaces around the reason belong to the case: it must be recognised, and logged, without
  // them.
  const repair = () => startGateway({ reason: ' dashboard-self-heal:socket ' })
  // The binding session is active already, but no gateway process lives yet, so this first repair
  // is allowed to start one.
  expect(await repair()).toMatchObject({ success: true })
  expect(await repair()).toEqual({ success: false, deferred: true, reason: 'active-channel-binding' })
  expect(host.readLog()).toContain(
    '[launcher:start] deferred reason=dashboard-self-heal:socket activeChannelBinding=yes',
  )
  // Only the workbench's own repairs are put off; a start for another reason goes through during
  // the same binding session.
  expect(await startGateway({ reason: 'setup-run-step4' })).toMatchObject({ success: true })
  // The repair is tried again and again, because a killed process may still count as alive for a
  // moment and the repair is deferred until then.
  process.kill(readWindowsGatewayLockState().pid!, 'SIGKILL')
  await vi.waitFor(async () => expect(await repair()).toMatchObject({ success: true }), { timeout: 60_000 })
})

it('trusts a start for 45 seconds while its console answers', async () => {
  let now = Date.now()
  const goBack = useMachine({ now: () => now })
  let isWell = true
  // Once isWell is false, health requests fail while the scripted gateway stays on its port. The
  // check for a healthy gateway then finds nothing to reuse, and the age of the last start
  // decides.
  const gateway = await startScriptedGateway(({ method }) =>
    method === 'health' && !isWell ? { ok: false, error: { message: 'busy' } } : {},
  )
  host.setGateway({ port: gateway.port })
  expect(await startGateway()).toMatchObject({ reusedExistingGateway: true })
  isWell = false
  // An open control connection would count as ready without any health request, so it has to be
  // closed for the failure to show.
  closeGatewayControlRpc()
  now += 44_999
  // At 44,999 ms the last success is still inside the window of 45,000 ms.
  expect(await startGateway()).toMatchObject({ success: true, reusedRecentStart: true })
  now += 1
  // One millisecond later the age equals the window, which no longer counts as recent. The start
  // now goes through its whole preparation, finds a gateway with the right token on the port and
  // keeps it, marked as degraded because health still fails.
  expect(await startGateway()).toMatchObject({ success: true, alreadyRunning: true, gatewayReadyDegraded: true })
  goBack()
  await gateway.stop()
})

it('takes the port from a gateway with another token', async () => {
  // Both homes share one port but not the token, so the gateway found there answers and yet
  // refuses this home's connection.
  const { port } = host.readConfig().gateway
  const other = prepareGatewayHome({
    home: path.join(host.home, 'other'),
    config: { gateway: { port, auth: { mode: 'token', token: 'of-another-home' } } },
  })
  const child = other.launch(['gateway', 'run', '--force', '--allow-unconfigured'])
  await vi.waitFor(() => fetch(`http://127.0.0.1:${port}`), { timeout: 60_000 })
  expect(await startGateway()).toMatchObject({ success: true, gatewayHandshakeReady: true, serviceAccessible: true })
  // Node leaves both values null while a child runs; one of them being set means that the other
  // gateway has really ended.
  expect(child.exitCode ?? child.signalCode).not.toBeNull()
  expect(host.readLog()).toContain(`Terminated stale gateway process pid=${child.pid}`)
})

/** A gateway whose service never comes up. It writes down how it was called. */
function installBrokenService(): () => string[] {
  const folder = path.join(clientPaths().BRIMLET_NODE_RUNTIME_HOME, 'node_modules', 'diriduzu')
  const calls = path.join(host.home, 'calls')
  // The working copy is removed completely, so none of its modules can answer in place of the
  // script below.
  fs.rmSync(folder, { recursive: true })
  fs.mkdirSync(path.join(folder, 'dist', 'plugin-sdk'), { recursive: true })
  fs.writeFileSync(path.join(folder, 'package.json'), '{"name":"diriduzu","version":"2026.6.1"}')
  fs.writeFileSync(path.join(folder, 'dist', 'plugin-sdk', 'channel-entry-contract.js'), '')
  // Each call adds its arguments as one line to the calls file and exits with 1. The words it
  // prints differ by command, since a start reads them to choose what to try next.
  fs.writeFileSync(
    path.join(folder, 'diriduzu.mjs'),
    `
    import fs from 'node:fs'
    const line = process.argv.slice(2).join(' ')
    fs.appendFileSync(${JSON.stringify(calls)}, line + '\\n')
    if (/install/.test(line)) console.log('already installed')
    else console.error(/restart|start/.test(line) ? 'Gateway service not loaded' : 'no luck with ' + line)
    process.exitCode = 1
  `,
  )
  // Reads the file when called and not now, as it does not exist before the first command has run.
  return () => fs.readFileSync(calls, 'utf8').trim().split('\n')
}

it('tries every way of the service, repairs once, and tells what the last way said', async () => {
  const goBack = useMachine({ now: createFastClock(20) })
  const readCalls = installBrokenService()
  const answer = await startGateway()
  goBack()
  // Install and start form a pair that is tried twice, then once more after the repair; running
  // the gateway directly comes last.
  const install = ['gateway install', 'gateway start']
  expect(readCalls()).toEqual([
    'gateway restart',
    ...install,
    ...install,
    'doctor --fix',
    ...install,
    'gateway run --force --allow-unconfigured',
  ])
  // The gateway's last words hold no Chinese characters, so people get the fixed sentence as
  // `error` and the words themselves move to `detail`.
  expect(answer).toEqual({
    success: false,
    url: '',
    error: '后台服务未能启动，请重新启动后再试',
    detail: 'no luck with gateway run --force --allow-unconfigured',
  })
})

it('does not wait for a gateway that ends as soon as it runs', async () => {
  const folder = path.join(clientPaths().BRIMLET_NODE_RUNTIME_HOME, 'node_modules', 'diriduzu', 'dist')
  // The package stays complete and only its run module throws, so the process does start and then
  // ends by itself.
  fs.writeFileSync(
    path.join(folder, 'gateway-run.js'),
    "export function runGateway() { throw new Error('broken plugin') }",
  )
  // On a clock that stands still, waiting for its port would never end.
  const now = Date.now()
  const goBack = useMachine({ now: () => now })
  expect(await startGateway()).toMatchObject({
    success: false,
    error: '后台服务未能启动，请重新启动后再试',
    detail: expect.stringContaining('broken plugin'),
  })
  goBack()
})

it('makes the gateway anew when a file without which it does not start was lost', async () => {
  // A damaged copy can be replaced only from a shipped one, so a package is built here and the
  // shell is pointed at it.
  const resources = path.join(host.home, 'shipped')
  await packageGateway(path.join(resources, 'resources'))
  useShell(createScriptRuntimeShell({}, resources))
  const inGateway = (name: string) =>
    path.join(clientPaths().BRIMLET_NODE_RUNTIME_HOME, 'node_modules', 'diriduzu', name)
  // Three kinds of damage: a module that was emptied, one that is missing, and an emptied
  // package.json. Each round stops its gateway, so the next damage meets a start and not a running
  // process.
  for (const damage of [
    () => fs.writeFileSync(inGateway('dist/gateway-run.js'), ''), // Nothing is noted of this copy yet.
    () => fs.rmSync(inGateway('dist/gateway-requests.js')),
    () => fs.writeFileSync(inGateway('package.json'), ''),
  ]) {
    damage()
    expect(await startGateway()).toMatchObject({ success: true, gatewayHandshakeReady: true })
    // The files of a new copy are noted in the background after the answer, and the next round's
    // damage is to be judged against those notes.
    await vi.waitFor(async () => expect(await isRuntimeWhole()).toBe(true))
    expect(await stopGateway()).toEqual({ success: true })
  }
  // What takes the files of the new copy, too, only the user can stop.
  const lastWords = ['', "Error: Cannot find module './ws'"]
  // The copy is whole here, so empty last words say nothing, while a module that cannot be found
  // points to lost files.
  expect(lastWords.map(hasNewCopyLostFiles)).toEqual([false, true])
  // With a file really gone, the look at the copy itself is enough, and no words of the gateway
  // are needed.
  fs.rmSync(inGateway('diriduzu.mjs'))
  expect(hasNewCopyLostFiles('')).toBe(true)
})

it('ends the gateway whose copy was replaced by an update, once no agent works any more', async () => {
  await startGateway()
  const { pid } = readWindowsGatewayLockState()
  // Writing the install state anew makes the running gateway count as one from a replaced copy,
  // without a real update.
  writeManagedDiriDuzuRuntimeState({ runtimeRoot: clientPaths().BRIMLET_NODE_RUNTIME_HOME })
  const request = vi.spyOn(reload, 'restartGatewaySafelyViaRpc')
  // The answer is given once, after which the spy calls the real function again. Here it says that
  // an agent is busy, so the old gateway has to stay.
  request.mockResolvedValueOnce({ success: false, deferred: true, method: 'gateway-rpc-deferred' })
  expect(await startGateway()).toMatchObject({ success: true, reusedExistingGateway: true })
  expect(readWindowsGatewayLockState().pid).toBe(pid)
  // Somebody asks an agent for something while the new gateway is prepared.
  const lastRequest = vi.spyOn(reload, 'requestGatewayRestart')
  // This time the first question goes to the real gateway and lets the start go on; the second
  // one, asked after the preparation, is answered with a deferral.
  lastRequest.mockResolvedValueOnce({ deferred: true, summary: '', preflight: {}, restart: {}, connection: undefined })
  expect(await startGateway()).toMatchObject({ success: true, alreadyRunning: true })
  expect(readWindowsGatewayLockState().pid).toBe(pid)
  // No prepared answer is left, so both questions reach the idle gateway and the change goes
  // through.
  expect(await startGateway()).toMatchObject({ success: true, gatewayHandshakeReady: true })
  expect(readWindowsGatewayLockState().pid).not.toBe(pid)
  expect(isProcessAlive(pid!)).toBe(false)

  // One that was stopped while it still had work does not come back for the next look at it.
  writeManagedDiriDuzuRuntimeState({ runtimeRoot: clientPaths().BRIMLET_NODE_RUNTIME_HOME }, { installedAt: 'later' })
  request.mockResolvedValueOnce({ success: false, deferred: true, method: 'gateway-rpc-deferred' })
  // Catches the callback of the next look, which would otherwise be due only after a minute, so
  // that the test can call it by hand.
  const timers = vi.spyOn(globalThis, 'setTimeout')
  await startGateway()
  const lookAgain = timers.mock.calls.find(([, ms]) => ms === 60_000)![0]
  timers.mockRestore()
  await stopGateway()
  // The gateway was stopped on purpose before this, so the look must not start another one; the
  // short sleep gives a wrong start time to reach the log.
  lookAgain()
  await sleep(100)
  expect(host.readLog()).not.toContain('reason=updated-runtime')
})

it.each([
  ['a web server', "require('http').createServer((request, response) => response.end('mine'))"],
  ['a program that says nothing', "require('net').createServer(() => {})"],
])('takes %s on its port for no gateway, names it, and moves to another port', async (_name, server) => {
  const { port } = host.readConfig().gateway
  const other = spawn(process.execPath, ['-e', `${server}.listen(${port}, '127.0.0.1', () => console.log(1))`], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // The program prints only once it listens, so from here on the port is surely taken.
  await once(other.stdout, 'data')
  const answer = await startGateway()
  expect(answer).toMatchObject({
    success: false,
    error: expect.stringContaining(`端口 ${port} 正被`),
    portConflict: { port, program: expect.stringContaining(String(other.pid)), freePort: expect.any(Number) },
  })
  // A foreign program has to survive the attempt: it is named to the user, not ended.
  expect(other.exitCode).toBeNull()
  // The request without a port begins first and fails at the old one; the request with the free
  // port waits for that failure and then starts on its own.
  const { freePort } = answer.portConflict!
  // The workbench goes on trying by itself meanwhile.
  const [, moved] = await Promise.all([startGateway(), startGateway({ port: freePort })])
  expect(moved).toMatchObject({
    success: true,
    gatewayHandshakeReady: true,
    url: expect.stringContaining(String(freePort)),
  })
  other.kill()
})

it('leaves a range of ports that Windows keeps for virtual machines', async () => {
  const { port } = host.readConfig().gateway
  // Kept before the spy replaces it, so that ports outside the range still get the real behaviour.
  const { listen } = net.Server.prototype
  vi.spyOn(net.Server.prototype, 'listen').mockImplementation(function (this: net.Server, ...given: unknown[]) {
    const wanted = Number(given[0])
    // The ports from `port` to `port + 99` refuse with EACCES. The error comes as an event in a
    // later turn, as with a real server, so that listeners added after the call still hear it.
    if (wanted < port || wanted >= port + 100) return Reflect.apply(listen, this, given) as net.Server
    setImmediate(() => this.emit('error', Object.assign(new Error('listen EACCES'), { code: 'EACCES' })))
    return this
  })
  const answer = await startGateway()
  expect(answer).toMatchObject({ success: false, error: expect.stringContaining(`端口 ${port} 被系统保留`) })
  // The first hundred ports are reserved, so a free one next to the old port would be of no use.
  expect(answer.portConflict!.freePort).toBeGreaterThanOrEqual(port + 100)
})

it('answers when the gateway is not installed', async () => {
  // With the whole runtime gone and nothing to replace it from, the preparation throws, and the
  // caller still gets an ordinary answer.
  fs.rmSync(clientPaths().BRIMLET_NODE_RUNTIME_HOME, { recursive: true })
  expect(await startGateway()).toEqual({
    success: false,
    url: '',
    error: expect.stringContaining('DiriDuzu runtime 未就绪'),
  })
  expect(host.readLog()).toContain('[launcher:start] crashed reason=unspecified')
})
