import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { ensureBrowser } from '../../../scripts/browser.mjs'
import { startGateway, type Loose, type RunningGateway } from '../../../standins/gateway/harness.ts'
import { copyGatewayPackage, createScriptRuntimeShell } from '../../../test/gatewayPackageFixture.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { ensureLauncherLogFile, flushLauncherLogFileQueueSync } from '../core/launcherLog.ts'
import { useMachine } from '../core/machine.ts'
import { useShell } from '../core/shellAccess.ts'
import { patchChromeMcpSource } from './diriDuzuBrowserRuntime.ts'
import { createSubagentOrphanGuard } from './diriDuzuCollaborationRecovery.ts'
import { patchDiriDuzuMemorySearchToolSource, validateDiriDuzuMemorySearchToolPatch } from './edits/memoryIndex.ts'
import { resolveChromeMcpEntry } from './environment.ts'
import { readModules } from './edits/moduleFiles.ts'
import {
  clearDiriDuzuRuntimePatchCache,
  ensureDiriDuzuRuntimePatchesSync,
  type RuntimePatchesResult,
} from './gatewayEdits.ts'

const PROJECT = path.resolve(import.meta.dirname, '../../..')
const SWITCH = { QUELVAR_TEST_SWITCH: '1' }
const ORPHAN_ERROR = '协作执行记录已丢失，已结束残留状态；原任务是否完成尚未确认。'

const distOf = (packageRoot: string) => path.join(packageRoot, 'dist')
const readDist = (packageRoot: string) =>
  Object.fromEntries(
    fs
      .readdirSync(distOf(packageRoot), { withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ name }) => [name, fs.readFileSync(path.join(distOf(packageRoot), name), 'utf8')]),
  )
const load = (packageRoot: string, name: string): Promise<Loose> =>
  import(/* @vite-ignore */ pathToFileURL(path.join(distOf(packageRoot), name)).href)
const logText = () => {
  flushLauncherLogFileQueueSync()
  return fs.readFileSync(ensureLauncherLogFile(), 'utf8')
}

let host: HostFixture
let packageRoot: string
let first: RuntimePatchesResult

beforeAll(() => {
  host = createHostFixture()
  useShell(createScriptRuntimeShell(SWITCH))
  packageRoot = copyGatewayPackage(path.join(host.home, 'runtime'))
  clearDiriDuzuRuntimePatchCache()
  first = ensureDiriDuzuRuntimePatchesSync({ packageRoot })
})
afterAll(() => host.release())

describe('editing the installed gateway', () => {
  test('a scanner at the new modules leaves no edit out', () => {
    const dist = path.join(host.home, 'held')
    fs.mkdirSync(dist)
    fs.writeFileSync(path.join(dist, 'a.js'), 'text')
    const goBack = useMachine({ platform: 'win32' })
    const read = vi.spyOn(fs, 'readFileSync').mockImplementationOnce(() => {
      throw Object.assign(new Error('held'), { code: 'EBUSY' })
    })
    try {
      expect(readModules(dist, /^a/)).toMatchObject([{ name: 'a.js', text: 'text' }])
    } finally {
      read.mockRestore()
      goBack()
    }
  })

  test('every edit finds its place, and a second pass changes no file', () => {
    expect(first).toMatchObject({
      changed: true,
      skipped: false,
      memoryIndexPatch: { changed: true },
      duplicatePluginInstallArchivePatch: { changed: true, stateMigrationCandidateCount: 1 },
      abortSessionLockLifecyclePatch: { changed: true, selectionCandidateCount: 1 },
      envCapturePatch: { changed: true },
      browserRuntimePatch: { changed: true },
      collaborationRecoveryPatch: { changed: true },
    })
    expect(ensureDiriDuzuRuntimePatchesSync({ packageRoot })).toMatchObject({ reason: 'cached-runtime-patches' })
    const edited = readDist(packageRoot)
    const logged = logText()
    clearDiriDuzuRuntimePatchCache()
    expect(ensureDiriDuzuRuntimePatchesSync({ packageRoot })).toMatchObject({
      changed: false,
      skipped: false,
      memoryIndexPatch: { files: [] },
    })
    expect(readDist(packageRoot)).toEqual(edited)
    expect(logText()).toBe(logged)
    expect(logged).toContain('DiriDuzu abort session-lock lifecycle patch applied in place: 1 file(s)')
  })

  test('what cannot be edited stays as it is, is logged, and is tried again', () => {
    const other = copyGatewayPackage(path.join(host.home, 'other'))
    fs.rmSync(path.join(distOf(other), 'selection-attempt.js'))
    fs.rmSync(path.join(distOf(other), 'server-context-browser.js'))
    fs.writeFileSync(path.join(other, 'package.json'), '{ "version": "2026.6.2" }')
    const before = readDist(other)
    const goBack = useMachine({ platform: 'win32' })
    const result = ensureDiriDuzuRuntimePatchesSync({ packageRoot: other })
    goBack()
    expect(result).toMatchObject({
      envCapturePatch: { changed: false, skipped: true, reason: 'windows' },
      abortSessionLockLifecyclePatch: {
        reason: 'patch-failed',
        error: `found no session-lock controller under ${distOf(other)}`,
      },
      browserRuntimePatch: { reason: 'patch-failed', error: '当前 DiriDuzu runtime 缺少浏览器连接等待入口' },
      collaborationRecoveryPatch: { reason: 'patch-failed', error: '协作任务恢复需要适配当前 DiriDuzu 版本' },
    })
    const changed = Object.entries(readDist(other))
      .filter(([name, text]) => text !== before[name])
      .map(([name]) => name)
    expect(changed.sort()).toEqual(['manager-memory-index.js', 'state-migrations-plugins.js', 'tools-memory-search.js'])
    expect(logText()).toContain('浏览器连接组件需要更新 DiriDuzu runtime: 当前 DiriDuzu runtime 缺少浏览器连接等待入口')
    expect(ensureDiriDuzuRuntimePatchesSync({ packageRoot: other })).toMatchObject({ skipped: false })
  })

  test('pieces that an earlier client left out are added, whatever the line ends', () => {
    const stock = fs.readFileSync(path.join(PROJECT, 'standins/gateway/package/dist/tools-memory-search.js'), 'utf8')
    const whole = patchDiriDuzuMemorySearchToolSource(stock, 'tools.js')
    const half = whole.replace(/^( *)async function retryRelaxed[\s\S]*?\n\1\}\n/m, '')
    expect(() => validateDiriDuzuMemorySearchToolPatch(half, 'tools.js')).toThrow(
      'has relaxed retry call without definition in tools.js',
    )
    expect(patchDiriDuzuMemorySearchToolSource(half, 'tools.js')).toBe(whole)
    const windows = patchDiriDuzuMemorySearchToolSource(stock.replaceAll('\n', '\r\n'), 'tools.js')
    validateDiriDuzuMemorySearchToolPatch(windows, 'tools.js')
    expect(windows.replaceAll('\r', '')).toBe(whole)

    const browser = readDist(packageRoot)['chrome-mcp-session.js']!
    const older = browser.replace('-mcp-v2', '-mcp-v1').replace(" '--filesystem-root', resolvePreferredTmpDir(),", '')
    expect(older).not.toContain('--filesystem-root')
    expect(patchChromeMcpSource(older)).toBe(browser)
  })
})

describe('the edited gateway', () => {
  let gateway: RunningGateway
  let client: Loose
  let mcpLog: string
  let clock: string

  const start = async (home?: string) => {
    const preload = `import fs from 'node:fs'; const now = Date.now; Date.now = () => now() + Number(fs.readFileSync(${JSON.stringify(clock)}, 'utf8'))`
    gateway = await startGateway({
      home,
      entry: path.join(packageRoot, 'diriduzu.mjs'),
      ...(!home && {
        config: {
          tools: { profile: 'full' },
          agents: { list: [{ id: 'main' }, { id: 'helper' }], defaults: { subagents: { allowAgents: ['*'] } } },
        },
      }),
      env: {
        QUELVAR_CHROME_MCP_ENTRY: path.join(PROJECT, 'standins/gateway/chrome-mcp-fake.js'),
        CHROME_MCP_FAKE_LOG: mcpLog,
        NODE_OPTIONS: `--import data:text/javascript,${encodeURIComponent(preload)}`,
      },
    })
    client = await gateway.connect()
  }
  beforeAll(async () => {
    mcpLog = path.join(host.home, 'mcp.log')
    clock = path.join(host.home, 'clock')
    fs.writeFileSync(clock, '0')
    await start()
  })
  afterAll(async () => {
    await gateway?.stop()
    gateway?.remove()
  })

  const run = async (runId: string, ...steps: object[]): Promise<string[]> => {
    const sessionKey = `agent:main:${runId}`
    await gateway.play({ scene: 'reply', sessionKey, steps: [...steps, { text: 'Done.' }] })
    await client.request('chat.send', {
      sessionKey,
      message: 'go',
      deliver: false,
      idempotencyKey: runId,
      attachments: [],
    })
    await client.event('chat', (payload: Loose) => payload.runId === runId && payload.state !== 'delta')
    const { messages } = await client.request('chat.history', { sessionKey, limit: 60, maxChars: 500_000 })
    return messages
      .filter((message: Loose) => message.role === 'toolResult')
      .map((message: Loose) => message.content[0].text)
  }

  test('memory search mends an index without metadata, and looks again with a lower bar', async () => {
    const workspace = (await client.request('agents.list')).agents.find((agent: Loose) => agent.id === 'main')
      .workspace as string
    fs.mkdirSync(workspace, { recursive: true })
    fs.writeFileSync(path.join(workspace, 'MEMORY.md'), 'The user likes green tea.\n')
    const found = await run(
      'memory',
      { tool: 'memory_search', args: { query: 'green tea' } },
      { tool: 'memory_search', args: { query: 'green boats cars planes' } },
      { tool: 'memory_search', args: { query: 'green boats cars planes', minScore: 0.5 } },
    )
    expect(found).toEqual([
      expect.stringContaining('green tea'),
      expect.stringContaining('green tea'),
      'Nothing found.',
    ])
  })

  test('an index that is built again keeps its metadata', async () => {
    const workspace = path.join(host.home, 'indexed')
    fs.mkdirSync(workspace)
    process.env.DIRIDUZU_STATE_DIR = path.join(host.home, 'index-state')
    const manager = new (await load(packageRoot, 'manager-memory-index.js')).MemoryIndexManager({ id: 'x', workspace })
    delete process.env.DIRIDUZU_STATE_DIR
    for (let times = 0; times < 3; times += 1) await manager.sync({ reason: 'test', force: true })
    expect(manager.status().pausedReason).toBe('')
    manager.close()
  })

  test('an attempt that ended takes no lock and writes nothing', async () => {
    const sessionFile = path.join(host.home, 'session.jsonl')
    const { createEmbeddedAttemptSessionLockController } = await load(packageRoot, 'selection-attempt.js')
    const controller = await createEmbeddedAttemptSessionLockController({ sessionFile })
    await controller.releaseForPrompt()
    await controller.dispose()
    await expect(controller.writeSession(() => 'late')).rejects.toMatchObject({
      name: 'AbortError',
      message: `embedded attempt session lock controller is disposed: ${sessionFile}`,
    })
    await controller.reacquireAfterPrompt()
    await (await controller.acquireForCleanup()).release()
    expect(fs.existsSync(`${sessionFile}.lock`)).toBe(false)
  })

  test('child programs run in script-runtime mode: the login shell and the Chrome server of the client', async () => {
    expect(await run('shell', { tool: 'exec', args: { command: 'echo "$QUELVAR_TEST_SWITCH"' } })).toEqual(['1'])
    await client.request('browser.request', {
      method: 'POST',
      path: '/start',
      query: { profile: 'user' },
      timeoutMs: 5000,
    })
    const [started, ...more] = fs
      .readFileSync(mcpLog, 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line) as Loose)
    expect(more).toEqual([])
    expect(started.args).toEqual([
      expect.stringMatching(/chrome-mcp-fake\.js$/),
      '--filesystem-root',
      expect.stringMatching(/diriduzu$/),
      '--autoConnect',
      '--no-page-id-routing',
      '--no-usage-statistics',
    ])
    expect(started.env).toMatchObject(SWITCH)
  })

  test('work whose agent died with an earlier gateway is ended as lost, after two looks', async () => {
    const work = { scene: 'reply', agentId: 'helper', steps: [{ text: 'slow words that never end', pieceMs: 60_000 }] }
    await gateway.play(work)
    await gateway.play(work)
    const spawn = { tool: 'sessions_spawn', args: { agentId: 'helper', task: 'work' } }
    await run('give', spawn, spawn)
    const tasks = async (): Promise<Loose[]> => (await client.request('tasks.list', {})).tasks
    // Both models are asked, so that no transcript is locked any more.
    const sessions = path.join(gateway.home, 'agents', 'helper', 'sessions')
    await expect
      .poll(
        () =>
          fs.readdirSync(sessions).filter((name) => name.endsWith('.jsonl')).length -
          fs.readdirSync(sessions).filter((name) => name.endsWith('.lock')).length,
      )
      .toBe(2)
    const plugins = path.join(gateway.home, 'plugins')
    await gateway.stop('SIGKILL')
    fs.mkdirSync(plugins, { recursive: true })
    for (const name of ['installs.json', 'installs.json.migrated']) fs.writeFileSync(path.join(plugins, name), '{}')
    await start(gateway.home)
    // The list of an earlier gateway that was archived before does not stay.
    expect(fs.readdirSync(plugins)).not.toContain('installs.json')

    const [one, two] = await tasks()
    expect([one.status, two.status]).toEqual(['running', 'running'])
    const lookAfter = async (minutes: number) => {
      fs.writeFileSync(clock, String(minutes * 60_000))
      return (await gateway.play({ scene: 'sweep-tasks' })).lost
    }
    expect(await lookAfter(4)).toBe(0)
    expect(await lookAfter(10)).toBe(0)
    fs.writeFileSync(clock, String(11 * 60_000))
    expect(await client.request('tasks.cancel', { taskId: one.taskId })).toMatchObject({
      found: true,
      cancelled: false,
      reason: ORPHAN_ERROR,
    })
    expect(await lookAfter(11)).toBe(1)
    expect(await tasks()).toMatchObject([
      { status: 'lost', error: ORPHAN_ERROR },
      { status: 'lost', error: ORPHAN_ERROR },
    ])
  })
})

test("the edited gateway works in the user's own browser through the server that ships with the client", async () => {
  const gateway = await startGateway({
    entry: path.join(packageRoot, 'diriduzu.mjs'),
    env: { QUELVAR_CHROME_MCP_ENTRY: resolveChromeMcpEntry() },
  })
  // Where the server looks for a browser whose user allowed remote debugging.
  const profile = path.join(gateway.home, '.config', 'google-chrome')
  fs.mkdirSync(profile, { recursive: true })
  const browser = spawn(
    ensureBrowser(),
    [
      '--headless=new',
      '--no-sandbox',
      '--disable-gpu',
      `--user-data-dir=${profile}`,
      '--remote-debugging-port=0',
      'data:text/html,<title>Tea</title><button>Order</button>',
    ],
    {
      stdio: 'ignore',
      env: { ...process.env, HOME: gateway.home },
    },
  )
  try {
    await expect.poll(() => fs.existsSync(path.join(profile, 'DevToolsActivePort')), { timeout: 10_000 }).toBe(true)
    const client = await gateway.connect()
    const browse = (method: string, route: string, body?: object): Promise<Loose> =>
      client.request('browser.request', { method, path: route, query: { profile: 'user' }, body, timeoutMs: 45_000 })
    await browse('POST', '/start')
    expect((await browse('GET', '/tabs')).tabs).toMatchObject([{ targetId: '1', title: 'Tea', selected: true }])
    expect((await browse('GET', '/snapshot')).snapshot).toContain('button "Order"')
    const { path: picture } = await browse('POST', '/screenshot', { targetId: '1', type: 'jpeg' })
    expect(fs.readFileSync(picture).subarray(0, 2)).toEqual(Buffer.from([0xff, 0xd8]))
  } finally {
    browser.kill()
    await once(browser, 'exit')
    await gateway.stop()
    gateway.remove()
  }
}, 90_000)

test('the guard calls a task lost only with proof', () => {
  const minute = 60_000
  let time = 100 * minute
  let evidence: unknown = false
  const guard = createSubagentOrphanGuard({
    now: () => time,
    hasExecutionEvidence: () => {
      if (evidence instanceof Error) throw evidence
      return evidence
    },
  })
  const task = {
    taskId: 't',
    runId: 'r',
    runtime: 'subagent',
    childSessionKey: 'Agent:main:SubAgent:x1',
    status: 'running',
    createdAt: time - 6 * minute,
  }
  const lookAfter = (milliseconds: number, changes: object = {}) => {
    time += milliseconds
    return guard.isOrphan({ ...task, ...changes })
  }

  expect(
    ['agent:main:main', 'agent:main:subagent:x1:y', 'agent::subagent:x'].map((childSessionKey) =>
      guard.isCandidate({ ...task, childSessionKey }),
    ),
  ).toEqual([false, false, false])
  expect(guard.isCandidate({ ...task, taskKind: 'codex-native' })).toBe(false)
  expect([lookAfter(0), lookAfter(minute)]).toEqual([false, false])
  guard.setAuthoritative(true)
  expect(lookAfter(59_000)).toBe(false)
  guard.setAuthoritative(true)
  expect([lookAfter(1000), lookAfter(29_000), lookAfter(1000), lookAfter(0)]).toEqual([false, false, true, true])
  // The clock went back, and a sign of life came: each starts the confirmation anew.
  expect([
    lookAfter(minute, { status: 'queued' }),
    lookAfter(-20_000, { status: 'queued' }),
    lookAfter(29_000, { status: 'queued' }),
    lookAfter(1000, { status: 'queued' }),
  ]).toEqual([false, false, false, true])
  expect([
    lookAfter(0, { lastEventAt: time - 5 * minute }),
    lookAfter(29_000, { lastEventAt: time - 5 * minute }),
  ]).toEqual([false, false])
  for (const sign of [true, undefined, new Error('unreadable')]) {
    evidence = sign
    expect(lookAfter(minute)).toBe(false)
  }
  evidence = false
  expect([
    lookAfter(0),
    lookAfter(30_000, { status: 'done' }),
    lookAfter(0, { createdAt: 0 }),
    lookAfter(0),
    lookAfter(30_000),
  ]).toEqual([false, false, false, false, true])
  guard.setAuthoritative(false)
  guard.setAuthoritative(true)
  expect([lookAfter(minute), lookAfter(30_000)]).toEqual([false, true])
  for (let index = 0; index < 1000; index += 1) guard.isOrphan({ ...task, taskId: `other-${index}` })
  expect(lookAfter(30_000)).toBe(false)
})
