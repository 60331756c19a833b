import http from 'node:http'
import { createServer, type AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, it } from 'vitest'
import {
  createGatewayClientFixture,
  findFreePort,
  startScriptedGateway,
  type Script,
} from '../../../test/gatewayClientFixture.ts'
import { startGateway } from '../../../standins/gateway/harness.ts'
import {
  checkHttpServiceAccessible,
  isRecoverableGatewayProbeFailure,
  probeGatewayControlRpcReady,
  probeGatewayHandshake,
  waitForAnyHttpServiceAccessible,
  waitForPortRelease,
  waitForTcpPort,
} from './probes.ts'

let client: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  client = createGatewayClientFixture({ now: Date.now })
})
afterEach(() => client.end())

async function serve(answer: http.RequestListener): Promise<string> {
  const server = http.createServer(answer).listen(0, '127.0.0.1')
  await new Promise((resolve) => {
    server.once('listening', resolve)
  })
  client.alsoRelease(() => {
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

it('looks at a console without its token, and follows no redirect', async () => {
  const asked: string[] = []
  const base = await serve((request, response) => {
    asked.push(request.url!)
    response.writeHead(Number(request.url!.slice(1)), { location: '/200' }).end()
  })
  const statuses = [200, 302, 401, 403, 404, 500]
  const reports = await Promise.all(
    statuses.map((status) => checkHttpServiceAccessible(` ${base}/${status}#token=secret `)),
  )
  expect(reports.map(({ accessible, statusCode }) => [statusCode, accessible])).toEqual([
    [200, true],
    [302, true],
    [401, true],
    [403, true],
    [404, false],
    [500, false],
  ])
  expect(reports[0]).toEqual({
    accessible: true,
    statusCode: 200,
    url: `${base}/200#token=secret`,
    probeUrl: `${base}/200`,
  })
  expect(asked.sort()).toEqual(statuses.map((status) => `/${status}`))
})

it('says why a console is not there', async () => {
  const silent = await serve(() => {})
  expect(await checkHttpServiceAccessible(silent, 30)).toMatchObject({ accessible: false, error: 'timeout' })
  for (const target of ['file:///etc/passwd', 'nonsense', '', `http://127.0.0.1:${await findFreePort()}`]) {
    expect(await checkHttpServiceAccessible(target)).toMatchObject({
      accessible: false,
      error: expect.stringMatching(/.+/),
    })
  }
  expect(await waitForAnyHttpServiceAccessible(['', '  '])).toEqual({
    accessible: false,
    url: '',
    probeUrl: '',
    error: 'missing target',
  })
  const late = await serve(
    (() => {
      let visits = 0
      return (_request, response) => response.writeHead(++visits < 3 ? 500 : 200).end()
    })(),
  )
  expect(
    await waitForAnyHttpServiceAccessible([`http://127.0.0.1:${await findFreePort()}`, late], 3000, 10),
  ).toMatchObject({ accessible: true, url: late })
})

it('sees a port open, close and stay closed', async () => {
  const server = createServer((socket) => socket.on('error', () => {})).listen(0, '127.0.0.1')
  await new Promise((resolve) => {
    server.once('listening', resolve)
  })
  const { port } = server.address() as AddressInfo
  expect(await waitForTcpPort('127.0.0.1', port, 0)).toBe(true)
  expect(await waitForPortRelease('127.0.0.1', port, 1)).toBe(false)
  const released = waitForPortRelease('127.0.0.1', port)
  setTimeout(() => server.close(), 20)
  expect(await released).toBe(true)
  expect(await waitForTcpPort('127.0.0.1', port, 0)).toBe(false)
})

it('tells a gateway that takes its token from one that refuses it', async () => {
  const gateway = await startGateway()
  client.alsoRelease(async () => {
    await gateway.stop()
    gateway.remove()
  })
  expect(await probeGatewayHandshake(gateway.socketUrl, gateway.token)).toEqual({ success: true })
  const refused = await probeGatewayHandshake(gateway.socketUrl, 'wrong')
  expect(refused).toEqual({ success: false, error: expect.stringMatching(/.+/) })
  expect(isRecoverableGatewayProbeFailure((refused as { error: string }).error, 'linux')).toBe(false)
})

it.each<[Script, object | undefined, string]>([
  [() => undefined, { nonce: '' }, 'gateway connect challenge missing nonce'],
  [({ method }) => (method === 'connect' ? { ok: false } : {}), undefined, 'gateway connect unauthorized'],
  [(_frame, socket) => socket.terminate(), undefined, 'gateway socket closed (1006)'],
  [(_frame, socket) => socket.close(1008, 'device-required'), undefined, 'device-required'],
])('names a failed handshake %#', async (script, challenge, error) => {
  const gateway = await startScriptedGateway(script, challenge ? { challenge } : {})
  client.alsoRelease(() => gateway.stop())
  expect(await probeGatewayHandshake(`ws://127.0.0.1:${gateway.port}`)).toEqual({ success: false, error })
})

it('names what never became a handshake', async () => {
  expect(await probeGatewayHandshake('nonsense')).toEqual({ success: false, error: expect.stringMatching(/URL/i) })
  expect(await probeGatewayHandshake(`ws://127.0.0.1:${await findFreePort()}`)).toEqual({
    success: false,
    error: expect.stringContaining('ECONNREFUSED'),
  })
  const mute = createServer(() => {}).listen(0, '127.0.0.1')
  await new Promise((resolve) => {
    mute.once('listening', resolve)
  })
  client.alsoRelease(() => mute.close())
  expect(await probeGatewayHandshake(`ws://127.0.0.1:${(mute.address() as AddressInfo).port}`, '', 50)).toEqual({
    success: false,
    error: 'gateway handshake timeout',
  })
  client.setGateway({ port: await findFreePort() })
  expect(await probeGatewayControlRpcReady(10)).toMatchObject({
    success: false,
    via: 'gateway-rpc',
    error: 'Gateway 控制连接失败',
  })
})

it.each([
  ['Gateway Socket Closed (1008)', 'linux', true],
  ['gateway token mismatch', 'linux', false],
  ['bootstrap-role-not-allowed', ' Darwin ', true],
  ['bootstrap-role-not-allowed', 'win32', false],
  ['', 'darwin', false],
])('%j on %s may pass by itself: %j', (error, platform, recoverable) => {
  expect(isRecoverableGatewayProbeFailure(error, platform)).toBe(recoverable)
})
