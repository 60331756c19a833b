/*
 * Tests how a Mac client updates itself: a presenter program is copied out and started in its own
 * window, and the update is downloaded and installed behind it. System tools, the updater and the
 * shell are fakes, while session files are really written below a temporary home. The presenter
 * and the client talk through files in a session directory, so many checks look at which files
 * exist there. The tests of the update load the modules afresh each time, since download and
 * install state is kept in them.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { BundleUpdater, DesktopShell, UpdateInformation } from '#shell/index.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import type { Machine } from '../core/machine.ts'
import type * as Updates from './macAutoUpdate.ts'
import { createMacUpdatePresenterManager, resolveMacApplicationBundlePath } from './macUpdatePresenter.ts'
import { resolveUpdateChannel } from './macUpdateTexts.ts'

let host: HostFixture
let data: string
/** Every command line of a system tool. */
let ran: string[][]
/** Whether the presenter comes up. */
let isShown: boolean
/**
 * Read through a getter in createApp, so a test can change the running version after the app
 * object was made.
 */
let version: string
const inData = (...parts: string[]) => path.join(data, ...parts)
const readJson = (file: string) => JSON.parse(fs.readFileSync(file, 'utf8')) as Record<string, string>

/**
 * Stands in for the system tools: ditto really copies, and open drops the "presenter-ready" file
 * that the launch waits for, unless isShown is false. Tools outside /usr/bin/ fail with status 1.
 */
const spawnSync = ((tool: string, args: string[]) => {
  ran.push([tool, ...args])
  if (tool === '/usr/bin/ditto') fs.cpSync(args[0]!, args[1]!, { recursive: true })
  if (tool === '/usr/bin/open' && isShown)
    fs.writeFileSync(path.join(args[args.indexOf('--session-dir') + 1]!, 'presenter-ready'), '')
  return { status: tool.startsWith('/usr/bin/') ? 0 : 1, stdout: '', stderr: '' }
}) as unknown as Machine['spawnSync']

beforeEach(() => {
  ran = []
  isShown = true
  version = '1.8.0'
  host = createHostFixture({ platform: 'darwin', arch: 'arm64', spawnSync, now: Date.now })
  data = path.join(host.home, 'data')
  // The presenter as it is delivered, in Helpers beside the app's Resources folder. Without it a
  // launch fails, which a test further down makes use of.
  const executable = path.join(
    host.home,
    'Helpers',
    'quelvar Update Presenter.app',
    'Contents',
    'MacOS',
    'QuelvarUpdatePresenter',
  )
  fs.mkdirSync(path.dirname(executable), { recursive: true })
  fs.writeFileSync(executable, 'program')
  fs.mkdirSync(path.join(host.home, 'Quelvar.app'))
})
afterEach(() => {
  vi.useRealTimers()
  host.release()
})

const createApp = () => ({
  get version() {
    return version
  },
  isPackaged: true,
  paths: { data, resources: path.join(host.home, 'Resources') },
})

describe('the presenter', () => {
  // Every call makes a new manager, so what one launch leaves for the next call must come from the
  // files on disk.
  const create = () => createMacUpdatePresenterManager({ app: createApp() as never })
  const launch = (targetVersion = 'v1.9.0') =>
    create().launch({ targetVersion, appBundlePath: path.join(host.home, 'Quelvar.app') })

  it('is copied out of the bundle once, and started with all that it must know', async () => {
    const first = await launch()
    expect(readJson(inData('update-presenter', 'active-session.json'))).toEqual(first)
    expect(ran.map(([tool]) => tool)).toEqual(['/usr/bin/ditto', '/usr/bin/open'])
    expect(ran[1]).toEqual(
      expect.arrayContaining([
        '-n',
        '--session-dir',
        first.sessionDirectory,
        '--source-version',
        '1.8.0',
        '--target-version',
        'v1.9.0',
      ]),
    )
    // Nothing but the finished copy may remain in the folder, no half-made one beside it.
    expect(fs.readdirSync(path.dirname(first.presenterAppPath))).toEqual(['quelvar Update Presenter.app'])

    // The copy is used again, so ditto has still run only once, and the window of the first
    // session is told to close by a "cancel" file.
    const second = await launch()
    expect(ran.filter(([tool]) => tool === '/usr/bin/ditto')).toHaveLength(1)
    expect(fs.existsSync(path.join(first.sessionDirectory, 'cancel'))).toBe(true)
    // The copy belongs to the running version: after a change to 1.8.1, another path is used.
    version = '1.8.1'
    expect((await launch()).presenterAppPath).not.toBe(second.presenterAppPath)
  })

  it('gives up a window that does not come', async () => {
    // Only these two are faked, so the file system and promises go on as usual while the wait is
    // skipped.
    vi.useFakeTimers({ toFake: ['setTimeout', 'performance'] })
    isShown = false
    // The expectation is attached before the clock moves. Otherwise the launch could reject with
    // nobody listening.
    const launched = expect(launch()).rejects.toThrow('更新展示窗口未能及时显示，请重试')
    await vi.advanceTimersByTimeAsync(6100)
    await launched
    const [session] = fs.readdirSync(inData('update-presenter', 'sessions'))
    // The session directory stays with its "cancel" file, so a window that comes up late can learn
    // that it is no longer wanted, but the session is not recorded as active.
    expect(fs.readdirSync(inData('update-presenter', 'sessions', session!)).sort()).toEqual(['cancel', 'session.json'])
    expect(fs.existsSync(inData('update-presenter', 'active-session.json'))).toBe(false)
  })

  it('is told when the new version is there, and not when the old one comes back', async () => {
    expect(create().signalAppReady()).toEqual({ signaled: false, reason: 'no-active-session' })
    const { sessionDirectory, sessionId } = await launch()
    // Still running 1.8.0, so the old version came back. The session stays active, and the call
    // after this one can succeed. The target "v1.9.0" is compared without its "v".
    expect(create().signalAppReady()).toMatchObject({ reason: 'version-mismatch', targetVersion: '1.9.0' })
    // Build data after the plus sign does not count: "1.9.0+77" is 1.9.0. A successful signal also
    // ends the session, so the next call finds none.
    expect(create().signalAppReady({ currentVersion: '1.9.0+77' })).toEqual({
      signaled: true,
      sessionId,
      currentVersion: '1.9.0',
    })
    expect(readJson(path.join(sessionDirectory, 'app-ready.json')).version).toBe('1.9.0')
    expect(create().signalAppReady()).toMatchObject({ reason: 'no-active-session' })

    // A session record that points outside the sessions folder must not lead to a write there,
    // hence the look into the home at the end.
    fs.writeFileSync(
      inData('update-presenter', 'active-session.json'),
      JSON.stringify({ sessionId: 'x', sessionDirectory: host.home }),
    )
    expect(create().signalAppReady()).toMatchObject({ signaled: false, reason: 'write-failed' })
    expect(
      create().markInstallFailed({ sessionId: 'x', sessionDirectory: inData('update-presenter', 'sessions') }, ''),
    ).toBe(false)
    expect(fs.readdirSync(host.home)).not.toContain('app-ready.json')
  })

  // The innermost bundle wins when one lies in another, and a path without an ".app" folder above
  // Contents/MacOS gives an empty string.
  it.each([
    ['/Applications/quelvar.app/Contents/MacOS/quelvar', '/Applications/quelvar.app'],
    ['/A.app/Contents/MacOS/B.app/Contents/MacOS/b', '/A.app/Contents/MacOS/B.app'],
    ['/A/Contents/MacOS/a', ''],
    ['/usr/bin/node', ''],
  ])('%s lies in the application "%s"', (executable, bundle) => {
    expect(resolveMacApplicationBundlePath(executable)).toBe(bundle)
  })
})

describe('the update', () => {
  /** The state of an update lives as long as the client: each test gets a client of its own. */
  let updates: typeof Updates
  let updater: { [Name in keyof BundleUpdater]: ReturnType<typeof vi.fn> }
  let tell: { [name: string]: (detail: unknown) => void }
  let events: Array<Record<string, unknown>>
  const update: UpdateInformation = {
    version: '1.9.0',
    releaseName: 'Nine',
    releaseNotes: [{ version: '1.9.0', note: 'new' }, 'more'],
  }
  const target = { versionKey: '', latestVersion: '1.9.0', buildNumber: 3, releaseNotes: 'asked' }
  const download = (more: object = {}) => updates.macAutoUpdateHandlers.macAutoUpdateDownload({ ...target, ...more })
  const install = (more: object = {}) =>
    updates.macAutoUpdateHandlers.installMacAutoUpdate({ ...target, filePath: '', ...more })

  beforeEach(async () => {
    // Everything imported after this is a new instance. The shell and the machine must therefore
    // be set again on the new modules, as what the outer fixture set up does not reach them.
    vi.resetModules()
    const { setMainWindow, useShell } = await import('../core/shellAccess.ts')
    const { useMachine } = await import('../core/machine.ts')
    useMachine({
      platform: 'darwin',
      arch: 'arm64',
      spawnSync,
      homeDir: host.home,
      tmpDir: host.home,
      env: {},
      now: Date.now,
    })
    tell = {}
    events = []
    // Keeps the listener that the code registers, so a test can play an event of the updater with
    // tell.error or tell.downloaded.
    const on = (name: string) =>
      vi.fn((listener: (detail: unknown) => void) => {
        tell[name] = listener
      })
    updater = {
      configure: vi.fn(),
      check: vi.fn(async () => ({ isAvailable: true, update })),
      download: vi.fn(async () => [path.join(host.home, 'q.zip')]),
      quitAndInstall: vi.fn(),
      onUpdateAvailable: on('available'),
      onProgress: on('progress'),
      onDownloaded: on('downloaded'),
      onError: on('error'),
    }
    useShell({ app: createApp(), createBundleUpdater: () => updater } as unknown as DesktopShell)
    setMainWindow({
      isDestroyed: () => false,
      send: (_channel: string, event: Record<string, unknown>) => events.push(event),
    } as never)
    // Five bytes, which come back as totalBytes in the completed event.
    fs.writeFileSync(path.join(host.home, 'q.zip'), '12345')
    updates = await import('./macAutoUpdate.ts')
    // The running program has to lie in a bundle, for the bundle to be replaced is found from this
    // path.
    vi.spyOn(process, 'execPath', 'get').mockReturnValue(
      path.join(host.home, 'Quelvar.app', 'Contents', 'MacOS', 'quelvar'),
    )
  })
  afterEach(() => {
    vi.restoreAllMocks()
  })

  it('is fetched once for all who ask, and told to the page', async () => {
    // The second caller joins the running download and gets its result, even though it asks for
    // 2.0.0. A call after the end is answered without another check as well.
    const [first, second] = await Promise.all([download(), download({ latestVersion: '2.0.0' })])
    // The empty versionKey is made up from version and build number, "1.9.0-3". The notes come
    // from the updater and not from the request: an entry with a version gets it in brackets, a
    // plain string stays as it is, and a blank line parts them.
    expect(first).toEqual({
      success: true,
      downloaded: true,
      versionKey: '1.9.0-3',
      releaseNotes: '[1.9.0]\nnew\n\nmore',
      filePath: path.join(host.home, 'q.zip'),
      directoryPath: host.home,
      fileName: 'q.zip',
    })
    expect(second).toEqual(first)
    expect(await download()).toEqual(first)
    expect(updater.check).toHaveBeenCalledOnce()
    // An event that comes after the download is done changes nothing: the page has still heard of
    // one completion only.
    tell.downloaded!({ file: 'late.zip', ...update })
    expect(events).toMatchObject([
      { deliveryMode: 'auto', status: 'completed', percent: 100, totalBytes: 5, versionKey: '1.9.0-3' },
    ])
    expect(fs.readFileSync(inData('mac-auto-update.yml'), 'utf8')).toMatch(
      /^provider: generic\nurl: https:\S+\/arm64\nupdaterCacheDirName: quelvar-updater\n$/,
    )
  })

  it('must be the version that was announced', async () => {
    expect(await download({ latestVersion: '1.8.1' })).toEqual({
      success: false,
      error: '自动更新源版本 1.9.0 与目标版本 1.8.1 不一致',
    })
    // Holds for one check only. That this check happens at all shows that a failed download does
    // not block the next one.
    updater.check.mockResolvedValueOnce({ isAvailable: false, update })
    expect(await download()).toEqual({ success: false, error: '自动更新源暂无可用更新' })
    expect(events.map(({ status }) => status)).toEqual(['error', 'error'])
    // No download is running any more, so a late error is not told to the page a third time.
    tell.error!(new Error('late'))
    expect(events).toHaveLength(2)
    expect(await install()).toEqual({ success: false, error: '当前还没有可安装的新版本' })
  })

  it('is installed behind the presenter, after the page has its answer', async () => {
    await download()
    expect(await install({ latestVersion: '2.0.0' })).toMatchObject({
      success: false,
      error: expect.stringContaining('不一致'),
    })
    // The first call waits for the presenter, while the second is answered at once that the start
    // is under way.
    const [first, second] = await Promise.all([install(), install()])
    expect(first).toEqual({ success: true, versionKey: '1.9.0-3', presenterReady: true })
    expect(second).toEqual({ success: true, versionKey: '1.9.0-3', installing: true, presenterStarting: true })
    // Both answers are here before the client quits, for a client that is gone could not answer
    // the page.
    expect(updater.quitAndInstall).not.toHaveBeenCalled()
    await vi.waitFor(() => expect(updater.quitAndInstall).toHaveBeenCalledOnce())
    expect(await install()).toEqual({ success: true, versionKey: '1.9.0-3', installing: true })

    const { sessionDirectory } = readJson(inData('update-presenter', 'active-session.json'))
    // An error after quitAndInstall is written to the session, so the presenter can show it, and
    // told to the page. It also clears the installing state while keeping the download, so the
    // install below starts anew.
    tell.error!(new Error('no room'))
    expect(readJson(path.join(sessionDirectory!, 'install-failed.json')).message).toBe('no room')
    expect(events.at(-1)).toMatchObject({ status: 'error', error: 'no room' })
    expect(await install()).toMatchObject({ presenterReady: true })
  })

  it('stays installable when the presenter cannot be shown', async () => {
    await download()
    // Takes the bundled presenter away, so the launch fails before any window opens. The download
    // must survive that.
    fs.rmSync(path.join(host.home, 'Helpers'), { recursive: true })
    expect(await install()).toEqual({
      success: false,
      error: expect.stringMatching(/^未找到内置更新展示进程.*，请重试$/),
    })
    expect(await download()).toMatchObject({ success: true })
  })

  // The channel is the first part of the prerelease, in lower case: "v1.8.0-RC-1.x" gives "rc-1".
  // Without a prerelease, or when the text is no version, it is "latest".
  it.each([
    ['1.8.0-beta.2', 'beta'],
    ['v1.8.0-RC-1.x', 'rc-1'],
    ['1.8.0', 'latest'],
    ['x', 'latest'],
  ])('version %s follows the channel %s', (running, channel) => {
    expect(resolveUpdateChannel(running)).toBe(channel)
  })
})
