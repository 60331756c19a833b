import fs from 'node:fs'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createGatewayClientFixture, startScriptedGateway, type Script } from '../../../test/gatewayClientFixture.ts'
import { startGateway } from '../../../standins/gateway/harness.ts'
import { clientPaths } from '../core/clientHome.ts'
import {
  closeGatewayControlRpc,
  connectGatewayControlRpc,
  isGatewayControlRpcConnected,
  onGatewayBrowserChange,
  requestGatewayControlRpc,
  resolveGatewayConnectionInfo,
} from './controlConnection.ts'

let client: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  client = createGatewayClientFixture({ now: Date.now })
})
afterEach(() => client.end())

async function runScript(script: Script, options?: Parameters<typeof startScriptedGateway>[1]) {
  const gateway = await startScriptedGateway(script, options)
  client.alsoRelease(() => gateway.stop())
  client.setGateway({ port: gateway.port })
  return gateway
}

const sentUnknown = { rpcRequestSent: true, rpcOutcomeUnknown: true }
const sentKnown = { rpcRequestSent: true, rpcOutcomeUnknown: false }
const notSent = { rpcRequestSent: false, rpcOutcomeUnknown: false }

it('pairs its device and is admitted by a gateway that checks signature and scopes', async () => {
  const gateway = await startGateway({ home: clientPaths().DIRIDUZU_HOME, config: { gateway: { port: 0 } } })
  client.alsoRelease(() => gateway.stop())
  client.setGateway({ port: Number(new URL(gateway.url).port) })
  const [first, second] = await Promise.all([
    requestGatewayControlRpc('health'),
    requestGatewayControlRpc('config.get'),
  ])
  expect(first).toMatchObject({ ok: true })
  expect(second).toMatchObject({ valid: true })
  const paired = JSON.parse(fs.readFileSync(`${clientPaths().DIRIDUZU_HOME}/devices/paired.json`, 'utf8')) as object
  expect(Object.values(paired)).toMatchObject([
    { clientId: 'gateway-client', scopes: ['operator.read', 'operator.write', 'operator.admin'] },
  ])
  await expect(requestGatewayControlRpc('no.such')).rejects.toMatchObject({
    code: 'METHOD_NOT_FOUND',
    rpcMethod: 'no.such',
    ...sentKnown,
  })
})

it('shares one socket, whose connect request says who asks', async () => {
  const gateway = await runScript(({ method }) => (method === 'connect' ? undefined : { from: method }))
  const refresh = vi.fn(async () => {
    throw new Error('no browser')
  })
  client.alsoRelease(onGatewayBrowserChange(refresh))
  expect(
    await Promise.all([requestGatewayControlRpc('a', 'no record'), requestGatewayControlRpc('b', { x: 1 })]),
  ).toEqual([{ from: 'a' }, { from: 'b' }])
  const [connect, a, b] = gateway.requests
  expect(gateway.requests).toHaveLength(3)
  expect(connect).toMatchObject({
    id: expect.stringMatching(/^control-connect-[\w-]{36}$/),
    params: {
      minProtocol: 4,
      maxProtocol: 4,
      role: 'operator',
      scopes: ['operator.read', 'operator.write', 'operator.admin'],
      caps: [],
      auth: { token: 'test-gateway-token' },
      device: { nonce: 'n1' },
      userAgent: 'quelvar-main-control',
      locale: 'zh-CN',
      client: {
        id: 'gateway-client',
        displayName: 'quelvar 控制面',
        platform: 'linux',
        mode: 'backend',
        instanceId: expect.stringMatching(/^quelvar-control-/),
      },
    },
  })
  expect([a?.params, b?.params, a?.id]).toEqual([{}, { x: 1 }, expect.stringMatching(/^control-[\w-]{36}$/)])
  gateway.broadcast('connect.challenge')
  gateway.broadcast('plugin.approval.resolved')
  await vi.waitFor(() => expect(refresh).toHaveBeenCalledTimes(1))
  expect(gateway.count('connect')).toBe(1)
})

it.each<[string, Script, { timeoutMs?: number }, object]>([
  [
    'a refusal',
    () => ({ ok: false, error: { message: 'no', code: 'forbidden' } }),
    {},
    { message: 'no', code: 'forbidden', ...sentKnown },
  ],
  [
    'silence',
    () => undefined,
    { timeoutMs: 30 },
    { message: 'Gateway RPC 请求超时：work', code: 'GATEWAY_RPC_TIMEOUT', ...sentUnknown },
  ],
  [
    'a restart',
    (_frame, socket) => socket.close(1012, 'service restart'),
    { timeoutMs: 0 },
    { message: 'Gateway 控制连接已断开（1012: service restart）', ...sentUnknown },
  ],
  [
    'a broken socket',
    (_frame, socket) => socket.terminate(),
    {},
    { message: 'Gateway 控制连接已断开（1006）', ...sentUnknown },
  ],
])('tells after %s what is known of the request', async (_name, script, options, error) => {
  await runScript((frame, socket) => (frame.method === 'connect' ? undefined : script(frame, socket)))
  await expect(requestGatewayControlRpc('work', {}, options)).rejects.toMatchObject({ rpcMethod: 'work', ...error })
})

it.each<[string, Script, object | undefined, string]>([
  [
    'refuses',
    ({ method }) => (method === 'connect' ? { ok: false, error: {} } : {}),
    undefined,
    'Gateway 控制连接认证失败',
  ],
  ['sends no nonce', () => ({}), { nonce: ' ' }, 'Gateway 控制连接缺少 challenge nonce'],
  ['hangs up', (_frame, socket) => socket.close(1008, 'go away'), undefined, 'Gateway 控制连接已断开（1008: go away）'],
])('sends nothing to a gateway that %s at the connect', async (_name, script, challenge, message) => {
  await runScript(script, challenge ? { challenge } : {})
  await expect(requestGatewayControlRpc('work')).rejects.toMatchObject({ message, rpcMethod: 'work', ...notSent })
  expect(isGatewayControlRpcConnected()).toBe(false)
})

it('bounds the handshake, and fails at once where nobody listens', async () => {
  const gateway = await runScript(() => undefined)
  gateway.sockets.removeAllListeners('connection')
  await expect(connectGatewayControlRpc({ connectTimeoutMs: 1 })).rejects.toThrow('Gateway 控制连接握手超时')
  await gateway.stop()
  await expect(requestGatewayControlRpc('work')).rejects.toMatchObject({ message: 'Gateway 控制连接失败', ...notSent })
})

it('gives up on request: waiting requests learn the reason, and the next one connects anew', async () => {
  const gateway = await runScript(({ method }) => (method === 'health' ? {} : undefined))
  await requestGatewayControlRpc('health')
  const waiting = ['one', 'two'].map((method) => requestGatewayControlRpc(method, {}, { timeoutMs: 0 }))
  await vi.waitFor(() => expect(gateway.requests).toHaveLength(4))
  closeGatewayControlRpc('Application quitting')
  expect(
    (await Promise.allSettled(waiting)).map(
      (result) => result.status === 'rejected' && { ...result.reason, message: result.reason.message },
    ),
  ).toEqual(
    ['one', 'two'].map((rpcMethod) => ({
      name: 'GatewayControlRpcError',
      message: 'Application quitting',
      rpcMethod,
      ...sentUnknown,
    })),
  )
  const connecting = connectGatewayControlRpc()
  closeGatewayControlRpc()
  await expect(connecting).rejects.toThrow('Gateway 控制连接已断开')
  await requestGatewayControlRpc('health')
  expect(isGatewayControlRpcConnected()).toBe(true)
})

it.each([
  [{}, { url: 'ws://127.0.0.1:18789', port: 18789, authMode: 'token', bindMode: 'loopback', token: '' }],
  [
    { port: '4000', bind: ' LAN ', customBindHost: '10.0.0.5', tls: { enabled: true } },
    { url: 'wss://10.0.0.5:4000', port: 4000, bindMode: 'lan' },
  ],
  [
    { port: 0, bind: 'lan', tls: { enabled: 'yes' } },
    { url: 'ws://127.0.0.1:18789', tlsEnabled: false },
  ],
  [
    { bind: 'custom', customBindHost: '10.0.0.5', auth: { token: ' t ' } },
    { url: 'ws://127.0.0.1:18789', token: 't' },
  ],
])('finds the gateway of %j', (gateway, info) => {
  client.writeConfig({ gateway })
  expect(resolveGatewayConnectionInfo()).toMatchObject(info)
})
