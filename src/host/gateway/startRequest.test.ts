import fs from 'node:fs'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createGatewayClientFixture, findFreePort } from '../../../test/gatewayClientFixture.ts'
import { machine } from '../core/machine.ts'
import { stopGateway } from './commandRequests.ts'
import { closeGatewayControlRpc } from './controlConnection.ts'
import { readWindowsGatewayLockState } from './lockFile.ts'
import { neighbours } from './neighbours.ts'
import { startGateway } from './startRequest.ts'

let host: ReturnType<typeof createGatewayClientFixture>
let port: number

beforeEach(async () => {
  host = createGatewayClientFixture()
  machine().env.TMPDIR = machine().tmpDir
  port = await findFreePort()
  host.setGateway({ port })
})
afterEach(async () => {
  const { pid } = readWindowsGatewayLockState()
  if (pid) process.kill(pid, 'SIGKILL')
  host.release()
})

it('starts one gateway for all who ask, reuses it afterwards, and stops it', async () => {
  const first = startGateway({ reason: 'setup-run-step4' })
  await new Promise((resolve) => { setTimeout(resolve, 100) })
  const [one, two] = await Promise.all([first, startGateway({ reason: 'dashboard-ensure' })])
  expect(two).toBe(one)
  expect(one).toMatchObject({ success: true, serviceAccessible: true, gatewayHandshakeReady: true })
  expect((await fetch(one.url!)).status).toBe(200)
  const { pid } = readWindowsGatewayLockState()
  expect(await startGateway()).toMatchObject({ success: true, reusedExistingGateway: true, gatewayReadyDegraded: false })
  expect(readWindowsGatewayLockState().pid).toBe(pid)

  expect(await stopGateway()).toEqual({ success: true })
  expect(readWindowsGatewayLockState().exists).toBe(false)
  const log = host.readLog()
  expect(log.match(/启动流程进行中/g)).toHaveLength(1)
  expect(log).not.toContain('test-gateway-token')
})
