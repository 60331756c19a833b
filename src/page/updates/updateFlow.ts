import { computed, onScopeDispose, reactive, toValue, watch } from 'vue'
import type { MaybeRefOrGetter } from 'vue'
import type { UpdateProgress } from '#bridge/desktop.ts'
import type { Answer } from '#bridge/index.ts'
import { readNumber, readText } from '#shared/values.ts'
import { describeFailure, toast } from '../look/toast.ts'
import { launcher } from '../launcher/launcher.ts'
import type { Localize } from '../launcher/messages.ts'
import { detectRendererPlatform, normalizePlatformName } from '../launcher/platform.ts'
import { useUserStore } from '../session/user.ts'
import { resolveClientUpdateMode, resolveUpdateReleaseNotes } from './updateTexts.ts'
import type { UpdateDownloadState } from './updateTexts.ts'

/**
 * Brings a newer client onto the machine. Setup and workbench hold one each: setup only for an update
 * that is forced, the workbench also for those that the user may put off.
 */
export type UpdateFlowOptions = {
  /** The host's platform; empty until it is known. */
  platform: MaybeRefOrGetter<string>
  localize: Localize
  /** What to do when the host cannot start an installer */
  noInstallerHint: string
  /** Announce failures and finished downloads of updates that are not forced; the dialog of a forced one shows them itself. */
  announce?: { failure: (text: string) => void; downloaded: () => void }
}

export type StartUpdateOptions = {
  /** Only where the client replaces itself (macOS) */
  autoInstallAfterDownload?: boolean
  showDownloadedPrompt?: boolean
}

const PREPARING = '正在准备安装，请稍候'
const NO_ADDRESS = '当前更新包地址缺失，请联系管理员'
const NO_AUTO_INSTALL = '当前客户端暂不支持自动更新，请下载后手动安装'

const createDownloadState = (): UpdateDownloadState => ({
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
})

const lowered = (value: unknown) => readText(value).toLowerCase()
const readMode = (value: unknown): 'auto' | 'manual' | undefined =>
  lowered(value) === '' ? undefined : lowered(value) === 'auto' ? 'auto' : 'manual'

/** The answer of a request, once it is a good one; else a failure with the host's text. */
async function expectSuccess<Result extends Answer>(answer: Promise<Result>, fallback: string): Promise<Result> {
  const result = await answer
  if (!result?.success) throw new Error(result?.error || fallback)
  return result
}

export type UpdateFlow = ReturnType<typeof useUpdateFlow>

export function useUpdateFlow({ platform: givenPlatform, localize, noInstallerHint, announce }: UpdateFlowOptions) {
  const user = useUserStore()
  const updateDownloadState = reactive(createDownloadState())

  const platform = computed(() => {
    const name = toValue(givenPlatform)
    return name === '' ? detectRendererPlatform() : normalizePlatformName(name)
  })
  const forceUpdateRequired = computed(() => user.versionCheck.forceUpdate)
  const currentUpdateMode = computed(() => resolveClientUpdateMode(platform.value, user.versionCheck.updateMode))
  const usesMacAutoUpdate = computed(() => currentUpdateMode.value === 'auto')
  const currentUpdateVersionKey = computed(
    () => `${user.versionCheck.latestVersion}-${Math.trunc(user.versionCheck.buildNumber) || 0}`,
  )
  const updateDownloading = computed(() => updateDownloadState.status === 'downloading')
  const updateInstalling = computed(() => updateDownloadState.status === 'installing')
  const updateDownloaded = computed(
    () =>
      ['completed', 'installing'].includes(updateDownloadState.status) &&
      (updateDownloadState.deliveryMode === 'auto' || updateDownloadState.filePath !== ''),
  )
  /** The client can start the installation itself, instead of leaving the user with a file. */
  const supportsCurrentInstallAction = computed(
    () =>
      platform.value === 'windows' ||
      (updateDownloaded.value || updateInstalling.value
        ? updateDownloadState.deliveryMode === 'auto'
        : usesMacAutoUpdate.value),
  )
  const canStartUpdate = computed(() => usesMacAutoUpdate.value || user.versionCheck.downloadUrl !== '')
  const resolvedUpdateReleaseNotes = computed(() => resolveUpdateReleaseNotes(updateDownloadState, user.versionCheck))

  function resetUpdateDownloadState(fields: Partial<UpdateDownloadState> = {}): void {
    Object.assign(updateDownloadState, createDownloadState(), { deliveryMode: currentUpdateMode.value }, fields)
  }

  /** As the forced update's dialog shows it: a download fails in the words of programs more often than not. */
  const describeDownloadFailure = (message: unknown) =>
    describeFailure(new Error(localize(message, '下载更新包失败')), '下载更新包失败')

  /** An idle record that still says what it was about. */
  const settleIdle = (error = '') =>
    resetUpdateDownloadState({
      versionKey: currentUpdateVersionKey.value,
      releaseNotes: resolvedUpdateReleaseNotes.value,
      error,
    })

  function applyUpdateDownloadProgress(progress: UpdateProgress): void {
    const status = lowered(progress.status)
    const versionKey = readText(progress.versionKey)
    const tracked = updateDownloadState.versionKey
    const active = currentUpdateVersionKey.value
    if (lowered(progress.downloadKind) !== 'update' && versionKey === '' && tracked === '') return
    if (versionKey !== '' && versionKey !== active && versionKey !== tracked) return
    const identity = {
      versionKey: versionKey || tracked || active,
      deliveryMode: readMode(progress.deliveryMode) ?? updateDownloadState.deliveryMode,
      releaseNotes: readText(progress.releaseNotes) || updateDownloadState.releaseNotes,
    }
    if (status === 'error')
      return resetUpdateDownloadState({ ...identity, error: describeDownloadFailure(progress.error) })
    if (status !== 'downloading' && status !== 'completed') return
    Object.assign(updateDownloadState, {
      ...identity,
      status,
      percent: readPercent(progress.percent) ?? (status === 'completed' ? 100 : updateDownloadState.percent),
      transferredBytes: readNumber(progress.transferredBytes) || updateDownloadState.transferredBytes,
      totalBytes: readNumber(progress.totalBytes) || updateDownloadState.totalBytes,
      filePath: readText(progress.filePath) || updateDownloadState.filePath,
      directoryPath: readText(progress.directoryPath) || updateDownloadState.directoryPath,
      fileName: readText(progress.fileName) || updateDownloadState.fileName,
      error: '',
    })
  }

  /** Until the scope ends. Other downloads report on the same channel. */
  function subscribeToUpdateProgress(): void {
    const release = launcher().onUpdateDownloadProgress?.((progress) => {
      if (['', 'update'].includes(lowered(progress.downloadKind))) applyUpdateDownloadProgress(progress)
    })
    if (release) onScopeDispose(release)
  }

  /** Brings back what the host has downloaded, also in an earlier run. */
  async function restoreDownloadedUpdateState(versionKey = currentUpdateVersionKey.value): Promise<boolean> {
    if (usesMacAutoUpdate.value && updateDownloadState.deliveryMode === 'auto') return updateDownloaded.value
    const answer = await launcher()
      .getDownloadedUpdateState?.({ versionKey: versionKey.trim() })
      .catch(() => undefined)
    if (!answer?.success) return false
    if (!answer.state) {
      if (!updateDownloading.value) resetUpdateDownloadState()
      return false
    }
    const { filePath, directoryPath, fileName } = answer.state
    applyUpdateDownloadProgress({
      downloadKind: 'update',
      status: 'completed',
      percent: 100,
      versionKey: answer.state.versionKey || versionKey,
      filePath,
      directoryPath,
      fileName,
    })
    return true
  }

  async function ensureDownloadedUpdateStillAvailable(): Promise<boolean> {
    if (!updateDownloaded.value) return false
    if (updateDownloadState.deliveryMode === 'auto') return true
    return restoreDownloadedUpdateState(updateDownloadState.versionKey || currentUpdateVersionKey.value)
  }

  async function openDownloadedUpdateDirectory(): Promise<boolean> {
    const target = updateDownloadState.filePath || updateDownloadState.directoryPath
    if (target === '') {
      toast.warning('当前还没有可打开的下载目录')
      return false
    }
    const { showItemInFolder } = launcher()
    if (!showItemInFolder) throw new Error('当前客户端暂不支持打开下载目录')
    await expectSuccess(showItemInFolder(target), '打开所在目录失败')
    return true
  }

  async function handleOpenDownloadedUpdateDirectory(): Promise<void> {
    if (!(await ensureDownloadedUpdateStillAvailable())) {
      const text = '未找到已下载的更新包，请重新下载'
      settleIdle(text)
      return toast.warning(text)
    }
    await openDownloadedUpdateDirectory().catch((error: Error) =>
      toast.error(localize(error.message, '打开所在目录失败')),
    )
  }

  async function installDownloadedUpdate(): Promise<boolean> {
    const { filePath, deliveryMode } = updateDownloadState
    const versionKey = updateDownloadState.versionKey || currentUpdateVersionKey.value
    const { latestVersion, buildNumber } = user.versionCheck
    if (filePath === '' && deliveryMode !== 'auto') {
      toast.warning('当前还没有可安装的新版本')
      return false
    }
    if (deliveryMode === 'auto' && platform.value === 'mac') {
      const { installMacAutoUpdate } = launcher()
      if (!installMacAutoUpdate) throw new Error(NO_AUTO_INSTALL)
      await expectSuccess(
        installMacAutoUpdate({ filePath, versionKey, latestVersion, buildNumber }),
        '启动更新安装失败',
      )
      return true
    }
    if (platform.value !== 'windows') {
      await openDownloadedUpdateDirectory()
      return true
    }
    const start = launcher().installDownloadedUpdate
    if (!start) throw new Error(noInstallerHint)
    await expectSuccess(start({ filePath, versionKey }), '启动更新安装失败')
    return true
  }

  async function handleInstallDownloadedUpdate(): Promise<void> {
    if (updateInstalling.value) return toast.info(PREPARING)
    const download = {
      ...updateDownloadState,
      versionKey: updateDownloadState.versionKey || currentUpdateVersionKey.value,
      percent: 100,
      error: '',
    }
    if (!(await ensureDownloadedUpdateStillAvailable())) {
      toast.warning('未找到已下载的更新包，正在重新下载')
      return openUpdateDownloadUrl()
    }
    resetUpdateDownloadState({ ...download, status: 'installing' })
    try {
      // From here on the installer has the word: the record stays "installing" until the client ends.
      await installDownloadedUpdate()
    } catch (error) {
      resetUpdateDownloadState({ ...download, status: 'completed' })
      toast.error(localize((error as Error).message, '启动更新安装失败'))
    }
  }

  /** Installs the download, or shows it where the user has to install it. */
  const useDownloadedUpdate = () =>
    supportsCurrentInstallAction.value ? handleInstallDownloadedUpdate() : handleOpenDownloadedUpdateDirectory()

  async function openUpdateDownloadUrl({
    autoInstallAfterDownload = false,
    showDownloadedPrompt = true,
  }: StartUpdateOptions = {}): Promise<void> {
    if (!canStartUpdate.value) return toast.warning(NO_ADDRESS)
    if (updateInstalling.value) return toast.info(PREPARING)
    if (await ensureDownloadedUpdateStillAvailable()) return useDownloadedUpdate()
    if (updateDownloading.value) return
    beginDownload(currentUpdateMode.value)
    try {
      const way = (await downloadAutomatically()) ?? (await downloadByAddress())
      if (way === 'auto' && autoInstallAfterDownload) await handleInstallDownloadedUpdate()
      else if (way !== 'elsewhere' && showDownloadedPrompt && !forceUpdateRequired.value) announce?.downloaded()
    } catch (error) {
      const text = describeDownloadFailure((error as Error).message)
      if (!updateDownloaded.value) settleIdle(text)
      if (!forceUpdateRequired.value) announce?.failure(text)
    }
  }

  const beginDownload = (deliveryMode: 'auto' | 'manual') =>
    resetUpdateDownloadState({
      status: 'downloading',
      deliveryMode,
      versionKey: currentUpdateVersionKey.value,
      releaseNotes: resolvedUpdateReleaseNotes.value,
    })

  /** Through the host's own updater. Nothing when it does not apply, or failed and the installer file can still be had. */
  async function downloadAutomatically(): Promise<'auto' | undefined> {
    const { macAutoUpdateDownload } = launcher()
    if (!usesMacAutoUpdate.value || !macAutoUpdateDownload) return undefined
    const { latestVersion, buildNumber, downloadUrl } = user.versionCheck
    const versionKey = currentUpdateVersionKey.value
    const releaseNotes = resolvedUpdateReleaseNotes.value
    try {
      const answer = await expectSuccess(
        macAutoUpdateDownload({ versionKey, latestVersion, buildNumber, releaseNotes }),
        '自动更新失败',
      )
      applyUpdateDownloadProgress({
        ...answer,
        status: 'completed',
        deliveryMode: 'auto',
        percent: 100,
        versionKey: answer.versionKey || versionKey,
        fileName: answer.fileName || `quelvar ${latestVersion || '新版本'}`,
        releaseNotes: answer.releaseNotes || releaseNotes,
      })
      return 'auto'
    } catch (error) {
      if (downloadUrl === '') throw error
      beginDownload('manual')
      return undefined
    }
  }

  /** "elsewhere": the user declined, or the browser has taken over. */
  async function downloadByAddress(): Promise<'manual' | 'elsewhere'> {
    const { downloadUrl: url } = user.versionCheck
    const { downloadRemoteFile } = launcher()
    if (url === '') throw new Error(NO_ADDRESS)
    if (!downloadRemoteFile) return openInBrowser(url)
    const versionKey = currentUpdateVersionKey.value
    const answer = await downloadRemoteFile({
      url,
      downloadKind: 'update',
      versionKey,
      preferTemporaryDirectory: platform.value === 'windows',
    })
    if (answer.canceled) {
      settleIdle()
      return 'elsewhere'
    }
    if (!answer.success) throw new Error(answer.error || '下载更新包失败')
    applyUpdateDownloadProgress({
      ...answer,
      status: 'completed',
      deliveryMode: 'manual',
      percent: 100,
      versionKey: answer.versionKey || versionKey,
      releaseNotes: resolvedUpdateReleaseNotes.value,
    })
    return 'manual'
  }

  async function openInBrowser(url: string): Promise<'elsewhere'> {
    const { openExternal } = launcher()
    if (openExternal) await expectSuccess(openExternal(url), '打开下载地址失败')
    else if (typeof window.open === 'function') window.open(url, '_blank', 'noopener,noreferrer')
    else throw new Error('当前客户端暂不支持下载或打开更新地址')
    settleIdle()
    toast.success('已为你打开新版下载地址')
    return 'elsewhere'
  }

  watch(currentUpdateVersionKey, (versionKey) => {
    const tracked = updateDownloadState.versionKey
    if (tracked !== '' && tracked !== versionKey) resetUpdateDownloadState()
    if (!usesMacAutoUpdate.value) void restoreDownloadedUpdateState(versionKey)
  })

  return {
    updateDownloadState,
    platform,
    forceUpdateRequired,
    currentUpdateMode,
    usesMacAutoUpdate,
    currentUpdateVersionKey,
    updateDownloading,
    updateInstalling,
    updateDownloaded,
    supportsCurrentInstallAction,
    canStartUpdate,
    resolvedUpdateReleaseNotes,
    resetUpdateDownloadState,
    applyUpdateDownloadProgress,
    subscribeToUpdateProgress,
    restoreDownloadedUpdateState,
    ensureDownloadedUpdateStillAvailable,
    openDownloadedUpdateDirectory,
    handleOpenDownloadedUpdateDirectory,
    installDownloadedUpdate,
    handleInstallDownloadedUpdate,
    openUpdateDownloadUrl,
  }
}

/** null is 0 %: the host says so while the size is unknown. */
function readPercent(value: unknown): number | undefined {
  const percent = value === undefined ? Number.NaN : Number(value)
  return Number.isFinite(percent) ? Math.min(Math.max(Math.round(percent), 0), 100) : undefined
}
