import fs from 'node:fs'
import path from 'node:path'
import { ensureDirSync } from './clientHome.ts'
import { ignoreFailure } from './failures.ts'
import { downloadToFile } from './httpClient.ts'
import { machine } from './machine.ts'
import { isProcessAlive } from './processes.ts'

const PROGRESS_INTERVAL_MS = 120
/** As `downloadToFile` names a file that is not whole yet. */
const PARTIAL_NAME = /\.part-(\d+)-[a-z0-9]{1,8}$/

/** `totalBytes` is 0 and `percent` null when the server does not tell the size. */
export type DownloadProgress = {
  status: 'downloading' | 'completed'
  transferredBytes: number
  totalBytes: number
  percent: number | null
}
export type DownloadedFile = { filePath: string; transferredBytes: number; totalBytes: number }

/** Files of downloads under way are not there yet, but their names are taken. */
const takenPaths = new Set<string>()
const keyOf = (file: string) => path.resolve(file).toLowerCase()

/** The path itself, or the next one that is free: "report.pdf", "report (1).pdf", "report (2).pdf". */
export function resolveAvailableDownloadPath(targetPath: string): string {
  const wanted = targetPath.trim()
  const isFree = (file: string) => !fs.existsSync(file) && !takenPaths.has(keyOf(file))
  if (wanted === '' || isFree(wanted)) return wanted
  const { dir, name, ext } = path.parse(wanted)
  for (let number = 1; ; number++) {
    const candidate = path.join(dir, `${name} (${number})${ext}`)
    if (isFree(candidate)) return candidate
  }
}

/** What a client that was killed in the middle of a download has left in the folder. */
function removeInterruptedDownloads(folder: string): void {
  const names = fs.existsSync(folder) ? fs.readdirSync(folder) : []
  for (const name of names) {
    const [, pid] = PARTIAL_NAME.exec(name) ?? []
    if (pid && !isProcessAlive(Number(pid))) ignoreFailure(() => fs.rmSync(path.join(folder, name)))
  }
}

/** Keeps a free name in the folder for one download until that is over. */
export async function withFreeDownloadPath<Result>(
  folder: string,
  name: string,
  download: (filePath: string) => Promise<Result>,
): Promise<Result> {
  const filePath = resolveAvailableDownloadPath(path.join(folder, name))
  if (path.dirname(filePath) !== path.resolve(folder)) throw new Error('文件名不可用')
  takenPaths.add(keyOf(filePath))
  ignoreFailure(() => removeInterruptedDownloads(folder))
  try {
    return await download(filePath)
  } finally {
    takenPaths.delete(keyOf(filePath))
  }
}

/** Fetches an address into a file, reporting at a pace that a screen can follow. */
export async function downloadFile(
  address: string,
  targetPath: string,
  options: { onProgress?: (progress: DownloadProgress) => void; signal?: AbortSignal; maxBytes?: number } = {},
): Promise<DownloadedFile> {
  ensureDirSync(path.dirname(targetPath))
  let totalBytes = 0
  let reportedAt = -Infinity
  let untold: ReturnType<typeof setTimeout> | undefined
  const report = (transferredBytes: number) => {
    // The announcement does not count, so that the first bytes are always told.
    if (transferredBytes > 0) reportedAt = machine().steadyNow()
    const percent = totalBytes > 0 ? Math.min(100, Math.round((transferredBytes / totalBytes) * 100)) : null
    options.onProgress?.({ status: 'downloading', transferredBytes, totalBytes, percent })
  }
  const onProgress = (transferredBytes: number, announcedBytes: number) => {
    totalBytes = announcedBytes
    clearTimeout(untold)
    const isEarly =
      transferredBytes !== totalBytes &&
      transferredBytes > 0 &&
      machine().steadyNow() - reportedAt < PROGRESS_INTERVAL_MS
    // What came in a rush before a pause is told in the pause.
    if (isEarly) untold = setTimeout(report, PROGRESS_INTERVAL_MS, transferredBytes)
    else report(transferredBytes)
  }
  const { bytes } = await downloadToFile(address, targetPath, { ...options, onProgress }).finally(() =>
    clearTimeout(untold),
  )
  options.onProgress?.({ status: 'completed', transferredBytes: bytes, totalBytes, percent: 100 })
  return { filePath: targetPath, transferredBytes: bytes, totalBytes }
}
