import fs from 'node:fs'
import path from 'node:path'
import { readRecord, readText } from '#shared/values.ts'
import { findInThisHome } from '../core/clientHome.ts'
import { expandUserHomePath, isSafeChildPath } from '../core/paths.ts'
import { isFolder } from '../core/places.ts'

/**
 * The one gate for paths that agents wrote into their replies. Such a text may be relative to the agent's workspace,
 * carry stray blanks, or be no path at all but a web address, a command line or a line of some program's log.
 */

export type ResolvedLocalPath = { path: string; workspace: string; relativeToWorkspace: boolean }

export function normalizeLocalPathRequest(payload: unknown): { targetPath: string; workspace: string } {
  if (typeof payload === 'string') return { targetPath: payload.trim(), workspace: '' }
  const { targetPath, path: otherName, workspace } = readRecord(payload)
  return { targetPath: readText(targetPath) || readText(otherName), workspace: readText(workspace) }
}

// ── What looks like a path ─────────────────────────────────────────────────

const BROWSER_LOG_LINE = /^DevTools\s+listening\s+on\b/i
const COMMAND_LINE_OPTION = /(?:^|\s)--[a-z0-9][\w-]*(?:=(?:"[^"]*"|'[^']*'|\S+))?(?=\s|$)/i

function isOpenableLocalPathTargetCandidate(text: string): boolean {
  const target = text.trim()
  return (
    target !== '' &&
    !/[\r\n\0]/.test(target) &&
    !target.includes('://') &&
    !BROWSER_LOG_LINE.test(target) &&
    !COMMAND_LINE_OPTION.test(target)
  )
}

const isOpenableLocalPathTarget = (text: string): boolean =>
  isOpenableLocalPathTargetCandidate(text) && path.isAbsolute(text.trim())

/** A bare word is no path: it needs a folder or an extension. */
function isWorkspaceRelativeOpenablePathTarget(text: string): boolean {
  const target = text.trim()
  if (!isOpenableLocalPathTargetCandidate(target) || path.isAbsolute(target) || /^(?:[~/\\]|[a-z]:)/i.test(target))
    return false
  const segments = target.replaceAll('\\', '/').replace(/\/+$/, '').split('/')
  if (segments.every((segment) => segment === '') || segments.some((segment) => segment === '.' || segment === '..'))
    return false
  return /[\\/]/.test(target) || /\.[^.\\/\s]+$/.test(target)
}

// ── Resolution ─────────────────────────────────────────────────────────────

/** Where the text leads, whether or not something is there. Fails with a sentence for the user. */
function resolveOpenableLocalPath(payload: unknown, { allowWorkspaceRelative = false } = {}): ResolvedLocalPath {
  const request = normalizeLocalPathRequest(payload)
  const target = expandUserHomePath(request.targetPath)
  if (target === '') throw new Error('文件路径不能为空')
  if (isOpenableLocalPathTarget(target))
    return { path: path.resolve(target), workspace: '', relativeToWorkspace: false }
  const workspace = expandUserHomePath(request.workspace)
  if (!allowWorkspaceRelative || workspace === '') throw new Error('仅支持打开本地绝对路径')
  if (!isOpenableLocalPathTarget(workspace)) throw new Error('当前工作区路径不可用，无法解析相对路径')
  if (!isWorkspaceRelativeOpenablePathTarget(target)) throw new Error('仅支持打开本地绝对路径或工作区内相对路径')
  const resolved = path.resolve(workspace, target)
  if (!isSafeChildPath(workspace, resolved)) throw new Error('仅支持打开当前工作区中的文件或目录')
  return { path: resolved, workspace, relativeToWorkspace: true }
}

/** Files that come from a Mac have their accents as signs of their own: "é" is two there, and one in what models write. */
const joinAccents = (text: string): string => text.normalize('NFC')
const withoutBlanks = (text: string): string => joinAccents(text).replace(/\s+/g, '')

/** The entry of a folder whose name differs from the wanted one in white space, or in how its accents are stored. */
function findLooseMatch(folder: string, segment: string, isLast: boolean): string | undefined {
  const simplify = /\s/.test(segment) ? withoutBlanks : joinAccents
  const wanted = simplify(segment)
  const hasAccents = wanted !== wanted.normalize('NFD')
  if (wanted === '' || (wanted === segment && !hasAccents) || !isFolder(folder)) return undefined
  const matches = fs.readdirSync(folder).filter((name) => simplify(name) === wanted)
  const extension = path.extname(segment).toLowerCase()
  const preferred = isLast
    ? matches.find((name) => extension !== '' && path.extname(name).toLowerCase() === extension)
    : matches.find((name) => isFolder(path.join(folder, name)))
  return preferred ?? matches[0]
}

/** Models drop and add blanks in names, and join accents. Answers the existing path that was meant, else the given one. */
function resolveWhitespaceTolerantLocalPath(given: string): string {
  const wanted = path.resolve(given)
  try {
    if (fs.existsSync(wanted)) return wanted
    const { root } = path.parse(wanted)
    const segments = wanted
      .slice(root.length)
      .split(path.sep)
      .filter((segment) => segment !== '')
    let found = root
    for (const [at, segment] of segments.entries()) {
      const exact = path.join(found, segment)
      const name = fs.existsSync(exact) ? segment : findLooseMatch(found, segment, at === segments.length - 1)
      if (name === undefined) return wanted
      found = path.join(found, name)
    }
    return fs.existsSync(found) ? found : wanted
  } catch {
    return wanted
  }
}

export function resolveExistingOpenableLocalPath(
  payload: unknown,
  options?: { allowWorkspaceRelative?: boolean },
): ResolvedLocalPath {
  const resolved = resolveOpenableLocalPath(payload, options)
  const found = resolveWhitespaceTolerantLocalPath(resolved.path)
  // Conversations that came along from another computer name the files where they lay there.
  const moved = fs.existsSync(found) ? undefined : findInThisHome(resolved.path)
  return { ...resolved, path: moved ? resolveWhitespaceTolerantLocalPath(moved) : found }
}

/** Names with a dot in front are where programs keep keys and histories. What a document loads never comes from there. */
export const isHiddenBelow = (folder: string, file: string): boolean =>
  path
    .relative(fs.realpathSync(folder), fs.realpathSync(file))
    .split(path.sep)
    .some((name) => name.startsWith('.'))
