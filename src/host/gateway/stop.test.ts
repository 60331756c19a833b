import { spawn, type ChildProcess } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createGatewayClientFixture, findFreePort } from '../../../test/gatewayClientFixture.ts'
import { playWindowsTools } from '../../../test/windowsTools.ts'
import { machine } from '../core/machine.ts'
import { readWindowsGatewayLockState } from './lockFile.ts'
import {
  gatewayQuitSteps,
  stopWindowsGatewayBeforeMessagingChannelConfigWrite,
  stopWindowsManagedGatewayRun,
} from './stop.ts'
import { createWindowsManagedGatewayRunState, getWindowsManagedGatewayRunStateSnapshot } from './trackedProcess.ts'

// Real programs start and end here, which takes a busy machine its time.
vi.setConfig({ testTimeout: 60_000 })

let host: ReturnType<typeof createGatewayClientFixture>
let tools: ReturnType<typeof playWindowsTools>
let port: number
let children: ChildProcess[]
beforeEach(async () => {
  tools = playWindowsTools(() => host.home)
  host = createGatewayClientFixture(tools.machine)
  port = await findFreePort()
  host.setGateway({ port })
  children = []
})
afterEach(() => {
  for (const child of children) child.kill('SIGKILL')
  host.release()
})

/** The script calls `ready` when it has done its part. */
async function startProgram(script = 'ready()'): Promise<ChildProcess> {
  const child = spawn(process.execPath, [
    '-e',
    `const ready = () => { console.log('ready') }; setInterval(() => {}, 1000); ${script}`,
  ])
  children.push(child)
  await new Promise((resolve) => {
    child.stdout.once('data', resolve)
  })
  return child
}
function writeLock(pid: number | undefined) {
  const { lockPath } = readWindowsGatewayLockState()
  fs.mkdirSync(path.dirname(lockPath), { recursive: true })
  fs.writeFileSync(lockPath, JSON.stringify({ pid }))
  fs.utimesSync(lockPath, new Date(0), new Date(1000))
}
const listener = (is = 'diriduzu gateway run') =>
  startProgram(`require('node:http').createServer().listen(${port}, '127.0.0.1', ready) // ${is}`)

describe.each([
  ['a stop', () => stopWindowsManagedGatewayRun()],
  ['the quit', () => gatewayQuitSteps.stopGatewayForQuit()],
])('%s on Windows', (_name, stop) => {
  it("leaves a program alone that is on the gateway's port, and no gateway", async () => {
    const { exitCode } = await listener('a program with unsaved work')
    expect(await stop()).toMatchObject({ released: false, killedPids: [] })
    expect([exitCode, tools.ran]).toEqual([null, []])
  })

  it('ends the gateway on the port, but no stranger that got an old process id', async () => {
    const [holder, stranger, other] = await Promise.all([listener(), startProgram(), startProgram()])
    writeLock(stranger.pid)
    createWindowsManagedGatewayRunState(other, 'gateway run').exitedAt = machine().now()
    expect(gatewayQuitSteps.isGatewayLeft()).toBe(true)
    expect(await stop()).toMatchObject({
      success: true,
      released: true,
      killedPids: [holder.pid],
      lockReleased: true,
      removedStaleLock: true,
    })
    expect(tools.ran).toEqual([`taskkill ${holder.pid}`])
    expect(getWindowsManagedGatewayRunStateSnapshot()).toBeUndefined()
    expect(gatewayQuitSteps.isGatewayLeft()).toBe(false)
  })
})

it('before a configuration write stops only what is there', async () => {
  expect(await stopWindowsGatewayBeforeMessagingChannelConfigWrite()).toMatchObject({
    success: true,
    skipped: true,
    stopped: false,
    released: true,
  })
  expect(host.readLog()).toContain('no running gateway detected before config write')
  const holder = await listener()
  expect(await stopWindowsGatewayBeforeMessagingChannelConfigWrite('x')).toMatchObject({
    success: true,
    stopped: true,
    killedPids: [holder.pid],
  })
})
