/*
 * Checks what the setup probe reports about a scripted gateway on a pretended Windows machine, and
 * how long a full report is kept. Its clock is the `now` variable, so a report ages when a test
 * moves that variable, not by waiting. The report cache outlives a test and is therefore emptied
 * before the next one.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createGatewayClientFixture, findFreePort, startScriptedGateway } from '../../../test/gatewayClientFixture.ts'
import { machine, useMachine } from '../core/machine.ts'
import { invalidateDetectEnvCache } from '../core/reportCache.ts'
import { probeSetupStatus } from './setupProbe.ts'

let host: ReturnType<typeof createGatewayClientFixture>
let now: number
beforeEach(() => {
  now = 1_000_000
  host = createGatewayClientFixture({
    platform: 'win32',
    now: () => now,
    spawnSync: (() => ({ status: 1, stdout: '' })) as never,
  })
  invalidateDetectEnvCache()
})
afterEach(() => host.release())

it('reports the gateway that answers, and keeps a full report for three seconds', async () => {
  const gateway = await startScriptedGateway(() => undefined)
  host.setGateway({ port: gateway.port })
  // Both calls begin before a report exists; getting the very same object shows that the second
  // one joined the probe of the first.
  const [first, joined] = await Promise.all([probeSetupStatus(), probeSetupStatus()])
  expect(joined).toBe(first)
  expect(first).toMatchObject({
    diriduzu: 'DiriDuzu 2026.6.1',
    diriduzuVersionSatisfied: true,
    diriduzuCommandReady: true,
    diriduzuRuntimeSourceLabel: '托管 DiriDuzu runtime',
    initialized: true,
    gatewayReachable: true,
    readyForConsole: true,
    gatewayServiceInstalled: false,
  })
  // Without the gateway's probe nothing is asked, and nothing is kept.
  const asked = gateway.requests.length
  expect(await probeSetupStatus({ skipGatewayProbe: true })).toMatchObject({
    gatewayReachable: false,
    readyForConsole: false,
    initialized: true,
  })
  expect(gateway.requests).toHaveLength(asked)
  await gateway.stop()

  // 2900 ms is less than the 3000 ms a report is kept, so the old one comes back although its
  // gateway has stopped.
  now += 2900
  expect(await probeSetupStatus()).toBe(first)
  invalidateDetectEnvCache()
  host.setGateway({ port: await findFreePort() })
  // Lets the pretended clock run twenty times as fast as the real one, so that a wait measured on
  // it soon comes to an end.
  const clock = setInterval(() => {
    now += 200
  }, 10)
  expect(await probeSetupStatus()).toMatchObject({ gatewayReachable: false, readyForConsole: false })
  clearInterval(clock)
})

it('never waits for the port on Linux, where only the service counts', async () => {
  const goBack = useMachine({ ...machine(), platform: 'linux' })
  expect(await probeSetupStatus()).toMatchObject({
    gatewayServiceLoaded: false,
    gatewayReachable: false,
    readyForConsole: false,
  })
  goBack()
})
