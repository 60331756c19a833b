/*
 * Carries a client update from its address to a running installer, and also saves ordinary files
 * for the user. A download checks the address, settles the folder and name, and then transfers;
 * for an update it clears the matching record first and writes it again after success.
 * Installation begins from that record on disk: the request gives a version, the record gives the
 * path, and the signature is compared with that of the running client before launch. Expected
 * failures come back as results with a text for the user.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { DownloadedUpdate, RemoteFileRequest, UpdateProgress } from '#bridge/desktop.ts'
import { isLoopbackHostname } from '#shared/url.ts'
import { readNumber, readRecord, readText } from '#shared/values.ts'
import { announce } from '../core/announce.ts'
import { clientPaths, ensureBrimletHome } from '../core/clientHome.ts'
import { downloadFile, resolveAvailableDownloadPath } from '../core/download.ts'
import { safeParseJson } from '../core/looseJson.ts'
import { isWindows, machine } from '../core/machine.ts'
import { getClientReleasePlatform } from '../core/releasePlatform.ts'
import { messageOf } from '../core/failures.ts'
import { shell } from '../core/shellAccess.ts'
import { writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import { launchWindowsProcessViaPowerShell, shouldElevateWindowsInstallerLaunch } from '../runtime/elevation.ts'
import { hasSignatureOfThisClient } from './signature.ts'

/** Downloads chosen by the user, and the packages of client updates. The host remembers one finished package, also after a restart. */

type UpdateRecord = {
  downloadKind: 'update'
  platform: string
  versionKey: string
  filePath: string
  directoryPath: string
  fileName: string
  updatedAt: number
}

/**
 * Used for reading and for writing, so a record damaged on disk and a partial one from the code
 * end up with the same fields.
 */
function normalizeRecord(value: unknown): UpdateRecord {
  const record = readRecord(value)
  const filePath = readText(record.filePath)
  // An empty path must give an empty folder, whereas dirname would make it ".".
  return {
    downloadKind: 'update',
    platform: readText(record.platform) || getClientReleasePlatform(),
    versionKey: readText(record.versionKey),
    filePath,
    directoryPath: readText(record.directoryPath) || (filePath && path.dirname(filePath)),
    fileName: readText(record.fileName) || path.basename(filePath),
    updatedAt: readNumber(record.updatedAt),
  }
}

export function readBrimletUpdateDownloadState(): UpdateRecord {
  try {
    return normalizeRecord(safeParseJson(fs.readFileSync(clientPaths().BRIMLET_UPDATE_DOWNLOAD_STATE_PATH, 'utf8')))
  } catch {
    // Nothing stored and nothing readable look alike to callers: a record with an empty
    // versionKey.
    return normalizeRecord(undefined)
  }
}

export function writeBrimletUpdateDownloadState(fields: Partial<UpdateRecord>): UpdateRecord {
  ensureBrimletHome()
  // The stamp comes after the spread and so replaces a time that the caller passed.
  const record = normalizeRecord({ ...fields, updatedAt: machine().now() })
  writeJsonFileWithTrailingNewline(clientPaths().BRIMLET_UPDATE_DOWNLOAD_STATE_PATH, record)
  return record
}

/** With a key, the record of another version stays. True when none is left. */
export function clearBrimletUpdateDownloadState(versionKey = ''): boolean {
  const stored = readBrimletUpdateDownloadState().versionKey
  // A request for 3-1 leaves a stored 2-1 alone and returns false. Without a key, the record goes
  // whatever its version.
  if (versionKey !== '' && stored !== '' && versionKey !== stored) return false
  try {
    // With force, a file that is already absent counts as removed.
    fs.rmSync(clientPaths().BRIMLET_UPDATE_DOWNLOAD_STATE_PATH, { force: true })
    return true
  } catch {
    return false
  }
}

/** The finished package of that version, while it is still there. */
export function resolvePersistedDownloadedUpdateState(request: unknown): { success: true; state: DownloadedUpdate | null } {
  const versionKey = readText(typeof request === 'string' ? request : readRecord(request).versionKey)
  const record = readBrimletUpdateDownloadState()
  // An empty key in the request accepts whichever version is stored, so callers that need a
  // certain one must refuse the empty key themselves.
  if (record.versionKey === '' || record.filePath === '' || (versionKey !== '' && versionKey !== record.versionKey)) return { success: true, state: null }
  // A relative path would depend on the working directory of the process, so it is treated like a
  // package that is gone.
  if (!path.isAbsolute(record.filePath) || !isFile(record.filePath)) {
    clearBrimletUpdateDownloadState(record.versionKey)
    return { success: true, state: null }
  }
  const { platform, filePath } = record
  // Each successful lookup also writes: the folder and name are derived from the path again and
  // updatedAt is renewed.
  return { success: true, state: { ...writeBrimletUpdateDownloadState({ platform, versionKey: record.versionKey, filePath }), status: 'completed', percent: 100 } }
}

/**
 * A missing entry gives undefined and thus false, not an exception. A folder gives false as well.
 */
const isFile = (filePath: string) => fs.statSync(filePath, { throwIfNoEntry: false })?.isFile() ?? false

// ── Download ───────────────────────────────────────────────────────────────

function checkAddress(address: string, isUpdate: boolean): URL {
  if (address === '') throw new Error('下载链接不能为空')
  const url = URL.parse(address)
  if (!url) throw new Error('下载链接格式不正确')
  if (!['http:', 'https:'].includes(url.protocol)) throw new Error('仅支持下载 http/https 资源')
  // The loopback address is exempt, as that traffic does not leave the machine.
  if (isUpdate && url.protocol === 'http:' && !isLoopbackHostname(url.hostname)) throw new Error('更新包只能通过 https 下载')
  return url
}

/**
 * Decoding comes before the base name is taken, so an encoded slash cannot stay in the name:
 * "/u/a%2Fb.exe" gives "b.exe". Characters that file systems refuse become "_", with a run of them
 * making a single one.
 */
export function resolveDownloadFileName({ pathname }: URL): string {
  let decoded = pathname
  try {
    decoded = decodeURIComponent(pathname)
  } catch {
    // A stray "%" belongs to the name.
  }
  // oxlint-disable-next-line no-control-regex -- what no file system takes
  const name = path.posix.basename(decoded).trim().replace(/[<>:"/\\|?*\u0000-\u001f]+/g, '_')
  // An address that ends at the host has the path "/" and so no name. The two dot names would mean
  // a folder.
  return ['', '.', '..'].includes(name) ? 'quelvar-update' : name
}

async function chooseFolder(mayUseTemporary: boolean): Promise<string | undefined> {
  if (mayUseTemporary && isWindows()) return machine().tmpDir
  const { dialogs, app } = shell()
  // The dialog gives a list, and an empty one leaves folder undefined, which the caller reports as
  // canceled.
  const [folder] = await dialogs.showOpenDialog({
    title: '选择下载目录', buttonLabel: '下载到这里', choose: 'folder', mayCreateFolders: true, defaultPath: app.paths.downloads || machine().tmpDir,
  })
  return folder
}

export async function downloadRemoteFile(request: string | RemoteFileRequest) {
  const { url: address, ...wish } = typeof request === 'string' ? { url: request } : readRecord(request)
  const versionKey = readText(wish.versionKey)
  const downloadKind = readText(wish.downloadKind).toLowerCase()
  // Either sign is enough: the kind or a version key.
  const isUpdate = downloadKind === 'update' || versionKey !== ''
  // Declared out here because report and the second try block need what the first one settles.
  let target: Pick<DownloadedUpdate, 'filePath' | 'directoryPath' | 'fileName'>
  let url: URL
  try {
    url = checkAddress(readText(address), isUpdate)
    const folder = await chooseFolder(wish.preferTemporaryDirectory === true)
    if (!folder) return { success: false, canceled: true }
    const filePath = resolveAvailableDownloadPath(path.join(folder, resolveDownloadFileName(url)))
    target = { filePath, directoryPath: path.dirname(filePath), fileName: path.basename(filePath) }
  } catch (error) {
    return { success: false, error: messageOf(error, '下载失败') }
  }

  // Ordinary downloads stay silent. The address goes out as the request gave it, not in its parsed
  // form, so the page can recognise its own request.
  const report = (progress: UpdateProgress) => {
    if (isUpdate) announce('onUpdateDownloadProgress', { downloadKind, versionKey, url: readText(address), ...target, ...progress })
  }
  try {
    // From here until the transfer is complete, no record may offer this version as finished. The
    // record of another version is left alone.
    if (isUpdate) clearBrimletUpdateDownloadState(versionKey)
    await downloadFile(url.href, target.filePath, { onProgress: report })
    if (isUpdate) writeBrimletUpdateDownloadState({ versionKey, ...target })
    return { success: true, ...target, versionKey }
  } catch (error) {
    if (isUpdate) clearBrimletUpdateDownloadState(versionKey)
    const text = messageOf(error, '下载失败')
    // The page hears of the failure twice, as an event and as the result of its call.
    report({ status: 'error', error: text })
    return { success: false, error: text }
  }
}

// ── Installation ───────────────────────────────────────────────────────────

/** The page names a version; which file that is, only the host's own record says. */
function findInstaller(versionKey: string): string {
  const { state } = resolvePersistedDownloadedUpdateState(versionKey)
  // The empty key has to be refused here, because the lookup would accept it for whichever package
  // is stored.
  if (versionKey === '' || !state) throw new Error('未找到更新安装包')
  if (path.extname(state.filePath).toLowerCase() !== '.exe') throw new Error('当前更新包不是 Windows 安装程序')
  return state.filePath
}

/**
 * Both spellings, "canceled" and "cancelled", are covered, and the match ignores case.
 */
const DECLINED = /cancell?ed by the user|用户取消|已取消|0x800704c7|1223/i

export async function installDownloadedUpdate(request: { versionKey: string }) {
  if (!isWindows()) return { success: false, error: '仅 Windows 客户端支持自动更新安装' }
  const client = process.execPath
  const folder = path.dirname(client)
  let installer: string
  try {
    installer = findInstaller(readText(readRecord(request).versionKey))
    // The check precedes the launch and its failure shares the catch below, so a package with a
    // wrong signature is not started.
    if (!await hasSignatureOfThisClient(installer, client)) throw new Error('更新安装包的数字签名无效，已停止安装，请重新下载')
  } catch (error) {
    return { success: false, error: messageOf(error, '未找到更新安装包') }
  }
  try {
    // Whether elevation is needed depends on the folder of the running client, not on where the
    // installer lies.
    const elevated = shouldElevateWindowsInstallerLaunch(folder)
    // The installer is told the current folder so that the update replaces this client, but only
    // if that folder still exists.
    const args = ['--updated', ...(fs.existsSync(folder) ? [`/D=${folder}`] : [])]
    // An elevated launch waits for a person to answer the prompt and gets 30 seconds, twice the
    // usual time.
    await launchWindowsProcessViaPowerShell(installer, args, { cwd: path.dirname(installer), elevated, timeoutMs: elevated ? 30_000 : 15_000 })
    const message = elevated ? '更新安装程序已启动，请在 UAC 弹窗中授权后继续安装' : '更新安装程序已启动，后续进度会在安装窗口中显示'
    return { success: true, launched: true, mode: 'installer-ui', elevated, message }
  } catch (error) {
    const text = messageOf(error, '启动更新安装失败')
    // A refusal by the user arrives as an error like others and is told apart only by its text. It
    // gets its own flag, so the page can treat it differently.
    const userDeclinedElevation = DECLINED.test(text)
    return { success: false, userDeclinedElevation, error: userDeclinedElevation ? '已取消管理员授权，无法继续当前目录下的自动升级' : text }
  }
}
