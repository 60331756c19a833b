import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createGatewayClientFixture, startScriptedGateway } from '../../../test/gatewayClientFixture.ts'
import { recordedTools } from '../../../test/recordedTools.ts'
import { useMachine, type Machine } from '../core/machine.ts'
import { checkService, openGatewayConsole } from './commandRequests.ts'
import { requestGatewayControlRpc } from './controlConnection.ts'
import { resolveGatewayConnectionInfo } from './connectionInfo.ts'
import { signGatewayConnect } from './pageConnection.ts'
import { moveGateway } from './portConflict.ts'
import { findServingUsers, isServedByAnotherUser } from './portOwner.ts'
import { probeGatewayHandshake } from './probes.ts'
import { startGateway } from './startRequest.ts'

let client: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  client = createGatewayClientFixture({ now: Date.now })
})
afterEach(async () => {
  vi.restoreAllMocks()
  await client.end()
})

it("says nothing secret to another user's program, whatever it answers, and moves away from it with a new token", async () => {
  const gateway = await startScriptedGateway(() => ({}))
  client.alsoRelease(() => gateway.stop())
  client.setGateway({ port: gateway.port })
  const { url, token } = resolveGatewayConnectionInfo()
  expect(await probeGatewayHandshake(url, token)).toEqual({ success: true })
  gateway.requests.length = 0

  // To the kernel the listener is still this user's; the client takes itself for somebody else.
  vi.spyOn(process, 'geteuid').mockReturnValue(process.geteuid!() + 1)
  expect(await probeGatewayHandshake(url, token)).toMatchObject({
    success: false,
    error: expect.stringContaining('其他用户'),
  })
  await expect(requestGatewayControlRpc('health')).rejects.toThrow('其他用户')
  const request = { nonce: 'n', clientId: 'webchat-ui', clientMode: 'webchat', scopes: ['operator.read'], url }
  expect(await signGatewayConnect(request)).toMatchObject({ success: false, isRefused: true, auth: {}, device: null })
  expect(await checkService()).toMatchObject({ accessible: false })
  expect(await openGatewayConsole()).toMatchObject({ success: false })
  const answer = await startGateway()
  expect(answer).toMatchObject({ success: false, portConflict: { port: gateway.port } })
  expect(gateway.requests).toEqual([])

  const { freePort } = answer.portConflict!
  moveGateway(freePort)
  expect(resolveGatewayConnectionInfo()).toMatchObject({ port: freePort, token: expect.not.stringMatching(token) })
})

const row = (local: string, state: string, user: number, inode = 5) =>
  `  1: ${local} 00000000:0000 ${state} 00000000:00000000 00:00000000 00000000  ${user}        0 ${inode} 1 0`
it.each([
  ['a listener', [row('0100007F:4965', '0A', 7)], [7]],
  ['one for all addresses', [row('00000000:4965', '0A', 7), row('0200007F:4965', '0A', 8)], [7, 8]],
  [
    'one for this address before the others',
    [row('00000000000000000000000001000000:4965', '0A', 8), row('0000000000000000FFFF00000100007F:4965', '0A', 7)],
    [7],
  ],
  [
    'who keeps connections and has let go of the port',
    [row('0100007F:4965', '01', 8), row('0100007F:4965', '0A', 7)],
    [8, 7],
  ],
  [
    'nobody: ended, not accepted yet, another port',
    [row('0100007F:4965', '06', 0), row('0100007F:4965', '01', 0, 0), row('0100007F:4966', '0A', 8)],
    [],
  ],
])('finds behind a port %s', (_name, rows, users) => {
  expect(findServingUsers(['  sl  local_address rem_address', ...rows].join('\n'), '127.0.0.1', 18789)).toEqual(users)
})

it.each([
  ['1', false],
  ['2', true],
  ['', false],
])('on Windows asks for the session of the program: %j', (session, isForeign) => {
  const { spawnSync } = recordedTools({
    netstat: '  TCP    0.0.0.0:18789          0.0.0.0:0              LISTENING       4242',
    'PID eq 4242': session && `"node.exe","4242","Console","${session}","1 K"`,
    tasklist: `"node.exe","${process.pid}","Console","1","1 K"`,
  })
  const goBack = useMachine({ platform: 'win32', spawnSync })
  expect(isServedByAnotherUser('ws://127.0.0.1:18789')).toBe(isForeign)
  goBack()
})

const MAC_ROW = 'tcp4       0      0  127.0.0.1.18789        *.*                    LISTEN'
it.each<[string, Record<string, string>, boolean]>([
  ["the user's own program", { lsof: '4242', netstat: MAC_ROW }, false],
  ["somebody else's", { lsof: '', netstat: MAC_ROW }, true],
  ['nobody', { lsof: '', netstat: 'tcp4 0 0 127.0.0.1.52000 127.0.0.1.18789 TIME_WAIT' }, false],
  ['a program that the tool found no time to name', { netstat: MAC_ROW }, false],
])('on a Mac finds %s', (_name, answers, isForeign) => {
  const spawnSync = (command: string) => ({
    status: 1,
    stdout: answers[command] ?? '',
    ...(command in answers ? {} : { error: new Error('ETIMEDOUT') }),
  })
  const goBack = useMachine({ platform: 'darwin', spawnSync: spawnSync as unknown as Machine['spawnSync'] })
  expect(isServedByAnotherUser('ws://127.0.0.1:18789')).toBe(isForeign)
  goBack()
})
