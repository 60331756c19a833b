import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  createGatewayClientFixture,
  findFreePort,
  startScriptedGateway,
  type Script,
} from '../../../test/gatewayClientFixture.ts'
import { startGateway } from '../../../standins/gateway/harness.ts'
import { clientPaths } from '../core/clientHome.ts'
import { useMachine } from '../core/machine.ts'
import { queueWindowsGatewayOperation } from '../runtime/elevation.ts'
import { requestGatewayControlRpc } from './controlConnection.ts'
import { startPosixManagedGatewayRun } from './posixRun.ts'
import { reloadGatewayRuntimeAfterConfigChange } from './reload.ts'
import { stopPosixManagedGatewayRun, stopWindowsManagedGatewayRun } from './stop.ts'
import { startWindowsManagedGatewayRun } from './windowsRun.ts'

vi.mock('./posixRun.ts', { spy: true })
vi.mock('./stop.ts', { spy: true })
vi.mock('./windowsRun.ts', { spy: true })

let client: ReturnType<typeof createGatewayClientFixture>
const releases: Array<() => unknown> = []
beforeEach(() => {
  client = createGatewayClientFixture({ now: Date.now })
})
afterEach(async () => {
  vi.restoreAllMocks()
  client.release()
  for (const release of releases.splice(0).reverse()) await release()
})

async function startRealGateway() {
  const port = await findFreePort()
  const gateway = await startGateway({ home: clientPaths().DIRIDUZU_HOME, config: { gateway: { port } } })
  releases.push(() => gateway.stop())
  return gateway
}
const readHealth = async () => (await requestGatewayControlRpc('health')) as { pid: number; uptimeMs: number }

it('has the gateway restart itself and waits for it', async () => {
  await startRealGateway()
  const before = await readHealth()
  expect(await reloadGatewayRuntimeAfterConfigChange({ phase: 'weixin gateway restart' })).toMatchObject({
    success: true,
    method: 'gateway-rpc-restart',
    error: '',
    ready: { via: 'gateway-rpc' },
    restart: { status: 'scheduled' },
  })
  const after = await readHealth()
  expect(after.pid).toBe(before.pid)
  expect(client.readLog()).toContain(
    '[gateway-rpc] restart phase=weixin gateway restart success=yes deferred=no status=scheduled readyVia=gateway-rpc error=<none>',
  )
})

it('leaves a gateway alone that is at work', async () => {
  const gateway = await startRealGateway()
  await gateway.play({ scene: 'defer-restarts' })
  const { pid } = await readHealth()
  const result = await reloadGatewayRuntimeAfterConfigChange()
  expect(result).toMatchObject({
    success: false,
    deferred: true,
    method: 'gateway-rpc-deferred',
    error: '有 1 个任务正在运行，网关将在任务结束后重启',
  })
  expect((await readHealth()).pid).toBe(pid)
})

it("lets the gateway's return decide when the answer to the restart was lost", async () => {
  const gateway = await startRealGateway()
  await gateway.play({ scene: 'drop-answer', method: 'gateway.restart.request', late: true })
  expect(await reloadGatewayRuntimeAfterConfigChange()).toMatchObject({
    success: true,
    method: 'gateway-rpc-reconciled',
    reconciled: true,
  })
})

/** A gateway from before it could restart itself. */
const withoutRestart: Script = ({ method }) => {
  if (method === 'connect') return undefined
  return method === 'health'
    ? {}
    : method === 'config.get'
      ? { valid: false, error: 'odd' }
      : { ok: false, error: { code: 'method_not_found' } }
}
async function runScript(script: Script) {
  const gateway = await startScriptedGateway(script)
  releases.push(() => gateway.stop())
  client.setGateway({ port: gateway.port })
}

it("Linux: runs the restart command where the gateway lacks the method, and the gateway's answer counts", async () => {
  await runScript(withoutRestart)
  expect(await reloadGatewayRuntimeAfterConfigChange()).toMatchObject({
    success: true,
    method: 'restart',
    ready: { success: true },
    commandError: expect.any(String),
  })
  expect(client.readLog()).toContain('[gateway-rpc] fallback operation=config.validate error=odd')
})

it.each(['darwin', 'win32'] as const)('%s: stops and starts the run', async (platform) => {
  await runScript(withoutRestart)
  releases.push(useMachine({ platform }))
  const stopped = { success: true, released: true, killedPids: [7], remainingProcesses: [] }
  const stop = vi
    .mocked(platform === 'win32' ? stopWindowsManagedGatewayRun : stopPosixManagedGatewayRun)
    .mockResolvedValue(stopped)
  const start = vi
    .mocked(platform === 'win32' ? startWindowsManagedGatewayRun : startPosixManagedGatewayRun)
    .mockResolvedValueOnce({ success: true, url: 'http://127.0.0.1:1' })
    .mockResolvedValue({
      success: false,
      error: 'no port',
      retryResult: { success: true, pid: 1, stdout: '', stderr: '' },
    })
  expect(await reloadGatewayRuntimeAfterConfigChange({ phase: 'p' })).toMatchObject({
    success: true,
    method: 'run',
    url: 'http://127.0.0.1:1',
    stopResult: { killedPids: [7] },
  })
  expect(stop.mock.lastCall?.[1]).toMatchObject({ phase: 'p stop', log: true })
  // Inside the queue of operations already: another turn would never come.
  const nested = await queueWindowsGatewayOperation('outer', () =>
    reloadGatewayRuntimeAfterConfigChange({ useOperationLock: false, skipStop: true }),
  )
  expect(nested).toMatchObject({ success: false, method: platform === 'win32' ? 'run-retry' : 'run', error: 'no port' })
  if (platform !== 'win32') return
  expect(start.mock.lastCall?.[0]).toMatchObject({ forceRelaunch: true, useOperationLock: false, timeoutMs: 180_000 })
  expect(stop).toHaveBeenCalledTimes(1)
  expect(nested.stopResult).toMatchObject({ skipped: true, released: true })
})

it('ends when the configuration file does not parse', async () => {
  client.writeConfig('{ broken')
  await expect(reloadGatewayRuntimeAfterConfigChange({ timeoutMs: 1 })).rejects.toThrow(/JSON5/)
})
