import { flushPromises } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import type { EffectScope } from 'vue'
import { toast } from '../look/toast.ts'
import { useUserStore } from '../session/user.ts'
import { useWorkbenchUpdates } from './optionalUpdate.ts'
import { useUpdateFlow } from './updateFlow.ts'
import { describeForcedUpdate, formatBytes } from './updateTexts.ts'
import { localizeRuntimeMessage } from '../setup/wizard.ts'

const said = vi.fn()
const failed = vi.fn()
const downloaded = vi.fn()
let scope: EffectScope
const host = (members: object = {}) => vi.stubGlobal('launcher', members)
const check = { hasUpdate: true, latestVersion: '2.4.0', buildNumber: 57, downloadUrl: 'https://files/q.exe' }
const KEY = '2.4.0-57'
const file = { filePath: '/tmp/q.exe', directoryPath: '/tmp', fileName: 'q.exe' }

beforeEach(() => {
  vi.clearAllMocks()
  for (const kind of ['success', 'warning', 'error', 'info'] as const)
    vi.spyOn(toast, kind).mockImplementation((text) => {
      said(text)
    })
  host()
  sessionStorage.clear()
  setActivePinia(createPinia())
  scope = effectScope()
  announceUpdate()
})
afterEach(() => {
  scope.stop()
  document.body.innerHTML = ''
})

const announceUpdate = (fields: object = {}) =>
  useUserStore().applyPollPayload({ versionCheck: { ...check, ...fields } })
const openFlow = (platform = 'win32') =>
  scope.run(() =>
    useUpdateFlow({
      platform,
      localize: localizeRuntimeMessage,
      noInstallerHint: '请下载后手动安装',
      announce: { failure: failed, downloaded },
    }),
  )!

describe('a progress report', () => {
  it.each([
    [
      { status: 'downloading', percent: 57.6 },
      { status: 'downloading', percent: 58, transferredBytes: 9 },
    ],
    [
      { status: 'downloading', percent: null, transferredBytes: 0 },
      { percent: 0, transferredBytes: 9 },
    ],
    [{ status: 'downloading' }, { percent: 40 }],
    [{ status: 'completed' }, { status: 'completed', percent: 100 }],
    [{ status: 'downloading', percent: 130, versionKey: KEY }, { percent: 100 }],
    [{ status: 'downloading', percent: 90, versionKey: '2.3.0-1' }, { percent: 40 }],
    [
      { status: 'error', error: 'Connect failed: timeout' },
      { status: 'idle', percent: 0, error: '连接失败', versionKey: KEY },
    ],
    [{ status: 'error', error: 'getaddrinfo ENOTFOUND x.example' }, { error: '网络连接失败，请检查网络后重试' }],
    [{ status: 'paused', percent: 90 }, { percent: 40 }],
  ])('%o gives %o', (report, fields) => {
    const flow = openFlow()
    flow.resetUpdateDownloadState({ status: 'downloading', percent: 40, transferredBytes: 9, versionKey: KEY })
    flow.applyUpdateDownloadProgress(report)
    expect(flow.updateDownloadState).toMatchObject(fields)
  })

  it('of some other download is no business of an idle update', () => {
    const flow = openFlow()
    flow.applyUpdateDownloadProgress({ status: 'downloading', percent: 5 })
    expect(flow.updateDownloadState.status).toBe('idle')
  })
})

describe('an update', () => {
  it('is downloaded, survives a restart, and is installed once', async () => {
    let kept: object | null = null
    const installDownloadedUpdate = vi.fn(async () => ({ success: true }))
    const downloadRemoteFile = vi.fn(async ({ versionKey }: { versionKey: string }) => {
      kept = { ...file, versionKey }
      return { success: true, ...file }
    })
    host({
      downloadRemoteFile,
      installDownloadedUpdate,
      getDownloadedUpdateState: async () => ({ success: true, state: kept }),
    })
    await openFlow().openUpdateDownloadUrl()
    expect(downloadRemoteFile).toHaveBeenCalledWith({
      url: check.downloadUrl,
      downloadKind: 'update',
      versionKey: KEY,
      preferTemporaryDirectory: true,
    })
    expect(downloaded).toHaveBeenCalledOnce()

    const flow = openFlow()
    expect(await flow.restoreDownloadedUpdateState()).toBe(true)
    await flow.openUpdateDownloadUrl()
    await flow.openUpdateDownloadUrl()
    expect(installDownloadedUpdate).toHaveBeenCalledExactlyOnceWith({ filePath: file.filePath, versionKey: KEY })
    expect(flow.updateDownloadState.status).toBe('installing')
    expect(said.mock.calls).toEqual([['正在准备安装，请稍候']])
  })

  it('goes back to where it was when it cannot be installed, and is fetched again when its file is gone', async () => {
    let state: object | null = { ...file, versionKey: KEY }
    const downloadRemoteFile = vi.fn(async () => ({ success: false, canceled: true }))
    host({
      downloadRemoteFile,
      getDownloadedUpdateState: async () => ({ success: true, state }),
      installDownloadedUpdate: async () => ({ success: false, error: '已取消管理员授权' }),
    })
    const flow = openFlow()
    await flow.restoreDownloadedUpdateState()
    await flow.handleInstallDownloadedUpdate()
    expect(flow.updateDownloadState).toMatchObject({ status: 'completed', ...file })
    state = null
    await flow.handleInstallDownloadedUpdate()
    expect(said.mock.calls.flat()).toEqual(['已取消管理员授权', '未找到已下载的更新包，正在重新下载'])
    expect(flow.updateDownloadState).toMatchObject({ status: 'idle', error: '', filePath: '', versionKey: KEY })
  })

  it("that the Mac's own updater cannot fetch comes as a file in the same go", async () => {
    announceUpdate({ updateMode: 'auto' })
    const installMacAutoUpdate = vi.fn(async () => ({ success: true }))
    host({
      installMacAutoUpdate,
      macAutoUpdateDownload: async () => ({ success: false, error: 'no feed' }),
      downloadRemoteFile: async () => ({ success: true, ...file }),
    })
    const flow = openFlow('darwin')
    await flow.openUpdateDownloadUrl({ autoInstallAfterDownload: true })
    expect(flow.updateDownloadState).toMatchObject({ status: 'completed', deliveryMode: 'manual', ...file })

    host({ installMacAutoUpdate, macAutoUpdateDownload: async () => ({ success: true }) })
    flow.resetUpdateDownloadState()
    await flow.openUpdateDownloadUrl({ autoInstallAfterDownload: true })
    expect(flow.updateDownloadState).toMatchObject({
      status: 'installing',
      deliveryMode: 'auto',
      fileName: 'quelvar 2.4.0',
    })
    expect(installMacAutoUpdate).toHaveBeenCalledOnce()
  })

  it('tells a failure in the dialog when it is forced, else in a toast', async () => {
    host({
      downloadRemoteFile: async () => {
        throw new Error('Request failed')
      },
    })
    const flow = openFlow()
    await flow.openUpdateDownloadUrl()
    expect(failed.mock.calls).toEqual([['请求失败']])
    announceUpdate({ forceUpdate: true })
    await flow.openUpdateDownloadUrl()
    expect(failed).toHaveBeenCalledOnce()
    expect(flow.updateDownloadState).toMatchObject({ status: 'idle', error: '请求失败' })
    announceUpdate({ downloadUrl: '' })
    await flow.openUpdateDownloadUrl()
    expect(said.mock.calls).toEqual([['当前更新包地址缺失，请联系管理员']])
  })

  it('makes room for a newer one', async () => {
    const flow = openFlow()
    flow.resetUpdateDownloadState({ status: 'completed', versionKey: KEY, ...file })
    announceUpdate({ buildNumber: 58 })
    await nextTick()
    expect(flow.updateDownloadState).toMatchObject({ status: 'idle', filePath: '', versionKey: '' })
  })
})

describe('the forced update dialog says', () => {
  const idle = {
    status: 'idle',
    percent: 0,
    transferredBytes: 0,
    totalBytes: 0,
    filePath: '',
    directoryPath: '',
    fileName: '',
    versionKey: '',
    deliveryMode: 'manual',
    releaseNotes: '',
    error: '',
  } as const
  it.each([
    [{}, false, { headline: '发现重要更新', button: '下载新版客户端', action: 'download', isDisabled: false }],
    [
      { status: 'downloading' },
      false,
      { value: '0%', meta: '正在准备下载文件…', extra: '正在连接下载源', isDisabled: true },
    ],
    [
      { status: 'downloading', percent: 25, transferredBytes: 5 * 2 ** 20, totalBytes: 20 * 2 ** 20 },
      true,
      { value: '25%', meta: '5.00 MB / 20.0 MB', extra: '' },
    ],
    [{ status: 'completed' }, false, { phase: 'idle', place: '', action: 'download' }],
    [
      { status: 'completed', ...file },
      false,
      { action: 'open-directory', place: 'q.exe · /tmp', button: '打开下载目录' },
    ],
    [{ status: 'completed', ...file }, true, { action: 'install', place: 'q.exe', button: '立即更新' }],
    [
      { error: '磁盘已满' },
      false,
      { phase: 'failed', meta: '磁盘已满', badge: '可重试', button: '重新下载新版客户端' },
    ],
  ] as const)('%o, by itself %s: %o', (state, isAuto, texts) => {
    expect(describeForcedUpdate({ ...idle, ...state }, isAuto, true)).toMatchObject(texts)
  })

  it('sizes', () => {
    expect([512, 1536, 15 * 1024, 150 * 2 ** 20, -1, 'x'].map(formatBytes)).toEqual([
      '512 B',
      '1.50 KB',
      '15.0 KB',
      '150 MB',
      '0 B',
      '0 B',
    ])
  })
})

describe('an update that may wait', () => {
  const openWorkbench = () =>
    scope.run(() => useWorkbenchUpdates({ platform: 'windows', localize: localizeRuntimeMessage, isReady: true }))!
  const dialogs = () => document.querySelectorAll('.el-dialog')
  const press = async (label: string) => {
    ;[...document.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === label)!.click()
    await flushPromises()
  }

  it('is offered once by itself for each version and page session', { timeout: 20_000 }, async () => {
    const downloadRemoteFile = vi.fn(async () => ({ success: true, ...file }))
    host({ downloadRemoteFile })
    const updates = openWorkbench()
    await vi.waitFor(() => expect(dialogs()).toHaveLength(1), 10_000)
    expect(document.querySelector('.el-dialog h2')?.textContent).toBe('发现新版本v2.4.0')
    await press('稍后')
    expect([updates.optionalUpdatePromptVisible.value, updates.hasPromptedOptionalUpdateInCurrentSession(KEY)]).toEqual(
      [false, true],
    )

    scope.stop()
    scope = effectScope()
    document.body.innerHTML = ''
    const again = openWorkbench()
    await flushPromises()
    expect(dialogs()).toHaveLength(0)

    void again.openOptionalUpdateCard()
    await vi.waitFor(() => expect(dialogs()).toHaveLength(1), 10_000)
    await press('立即下载')
    expect(downloadRemoteFile).toHaveBeenCalledOnce()
    expect(again.updateDownloadState.status).toBe('completed')
  })

  it('waits until nothing else stands over the workbench', async () => {
    const turns: (() => Promise<unknown>)[] = []
    scope.run(() =>
      useWorkbenchUpdates({
        platform: 'windows',
        localize: localizeRuntimeMessage,
        isReady: true,
        takeTurn: async (open) => turns.push(open),
      }),
    )
    await flushPromises()
    expect([turns.length, dialogs().length]).toEqual([1, 0])
    void turns[0]!()
    await vi.waitFor(() => expect(dialogs()).toHaveLength(1), 10_000)
    await press('稍后')
  })

  it('says nothing while the update is forced', async () => {
    announceUpdate({ forceUpdate: true })
    const updates = openWorkbench()
    await flushPromises()
    expect([updates.showOptionalUpdateEntry.value, dialogs().length]).toEqual([false, 0])
  })
})
