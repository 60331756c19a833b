/*
 * Tests the connection data, the priming and the signing that the host offers to the page. Each
 * test gets its own client fixture and judges by answers, files and log lines. One also starts a
 * gateway and connects over a WebSocket, to show that a signature made here is really accepted.
 */
import fs from 'node:fs'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { createGatewayClientFixture } from '../../../test/gatewayClientFixture.ts'
import { startGateway } from '../../../standins/gateway/harness.ts'
import { clientPaths } from '../core/clientHome.ts'
import { getGatewayConnection, primeGatewayConnect, signGatewayConnect } from './pageConnection.ts'

let client: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  client = createGatewayClientFixture({ now: Date.now })
})
afterEach(() => client.release())

/**
 * Used for the signature and for the connect request alike, so the two agree unless a test changes
 * one of them.
 */
const PAGE = {
  clientId: 'webchat-ui',
  clientMode: 'webchat',
  displayName: 'quelvar 对话端',
  role: 'operator',
  scopes: ['operator.read', 'operator.write', 'operator.admin'],
  platform: 'linux',
  deviceFamily: '',
}

it('writes a token when there is none, and answers the same one from then on', () => {
  const first = getGatewayConnection()
  expect(first).toMatchObject({
    success: true,
    url: 'ws://127.0.0.1:18789',
    authMode: 'token',
    token: expect.stringMatching(/^[\da-f]{48}$/),
  })
  expect(getGatewayConnection()).toEqual(first)
  // With the home folder gone, the call must still succeed with no token and must not bring the
  // folder back.
  fs.rmSync(clientPaths().DIRIDUZU_HOME, { recursive: true })
  expect(getGatewayConnection()).toMatchObject({ success: true, token: '', port: 18789 })
  expect(fs.existsSync(clientPaths().DIRIDUZU_HOME)).toBe(false)
})

/** Connects as the page does, with what the host signed. */
async function connectAsPage(url: string, changes: object = {}) {
  const socket = new WebSocket(url)
  const nextFrame = () =>
    new Promise<string>((resolve) => {
      // The listener is added in the same turn as the connect or send before it, so the frame
      // cannot slip past.
      socket.once('message', (data) => resolve(String(data)))
    })
  // The gateway speaks first: its opening frame carries the nonce that has to be signed.
  const { nonce } = JSON.parse(await nextFrame()).payload
  // The signature always covers PAGE itself. What a test passes as changes reaches only the
  // request, which is how a mismatch is made.
  const { auth, device } = await signGatewayConnect({ ...PAGE, nonce })
  const { clientId: id, clientMode: mode, displayName, role, scopes, platform } = PAGE
  const params = {
    minProtocol: 4,
    maxProtocol: 4,
    client: { id, mode, displayName, platform, version: 'dev', instanceId: 'i' },
    role,
    scopes,
    caps: [],
    auth,
    device,
    ...changes,
  }
  socket.send(JSON.stringify({ type: 'req', id: '1', method: 'connect', params }))
  const answer = JSON.parse(await nextFrame()) as { ok: boolean }
  socket.terminate()
  return answer.ok
}

it('signs for the page so that the gateway admits it, but for no other scopes than the signed ones', async () => {
  const gateway = await startGateway({ home: clientPaths().DIRIDUZU_HOME, config: {} })
  try {
    expect(await connectAsPage(gateway.socketUrl)).toBe(true)
    // The list is as long as the signed one, but operator.approvals replaces operator.admin, so
    // the signature no longer fits.
    expect(
      await connectAsPage(gateway.socketUrl, { scopes: ['operator.read', 'operator.write', 'operator.approvals'] }),
    ).toBe(false)
  } finally {
    // Runs even if an expectation fails, so no gateway is left behind for later tests.
    await gateway.stop()
  }
  expect(client.readLog()).toMatch(
    /\[gateway-pairing\] identity-created device=\w{64} path=.*device\.json\n.*\[gateway-pairing\] repaired device=\w{64} request=\S+ scopes=operator\.read,/,
  )
})

it('keeps the private key, and says what is missing', async () => {
  const primed = await primeGatewayConnect()
  expect(primed).toMatchObject({ success: true, identity: { deviceId: primed.deviceId } })
  // The exact list of keys makes the test fail as soon as any further field of the identity gets
  // out.
  expect(Object.keys(primed.identity!)).toEqual(['deviceId', 'publicKeyPem'])
  // The failure arrives as an answer, not as a rejected promise.
  expect(await signGatewayConnect({ ...PAGE, nonce: '' })).toEqual({
    success: false,
    error: 'gateway connect challenge missing nonce',
    auth: {},
    device: null,
  })
  expect(client.readLog()).toContain('[gateway-pairing] sign-connect-error gateway connect challenge missing nonce')
})

it('signs although the pairing fails', async () => {
  fs.mkdirSync(`${clientPaths().DIRIDUZU_HOME}/devices`, { recursive: true })
  // A folder with something in it stands where the pairing file belongs, so it cannot be used as a
  // file.
  fs.mkdirSync(`${clientPaths().DIRIDUZU_HOME}/devices/paired.json/in-the-way`, { recursive: true })
  expect(await signGatewayConnect({ ...PAGE, nonce: 'n' })).toMatchObject({ success: true, device: { nonce: 'n' } })
  expect(client.readLog()).toMatch(/\[gateway-pairing\] failed error=.+ identityPath=.+ packageRoot=.+diriduzu/)
  // The same obstacle that signing survives does make priming fail, here as an answer with empty
  // fields.
  expect(await primeGatewayConnect({})).toMatchObject({
    success: false,
    error: expect.any(String),
    identity: null,
    scopes: [],
  })
})
