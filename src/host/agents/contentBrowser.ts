import fs from 'node:fs'
import path from 'node:path'
import type { ContentDownload, ContentDownloadRequest, ContentEntry, ContentPath } from '#bridge/agents.ts'
import { decodeLeniently } from '#shared/url.ts'
import { textOf } from '../config/values.ts'
import { ensureDirSync } from '../core/clientHome.ts'
import { isClutterName } from '../core/copyTree.ts'
import { downloadFile, withFreeDownloadPath } from '../core/download.ts'
import { cleanFileName, readDownloadAddress } from '../core/fileNames.ts'
import { machine, pathRulesOf } from '../core/machine.ts'
import { isInside } from '../core/paths.ts'
import { messageOf } from '../core/failures.ts'
import { logLine } from '../core/launcherLog.ts'
import { openFolder } from '../core/places.ts'
import { shell } from '../core/shellAccess.ts'
import { resolveAgentWorkspace } from './registry.ts'

/** Where an agent puts what it produces. The page sees this folder alone, and names what is in it by relative paths. */
const AGENT_CONTENT_ROOT_NAME = 'createContent'
const DOWNLOAD_FOLDER = 'download'

// ── Paths ──────────────────────────────────────────────────────────────────

/** Names stay as they are: they may begin or end with a blank, and hold a backslash or a colon where that parts nothing. */
export function normalizeAgentContentRelativePath(relativePath: unknown, { allowRoot = true } = {}): string {
  const isWindows = pathRulesOf(machine().platform).sep === '\\'
  const text = typeof relativePath === 'string' ? relativePath : ''
  const given = isWindows ? text.replaceAll('\\', '/') : text
  if (given.includes('\0') || given.startsWith('/') || (isWindows ? /^[A-Za-z]:/ : /^[A-Za-z]:[\\/]/).test(given))
    throw new Error('产物路径不可用')
  const segments = given.split('/').filter((segment) => segment !== '')
  if (segments.some((segment) => segment === '.' || segment === '..')) throw new Error('产物路径不可越出 createContent')
  if (segments.length === 0 && !allowRoot) throw new Error('文件路径不能为空')
  return segments.join('/')
}

export async function resolveAgentContentRoot(agentId: unknown, { ensure = false } = {}) {
  const agent = await resolveAgentWorkspace(agentId)
  const rootPath = path.join(agent.workspace, AGENT_CONTENT_ROOT_NAME)
  if (ensure) ensureDirSync(rootPath)
  return { ...agent, rootPath, exists: fs.statSync(rootPath, { throwIfNoEntry: false })?.isDirectory() === true }
}

const relativeTo = (rootPath: string, target: string) => path.relative(rootPath, target).split(path.sep).join('/')

type ResolveOptions = { ensureRoot?: boolean; allowRoot?: boolean }
type ResolvedContentPath = {
  agentId: string
  rootPath: string
  targetPath: string
  relativePath: string
  stats: fs.Stats
}

/** What the page asked for is not there. Every other failure may be over in a moment. */
export class GoneError extends Error {}

const followLinks = (place: string): Promise<string> =>
  fs.promises.realpath(place).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ENOENT' || error.code === 'ENOTDIR' ? new GoneError('文件或目录不存在') : error
  })

/** Finds what a page names. Both ends are followed through every link, so that nothing outside the folder is reached. */
export async function resolveAgentContentPath(
  agentId: unknown,
  relativePath: unknown,
  options: ResolveOptions = {},
): Promise<ResolvedContentPath> {
  const root = await resolveAgentContentRoot(agentId, { ensure: options.ensureRoot === true })
  const named = path.join(
    root.rootPath,
    normalizeAgentContentRelativePath(relativePath, { allowRoot: options.allowRoot !== false }),
  )
  if (!isInside(root.rootPath, named)) throw new Error('仅支持访问当前智能体 createContent 中的文件')
  const [rootPath, targetPath] = (await Promise.all([root.rootPath, named].map(followLinks))) as [string, string]
  if (!isInside(rootPath, targetPath)) throw new Error('不支持访问指向 createContent 外部的链接')
  return {
    agentId: root.agentId,
    rootPath,
    targetPath,
    relativePath: relativeTo(rootPath, targetPath),
    stats: await fs.promises.stat(targetPath),
  }
}

/** When a file last changed, in whole milliseconds. */
export const updateTimeOf = (stats: fs.Stats): number => Math.round(stats.mtimeMs || stats.ctimeMs)

// ── Listing ────────────────────────────────────────────────────────────────

const byName = new Intl.Collator('zh-CN', { numeric: true, sensitivity: 'base' })

function compareAgentContentEntries(left: ContentEntry, right: ContentEntry): number {
  if (left.isDirectory !== right.isDirectory) return left.isDirectory ? -1 : 1
  return (left.isDirectory ? 0 : right.updatedAt - left.updatedAt) || byName.compare(left.name, right.name)
}

async function describeEntry(folder: ResolvedContentPath, entry: fs.Dirent): Promise<ContentEntry> {
  const stats = await fs.promises.lstat(path.join(folder.targetPath, entry.name)).catch(() => undefined)
  const isDirectory = entry.isDirectory()
  return {
    name: entry.name,
    relativePath: folder.relativePath === '' ? entry.name : `${folder.relativePath}/${entry.name}`,
    extension: isDirectory ? '' : path.extname(entry.name).toLowerCase(),
    isDirectory,
    isFile: entry.isFile(),
    isSymbolicLink: entry.isSymbolicLink(),
    size: isDirectory || !stats ? 0 : stats.size,
    updatedAt: stats ? updateTimeOf(stats) : 0,
  }
}

export async function listAgentContentDirectory(agentId: unknown, relativeDir: unknown) {
  const folder = await resolveAgentContentPath(agentId, relativeDir, { ensureRoot: true })
  if (!folder.stats.isDirectory()) throw new GoneError('目标不是文件夹')
  const shown = (await fs.promises.readdir(folder.targetPath, { withFileTypes: true })).filter(
    ({ name }) => !isClutterName(name),
  )
  const entries = await Promise.all(shown.map((entry) => describeEntry(folder, entry)))
  return {
    agentId: folder.agentId,
    rootName: AGENT_CONTENT_ROOT_NAME,
    exists: true,
    relativeDir: folder.relativePath,
    entries: entries.sort(compareAgentContentEntries),
  }
}

// ── Outside the client ─────────────────────────────────────────────────────

async function openWithSystem(targetPath: string): Promise<void> {
  const failure = await shell().opener.openPath(targetPath)
  if (failure) throw new Error(failure)
}

export async function revealAgentContentPath(agentId: unknown, relativePath: unknown): Promise<ContentPath> {
  const found = await resolveAgentContentPath(agentId, relativePath)
  if (found.stats.isDirectory()) await openFolder(found.targetPath)
  else await shell().opener.showItemInFolder(found.targetPath)
  return { agentId: found.agentId, relativePath: found.relativePath }
}

export async function openAgentContentPath(agentId: unknown, relativePath: unknown): Promise<ContentPath> {
  const found = await resolveAgentContentPath(agentId, relativePath, { allowRoot: false })
  await openWithSystem(found.targetPath)
  return { agentId: found.agentId, relativePath: found.relativePath }
}

// ── Cloud results ──────────────────────────────────────────────────────────

const DEFAULT_EXTENSIONS: Readonly<Record<string, string>> = { IMAGE_TASK: '.png', VIDEO_TASK: '.mp4' }

function resolveAgentCloudResourceFileName(address: URL, taskType: unknown, taskId: unknown): string {
  const type = textOf(taskType).toUpperCase()
  const extension = Object.hasOwn(DEFAULT_EXTENSIONS, type) ? DEFAULT_EXTENSIONS[type]! : ''
  const name = cleanFileName(decodeLeniently(address.pathname.split('/').findLast((part) => part !== '') ?? ''), '')
  if (name !== '') return path.extname(name) === '' ? name + extension : name
  return `cloud-${cleanFileName(textOf(taskId), '') || `resource-${machine().now()}`}${extension}`
}

/** Brings a generated picture or video into the agent's folder and shows it there. */
export async function downloadAgentCloudResource(request: ContentDownloadRequest): Promise<ContentDownload> {
  const address = readDownloadAddress(textOf(request.url))
  const { rootPath } = await resolveAgentContentRoot(request.agentId, { ensure: true })
  if (!fs.existsSync(path.join(rootPath, DOWNLOAD_FOLDER))) ensureDirSync(path.join(rootPath, DOWNLOAD_FOLDER))
  const folder = await resolveAgentContentPath(request.agentId, DOWNLOAD_FOLDER)
  if (!folder.stats.isDirectory()) throw new Error('createContent/download 不是有效目录')

  const wanted = resolveAgentCloudResourceFileName(address, request.taskType, request.taskId)
  const { filePath } = await withFreeDownloadPath(folder.targetPath, wanted, (target) =>
    downloadFile(address.href, target),
  )
  // The file is there, whatever becomes of the window that shows it.
  await shell()
    .opener.showItemInFolder(filePath)
    .catch((error: unknown) => logLine(`打开下载目录失败：${messageOf(error)}`, 'stderr'))
  return {
    agentId: folder.agentId,
    filePath,
    directoryPath: folder.targetPath,
    fileName: path.basename(filePath),
    relativePath: relativeTo(folder.rootPath, filePath),
  }
}
