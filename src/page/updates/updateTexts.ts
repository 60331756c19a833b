import { readRecord } from '#shared/values.ts'
import { normalizeReleaseNotes } from '../text/releaseNotes.ts'

/** What an update download is at, as every screen that shows it reads it. */
export type UpdateDownloadState = {
  status: 'idle' | 'downloading' | 'completed' | 'installing'
  /** Whole number, 0 to 100 */
  percent: number
  transferredBytes: number
  /** 0 while unknown */
  totalBytes: number
  filePath: string
  directoryPath: string
  fileName: string
  /** The update that this belongs to; empty while there is none. */
  versionKey: string
  /** "auto": the host's own updater holds the download and installs it. */
  deliveryMode: 'auto' | 'manual'
  releaseNotes: string
  /** The last failure, ready to be shown; only while idle. */
  error: string
}

/** What the one dialog about updates asks; see UpdateQuestion.vue. */
export type UpdateQuestion = {
  title: string
  version?: string
  lines: string[]
  releaseNotes: string
  place?: string
  confirmText: string
}

/** Only macOS can replace a running client by itself, and only when the server says so. */
export const resolveClientUpdateMode = (platform: unknown, mode: unknown): 'auto' | 'manual' => {
  const [system, wanted] = [platform, mode].map((value) =>
    String(value ?? '')
      .trim()
      .toLowerCase(),
  )
  return ['mac', 'darwin'].includes(system!) && wanted === 'auto' ? 'auto' : 'manual'
}

export const resolveUpdateReleaseNotes = (download: unknown, versionCheck: unknown): string =>
  normalizeReleaseNotes(readRecord(download).releaseNotes) ||
  normalizeReleaseNotes(readRecord(versionCheck).releaseNotes)

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

export function formatBytes(value: unknown): string {
  let size = Number(value)
  if (!Number.isFinite(size) || size <= 0) return '0 B'
  let unit = 0
  for (; size >= 1024 && unit < UNITS.length - 1; unit++) size /= 1024
  const decimals = unit === 0 || size >= 100 ? 0 : size >= 10 ? 1 : 2
  return `${size.toFixed(decimals)} ${UNITS[unit]}`
}

type Phase = 'installing' | 'downloaded' | 'downloading' | 'failed' | 'idle'

function readPhase({ status, filePath, error }: UpdateDownloadState): Phase {
  if (status === 'installing') return 'installing'
  if (status === 'completed' && filePath !== '') return 'downloaded'
  if (status === 'downloading') return 'downloading'
  return error === '' ? 'idle' : 'failed'
}

function describeTransfer({ transferredBytes, totalBytes }: UpdateDownloadState): string {
  if (totalBytes > 0) return `${formatBytes(transferredBytes)} / ${formatBytes(totalBytes)}`
  return transferredBytes > 0 ? `已下载 ${formatBytes(transferredBytes)}` : '正在准备下载文件…'
}

function describePlace({ filePath, directoryPath, fileName }: UpdateDownloadState, isAuto: boolean): string {
  if (isAuto) return fileName
  if (directoryPath !== '') return [fileName, directoryPath].filter(Boolean).join(' · ')
  return filePath || fileName
}

/** Everything that the forced update dialog says about a download. `isAuto`: the client installs the update itself. */
export function describeForcedUpdate(download: UpdateDownloadState, isAuto: boolean, canStart: boolean) {
  const phase = readPhase(download)
  const size = download.totalBytes || download.transferredBytes
  const choose = (auto: string, manual: string) => (isAuto ? auto : manual)
  const texts = {
    installing: {
      headline: '正在启动更新',
      description: choose(
        '客户端即将关闭并继续完成更新，请稍候。',
        '安装器即将接管后续流程，请在弹出的安装窗口中继续完成更新。',
      ),
      title: choose('正在准备安装', '正在启动安装器'),
      value: download.filePath === '' ? '' : '已完成',
      meta: choose('客户端即将重启并继续更新，请稍候。', '安装窗口即将打开，请稍候。'),
      hint: choose('客户端会在短暂关闭后继续完成安装。', '如果安装窗口没有弹出，请稍候 1-2 秒后查看任务栏。'),
      button: '正在打开更新窗口…',
    },
    downloaded: {
      headline: '更新包已准备就绪',
      description: choose(
        '新版本已经下载完成，确认后客户端会自动关闭并继续安装。',
        '安装包已经下载完成，请打开下载目录完成安装。',
      ),
      title: '安装包已就绪',
      value: '已完成',
      meta: size > 0 ? `文件大小 ${formatBytes(size)}` : '',
      button: choose('立即更新', '打开下载目录'),
    },
    downloading: {
      headline: '正在下载更新包',
      description: '当前版本已停止支持，请保持客户端开启直到下载完成。',
      title: '下载进度',
      value: `${download.percent}%`,
      meta: describeTransfer(download),
      extra: download.totalBytes === 0 ? '正在连接下载源' : '',
      button: '下载中',
    },
    failed: {
      headline: '下载遇到问题',
      description: '下载未完成，请检查网络连接或下载目录权限后重试。',
      title: '下载未完成',
      meta: download.error,
      extra: '请检查网络、磁盘空间或下载目录权限',
      hint: '如多次失败，请联系客服协助处理。',
      button: choose('重新尝试更新', '重新下载新版客户端'),
    },
    idle: {
      headline: '发现重要更新',
      description: '当前版本已不再受支持，请先完成更新后再继续使用。',
      button: choose('立即更新', '下载新版客户端'),
    },
  }[phase]
  const action =
    phase === 'downloaded' ? (isAuto ? ('install' as const) : ('open-directory' as const)) : ('download' as const)
  return {
    title: '',
    value: '',
    meta: '',
    extra: '',
    hint: '',
    ...texts,
    phase,
    place: phase === 'idle' ? '' : describePlace(download, isAuto),
    /** What stands in place of the value */
    badge: phase === 'failed' ? '可重试' : '待开始',
    action,
    isDisabled: phase !== 'downloaded' && (phase === 'installing' || phase === 'downloading' || !canStart),
  }
}
