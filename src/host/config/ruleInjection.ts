import fs from 'node:fs'
import path from 'node:path'
import { ensureDirSync } from '../core/clientHome.ts'
import { logLine } from '../core/launcherLog.ts'
import { expandUserHomePath } from '../core/paths.ts'
import { messageOf } from '../core/failures.ts'
import { replaceUserFile } from '../core/stateFiles.ts'
import { isNotUtf8, readWholeText } from '../core/textFiles.ts'
import {
  buildAgentWorkspaceCoreRuleInjections,
  buildAgentWorkspacePortablePathInjections,
  buildBrowserRoutingInjections,
  buildOfficialPresetInjections,
  type InjectionEntry,
} from './ruleBlocks.ts'

export const WORKSPACE_MARKDOWN_INJECTION_MARKER = 'QUELAGENT-INJECT'
/** Recognised in files of older releases, never written. */
export const LEGACY_WORKSPACE_MARKDOWN_INJECTION_MARKERS = ['QUELVAR-INJECT']
const MARKERS = [WORKSPACE_MARKDOWN_INJECTION_MARKER, ...LEGACY_WORKSPACE_MARKDOWN_INJECTION_MARKERS]

type Block = Omit<InjectionEntry, 'fileName'>
type Span = { start: number; bodyStart: number; bodyEnd: number; end: number }

const normalizeText = (text: unknown) =>
  String(text ?? '')
    .replaceAll('\r', '')
    .trim()
const normalizeEntries = <Entry extends Block>(entries: Entry[]): Entry[] =>
  entries
    .map((entry) => ({ ...entry, blockId: entry.blockId.trim(), markdown: normalizeText(entry.markdown) }))
    .filter(({ blockId, markdown }) => blockId !== '' && markdown !== '')

const buildWorkspaceMarkdownInjectionMarker = (
  blockId: string,
  boundary: 'BEGIN' | 'END',
  word = WORKSPACE_MARKDOWN_INJECTION_MARKER,
) => `<!-- ${word}:${blockId}:${boundary} -->`

function buildWorkspaceMarkdownInjectionBlock(blockId: string, markdown: string): string {
  const [entry] = normalizeEntries([{ blockId, markdown }])
  if (!entry) return ''
  const marker = (boundary: 'BEGIN' | 'END') => buildWorkspaceMarkdownInjectionMarker(entry.blockId, boundary)
  return `${marker('BEGIN')}\n${entry.markdown}\n${marker('END')}`
}

/**
 * The client's own blocks of one id, in text order. Each END belongs to the nearest BEGIN before it:
 * a BEGIN whose END was deleted by hand must not swallow the user's text up to the next block.
 */
function findBlocks(text: string, blockId: string, words = MARKERS): Span[] {
  return (
    words
      .flatMap((word) => {
        const begin = buildWorkspaceMarkdownInjectionMarker(blockId, 'BEGIN', word)
        const finish = buildWorkspaceMarkdownInjectionMarker(blockId, 'END', word)
        const spans: Span[] = []
        let from = 0
        for (;;) {
          const bodyEnd = text.indexOf(finish, from)
          if (bodyEnd < 0) return spans
          const end = bodyEnd + finish.length
          const start = text.lastIndexOf(begin, bodyEnd)
          if (start >= from) spans.push({ start, bodyStart: start + begin.length, bodyEnd, end })
          from = end
        }
      })
      .sort((a, b) => a.start - b.start)
      // Around a block of the other word lies the user's text, not a block.
      .filter(({ end }, at, spans) => !spans[at + 1] || spans[at + 1]!.start >= end)
  )
}

/** Puts each block at the place of its predecessor, or at the end; everything outside the blocks stays. */
export function applyMarkdownInjectionEntriesToContent(content: string, entries: Block[]): string {
  let text = String(content ?? '')
    .replaceAll('\r', '')
    .trimEnd()
  for (const { blockId, markdown } of normalizeEntries(entries)) {
    const block = buildWorkspaceMarkdownInjectionBlock(blockId, markdown)
    const [first, ...copies] = findBlocks(text, blockId)
    if (first) {
      for (const copy of copies.reverse()) text = text.slice(0, copy.start) + text.slice(copy.end)
      text = (text.slice(0, first.start) + block + text.slice(first.end)).trimEnd()
    } else text = text.trim() === '' ? block : `${text}\n\n${block}`
  }
  return text
}

/**
 * What somebody wrote into a block would be gone as soon as the client renews it: it goes right behind the block. A blank line
 * belongs to what stands above it.
 */
export function moveOutOfRuleBlocks(workspace: string, fileName: string, before: string, text: string): string {
  const renewed = buildOfficialPresetInjections(workspace).filter((entry) => entry.fileName === fileName)
  return renewed.reduce((content, { blockId }) => {
    const [old] = findBlocks(before, blockId)
    const [block] = findBlocks(content, blockId)
    if (!old || !block) return content
    const known = before.slice(old.bodyStart, old.bodyEnd).split('\n')
    const written = content.slice(block.bodyStart, block.bodyEnd).split('\n')
    // Beside the changes all lines are the client's, and so are those that stood there before: a table of one's own has some that rules have, too.
    const first = written.findIndex((line, at) => line !== known[at])
    const last = written.findLastIndex((line, at) => line !== known.at(at - written.length))
    const replaced = new Set(known.slice(first, last + 1 - written.length || undefined))
    const [rules, own]: [string[], string[]] = [[], []]
    let lines = rules
    for (const [at, line] of written.entries()) {
      if (line.trim() !== '') lines = at < first || at > last || replaced.has(line) ? rules : own
      lines.push(line)
    }
    if (own.length === 0) return content
    const end = content.slice(block.bodyEnd, block.end)
    return [
      content.slice(0, block.bodyStart),
      `${rules.join('\n').trimEnd()}\n${end}\n\n`,
      own.join('\n').trimEnd(),
      content.slice(block.end),
    ].join('')
  }, text)
}

/** Undefined for a text that would not survive a change: it stays as it is, and the editor of these files tells its user. */
function readForBlocks(file: string): { text: string; isForeign: boolean } | undefined {
  if (!fs.existsSync(file)) return { text: '', isForeign: false }
  try {
    return readWholeText(file)
  } catch (error) {
    if (!isNotUtf8(error)) throw error
    logLine(`工作区规则未写入：${messageOf(error)}（${file}）`, 'stderr')
    return undefined
  }
}

/** Answers the file's path. A file whose blocks are current is not written, whatever its line ends. */
export function upsertWorkspaceMarkdownInjectionsForFile(
  workspace: string,
  fileName: string,
  entries: Block[],
): string {
  const folder = expandUserHomePath(workspace)
  const name = fileName.trim()
  const blocks = normalizeEntries(entries)
  if (folder === '' || name === '' || blocks.length === 0) return ''
  ensureDirSync(folder)
  const file = path.join(folder, name)
  const found = readForBlocks(file)
  if (!found) return file
  const current = found.text.replaceAll('\r', '')
  const next = applyMarkdownInjectionEntriesToContent(current, blocks)
  if (next !== current.trimEnd() || found.isForeign) replaceUserFile(file, `${next}\n`)
  return file
}

export function applyWorkspaceMarkdownInjections(workspace: string, entries: InjectionEntry[]): string[] {
  const byFile = Map.groupBy(
    normalizeEntries(entries).filter(({ fileName }) => fileName.trim() !== ''),
    ({ fileName }) => fileName.trim(),
  )
  return [...byFile]
    .map(([fileName, blocks]) => upsertWorkspaceMarkdownInjectionsForFile(workspace, fileName, blocks))
    .filter(Boolean)
}

const applySet = (workspace: string, build: (workspace: string) => InjectionEntry[]) =>
  workspace.trim() === '' ? [] : applyWorkspaceMarkdownInjections(workspace, build(workspace))

export const ensureAgentWorkspaceCoreRuleInjections = (workspace: string) =>
  applySet(workspace, buildAgentWorkspaceCoreRuleInjections)
export const ensureAgentWorkspacePortablePathInjections = (workspace: string) =>
  applySet(workspace, buildAgentWorkspacePortablePathInjections)
export const ensureOfficialPresetAgentWorkspaceInjections = (workspace: string) =>
  applySet(workspace, buildOfficialPresetInjections)

/** Brings the browser rules of every workspace up to date; a workspace that fails holds up no other. */
export function refreshBrowserWorkspaceRoutingRules(workspaces: string[]): void {
  for (const workspace of workspaces) {
    try {
      applyWorkspaceMarkdownInjections(workspace, buildBrowserRoutingInjections())
    } catch (error) {
      logLine(`浏览器使用规则同步失败：${messageOf(error)}`, 'stderr')
    }
  }
}

const SEPARATOR = String.raw`[/\\]+`
const SEGMENT = String.raw`[^/\\\s${'`'}"'<>]+`
const SLASH_SEGMENT = String.raw`[^/\s${'`'}"'<>]+`
const HOME_WORD = String.raw`\.(?:diriduzu|quelagent|duzudbot)`
const IN_WORKSPACE = `${SEPARATOR}workspaces?${SEPARATOR}${SEGMENT}${SEPARATOR}`
const IN_SLASH_WORKSPACE = `/workspaces?/${SLASH_SEGMENT}/`

/** References to some agent's workspace by a place on another machine. */
const MANAGED_WORKSPACE_PATH_PREFIX_PATTERNS = [
  `<(?:diriduzu|quelagent)-home>${IN_WORKSPACE}`,
  `~${SEPARATOR}${HOME_WORD}${IN_WORKSPACE}`,
  String.raw`(?:\$HOME|\$\{HOME\}|\$env:USERPROFILE)${SEPARATOR}${HOME_WORD}${IN_WORKSPACE}`,
  `%USERPROFILE%${SEPARATOR}${HOME_WORD}${IN_WORKSPACE}`,
  String.raw`[a-z]:[/\\]Users${SEPARATOR}${SEGMENT}${SEPARATOR}${HOME_WORD}${IN_WORKSPACE}`,
  `/(?:Users|home)/${SLASH_SEGMENT}/${HOME_WORD}${IN_SLASH_WORKSPACE}`,
  `/root/${HOME_WORD}${IN_SLASH_WORKSPACE}`,
].map((pattern) => new RegExp(pattern, 'gi'))

/** Makes paths of another machine's workspace relative to this one's. */
export function normalizeManagedWorkspacePathReferences(markdown: string): string {
  const relative = MANAGED_WORKSPACE_PATH_PREFIX_PATTERNS.reduce((text, pattern) => text.replace(pattern, ''), markdown)
  return relative
    .replace(/<diriduzu-home>/gi, '<quelagent-home>')
    .replace(/`(?:createContent|skills)(?:[/\\][^`]*)?`/g, (code) => code.replaceAll('\\', '/'))
}

export function normalizeManagedWorkspaceMarkdownBlock(markdown: string, blockId: string): string {
  if (blockId.trim() === '') return markdown
  return findBlocks(markdown, blockId.trim())
    .reverse()
    .reduce(
      (text, { bodyStart, bodyEnd }) =>
        text.slice(0, bodyStart) +
        normalizeManagedWorkspacePathReferences(text.slice(bodyStart, bodyEnd)) +
        text.slice(bodyEnd),
      markdown,
    )
}

/** The long-term memory of a preset agent was written on the machine where the preset was made. */
export function normalizeOfficialPresetAgentManagedMemoryPaths(workspace: string): string {
  const file = workspace.trim() === '' ? '' : path.join(workspace.trim(), 'MEMORY.md')
  if (file === '' || !fs.existsSync(file)) return ''
  const current = readForBlocks(file)?.text ?? ''
  const next = normalizeManagedWorkspaceMarkdownBlock(current, 'agent-long-term-memory')
  if (next !== current) replaceUserFile(file, next)
  return file
}
