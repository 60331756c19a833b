import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createScriptRuntimeShell, writeGatewayPackage } from '../../../test/gatewayPackageFixture.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { flushLauncherLogFileQueueSync, resetLauncherLogCapture } from '../core/launcherLog.ts'
import { useMachine } from '../core/machine.ts'
import { useShell } from '../core/shellAccess.ts'
import { laterSteps } from '../core/laterSteps.ts'
import { isGatewayReachable } from './probes.ts'
import { detectEnv, isReadyForConsole, readDiriDuzuVersion } from './detectEnv.ts'
import { invalidateDetectEnvCache } from '../core/reportCache.ts'

vi.mock(import('./probes.ts'), async (load) => ({ ...(await load()), isGatewayReachable: vi.fn() }))
const probe = vi.mocked(isGatewayReachable)

let host: HostFixture
let logFile: string
let now = 0
const readLog = () => {
  flushLauncherLogFileQueueSync()
  return fs.readFileSync(logFile, 'utf8')
}
const countRuns = () => readLog().match(/--- 环境检测 ---/g)?.length

beforeEach(() => {
  now = 0
  host = createHostFixture({ platform: 'darwin', now: () => now })
  useShell(createScriptRuntimeShell())
  logFile = resetLauncherLogCapture()
  invalidateDetectEnvCache()
  probe.mockReset().mockResolvedValue(false)
})
afterEach(() => {
  vi.restoreAllMocks()
  host.release()
})

it('shares a run, answers its report for a while, and forgets it when something changed', async () => {
  const [first, second] = await Promise.all([detectEnv(), detectEnv()])
  expect(second).toBe(first)
  now = 1199
  expect(await detectEnv()).toBe(first)
  expect(countRuns()).toBe(1)
  now = 1200
  await detectEnv()
  expect(countRuns()).toBe(2)
  invalidateDetectEnvCache()
  await detectEnv()
  expect(countRuns()).toBe(3)
})

it('does not keep the late report of a run that was forgotten', async () => {
  let answer = (_online: boolean) => {}
  probe.mockImplementationOnce(
    () =>
      new Promise((resolve) => {
        answer = resolve
      }),
  )
  const late = detectEnv()
  await vi.waitFor(() => expect(probe).toHaveBeenCalled())
  writeGatewayPackage(clientPaths().BRIMLET_NODE_RUNTIME_HOME)
  invalidateDetectEnvCache()
  const fresh = detectEnv()
  await fresh
  answer(false)
  expect((await late).diriduzu).toBeNull()
  expect((await detectEnv()).diriduzu).toBe('DiriDuzu 2026.6.1')
})

it('forgets a failed run', async () => {
  vi.spyOn(laterSteps, 'migrateWeixinChannelAccountRuntimeConfigIfNeeded').mockImplementationOnce(() => {
    throw new Error('read-only disk')
  })
  await expect(detectEnv()).rejects.toThrow('read-only disk')
  expect(await detectEnv()).toMatchObject({
    diriduzu: null,
    diriduzuVersionSatisfied: false,
    diriduzuRuntimeSourceLabel: '',
    readyForConsole: false,
  })
  expect(readLog()).toContain('[stderr] 未检测到 2026.6.1 的内置/托管 DiriDuzu runtime，请先部署内置 runtime。')
})

it('tells what it found', async () => {
  writeGatewayPackage(clientPaths().BRIMLET_NODE_RUNTIME_HOME)
  fs.writeFileSync(clientPaths().ENV_PATH, 'CUSTOM_API_KEY=k')
  fs.writeFileSync(
    clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH,
    JSON.stringify({
      meta: { lastTouchedVersion: '2026.6.1' },
      models: { providers: { maker: {} } },
      agents: { defaults: { models: { one: {} } } },
    }),
  )
  for (const name of ['feishu', 'weixin']) fs.mkdirSync(path.join(clientPaths().DIRIDUZU_HOME, name))
  probe.mockResolvedValueOnce(true)
  expect(await detectEnv()).toMatchObject({
    diriduzu: 'DiriDuzu 2026.6.1',
    diriduzuCommandReady: true,
    nodePath: process.execPath,
    configured: true,
    initialized: true,
    gatewayReachable: true,
    readyForConsole: true,
    runtimeModelCoreReady: true,
  })
  for (const line of [
    '后续请重新绑定（清理 2 项）。',
    `Node.js 路径: ${process.execPath}`,
    'DiriDuzu 运行时来源: 托管 runtime',
    'DiriDuzu: DiriDuzu 2026.6.1 ✓',
    '状态: 已配置模型 / 已初始化',
    'Gateway 运行模式: 按需临时拉起 / 当前在线 / 握手成功',
    '--- 检测完成 ---',
  ])
    expect(readLog()).toContain(line)

  invalidateDetectEnvCache()
  expect(await detectEnv()).toMatchObject({ gatewayReachable: false, readyForConsole: true })
  expect(readLog()).toContain('当前离线 / 握手失败或端口未在线')

  // Elsewhere the gateway is a service, and without one nobody asks its port.
  const goBack = useMachine({ platform: 'linux' })
  invalidateDetectEnvCache()
  expect(await detectEnv()).toMatchObject({ gatewayReachable: false, readyForConsole: false })
  goBack()
  expect(probe).toHaveBeenCalledTimes(2)
})

it.each([
  ['win32', { diriduzuCommandReady: true }, true],
  ['win32', { diriduzuCommandReady: false, nodeReady: true }, false],
  ['darwin', { nodeReady: true }, true],
  ['linux', { nodeReady: true, gatewayReachable: true }, true],
  ['linux', { nodeReady: true, gatewayReachable: false }, false],
])('on %s with %j the console can be opened: %s', (platform, found, ready) => {
  const report = { diriduzuVersionSatisfied: true, initialized: true, ...found } as Parameters<
    typeof isReadyForConsole
  >[1]
  expect(isReadyForConsole(platform, report, { installed: true, loaded: true, ready: true })).toBe(ready)
  expect(
    isReadyForConsole(platform, { ...report, initialized: false }, { installed: true, loaded: true, ready: true }),
  ).toBe(false)
})

it('answers the version command, or why it cannot run', async () => {
  expect(await readDiriDuzuVersion()).toMatchObject({
    success: false,
    error: expect.stringMatching(/^DiriDuzu --version runtime 未就绪/),
  })
  writeGatewayPackage(clientPaths().BRIMLET_NODE_RUNTIME_HOME)
  expect(await readDiriDuzuVersion()).toEqual({ success: true, stdout: '2026.6.1', stderr: '' })
})
