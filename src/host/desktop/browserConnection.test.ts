/*
 * Tests the browser connection twice over: against a plugin played in memory, and against a real
 * gateway with its plugin and a headless browser. In the played part a test edits `plugin`, acts
 * on the service and compares what was recorded in `calls`, `published` and `opened`; `play`
 * replaces the answer to a single call. Between the two stands a table of error texts and their
 * codes, and at the end come the checks on which screenshot files may be read.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { BrowserConnectionState } from '#bridge/desktop.ts'
import { ensureBrowser } from '../../../scripts/browser.mjs'
import { startGateway } from '../../../standins/gateway/harness.ts'
import { createGatewayClientFixture, findFreePort } from '../../../test/gatewayClientFixture.ts'
import { configureBrowserPlugin } from '../config/diriDuzuBrowserPlugin.ts'
import { clientPaths, resolveBundledResourcePath } from '../core/clientHome.ts'
import { onGatewayBrowserChange, requestGatewayControlRpc } from '../gateway/controlConnection.ts'
import { resolveChromeMcpEntry } from '../runtime/environment.ts'
import { ensureDiriDuzuRuntimePatchesSync } from '../runtime/gatewayEdits.ts'
import { readBrowserImage } from './browserChannels.ts'
import { BrowserConnectionService, SETUP_URL, type BrowserServices } from './browserConnection.ts'
import { browserError } from './browserErrors.ts'

/**
 * What the injected detection finds. The path is never started here; it shows up in `opened`, and
 * must not show up in a published state.
 */
const CHROME = { installed: true, supported: true, version: '144.0', executable: '/opt/chrome' }

describe('with a gateway that is played', () => {
  // A live run with one step under way and a page of its own; `more` overrides single fields.
  const run = (key: string, more: object = {}) => ({
    key,
    agentId: 'main',
    sessionKey: 's',
    runId: key,
    status: 'running',
    steps: [{ status: 'running', message: '' }],
    targetId: '1',
    url: 'u',
    ...more,
  })
  /** What the plugin would tell. */
  let plugin: {
    connected: boolean
    epoch: string
    runs: object[]
    pending?: object[]
    owner: string
    active: string
    [field: string]: unknown
  }
  let calls: string[]
  /** What one call does instead of answering. */
  let play: Record<string, () => unknown>
  // One snapshot for each emit, in order, so that passing states such as "connecting" can be
  // checked as well.
  let published: BrowserConnectionState[]
  let opened: string[]
  let service: BrowserConnectionService

  // Builds a service without starting it. Its `mcpEntry` is this very test file, because
  // connecting demands no more than that the path exists.
  const create = (more: Partial<BrowserServices> = {}) =>
    new BrowserConnectionService({
      rpc: async (method, params = {}) => {
        // Browser requests are named by their path. The others lose their prefix and gain the
        // value of `connected` or `key`: a release with key c2 becomes `release c2`, while a
        // cancel, which carries `runKey`, stays `cancel`.
        const name =
          method === 'browser.request'
            ? `${String(params.path)}`
            : `${method.replace('quelvar.browser.', '')}${'connected' in params ? ` ${params.connected}` : 'key' in params ? ` ${params.key}` : ''}`
        // Each refresh and each release asks for the state; recorded, these would blur the order
        // that the tests compare.
        if (name !== 'state') calls.push(name)
        // Comes before the defaults, so a replaced call also skips its effect on `plugin`.
        if (play[name]) return play[name]()
        // A copy, so that later edits to `plugin` reach the service only through a new request.
        if (name === 'state') return structuredClone(plugin)
        // Remembered as the real plugin would, so the refresh after an attach confirms the
        // connection instead of ending it.
        if (name === 'connection true') plugin.connected = true
        if (name === 'connection false') plugin.connected = false
        if (name === '/tabs') return { running: true, tabs: [] }
        if (name === '/screenshot') return { path: '/shot.jpg' }
        return name === 'preview' ? { acquired: true, targetId: '1', id: 'lease' } : {}
      },
      mcpEntry: import.meta.filename,
      platform: 'linux',
      detect: async () => CHROME,
      publish: (state) => published.push(state),
      clipboard: {
        writeText: async (text) => {
          opened.push(`copied ${text}`)
        },
      },
      openChrome: async (...what) => {
        opened.push(what.join(' '))
      },
      readImage: async (file) => `data:${file}`,
      // A fixed clock: the 5 returns as `at` in the screenshot.
      now: () => 5,
      ...more,
    })
  beforeEach(() => {
    plugin = {
      connected: false,
      epoch: 'e1',
      runs: [],
      pending: [],
      owner: '',
      active: '',
      chrome: { installed: true, supported: true, version: '144.0' },
    }
    play = {}
    calls = []
    published = []
    opened = []
    service = create()
  })
  // Ends the polling, which would otherwise run on into the next test.
  afterEach(() => service.stop())

  it("attaches at the user's word, and lets waiting calls go on in turn", async () => {
    // c1 waits first, but it belongs to run b while a owns the browser. So c2 is released and c1
    // passed over.
    plugin.pending = [
      { key: 'c1', runKey: 'b', approvalReady: true },
      { key: 'c2', runKey: 'a', approvalReady: true },
    ]
    plugin.owner = 'a'
    await service.start()
    // Starting only asks for the state; Chrome is not touched before the user connects.
    expect(calls).toEqual([])
    expect(await service.connect()).toMatchObject({
      status: 'connected',
      code: '',
      message: '',
      chrome: { version: '144.0' },
    })
    expect(published.map(({ status }) => status)).toContain('connecting')
    // The release is not awaited by connect, hence the waiting. The leading `connection false`
    // withdraws the old connection before the attach begins.
    await vi.waitFor(() =>
      expect(calls).toEqual(['connection false', '/start', '/tabs', 'connection true', 'release c2']),
    )
    // The path of the executable stays on this side and is not told to the page.
    expect(published.some((state) => 'executable' in state.chrome!)).toBe(false)
  })

  it('says why it could not attach', async () => {
    service = create({ detect: async () => ({ ...CHROME, installed: false }) })
    expect(await service.connect()).toMatchObject({ status: 'error', code: 'not-installed' })
    await expect(service.setup()).rejects.toThrow('未检测到')
    // The missing script is noticed before the gateway is asked for anything.
    service = create({ mcpEntry: '/nowhere.js' })
    expect(await service.connect()).toMatchObject({ status: 'error', code: 'component' })
    service = create()
    play['/start'] = () => {
      throw new Error('ENOENT: no such file DevToolsActivePort')
    }
    expect(await service.connect()).toMatchObject({ status: 'error', code: 'setup' })
    // The failed attach ends the attempt: no tabs are read and no connection is reported.
    expect(calls.at(-1)).toBe('/start')
  })

  it('stays apart once the user said so, however late Chrome is', async () => {
    // Stands for Chrome's question to its user, left open until the test resolves it.
    const attach = Promise.withResolvers<object>()
    play['/start'] = () => attach.promise
    const connecting = service.connect()
    // Waits until the attach is really under way, so that the disconnect falls into the middle of
    // it.
    await vi.waitFor(() => expect(calls.at(-1)).toBe('/start'))
    const leaving = service.disconnect()
    // Told at once, before the gateway has answered anything.
    expect(published.at(-1)).toMatchObject({ status: 'disconnected' })
    // Chrome's user may never answer: the attach is ended, and what it still achieves is taken back.
    await vi.waitFor(() => expect(calls.at(-1)).toBe('/stop'))
    attach.resolve({})
    expect(await connecting).toMatchObject({ status: 'disconnected' })
    expect(await leaving).toMatchObject({ status: 'disconnected' })
    // The second `connection false` and both stops come from the disconnect: one stop ends the
    // attach, the other follows once the attempt has settled. The attempt sends none of its own
    // while a disconnect is under way.
    expect(calls).toEqual(['connection false', '/start', 'connection false', '/stop', '/stop'])
    // Only a new word of the user counts, not what the gateway still tells.
    plugin.connected = true
    // The gateway's `connected` is ignored after a disconnect, until connect clears that mark.
    expect(await service.refresh()).toMatchObject({ status: 'disconnected' })
    expect(await service.connect()).toMatchObject({ status: 'connected' })
  })

  it('does not hang in "connecting" when the page was reloaded meanwhile', async () => {
    const attach = Promise.withResolvers<object>()
    play['/start'] = () => attach.promise
    const connecting = service.connect()
    await vi.waitFor(() => expect(calls.at(-1)).toBe('/start'))
    // Raises the generation, which makes the open attempt out of date without ending it.
    service.stop()
    // The state still says "connecting", but no current attempt stands behind it, so the refresh
    // sets it back and clears the message.
    expect(await service.start()).toMatchObject({ status: 'disconnected', message: '' })
    delete play['/start']
    const again = service.connect()
    attach.resolve({})
    await connecting
    expect(await again).toMatchObject({ status: 'connected' })
    // The first two calls belong to the abandoned attempt. One stop comes from the new connect,
    // which ends the old attach, the other from the old attempt cleaning up after itself; only
    // then does the new attach begin.
    expect(calls.slice(2)).toEqual(['/stop', '/stop', 'connection false', '/start', '/tabs', 'connection true'])
  })

  it('keeps the runs of a gateway that went away, until it knows them again', async () => {
    plugin.runs = [run('old', { status: 'completed' }), run('live')]
    await service.start()
    await service.connect()
    // Another epoch means another life of the gateway, which no longer knows the earlier runs.
    Object.assign(plugin, { epoch: 'e2', connected: false, runs: [run('new')] })
    // Only the run that was still live is kept, marked as failed and without its page; the
    // completed one is gone with the old gateway.
    expect(await service.refresh()).toMatchObject({
      status: 'disconnected',
      epoch: 'e2',
      runs: [
        {
          key: 'live',
          status: 'error',
          targetId: '',
          steps: [{ status: 'error', message: expect.stringContaining('重新启动') }],
        },
        { key: 'new' },
      ],
    })
    // Once the gateway lists the key again, its own record replaces the kept one.
    plugin.runs = [run('live')]
    expect((await service.refresh()).runs).toMatchObject([{ key: 'live', status: 'running' }])
    // An answer without the list counts as a failure, whose message lasts until the next good
    // answer.
    delete plugin.pending
    expect(await service.refresh()).toMatchObject({ status: 'disconnected', code: 'connection' })
    plugin.pending = []
    expect(await service.refresh()).toMatchObject({ status: 'disconnected', code: '', message: '' })
    // Nobody disconnected here, so a connection that the gateway reports is taken over.
    plugin.connected = true
    expect(await service.refresh()).toMatchObject({ status: 'connected', code: '', message: '' })
    service.stop()
    plugin.epoch = 'e3'
    // A stopped service returns its last snapshot without asking, so e3 stays unseen.
    expect(await service.refresh()).toMatchObject({ epoch: 'e2' })
  })

  it("photographs and shows a run's page while no agent works in it", async () => {
    plugin.runs = [run('a'), run('b')]
    await service.start()
    // The run has a page, but without a connection it cannot be photographed.
    await expect(service.screenshot('a')).rejects.toThrow('尚无可预览')
    await service.connect()
    expect(await service.screenshot('a')).toEqual({ image: 'data:/shot.jpg', at: 5, runKey: 'a', targetId: '1' })
    // The picture is taken between `preview` and `preview-end`, which hold the agents off
    // meanwhile.
    expect(calls.slice(-3)).toEqual(['preview', '/screenshot', 'preview-end'])
    plugin.owner = 'b'
    // Refused from the refreshed state, before any preview is asked for.
    await expect(service.screenshot('a')).rejects.toThrow('网页正在操作')
    await expect(service.screenshot('gone')).rejects.toThrow('已失效')
    await service.focus('b')
    expect(calls.slice(-3)).toEqual(['preview', '/tabs/focus', 'preview-end'])
    // Another window would cover the page, or Chrome's question.
    expect(opened).toEqual([])
    await service.focus()
    await service.setup()
    // Focus without a run opens an empty page. Setup on Linux copies the address and starts Chrome
    // without one; on macOS, checked next, it hands the address over and copies nothing.
    expect(opened).toEqual(['/opt/chrome about:blank', `copied ${SETUP_URL}`, '/opt/chrome'])
    service = create({ platform: 'darwin' })
    expect(await service.setup()).toEqual({ copied: false })
    expect(opened.at(-1)).toBe(`/opt/chrome ${SETUP_URL}`)
  })

  it('cancels a run with its chat, and lets Chrome go when the run was at work in it', async () => {
    plugin.runs = [run('a'), run('done', { status: 'completed' })]
    Object.assign(plugin, { owner: 'a', active: 'a' })
    await service.start()
    await service.connect()
    // Empties the same array, so that only the calls made by cancelling are compared.
    calls.length = 0
    await service.cancel('done')
    // A finished run has nothing left to cancel, so the gateway is not asked.
    expect(calls).toEqual([])
    play['chat.abort'] = () => {
      throw new Error('no such run')
    }
    await expect(service.cancel('a')).rejects.toThrow('no such run')
    // The failed abort is reported only at the end: Chrome is let go all the same, because the run
    // was active in it.
    expect(calls).toEqual(['cancel', 'chat.abort', 'connection false', '/stop'])
  })
})

// Some rows fix which rule wins. The third names DevToolsActivePort like the second, yet its 403
// makes it a matter of permission; "runtimeout" holds "timeout" only inside a longer word and
// falls through to `connection`.
it.each([
  ['Unknown method quelvar.browser.state', 'runtime-update'],
  ['ENOENT .../DevToolsActivePort', 'setup'],
  ['Could not find DevToolsActivePort\nCause: Unexpected server response: 403', 'permission'],
  ['MCP server: expected a port', 'component'],
  ['Gateway RPC 请求超时：x', 'timeout'],
  ['it timed out', 'timeout'],
  ['runtimeout', 'connection'],
  ['The user denied it', 'permission'],
  ['attach has failed', 'setup'],
  ['?', 'connection'],
])('%s is a problem of %s', (text, code) => {
  expect(browserError(new Error(text)).code).toBe(code)
})

describe('with the gateway, its plugin, the server that ships with the client and a real browser', () => {
  // Loaded into the gateway's process ahead of its own code: there `/usr/bin/google-chrome` seems
  // to exist, while other paths are looked up as usual.
  const PRETEND_CHROME = `import fs from 'node:fs'; const exists = fs.existsSync; fs.existsSync = (file) => file === '/usr/bin/google-chrome' || exists(file)`
  let client: ReturnType<typeof createGatewayClientFixture>
  let browser: ChildProcess
  beforeEach(async () => {
    client = createGatewayClientFixture({ now: Date.now })
    const { DIRIDUZU_HOME, BRIMLET_NODE_RUNTIME_MODULES } = clientPaths()
    const packageRoot = path.join(BRIMLET_NODE_RUNTIME_MODULES, 'diriduzu')
    ensureDiriDuzuRuntimePatchesSync({ packageRoot })
    client.setGateway({ port: await findFreePort() })
    client.writeConfig(configureBrowserPlugin(client.readConfig(), resolveBundledResourcePath('browser', 'plugin')))
    // Where the server looks for a browser whose user allowed remote debugging.
    const profile = path.join(DIRIDUZU_HOME, '.config', 'google-chrome')
    fs.mkdirSync(profile, { recursive: true })
    // With port 0 the browser picks a free port itself and writes it to `DevToolsActivePort` in
    // the profile.
    browser = spawn(
      ensureBrowser(),
      [
        '--headless=new',
        '--no-sandbox',
        '--disable-gpu',
        `--user-data-dir=${profile}`,
        '--remote-debugging-port=0',
        'about:blank',
      ],
      { stdio: 'ignore', env: { ...process.env, HOME: DIRIDUZU_HOME } },
    )
    // Waits for the exit, so that no process is still writing into the profile.
    client.alsoRelease(async () => {
      browser.kill()
      await once(browser, 'exit')
    })
    // Once this file is there, the server can find the browser.
    await vi.waitFor(() => expect(fs.existsSync(path.join(profile, 'DevToolsActivePort'))).toBe(true), {
      timeout: 20_000,
    })
  })
  afterEach(() => client.end())

  it("an agent opens a page in the user's Chrome, and the user sees it", async () => {
    const gateway = await startGateway({
      home: clientPaths().DIRIDUZU_HOME,
      entry: path.join(clientPaths().BRIMLET_NODE_RUNTIME_MODULES, 'diriduzu', 'diriduzu.mjs'),
      env: {
        QUELVAR_CHROME_MCP_ENTRY: resolveChromeMcpEntry(),
        NODE_OPTIONS: `--import data:text/javascript,${encodeURIComponent(PRETEND_CHROME)}`,
      },
    })
    client.alsoRelease(() => gateway.stop())
    const service = new BrowserConnectionService({
      rpc: requestGatewayControlRpc,
      mcpEntry: resolveChromeMcpEntry(),
      platform: 'linux',
      // Detection is replaced, since the browser started above is not an installed Chrome.
      detect: async () => CHROME,
      clipboard: { writeText: async () => undefined },
      readImage: readBrowserImage,
    })
    client.alsoRelease(() => service.stop())
    client.alsoRelease(onGatewayBrowserChange(() => service.refresh()))
    expect(await service.start()).toMatchObject({ status: 'disconnected', chrome: { installed: true } })

    // A data URL needs no web server and no network.
    const page = 'data:text/html,<title>Tea</title><h1>Tea</h1>'
    // The scripted agent makes one browser call in the user's profile and then answers.
    await gateway.play({
      scene: 'reply',
      sessionKey: 'agent:main:main',
      steps: [{ tool: 'browser', id: 't', args: { profile: 'user', action: 'open', url: page } }, { text: 'Done.' }],
    })
    const agent = await gateway.connect()
    await agent.request('chat.send', {
      sessionKey: 'agent:main:main',
      message: 'browse',
      deliver: false,
      idempotencyKey: 'run-1',
      attachments: [],
    })
    // Not connected yet, so the call waits. Its run key is the idempotency key of the message.
    await vi.waitFor(
      () => expect(service.snapshot()).toMatchObject({ pending: [{ runKey: 'run-1' }], runs: [{ status: 'waiting' }] }),
      { timeout: 10_000 },
    )

    expect(await service.connect()).toMatchObject({ status: 'connected', code: '' })
    // Connecting is all it takes: the refresh that follows releases the waiting call, and the run
    // completes.
    await vi.waitFor(
      () => expect(service.snapshot()).toMatchObject({ pending: [], runs: [{ status: 'completed', url: page }] }),
      { timeout: 20_000 },
    )
    const { image, targetId } = await service.screenshot('run-1')
    // The part after the comma is the picture; ff d8 are the first two bytes of a JPEG.
    expect(Buffer.from(image.split(',')[1]!, 'base64').subarray(0, 2).toString('hex')).toBe('ffd8')
    expect(targetId).toBe(service.snapshot().runs[0]!.targetId)
    expect(await service.disconnect()).toMatchObject({ status: 'disconnected' })
    // Asks the gateway itself, so the detaching is proved apart from the service's own state.
    expect(
      await agent.request('browser.request', { method: 'GET', path: '/tabs', query: { profile: 'user' } }),
    ).toMatchObject({ running: false })
  }, 90_000)
})

it("reads screenshots from the gateway's folder for them alone", async () => {
  const client = createGatewayClientFixture()
  const folder = path.join(clientPaths().DIRIDUZU_HOME, 'media', 'browser')
  fs.mkdirSync(folder, { recursive: true })
  const write = (file: string) => {
    fs.writeFileSync(file, 'x')
    return file
  }
  // Upper case in the extension is accepted. The single byte `x` is `eA==` in base64, and is not
  // checked for being a picture.
  expect(await readBrowserImage(write(path.join(folder, 'a.PNG')))).toBe('data:image/png;base64,eA==')
  fs.symlinkSync(write(path.join(client.home, 'secret.png')), path.join(folder, 'link.png'))
  // Three refusals: a link that leads out of the folder, the folder itself, and a file type that
  // is not listed.
  for (const file of ['link.png', '../browser', write(path.join(folder, 'a.gif'))])
    await expect(readBrowserImage(path.resolve(folder, file))).rejects.toThrow('路径无效')
  // One byte above the limit, 12,582,913 in all, reached by stretching the file instead of writing
  // it.
  fs.truncateSync(path.join(folder, 'a.PNG'), 12 * 1024 * 1024 + 1)
  await expect(readBrowserImage(path.join(folder, 'a.PNG'))).rejects.toThrow('过大')
  client.release()
})
