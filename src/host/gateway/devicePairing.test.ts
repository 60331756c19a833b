import fs from 'node:fs'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createGatewayClientFixture } from '../../../test/gatewayClientFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import {
  ensureGatewayDevicePairing,
  gatewayPairingRoleScopesAllow,
  primeGatewayConnectSecurity,
  resolveDiriDuzuDevicePairingApi,
} from './devicePairing.ts'
import type { PackageModule } from './packageModules.ts'

let client: ReturnType<typeof createGatewayClientFixture>
let now = 1_000_000
beforeEach(() => {
  client = createGatewayClientFixture({ now: () => now })
})
afterEach(() => client.release())

const pairedFile = () => `${clientPaths().DIRIDUZU_HOME}/devices/paired.json`
const readPaired = () =>
  Object.values(JSON.parse(fs.readFileSync(pairedFile(), 'utf8')) as Record<string, Record<string, unknown>>)[0]!
const changePaired = (changes: object) =>
  fs.writeFileSync(pairedFile(), JSON.stringify({ [String(readPaired().deviceId)]: { ...readPaired(), ...changes } }))

it('pairs once, trusts that for five minutes, and repairs what does not fit', async () => {
  const [first, second] = await Promise.all([
    primeGatewayConnectSecurity(),
    primeGatewayConnectSecurity({ scopes: [] }),
  ])
  expect(first).toMatchObject({
    success: true,
    repaired: true,
    identityCreated: true,
    scopes: ['operator.read', 'operator.write', 'operator.admin'],
  })
  expect(second).toMatchObject({ success: true, requestId: first.requestId, identityCreated: false })

  fs.rmSync(pairedFile())
  now += 299_999
  expect((await primeGatewayConnectSecurity()).requestId).toBe(first.requestId)
  now += 1
  expect(await primeGatewayConnectSecurity()).toMatchObject({ success: true, repaired: true })

  const readAgain = async () => {
    now += 300_000
    return (await primeGatewayConnectSecurity()).repaired
  }
  expect(await readAgain()).toBe(false)
  changePaired({ roles: undefined, role: 'operator' })
  expect(await readAgain()).toBe(false)
  for (const change of [
    { platform: 'darwin' },
    { scopes: ['operator.write'] },
    { publicKey: 'other' },
    { roles: ['node'] },
  ]) {
    changePaired(change)
    expect(await readAgain(), JSON.stringify(change)).toBe(true)
  }
})

it('tells why it did not pair, and asks again the next time', async () => {
  expect(await ensureGatewayDevicePairing({ scopes: [' '] })).toEqual({ success: false, reason: 'scopes-empty' })
  const refused = await ensureGatewayDevicePairing({ role: 'operator', scopes: ['node.run'] })
  expect(refused).toMatchObject({ success: false, reason: 'caller-missing-scope', scopes: ['node.run'] })
  const again = await ensureGatewayDevicePairing({ role: 'operator', scopes: ['node.run'] })
  expect(again.success).toBe(false)
  fs.rmSync(clientPaths().DIRIDUZU_HOME, { recursive: true })
  fs.writeFileSync(clientPaths().DIRIDUZU_HOME, '')
  expect(await ensureGatewayDevicePairing({ scopes: ['operator.read'] })).toMatchObject({
    success: false,
    reason: 'identity-create-failed',
    error: expect.any(String),
  })
})

it.each([
  ['operator', ['operator.read', 'operator.admin'], ['operator.admin'], true],
  ['operator', ['operator.read', 'operator.write'], ['operator.write'], true],
  ['operator', ['operator.admin'], ['operator.write'], false],
  ['operator', ['node.run'], ['operator.admin', 'node.run'], false],
  ['operator', ['operator.pairing'], ['operator.pairing'], true],
  ['node', ['node.run'], ['node.run'], true],
  ['node', ['operator.read'], ['operator.read'], false],
  ['', ['operator.read'], ['operator.read'], false],
  ['', [], [], true],
])('role %j asking for %j with %j: %j', (role, requested, allowed, answer) => {
  expect(gatewayPairingRoleScopesAllow(role, requested, allowed)).toBe(answer)
})

it("finds the operations under their names, their functions' names or the letters of a packaged build", async () => {
  const calls = vi.fn()
  const record =
    (name: string) =>
    (...args: unknown[]) => {
      calls(name, ...args)
    }
  const { DIRIDUZU_HOME } = clientPaths()
  const run = async (module: PackageModule) => {
    calls.mockClear()
    const api = resolveDiriDuzuDevicePairingApi(module)
    await api.getPairedDevice('d', 'home')
    await api.requestDevicePairing({}, 'home')
    await api.approveDevicePairingRequest('r', 'operator', ['s'])
    return calls.mock.calls
  }
  const short = {
    a: record('get'),
    p: record('request'),
    n: record('approve'),
    t: record('bootstrap'),
    r: record('wrong'),
    s: record('wrong'),
  }
  const withCaller = ['approve', 'r', { callerScopes: ['s'] }, DIRIDUZU_HOME]
  expect(await run(short)).toEqual([['get', 'd', 'home'], ['request', {}, 'home'], withCaller])
  expect(await run({ r: record('get'), s: record('request'), t: record('approve') })).toEqual([
    ['get', 'd', 'home'],
    ['request', {}, 'home'],
    ['approve', 'r', DIRIDUZU_HOME],
  ])
  const approveBootstrapDevicePairing = record('bootstrap')
  expect((await run({ r: record('get'), s: record('request'), approveBootstrapDevicePairing })).at(-1)).toEqual([
    'bootstrap',
    'r',
    { roles: ['operator'], scopes: ['s'] },
    DIRIDUZU_HOME,
  ])
  const named = {
    x: function getPairedDevice() {},
    y: function requestDevicePairing() {},
    z: function approveDevicePairing(..._all: unknown[]) {
      calls('named', ..._all)
    },
  }
  expect(await run(named)).toEqual([['named', 'r', DIRIDUZU_HOME]])
  expect(() => resolveDiriDuzuDevicePairingApi({ s: record('request') })).toThrow(
    'DiriDuzu 设备配对模块缺少接口：getPairedDevice, approveDevicePairing',
  )
})
