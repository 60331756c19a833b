/*
 * Answers a page's requests for downloads. Both kinds have the user pick a folder, take a free
 * path in it, load into that path with `downloadFile`, and announce progress to the page under one
 * download id. They part over failure: the list collects errors per file and returns them beside
 * what was saved, while the single file announces its error and throws it on.
 */
import path from 'node:path'
import type {
  desktopChannels,
  ImDownloadStep,
  ImFileRequest,
  RemoteFilesProgress,
  RemoteFilesRequest,
  RemoteFilesResult,
} from '#bridge/desktop.ts'
import type { AskingPage, Handlers } from '#bridge/table.ts'
import { isRecord, readList, readRecord, readText } from '#shared/values.ts'
import { announceTo } from '../core/announce.ts'
import { answer } from '../core/answer.ts'
import { downloadFile, withFreeDownloadPath, type DownloadProgress } from '../core/download.ts'
import { messageOf } from '../core/failures.ts'
import { cleanFileName, lastNameOf, readDownloadAddress } from '../core/fileNames.ts'
import { machine } from '../core/machine.ts'
import { chooseDownloadFolder } from './downloadFolder.ts'

/** Files from the web into a folder that the user picks: several at once for a case, or one of a conversation. */

const MOST_FILES = 20
const DEFAULT_NAME = 'download'
const FAILED = '下载失败'

// ── Several files ──────────────────────────────────────────────────────────

type Entry = { url: string; name: string; error?: string }

/** Of a suggested name only the last part counts. */
function readEntry(file: unknown): Entry[] {
  const { url: given, name } = isRecord(file) ? file : { url: file, name: '' }
  const url = readText(given)
  if (url === '') return []
  try {
    const address = readDownloadAddress(url)
    // The last part of `a\b/c.png` is `c.png`. With `||` an empty one, as after `photos/`, gives
    // way to the name in the address.
    return [{ url, name: cleanFileName(readText(name).split(/[\\/]/).at(-1) || lastNameOf(address), DEFAULT_NAME) }]
  } catch (error) {
    // A refused address stays in the list with its error, so that it turns up among the failed
    // files. An empty one just vanishes.
    return [{ url, name: readText(name), error: messageOf(error) }]
  }
}

async function downloadRemoteFiles(page: AskingPage, request: RemoteFilesRequest) {
  const given = Array.isArray(request) ? { files: request } : readRecord(request)
  const downloadId = readText('downloadId' in given ? given.downloadId : '') || `remote-files-${machine().now()}`
  // Cut before reading: entries with no address use up some of the twenty places, and what lies
  // beyond them appears in neither list of the result.
  const entries = readList(given.files).slice(0, MOST_FILES).flatMap(readEntry)
  // Entries that already failed count too, so a list of nothing but bad addresses still opens the
  // folder dialog.
  if (entries.length === 0) return { success: false, downloadId, error: '没有可下载的文件' }
  const directoryPath = await chooseDownloadFolder('选择参考内容下载目录')
  if (!directoryPath) return { success: false, downloadId, canceled: true }
  const report: Report = (progress) => announceTo(page, 'onRemoteFilesDownloadProgress', { downloadId, ...progress })
  const { completed, failed } = await downloadEach(entries, directoryPath, report)
  return {
    success: failed.length === 0,
    partial: completed.length > 0 && failed.length > 0,
    downloadId,
    directoryPath,
    completed,
    failed,
    error: failed.length > 0 ? `${failed.length} 个文件下载失败` : '',
  }
}

type Report = (progress: Omit<RemoteFilesProgress, 'downloadId'>) => void

/** One after the other. A file that fails stops no other. */
async function downloadEach(
  entries: Entry[],
  directoryPath: string,
  report: Report,
): Promise<Pick<RemoteFilesResult, 'completed' | 'failed'>> {
  const files = entries.filter(({ error }) => error === undefined)
  const completed: RemoteFilesResult['completed'] = []
  // Refused entries are failed from the start: of five with two refused, the first report says
  // `totalFiles` 3 and `failedFiles` 2.
  const failed: RemoteFilesResult['failed'] = entries.flatMap(({ error, ...entry }) =>
    error === undefined ? [] : [{ ...entry, error }],
  )
  // `share` counts finished files plus the part of the current one: the second of four at 50
  // percent gives 1.5, so 150 / 4, rounded to 38. After the last file `at` equals the length; the
  // minimum and `files.at(-1)` then keep its number and name.
  const tell = (
    at: number,
    share: number,
    bytes: Pick<DownloadProgress, 'transferredBytes' | 'totalBytes'> | undefined = undefined,
  ) =>
    report({
      status: 'downloading',
      percent: files.length === 0 ? 0 : Math.round((100 * share) / files.length),
      totalFiles: files.length,
      completedFiles: completed.length,
      failedFiles: failed.length,
      fileIndex: Math.min(at + 1, files.length),
      fileName: (files[at] ?? files.at(-1))?.name ?? '',
      directoryPath,
      ...bytes,
    })
  tell(0, 0)
  for (const [at, { url, name }] of files.entries()) {
    try {
      const filePath = await withFreeDownloadPath(directoryPath, name, async (target) => {
        // While the percentage is unknown, the bar stands at the files finished so far.
        await downloadFile(url, target, {
          onProgress: ({ percent, transferredBytes, totalBytes }) =>
            tell(at, at + (percent ?? 0) / 100, { transferredBytes, totalBytes }),
        })
        return target
      })
      completed.push({ url, filePath, fileName: path.basename(filePath) })
    } catch (error) {
      failed.push({ url, name, error: messageOf(error, FAILED) })
    }
    // Told after a failure too, so a file that failed moves the bar as far as a saved one.
    tell(at + 1, at + 1)
  }
  // One saved file is enough for `completed`; that others failed shows in `failedFiles` and in the
  // result's `partial`.
  const isSaved = completed.length > 0
  report({
    status: isSaved ? 'completed' : 'error',
    percent: 100,
    totalFiles: files.length,
    completedFiles: completed.length,
    failedFiles: failed.length,
    fileIndex: files.length,
    fileName: '',
    directoryPath,
    error: isSaved ? '' : failed[0]?.error || FAILED,
  })
  return { completed, failed }
}

// ── A file of a conversation ───────────────────────────────────────────────

async function imDownloadFile(page: AskingPage, request: ImFileRequest) {
  const { url: address, name, downloadId: givenId } = readRecord(request)
  // Outside the `try` below: a bad address ends the request before a folder is asked for, and no
  // `error` step is announced.
  const url = readDownloadAddress(readText(address))
  const downloadId = readText(givenId) || `im-dl-${machine().now()}`
  const directoryPath = await chooseDownloadFolder('选择下载目录')
  if (!directoryPath) return { success: false, canceled: true }
  return withFreeDownloadPath(
    directoryPath,
    cleanFileName(readText(name) || lastNameOf(url), DEFAULT_NAME),
    async (filePath) => {
      const file = { filePath, fileName: path.basename(filePath) }
      const report = (step: ImDownloadStep) =>
        announceTo(page, 'onImDownloadProgress', { downloadId, ...file, ...step })
      report({ status: 'start', percent: 0 })
      try {
        await downloadFile(url.href, filePath, {
          onProgress: ({ percent, transferredBytes, totalBytes }) =>
            report({ status: 'downloading', percent, transferredBytes, totalBytes }),
        })
      } catch (error) {
        report({ status: 'error', error: messageOf(error, FAILED) })
        // Thrown on after the page was told, so that `withFreeDownloadPath` sees the failure and
        // no `done` step follows.
        throw error
      }
      report({ status: 'done', percent: 100 })
      return { ...file, directoryPath }
    },
  )
}

export const fileDownloadHandlers: Handlers<Pick<typeof desktopChannels, 'downloadRemoteFiles' | 'imDownloadFile'>> = {
  downloadRemoteFiles: (page, request) => answer(() => downloadRemoteFiles(page, request), {}, FAILED),
  imDownloadFile: (page, request) => answer(() => imDownloadFile(page, request), {}, FAILED),
}
