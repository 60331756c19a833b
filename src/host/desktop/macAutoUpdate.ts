/*
 * Downloads and installs a new macOS client through the shell's updater, behind two handlers that
 * the page calls. One module-wide state record describes the current update: a download request
 * fills it, updater events and the awaited check and download both write to it, and progress
 * announcements are built from it. Installing needs a finished download in that state. The install
 * handler first brings up the presenter window, then lets the updater quit the client after a
 * short delay. An updater failure is told to the page, and during installation to the presenter as
 * well.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { desktopChannels, UpdateProgress, UpdateTarget } from '#bridge/desktop.ts'
import type { Handlers } from '#bridge/table.ts'
import type { BundleUpdater, UpdateInformation } from '#shell/index.ts'
import { MAC_UPDATE_FEED } from '#shared/buildSettings.ts'
import { readRecord } from '#shared/values.ts'
import { announce } from '../core/announce.ts'
import { messageOf } from '../core/failures.ts'
import { appendLauncherLogFile } from '../core/launcherLog.ts'
import { isMac } from '../core/machine.ts'
import { isFile } from '../core/places.ts'
import { getClientReleasePlatform } from '../core/releasePlatform.ts'
import { shell } from '../core/shellAccess.ts'
import {
  ensureMacAutoUpdateConfigFile,
  normalizeMacAutoUpdateReleaseNotes,
  resolveMacAutoUpdateExpectedVersion,
  resolveMacAutoUpdateFileName,
  resolveMacAutoUpdateVersionKey,
  resolveUpdateChannel,
} from './macUpdateTexts.ts'
import {
  createMacUpdatePresenterManager,
  resolveMacApplicationBundlePath,
  type MacUpdatePresenterManager,
  type PresenterSession,
} from './macUpdatePresenter.ts'

/**
 * On macOS the client replaces its own bundle: the shell's updater fetches it from the maker's feed, and installs it once
 * the client has quit. The state lives as long as the client runs.
 */

/** The page gets its answer before the client goes. */
const QUIT_AFTER_MS = 120
const RETRY = '，请重试'
const WRONG_VERSION = '当前已下载的更新与目标版本不一致，请重新下载后再试'

type Status = 'idle' | 'checking' | 'downloading' | 'completed' | 'installing' | 'error'
type RuntimeState = {
  status: Status
  versionKey: string
  expectedVersion: string
  filePath: string
  directoryPath: string
  fileName: string
  releaseNotes: string
  downloaded: boolean
  error: string
}
const createMacAutoUpdateRuntimeState = (): RuntimeState => ({
  status: 'idle',
  versionKey: '',
  expectedVersion: '',
  filePath: '',
  directoryPath: '',
  fileName: '',
  releaseNotes: '',
  downloaded: false,
  error: '',
})

let macAutoUpdateRuntimeState = createMacAutoUpdateRuntimeState()
/**
 * The running download, shared by requests that arrive while it goes on. handleUpdaterError reads
 * it too: as long as it is set, downloadUpdate reports the failure itself.
 */
let macAutoUpdateDownloadPromise: Promise<DownloadAnswer> | undefined
/**
 * True only while the presenter is being launched. The status still says 'completed' during that
 * time, so without this flag a second request would launch a second presenter.
 */
let macAutoUpdateInstallStarting = false
let presenterManager: MacUpdatePresenterManager | undefined
let activeMacUpdatePresenterSession: PresenterSession | undefined
let updater: BundleUpdater | undefined

/**
 * Changes the current record in place. macAutoUpdateDownload puts a new record into the variable,
 * so no code should hold on to the old object across an await.
 */
const setMacAutoUpdateRuntimeState = (change: Partial<RuntimeState>) => {
  Object.assign(macAutoUpdateRuntimeState, change)
}

/**
 * Paths, names and notes come from the state, so callers update the state first. What the caller
 * passes wins over the defaults: an error without numbers goes out with a null percent and zero
 * bytes.
 */
function emitMacAutoUpdateProgress(change: UpdateProgress): void {
  const { versionKey, filePath, directoryPath, fileName, releaseNotes } = macAutoUpdateRuntimeState
  announce('onUpdateDownloadProgress', {
    downloadKind: 'update',
    deliveryMode: 'auto',
    versionKey,
    percent: null,
    transferredBytes: 0,
    totalBytes: 0,
    filePath,
    directoryPath,
    fileName,
    releaseNotes,
    error: '',
    ...change,
  })
}

// ── The shell's updater ────────────────────────────────────────────────────

/** The file comes first on every call: an updater without it knows no feed. */
function ensureMacAutoUpdater(): BundleUpdater | undefined {
  if (!isMac()) return undefined
  // The channel follows the version that is running, not the one that was asked for, so a beta
  // client keeps looking at the beta channel.
  const channel = resolveUpdateChannel(shell().app.version)
  const feedUrl = `${MAC_UPDATE_FEED}/${getClientReleasePlatform() === 'mac-m' ? 'arm64' : 'x64'}`
  const configFile = ensureMacAutoUpdateConfigFile(feedUrl, channel)
  // The one updater is configured again instead of being replaced. Its listeners are attached
  // once, at creation; attaching them again would handle each event twice.
  if (updater) updater.configure({ configFile })
  else {
    // A shell without this function leaves the updater undefined, and both handlers then answer
    // that the service is not available.
    updater = shell().createBundleUpdater?.({ configFile })
    if (updater) listenToUpdater(updater)
  }
  return updater
}

function listenToUpdater(source: BundleUpdater): void {
  source.onUpdateAvailable((update) =>
    setMacAutoUpdateRuntimeState({
      status: macAutoUpdateRuntimeState.status === 'downloading' ? 'downloading' : 'checking',
      ...describeUpdate(update),
      error: '',
    }),
  )
  source.onProgress(({ percent, transferredBytes, totalBytes }) => {
    setMacAutoUpdateRuntimeState({ status: 'downloading', downloaded: false, error: '' })
    emitMacAutoUpdateProgress({ status: 'downloading', percent, transferredBytes, totalBytes })
  })
  // The end of a download is seen twice, here and when download() resolves in downloadUpdate.
  // Whichever comes first sets the downloaded flag, and the other one then leaves the state and
  // the page alone.
  source.onDownloaded(({ file, ...update }) => {
    if (!macAutoUpdateRuntimeState.downloaded) completeDownload(file, update)
  })
  source.onError(handleUpdaterError)
}

/**
 * Notes from the updater replace those of the request, which stay when the updater has none.
 * Without a file path the name comes from the release name or the version.
 */
const describeUpdate = (update: Partial<UpdateInformation>, filePath = '') => ({
  fileName: resolveMacAutoUpdateFileName(filePath, update),
  releaseNotes: normalizeMacAutoUpdateReleaseNotes(update.releaseNotes) || macAutoUpdateRuntimeState.releaseNotes,
})

function completeDownload(filePath: string, update: Partial<UpdateInformation>): void {
  // A path that is no file counts as zero bytes; completion is still announced with 100 percent.
  const size = isFile(filePath) ? fs.statSync(filePath).size : 0
  setMacAutoUpdateRuntimeState({
    status: 'completed',
    filePath,
    directoryPath: filePath && path.dirname(filePath),
    ...describeUpdate(update, filePath),
    downloaded: true,
    error: '',
  })
  emitMacAutoUpdateProgress({ status: 'completed', percent: 100, transferredBytes: size, totalBytes: size })
}

function handleUpdaterError(error: Error): void {
  const { status } = macAutoUpdateRuntimeState
  // A failed installation does not spoil the download: the status returns to 'completed', so the
  // user can install again without fetching the bundle anew, while the page and the presenter both
  // hear of the error. In the other phases an error counts only while checking or downloading
  // without a download promise, because the catch in downloadUpdate would otherwise report it a
  // second time.
  if (status === 'installing') {
    tellPresenterOfFailure(error)
    const text = messageOf(error, '自动更新安装失败')
    setMacAutoUpdateRuntimeState({ status: 'completed', downloaded: true, error: text })
    emitMacAutoUpdateProgress({ status: 'error', error: text })
  } else if (!macAutoUpdateDownloadPromise && (status === 'checking' || status === 'downloading'))
    handleMacAutoUpdateError(error)
}

/** Answers the text that the user gets. */
function handleMacAutoUpdateError(error: unknown, versionKey = macAutoUpdateRuntimeState.versionKey): string {
  const text = messageOf(error, '自动更新失败')
  // Clearing the downloaded flag makes the next install request fail and the next download request
  // start from the beginning.
  setMacAutoUpdateRuntimeState({ status: 'error', versionKey, downloaded: false, error: text })
  emitMacAutoUpdateProgress({ status: 'error', versionKey, error: text })
  return text
}

// ── Download ───────────────────────────────────────────────────────────────

type DownloadAnswer = Awaited<ReturnType<Handlers<typeof desktopChannels>['macAutoUpdateDownload']>>

/**
 * Claims success without looking, so it may be called only once the state says that the download
 * is complete. The notes of the request fill in when the state has none.
 */
function describeDownload(requestNotes = ''): DownloadAnswer {
  const { versionKey, releaseNotes, filePath, directoryPath, fileName } = macAutoUpdateRuntimeState
  return {
    success: true,
    downloaded: true,
    versionKey,
    releaseNotes: releaseNotes || requestNotes,
    filePath,
    directoryPath,
    fileName,
  }
}

async function downloadUpdate(
  source: BundleUpdater,
  versionKey: string,
  expectedVersion: string,
  requestNotes: string,
): Promise<DownloadAnswer> {
  try {
    const found = await source.check()
    if (!found.isAvailable) throw new Error('自动更新源暂无可用更新')
    const { update } = found
    // Versions are compared as plain text, and only if both are known: a target of 1.8.0 refuses a
    // feed that offers 1.7.9, while an empty target accepts what the feed has.
    if (expectedVersion !== '' && update.version !== '' && expectedVersion !== update.version) {
      throw new Error(`自动更新源版本 ${update.version} 与目标版本 ${expectedVersion} 不一致`)
    }
    // Without a target, the version that was found is remembered, so that the installation can
    // later name it to the presenter.
    setMacAutoUpdateRuntimeState({
      status: 'downloading',
      expectedVersion: expectedVersion || update.version,
      ...describeUpdate(update),
      downloaded: false,
      error: '',
    })
    const [file = ''] = await source.download()
    if (!macAutoUpdateRuntimeState.downloaded) completeDownload(file, update)
    return describeDownload(requestNotes)
  } catch (error) {
    // The failure becomes an answer instead of a rejection, so everyone who shares this promise
    // gets the same text.
    return { success: false, error: handleMacAutoUpdateError(error, versionKey) }
  }
}

async function macAutoUpdateDownload(given: UpdateTarget & { releaseNotes: string }): Promise<DownloadAnswer> {
  if (!isMac()) return { success: false, error: '仅 macOS 客户端支持自动更新' }
  if (!shell().app.isPackaged) return { success: false, error: '开发环境暂不支持 macOS 自动更新' }
  const source = ensureMacAutoUpdater()
  if (!source) return { success: false, error: 'macOS 自动更新服务不可用' }
  const request = readRecord(given)
  const versionKey = resolveMacAutoUpdateVersionKey(request)
  const expectedVersion = resolveMacAutoUpdateExpectedVersion(request)
  const releaseNotes = normalizeMacAutoUpdateReleaseNotes(request.releaseNotes)
  // A finished download of the same key is answered from the state, with no new check and no new
  // progress events.
  if (macAutoUpdateRuntimeState.downloaded && macAutoUpdateRuntimeState.versionKey === versionKey)
    return describeDownload(releaseNotes)
  // A request during a download joins it even if it names another version; the answer then carries
  // the key of the running one.
  if (macAutoUpdateDownloadPromise) return macAutoUpdateDownloadPromise
  // A new record drops the path, the error and the downloaded flag of the former version, so none
  // of them can be taken for the new one.
  macAutoUpdateRuntimeState = {
    ...createMacAutoUpdateRuntimeState(),
    status: 'checking',
    versionKey,
    expectedVersion,
    releaseNotes,
  }
  // The finally callback runs after this assignment even if the download ends at once, since
  // promise callbacks wait for the current code. The cleared variable lets a later request try
  // again.
  macAutoUpdateDownloadPromise = downloadUpdate(source, versionKey, expectedVersion, releaseNotes).finally(() => {
    macAutoUpdateDownloadPromise = undefined
  })
  return macAutoUpdateDownloadPromise
}

// ── Installation ───────────────────────────────────────────────────────────

export const getMacUpdatePresenterManager = (): MacUpdatePresenterManager =>
  (presenterManager ??= createMacUpdatePresenterManager({ app: shell().app, log: appendLauncherLogFile }))

/**
 * The session is told once and then dropped, so a second error for the same installation reaches
 * no window.
 */
function tellPresenterOfFailure(error: unknown): void {
  getMacUpdatePresenterManager().markInstallFailed(activeMacUpdatePresenterSession, error)
  activeMacUpdatePresenterSession = undefined
}

function quitAndInstall(source: BundleUpdater, versionKey: string): void {
  try {
    // Runs from a timer, where nobody else would catch what it throws. A failure here ends in
    // 'error' and requires a new download, unlike one that the updater reports by its event.
    source.quitAndInstall()
  } catch (error) {
    tellPresenterOfFailure(error)
    handleMacAutoUpdateError(error, versionKey)
  }
}

async function installMacAutoUpdate(given: UpdateTarget) {
  if (!isMac()) return { success: false, error: '仅 macOS 客户端支持自动更新安装' }
  const source = ensureMacAutoUpdater()
  if (!source) return { success: false, error: 'macOS 自动更新服务不可用' }
  const request = readRecord(given)
  const asked = resolveMacAutoUpdateVersionKey(request)
  const { status, downloaded, versionKey: tracked, expectedVersion } = macAutoUpdateRuntimeState
  const versionKey = tracked || asked
  const isOther = tracked !== '' && asked !== '' && tracked !== asked
  // Must come before the checks of the status, which still reads 'completed' while the presenter
  // starts and would let a second launch through.
  if (macAutoUpdateInstallStarting) return { success: true, versionKey, installing: true, presenterStarting: true }
  if (!downloaded || (status !== 'completed' && status !== 'installing'))
    return { success: false, error: '当前还没有可安装的新版本' }
  if (isOther) return { success: false, error: WRONG_VERSION }
  // A repeated request is answered without setting a second timer to quit.
  if (status === 'installing') return { success: true, versionKey, installing: true }

  macAutoUpdateInstallStarting = true
  try {
    // Resolves only when the window has shown itself, so the client does not quit before something
    // else is on screen.
    activeMacUpdatePresenterSession = await getMacUpdatePresenterManager().launch({
      sourceVersion: shell().app.version,
      targetVersion: resolveMacAutoUpdateExpectedVersion(request) || expectedVersion,
      appBundlePath: resolveMacApplicationBundlePath(),
    })
    setMacAutoUpdateRuntimeState({ status: 'installing', error: '' })
  } catch (error) {
    const text = messageOf(error, '无法显示更新安装界面')
    setMacAutoUpdateRuntimeState({ status: 'completed', downloaded: true, error: text })
    // The hint to try again is added once: the presenter's own timeout text already ends with it.
    return { success: false, error: text.endsWith(RETRY) ? text : text + RETRY }
  } finally {
    macAutoUpdateInstallStarting = false
  }
  setTimeout(quitAndInstall, QUIT_AFTER_MS, source, versionKey)
  return { success: true, versionKey, presenterReady: true }
}

export const macAutoUpdateHandlers: Handlers<
  Pick<typeof desktopChannels, 'macAutoUpdateDownload' | 'installMacAutoUpdate'>
> = { macAutoUpdateDownload, installMacAutoUpdate }
