import { spawn } from 'node:child_process'
import { afterEach, beforeEach, expect, it } from 'vitest'
import {
  createGatewayClientFixture,
  findFreePort,
  startScriptedGateway,
  type Script,
} from '../../../test/gatewayClientFixture.ts'
import { currentDashboardUrl } from './currentConsole.ts'
import {
  runGatewayCommandWithOutcome,
  terminateLikelyGatewayProcesses,
  waitForGatewayControlRpcReadyAfterRestart,
  waitForGatewayReadyAfterRestart,
} from './readiness.ts'

/** The client's clock runs ten times as fast, and with it every limit. */
const SPEED = 10
let client: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  client = createGatewayClientFixture({ now: () => Date.now() * SPEED })
})
afterEach(() => client.release())

async function withGateway(script: Script, run: () => Promise<void>) {
  const gateway = await startScriptedGateway(script)
  client.setGateway({ port: gateway.port })
  await run().finally(() => gateway.stop())
}

it("takes the gateway's answer", () =>
  withGateway(
    ({ method }) => (method === 'health' ? { up: true } : undefined),
    async () => {
      expect(await waitForGatewayReadyAfterRestart()).toMatchObject({
        success: true,
        via: 'gateway-rpc',
        health: { up: true },
      })
      expect(await waitForGatewayControlRpcReadyAfterRestart('reload')).toMatchObject({
        success: true,
        phase: 'reload',
        health: { up: true },
      })
    },
  ))

it('takes the console instead after a while, when the connection fails in a way that passes', () =>
  withGateway(
    ({ params }, socket) => (params.client?.mode === 'probe' ? {} : socket.close(1012, 'service restart')),
    async () => {
      const ready = await waitForGatewayReadyAfterRestart('start', 60_000)
      expect(ready).toMatchObject({
        success: true,
        degraded: true,
        via: 'dashboard-http',
        url: currentDashboardUrl(),
        error: 'Gateway 控制连接已断开（1012: service restart）',
      })
      expect(ready.elapsedMs).toBeGreaterThanOrEqual(3000)
      expect(currentDashboardUrl()).toContain('#token=test-gateway-token')
    },
  ))

it('does not take the console of another program', () =>
  withGateway(
    (_frame, socket) => socket.terminate(),
    async () => {
      expect(await waitForGatewayReadyAfterRestart('start', 60_000)).toMatchObject({ success: false })
      expect(currentDashboardUrl()).toBe('')
    },
  ))

it('does not take the console of a gateway that refuses', () =>
  withGateway(
    () => ({ ok: false, error: { message: 'token mismatch' } }),
    async () => {
      expect(await waitForGatewayReadyAfterRestart('start', 6000)).toMatchObject({
        success: false,
        error: 'token mismatch',
      })
      expect(await waitForGatewayControlRpcReadyAfterRestart('start', 1000)).toMatchObject({
        success: false,
        error: 'token mismatch',
      })
      expect(currentDashboardUrl()).toBe('')
    },
  ))

it('gives up on a port that stays closed', async () => {
  client.setGateway({ port: await findFreePort() })
  const result = await waitForGatewayReadyAfterRestart('start', 100_000)
  expect(result).toMatchObject({ success: false, error: 'Gateway 端口未就绪 (start)' })
  expect(result.elapsedMs).toBeLessThan(20_000)
})

it('runs a gateway command and tells how it went', async () => {
  expect(await runGatewayCommandWithOutcome('status', { timeoutMs: 15_000 })).toMatchObject({
    success: true,
    error: '',
  })
  expect(await runGatewayCommandWithOutcome('no-such-action', { timeoutMs: 15_000 })).toMatchObject({
    success: false,
    error: expect.stringMatching(/.+/),
  })
})

it('ends what looks like a gateway', async () => {
  expect(await terminateLikelyGatewayProcesses(64998)).toEqual({ killedPids: [], remaining: [] })
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)', 'gateway', '--port', '64998'])
  expect(await terminateLikelyGatewayProcesses(64998, 50_000)).toEqual({ killedPids: [child.pid], remaining: [] })
})
