import fs from 'node:fs'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createGatewayClientFixture, findFreePort, startScriptedGateway } from '../../../test/gatewayClientFixture.ts'
import { createFastClock } from '../../../test/windowsTools.ts'
import { clientPaths } from '../core/clientHome.ts'
import { useShell } from '../core/shellAccess.ts'
import { createScriptRuntimeShell } from '../../../test/gatewayPackageFixture.ts'
import {
  checkService,
  onboard,
  openGatewayConsole,
  runDoctorFix,
  runTypedCommand,
  stopGateway,
} from './commandRequests.ts'

// Real programs start and end here, which takes a busy machine its time.
vi.setConfig({ testTimeout: 60_000 })

let host: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  host = createGatewayClientFixture({ now: createFastClock() })
})
afterEach(() => host.release())

it.each([
  ['diriduzu --version', { success: true, command: 'diriduzu --version', args: ['--version'], stdout: '2026.6.1' }],
  [
    '/opt/x/diriduzu.mjs "no such" \'a\\b\'',
    { success: false, args: ['no such', 'a\\b'], error: expect.stringContaining('unknown command: no such') },
  ],
  ['gateway "status', { success: false, error: '命令中存在未闭合的引号' }],
  ['  diriduzu ', { success: false, error: '请输入要执行的 DiriDuzu 命令参数' }],
])('the typed line %j', async (command, expected) => {
  expect(await runTypedCommand({ command })).toMatchObject(expected)
})

it('sets up a home once and keeps its token', async () => {
  expect(await onboard({ apiKey: 'key-of-the-account' })).toEqual({ success: true })
  const { token } = host.readConfig().gateway.auth
  expect(token).toMatch(/^[0-9a-f]{48}$/)
  expect(await onboard({})).toEqual({ success: true })
  expect(host.readConfig().gateway.auth.token).toBe(token)
  expect(fs.readFileSync(clientPaths().ENV_PATH, 'utf8')).toBe(
    'CUSTOM_API_KEY=\nOPENAI_API_KEY=\nPYTHONIOENCODING=utf-8\n',
  )
  expect(host.readLog()).toMatch(/已创建 Gateway 设备身份[^]*DiriDuzu 初始化后处理完成 ✓/)
})

it('opens the console with its token, and only after the command worked', async () => {
  const opened: string[] = []
  useShell({
    ...createScriptRuntimeShell(),
    opener: {
      openExternal: async (url: string) => {
        opened.push(url)
      },
    },
  } as never)
  host.setGateway({ port: 4321 })
  expect(await openGatewayConsole()).toMatchObject({
    success: true,
    url: 'http://127.0.0.1:4321/#token=test-gateway-token',
  })
  expect(opened).toEqual(['http://127.0.0.1:4321/#token=test-gateway-token'])
  fs.rmSync(clientPaths().BRIMLET_NODE_RUNTIME_HOME, { recursive: true })
  expect(await openGatewayConsole()).toMatchObject({ success: false, error: expect.stringContaining('runtime 未就绪') })
  expect(await runDoctorFix()).toMatchObject({ success: false })
  expect(opened).toHaveLength(1)
})

it('says when something still holds the port after a stop', async () => {
  host.setGateway({ port: await findFreePort() })
  expect(await stopGateway()).toEqual({ success: true })
  const stranger = await startScriptedGateway(() => undefined)
  host.setGateway({ port: stranger.port })
  expect(await checkService(`http://127.0.0.1:${stranger.port}/#token=x`)).toMatchObject({
    accessible: true,
    statusCode: 200,
  })
  expect(await stopGateway()).toEqual({ success: false, error: `端口 ${stranger.port} 仍被占用` })
  expect(host.readLog()).toMatch(/服务已停止。[^]*服务未能完全停止/)
  await stranger.stop()
})
