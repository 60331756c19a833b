import { afterEach, beforeEach, expect, it } from 'vitest'
import {
  createGatewayClientFixture,
  findFreePort,
  startScriptedGateway,
  type Script,
} from '../../../test/gatewayClientFixture.ts'
import { startGateway } from '../../../standins/gateway/harness.ts'
import { loadDiriDuzuRuntimeConfig, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { clientPaths } from '../core/clientHome.ts'
import { useMachine } from '../core/machine.ts'
import { GatewayControlRpcError, requestGatewayControlRpc } from './controlConnection.ts'
import {
  agentRuntimeConfigMatches,
  applyDiriDuzuRuntimeConfigViaGateway,
  canUseLegacyGatewayMutationFallback,
  diriDuzuRuntimeConfigsSemanticallyMatch,
  requestGatewayMutationRpc,
  resolveGatewayMutationReconcileTimeoutMs,
  resolveGatewayWriteRpcTimeoutMs,
} from './mutations.ts'

let client: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  client = createGatewayClientFixture({ now: Date.now })
})
afterEach(() => client.end())

async function runScript(script: Script, port = 0) {
  const gateway = await startScriptedGateway(script, { port })
  client.alsoRelease(() => gateway.stop())
  client.setGateway({ port: gateway.port })
  return gateway
}
const countLines = (text: string) => client.readLog().split(text).length - 1

it('holds a write for a gateway that is away, and sends it once', async () => {
  const port = await findFreePort()
  client.setGateway({ port })
  const written = requestGatewayMutationRpc('agents.update', { agentId: 'a' })
  await new Promise((resolve) => {
    setTimeout(resolve, 3000)
  })
  const gateway = await runScript(({ method }) => (method === 'connect' ? undefined : 'done'), port)
  expect(await written).toBe('done')
  expect(gateway.count('agents.update')).toBe(1)
  expect([
    countLines('mutation waiting for control connection operation=agents.update timeoutMs=60000'),
    countLines('mutation ready operation=agents.update'),
  ]).toEqual([1, 1])
})

it('sends a write whose answer was lost no second time, and a read again', async () => {
  let asked = 0
  const gateway = await runScript(({ method }, socket) => {
    if (method === 'connect') return undefined
    return ++asked % 2 === 1 ? socket.terminate() : { asked }
  })
  await expect(requestGatewayMutationRpc('cron.run')).rejects.toMatchObject({ rpcOutcomeUnknown: true })
  expect(gateway.count('cron.run')).toBe(1)
  asked = 0
  expect(await requestGatewayMutationRpc('config.get', {}, { retryOnOutcomeUnknown: true })).toEqual({ asked: 2 })
})

it("follows the gateway's hint when to come back, within bounds, until the time is over", async () => {
  const times: number[] = []
  await runScript(({ method }) => {
    if (method === 'connect') return undefined
    times.push(Date.now())
    return times.length > 3 ? 'ok' : { ok: false, error: { message: 'busy', code: 'unavailable', retryAfterMs: 0 } }
  })
  expect(await requestGatewayMutationRpc('work')).toBe('ok')
  expect(times[3]! - times[0]!).toBeGreaterThanOrEqual(290)
  times.length = 0
  const failure = await requestGatewayMutationRpc('late', {}, { connectWaitTimeoutMs: 1000 }).catch(
    (error: unknown) => error,
  )
  expect(failure).toMatchObject({
    message: 'busy',
    code: 'unavailable',
    rpcMethod: 'late',
    rpcRequestSent: false,
    gatewayMutationRequestSent: false,
  })
  expect(canUseLegacyGatewayMutationFallback(failure)).toBe(false)
})

it.each([
  ['the gateway lacks the method', { code: 'method_not_found', rpcRequestSent: true }, true],
  ['it was never sent', { message: 'unauthorized', rpcRequestSent: false }, true],
  ['it was refused', { message: 'invalid', rpcRequestSent: true, rpcOutcomeUnknown: false }, true],
  ['its outcome is uncertain', { message: 'x', rpcRequestSent: true, rpcOutcomeUnknown: true }, false],
  ['the gateway is only away', { message: 'Gateway 控制连接失败', rpcRequestSent: false }, false],
])('another way after %s: %#', (_name, fields, allowed) => {
  expect(canUseLegacyGatewayMutationFallback(Object.assign(new GatewayControlRpcError('failed'), fields))).toBe(allowed)
})

it('gives Windows longer', () => {
  expect([
    resolveGatewayWriteRpcTimeoutMs(-1),
    resolveGatewayMutationReconcileTimeoutMs('x'),
    resolveGatewayWriteRpcTimeoutMs(45_000),
  ]).toEqual([30_000, 5000, 45_000])
  const goBack = useMachine({ platform: 'win32' })
  expect([resolveGatewayWriteRpcTimeoutMs(30_000), resolveGatewayMutationReconcileTimeoutMs()]).toEqual([
    60_000, 15_000,
  ])
  goBack()
})

it('compares configurations by what they mean', () => {
  const base = {
    gateway: { port: 1, mode: 'local' },
    agents: { list: [{ id: 'a' }, { id: 'b' }] },
    meta: { lastTouchedAt: 1 },
  }
  expect(
    diriDuzuRuntimeConfigsSemanticallyMatch(base, {
      agents: base.agents,
      gateway: { mode: 'local', port: 1 },
      meta: { lastTouchedVersion: 'x' },
    }),
  ).toBe(true)
  expect(
    diriDuzuRuntimeConfigsSemanticallyMatch(base, { ...base, agents: { list: base.agents.list.toReversed() } }),
  ).toBe(false)
})

it('finds an agent in the configuration', () => {
  client.writeConfig({ agents: { list: [{ id: 'a', name: 'Ann', identity: { name: 'Other', avatar: 'x' } }] } })
  const matches = [
    {},
    { displayName: 'Ann ' },
    { displayName: 'Bea' },
    { avatar: 'x', displayName: 'Other' },
    { present: false },
  ]
  expect(matches.map((expected) => agentRuntimeConfigMatches(' a ', expected))).toEqual([
    true,
    true,
    false,
    true,
    false,
  ])
  expect([
    agentRuntimeConfigMatches('b', { present: false }),
    agentRuntimeConfigMatches('', { present: false }),
  ]).toEqual([true, false])
})

async function startRealGateway() {
  const port = await findFreePort()
  client.setGateway({ port })
  updateRuntimeConfig(() => {})
  const gateway = await startGateway({ home: clientPaths().DIRIDUZU_HOME })
  client.alsoRelease(() => gateway.stop())
  return gateway
}
const withSession = (value: string) => ({
  ...loadDiriDuzuRuntimeConfig(),
  session: { ...(loadDiriDuzuRuntimeConfig().session as object), mainKey: value },
})

it('applies a configuration, and reads the file back when the answer was lost', async () => {
  const gateway = await startRealGateway()
  expect(await applyDiriDuzuRuntimeConfigViaGateway(withSession('one'), { note: 'test' })).toMatchObject({
    ok: true,
    gatewayRestartScheduled: false,
    gatewayRestartObserved: false,
  })
  expect(loadDiriDuzuRuntimeConfig()).toMatchObject({ session: { mainKey: 'one' } })

  await gateway.play({ scene: 'drop-answer', method: 'config.apply', late: true })
  expect(await applyDiriDuzuRuntimeConfigViaGateway(withSession('two'))).toEqual({
    applied: true,
    reconciled: true,
    outcomeUnknown: false,
    gatewayRestartScheduled: false,
    gatewayRestartObserved: false,
  })
  expect(client.readLog()).toMatch(
    /reconciled operation=config\.apply elapsedMs=\d+ restartObserved=no restartReady=<not-required>/,
  )

  await gateway.play({ scene: 'drop-answer', method: 'config.apply' })
  const failure = await applyDiriDuzuRuntimeConfigViaGateway(withSession('three')).catch((error: unknown) => error)
  expect(failure).toMatchObject({ rpcOutcomeUnknown: true, gatewayMutationRequestSent: true })
  expect(canUseLegacyGatewayMutationFallback(failure)).toBe(false)
  expect(loadDiriDuzuRuntimeConfig()).toMatchObject({ session: { mainKey: 'two' } })
  expect(await requestGatewayControlRpc('health')).toMatchObject({ ok: true })
})

it('applies nothing without a record or a hash', async () => {
  await expect(applyDiriDuzuRuntimeConfigViaGateway([])).rejects.toThrow('Gateway config.apply 内容必须是对象')
  const gateway = await runScript(({ method }) => (method === 'connect' ? undefined : { hash: ' ' }))
  const failure = await applyDiriDuzuRuntimeConfigViaGateway({}).catch((error: unknown) => error)
  expect(failure).toMatchObject({ message: 'Gateway config.get 未返回 baseHash', gatewayMutationRequestSent: false })
  expect([gateway.count('config.apply'), canUseLegacyGatewayMutationFallback(failure)]).toEqual([0, true])
})
