/*
 * Answers the page's requests to show a place, tell what lies at a path, and read Markdown or HTML
 * files as text. Every request is first resolved to an absolute path, with paths relative to the
 * workspace allowed, and what is thrown on the way reaches the page through `answer` as a failure.
 * A document must pass the checks of kind, existence and size, in that order, before its content
 * is read.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { desktopChannels } from '#bridge/desktop.ts'
import type { Handlers } from '#bridge/table.ts'
import { answer } from '../core/answer.ts'
import { clientPaths, ensureDirSync } from '../core/clientHome.ts'
import { decodeWebText } from '../core/encodings.ts'
import { expandUserHomePath, isRealPathInside } from '../core/paths.ts'
import { isFolder, openFolder } from '../core/places.ts'
import { shell } from '../core/shellAccess.ts'
import { normalizeLocalPathRequest, resolveExistingOpenableLocalPath } from './localPaths.ts'

const MIB = 1024 * 1024
const fromWorkspace = { allowWorkspaceRelative: true }

export type DocumentKind = { extensions: string[]; maxMib: number; wrongKind: string; tooLarge: string }
const MARKDOWN: DocumentKind = {
  extensions: ['.md', '.markdown', '.mdx'],
  maxMib: 2,
  wrongKind: '仅支持预览 Markdown 文档',
  tooLarge: '文档过大，暂不支持预览超过 2MB 的 Markdown 文件',
}
export const HTML: DocumentKind = {
  extensions: ['.html', '.htm'],
  maxMib: 5,
  wrongKind: '仅支持预览 HTML 文档',
  tooLarge: '文档过大，暂不支持预览超过 5MB 的 HTML 文件',
}

/** Finds the document that a text names, and refuses it by kind and size before anyone reads it. */
export function findDocument(request: unknown, kind: DocumentKind): { path: string; size: number } {
  const { path: file } = resolveExistingOpenableLocalPath(request, fromWorkspace)
  // The resolved name counts, not the text asked for. As this comes before the look at the disk, a
  // missing "a.txt" is refused for its kind, not for being missing.
  requireKind(file, kind)
  const stats = requireFile(file)
  // The limit itself still passes: for Markdown, 2097152 bytes are read and 2097153 are refused.
  if (stats.size > kind.maxMib * MIB) throw new Error(kind.tooLarge)
  return { path: file, size: stats.size }
}

export function requireKind(
  file: string,
  { extensions, wrongKind }: Pick<DocumentKind, 'extensions' | 'wrongKind'>,
): void {
  if (!extensions.includes(path.extname(file).toLowerCase())) throw new Error(wrongKind)
}

export function requireFile(file: string, missing = '文件不存在', notAFile = '目标不是文件'): fs.Stats {
  // A missing file gives undefined here instead of throwing, so the caller's own sentence can be
  // used. Links are followed, so a link to a file counts as a file.
  const stats = fs.statSync(file, { throwIfNoEntry: false })
  if (!stats) throw new Error(missing)
  if (!stats.isFile()) throw new Error(notAFile)
  return stats
}

async function readDocument(request: unknown, kind: DocumentKind) {
  const found = findDocument(request, kind)
  return { path: found.path, content: decodeWebText(await fs.promises.readFile(found.path)), size: found.size }
}

async function showItemInFolder(request: unknown) {
  const { path: target } = resolveExistingOpenableLocalPath(request, fromWorkspace)
  // Must come before the checks below: a main workspace not yet made would otherwise end in its
  // parent being opened.
  if (target === path.resolve(clientPaths().DEFAULT_MAIN_WORKSPACE)) ensureDirSync(target)
  if (isFolder(target)) await openFolder(target)
  else if (fs.existsSync(target)) await shell().opener.showItemInFolder(target)
  else if (isFolder(path.dirname(target))) await openFolder(path.dirname(target))
  else throw new Error('文件或目录不存在')
  return {}
}

function statLocalPath(request: unknown) {
  const { path: target } = resolveExistingOpenableLocalPath(request, fromWorkspace)
  const stats = fs.statSync(target, { throwIfNoEntry: false })
  // Read from the request again, because the resolver answers an empty workspace for absolute
  // paths, and those may lie in the workspace too. An empty one is not absolute, so isInWorkspace
  // is then false.
  const workspace = expandUserHomePath(normalizeLocalPathRequest(request).workspace)
  return {
    path: target,
    exists: stats !== undefined,
    isDirectory: stats?.isDirectory() ?? false,
    isFile: stats?.isFile() ?? false,
    isInWorkspace: path.isAbsolute(workspace) && isRealPathInside(workspace, target),
  }
}

type LocalRequests = 'showItemInFolder' | 'statLocalPath' | 'readMarkdownFile' | 'readLocalHtmlFile'
export const localDocumentHandlers: Handlers<Pick<typeof desktopChannels, LocalRequests>> = {
  showItemInFolder: (request) => answer(() => showItemInFolder(request), {}, '打开目录失败'),
  statLocalPath: (request) => answer(() => statLocalPath(request), {}, '读取路径状态失败'),
  readMarkdownFile: (request) => answer(() => readDocument(request, MARKDOWN), {}, '读取 Markdown 文档失败'),
  readLocalHtmlFile: (request) => answer(() => readDocument(request, HTML), {}, '读取 HTML 文档失败'),
}
