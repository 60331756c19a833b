/*
 * Downloads a file that the user wants to save, or a package of a client update, and keeps a
 * record of one finished package on disk. Both kinds share the check of the address and the choice
 * of folder and name. An update also announces its progress, clears its old record before the
 * transfer and writes a new one only after success. A later lookup reads that record back and
 * drops it if the package is gone. Failures reach the caller of a download as a result, not as an
 * exception.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { DownloadedUpdate, LocalFile, RemoteFileRequest, UpdateProgress } from '#bridge/desktop.ts'
import { isLoopbackHostname } from '#shared/url.ts'
import { readNumber, readRecord, readText } from '#shared/values.ts'
import { announce } from '../core/announce.ts'
import { clientPaths, ensureBrimletHome } from '../core/clientHome.ts'
import { downloadFile, withFreeDownloadPath } from '../core/download.ts'
import { ignoreFailure, messageOf } from '../core/failures.ts'
import { cleanFileName, lastNameOf, readDownloadAddress } from '../core/fileNames.ts'
import { safeParseJson } from '../core/looseJson.ts'
import { isWindows, machine } from '../core/machine.ts'
import { isFile } from '../core/places.ts'
import { getClientReleasePlatform } from '../core/releasePlatform.ts'
import { writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'
import { chooseDownloadFolder } from './downloadFolder.ts'
import { resolveExistingOpenableLocalPath } from './localPaths.ts'

/** Files that the user saves one at a time, and packages of client updates. One finished package is remembered, also after a restart. */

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
 * Brings whatever was stored or passed in to one shape, both on reading and on writing, so the
 * rest of the code need not check fields.
 */
function normalizeRecord(value: unknown): UpdateRecord {
  const record = readRecord(value)
  const filePath = readText(record.filePath)
  // The folder and the name follow from the path where they are missing. An empty path keeps an
  // empty folder, as dirname would turn it into ".".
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

function readBrimletUpdateDownloadState(): UpdateRecord {
  try {
    return normalizeRecord(safeParseJson(fs.readFileSync(clientPaths().BRIMLET_UPDATE_DOWNLOAD_STATE_PATH, 'utf8')))
  } catch {
    // A missing or unreadable file gives a record with an empty versionKey, which the lookup
    // treats as no package.
    return normalizeRecord(undefined)
  }
}

function writeBrimletUpdateDownloadState(fields: Partial<UpdateRecord>): UpdateRecord {
  ensureBrimletHome()
  // The time is set last, so one passed in by the caller does not count.
  const record = normalizeRecord({ ...fields, updatedAt: machine().now() })
  writeJsonFileWithTrailingNewline(clientPaths().BRIMLET_UPDATE_DOWNLOAD_STATE_PATH, record)
  return record
}

/** With a key, the record of another version stays. True when none is left. */
function clearBrimletUpdateDownloadState(versionKey = ''): boolean {
  const stored = readBrimletUpdateDownloadState().versionKey
  // With 2-1 stored, a call for 3-1 returns false and leaves the file. A stored record without a
  // key is removed whatever was asked.
  if (versionKey !== '' && stored !== '' && versionKey !== stored) return false
  try {
    fs.rmSync(clientPaths().BRIMLET_UPDATE_DOWNLOAD_STATE_PATH, { force: true })
    return true
  } catch {
    return false
  }
}

/** The finished package of that version, while it is still there. */
export function resolvePersistedDownloadedUpdateState(request: unknown): {
  success: true
  state: DownloadedUpdate | null
} {
  const versionKey = readText(typeof request === 'string' ? request : readRecord(request).versionKey)
  const record = readBrimletUpdateDownloadState()
  // An empty key in the request asks for whichever version is stored.
  if (record.versionKey === '' || record.filePath === '' || (versionKey !== '' && versionKey !== record.versionKey))
    return { success: true, state: null }
  const filePath = findPackage(record.filePath)
  if (filePath === '') {
    clearBrimletUpdateDownloadState(record.versionKey)
    return { success: true, state: null }
  }
  const { platform } = record
  // The record is written again with the resolved path, so its folder and name are derived anew
  // and updatedAt moves to now.
  return {
    success: true,
    state: {
      ...writeBrimletUpdateDownloadState({ platform, versionKey: record.versionKey, filePath }),
      status: 'completed',
      percent: 100,
    },
  }
}

function findPackage(stored: string): string {
  try {
    const { path: filePath } = resolveExistingOpenableLocalPath(stored)
    // An empty string stands for a path that is refused, missing or not a file.
    return isFile(filePath) ? filePath : ''
  } catch {
    return ''
  }
}

// ── Download ───────────────────────────────────────────────────────────────

const DEFAULT_NAME = 'quelvar-update'
const FAILED = '下载失败'

/** Nobody on the way may exchange a program that will be installed. */
function readAddress(address: string, isUpdate: boolean): URL {
  const url = readDownloadAddress(address)
  // Plain http stays allowed on the loopback address, where nothing crosses a network.
  if (isUpdate && url.protocol === 'http:' && !isLoopbackHostname(url.hostname))
    throw new Error('更新包只能通过 https 下载')
  return url
}

const chooseFolder = async (mayUseTemporary: boolean) =>
  mayUseTemporary && isWindows() ? machine().tmpDir : chooseDownloadFolder('选择下载目录')

export async function downloadRemoteFile(request: string | RemoteFileRequest) {
  const { url: given, ...wish } = typeof request === 'string' ? { url: request } : readRecord(request)
  const address = readText(given)
  const versionKey = readText(wish.versionKey)
  const downloadKind = readText(wish.downloadKind).toLowerCase()
  // A version key alone makes a download an update, even if no kind is given.
  const isUpdate = downloadKind === 'update' || versionKey !== ''
  try {
    const url = readAddress(address, isUpdate)
    const folder = await chooseFolder(wish.preferTemporaryDirectory === true)
    // A closed dialog is no failure, so it is reported as canceled and without an error text.
    if (!folder) return { success: false, canceled: true }
    return await withFreeDownloadPath(
      folder,
      cleanFileName(readText(wish.name).split(/[\\/]/).at(-1) || lastNameOf(url), DEFAULT_NAME),
      async (filePath) => {
        // These names are taken from the path that was really free, which may differ from the
        // wished one.
        const target = { filePath, directoryPath: path.dirname(filePath), fileName: path.basename(filePath) }
        if (isUpdate)
          await downloadUpdate(url.href, versionKey, target, (progress) =>
            announce('onUpdateDownloadProgress', { downloadKind, versionKey, url: address, ...target, ...progress }),
          )
        else await downloadFile(url.href, filePath)
        return { success: true, ...target, versionKey }
      },
    )
  } catch (error) {
    // This also receives what downloadUpdate throws after it has reported the error to the page.
    return { success: false, error: messageOf(error, FAILED) }
  }
}

async function downloadUpdate(
  url: string,
  versionKey: string,
  target: LocalFile,
  report: (progress: UpdateProgress) => void,
): Promise<void> {
  // Read before anything is cleared: for the same version the next step deletes the record, and
  // with it the only trace of the old package. Without a record the path is empty, its dirname is
  // "." and nothing gets removed later.
  const { filePath: earlier } = readBrimletUpdateDownloadState()
  try {
    // If the client stops in the middle, no record may claim that this version is finished. The
    // record of another version survives until the new package is complete.
    clearBrimletUpdateDownloadState(versionKey)
    await downloadFile(url, target.filePath, { onProgress: report })
    // No platform is passed, so the record takes that of the running client.
    writeBrimletUpdateDownloadState({ versionKey, ...target })
    // Nobody else would ever remove it: a hundred megabytes for each update.
    if (isWindows() && path.dirname(earlier) === machine().tmpDir && earlier !== target.filePath)
      ignoreFailure(() => fs.rmSync(earlier, { force: true }))
  } catch (error) {
    clearBrimletUpdateDownloadState(versionKey)
    report({ status: 'error', error: messageOf(error, FAILED) })
    // Thrown on so that the caller also gets a failed result, besides the announcement.
    throw error
  }
}
