import { spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createGatewayClientFixture, startScriptedGateway } from '../../../test/gatewayClientFixture.ts'
import { sleep } from '../core/wait.ts'
import { resolveGatewayConnectionInfo } from './connectionInfo.ts'
import { resolveWindowsGatewayLockInfo } from './lockFile.ts'
import { createStartSteps } from './startSteps.ts'

let client: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  client = createGatewayClientFixture()
})
afterEach(() => client.end())

it.each([
  [true, { success: true }],
  [false, { success: false, error: 'gateway handshake timeout' }],
])("waits longer for a gateway at work when it is the client's own (%s)", async (isOwn, expected) => {
  const gateway = await startScriptedGateway(({ method }) => (method === 'connect' ? sleep(3500).then(() => ({})) : {}))
  client.alsoRelease(() => gateway.stop())
  client.setGateway({ port: gateway.port })
  const { lockPath } = resolveWindowsGatewayLockInfo()
  fs.mkdirSync(path.dirname(lockPath), { recursive: true })
  const owner = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60_000)', 'diriduzu', 'gateway', 'run'])
  client.alsoRelease(() => owner.kill())
  if (isOwn) fs.writeFileSync(lockPath, JSON.stringify({ pid: owner.pid }))
  const steps = createStartSteps({
    info: resolveGatewayConnectionInfo(),
    env: {},
    command: 'diriduzu',
    dashboardTimeoutMs: 1,
    dashboardIntervalMs: 1,
  })
  expect(await steps.probeConfiguredGateway('test')).toEqual(expected)
})
