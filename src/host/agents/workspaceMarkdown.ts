import fs from 'node:fs'
import path from 'node:path'
import type { WorkspaceDocument } from '#bridge/agents.ts'
import { moveOutOfRuleBlocks } from '../config/ruleInjection.ts'
import { textOf } from '../config/values.ts'
import { ensureDirSync } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import { replaceUserFile } from '../core/stateFiles.ts'
import { isNotUtf8, readAnyText, readWholeText } from '../core/textFiles.ts'
import {
  findRuleBlockLines,
  isFieldLine,
  isHeadingLine,
  isHeadingOf,
  isMarkerLine,
  isRuleLine,
  readFieldLine,
  splitMarkdownLines,
} from './markdownLines.ts'
import { resolveAgentWorkspace } from './registry.ts'

/** The files of a workspace that the user may read and write in the client, in their order on the screen. */
const EDITABLE_AGENT_WORKSPACE_MARKDOWN_FILES = [
  'AGENTS.md',
  'SOUL.md',
  'TOOLS.md',
  'IDENTITY.md',
  'USER.md',
  'MEMORY.md',
]

const normalizeEditableAgentWorkspaceMarkdownFileName = (fileName: unknown): string =>
  EDITABLE_AGENT_WORKSPACE_MARKDOWN_FILES.find((name) => name.toLowerCase() === textOf(fileName).toLowerCase()) ?? ''

function readWorkspaceMarkdownDocumentSnapshot(workspace: unknown, fileName: string): WorkspaceDocument {
  const folder = textOf(workspace)
  if (folder === '') throw new Error('工作区目录不可用')
  const filePath = path.join(folder, fileName)
  const state = fs.statSync(filePath, { throwIfNoEntry: false })
  if (!state?.isFile()) return { fileName, filePath, exists: false, size: 0, updatedAt: 0, content: '' }
  const found = { fileName, filePath, exists: true, size: state.size, updatedAt: state.mtimeMs || state.ctimeMs || 0 }
  try {
    return { ...found, content: readWholeText(filePath).text }
  } catch (error) {
    // It keeps nobody from the other files.
    return { ...found, content: isNotUtf8(error) ? readAnyText(filePath) : '', problem: messageOf(error) }
  }
}

/** An editor knows no carriage returns. */
const asEdited = (text: string) => text.replace(/\r\n?/g, '\n')

/** Texts end with one line feed and hold no carriage returns. */
export function writeWorkspaceTextFile(workspace: unknown, fileName: unknown, content: unknown): string {
  const folder = textOf(workspace)
  const name = textOf(fileName)
  if (folder === '' || name === '') throw new Error('工作区文件路径不能为空')
  ensureDirSync(folder)
  const filePath = path.join(folder, name)
  replaceUserFile(
    filePath,
    `${String(content ?? '')
      .replaceAll('\r', '')
      .trimEnd()}\n`,
  )
  return filePath
}

export async function loadAgentWorkspaceMarkdownFiles(
  agentId: unknown,
): Promise<{ agentId: string; workspace: string; files: WorkspaceDocument[] }> {
  const agent = await resolveAgentWorkspace(agentId)
  return {
    ...agent,
    files: EDITABLE_AGENT_WORKSPACE_MARKDOWN_FILES.map((name) =>
      readWorkspaceMarkdownDocumentSnapshot(agent.workspace, name),
    ),
  }
}

export async function saveAgentWorkspaceMarkdownFile(
  agentId: unknown,
  fileName: unknown,
  content: unknown,
  basedOn?: unknown,
): Promise<{ success: boolean; error?: string; agentId: string; workspace: string; file: WorkspaceDocument }> {
  const name = normalizeEditableAgentWorkspaceMarkdownFileName(fileName)
  if (name === '') throw new Error('不支持编辑该工作区文档')
  const agent = await resolveAgentWorkspace(agentId)
  // Agents write their memory and their notes on the user themselves, also while the user edits them.
  const before = readWorkspaceMarkdownDocumentSnapshot(agent.workspace, name)
  if (before.problem) throw new Error(before.problem)
  if (typeof basedOn === 'string' && asEdited(before.content) !== asEdited(basedOn))
    return { success: false, error: '文件已在别处修改', ...agent, file: before }
  const text = asEdited(String(content ?? ''))
  writeWorkspaceTextFile(
    agent.workspace,
    name,
    moveOutOfRuleBlocks(agent.workspace, name, asEdited(before.content), text),
  )
  return { success: true, ...agent, file: readWorkspaceMarkdownDocumentSnapshot(agent.workspace, name) }
}

// ── Edits ──────────────────────────────────────────────────────────────────

/**
 * Replaces the lines from the first match up to the next line that ends its stretch. Rule blocks are neither searched nor
 * touched: what is written in one would be gone with the next update of the rules.
 */
function replaceStretch(
  lines: string[],
  isStart: (line: string) => boolean,
  isStop: (line: string) => boolean,
  build: (old: string[], next: string) => string[],
): string | undefined {
  const inBlock = findRuleBlockLines(lines)
  const start = lines.findIndex((line, at) => !inBlock.has(at) && isStart(line))
  if (start < 0) return undefined
  const stop = lines.findIndex((line, at) => at > start && (isStop(line) || isMarkerLine(line)))
  const end = stop < 0 ? lines.length : stop
  return [...lines.slice(0, start), ...build(lines.slice(start, end), lines[end] ?? ''), ...lines.slice(end)]
    .join('\n')
    .trimEnd()
}

/** Sets the list field "- **Label:** value", adding it at the end when the text has none. */
export function replaceMarkdownListField(text: unknown, label: unknown, value: unknown): string {
  const lines = splitMarkdownLines(text)
  const name = textOf(label)
  if (name === '') return lines.join('\n')
  const field = `- **${name}:** ${textOf(value)}`.trimEnd()
  const isStop = (line: string) => isFieldLine(line) || isHeadingLine(line) || isRuleLine(line)
  // The blank line before a rule block belongs to the block: without it, the file would change once more with every run.
  const replaced = replaceStretch(
    lines,
    (line) => readFieldLine(line, name) !== undefined,
    isStop,
    (old, next) => (old.length > 1 && old.at(-1)!.trim() === '' && isMarkerLine(next) ? [field, ''] : [field]),
  )
  if (replaced !== undefined) return replaced
  const before = lines.join('\n')
  if (before.trim() === '') return field
  return [...lines, ...(lines.at(-1)!.trim() === '' ? [] : ['']), field].join('\n')
}

/** Sets what stands under "## Heading", adding the section at the end when the text has none. */
export function replaceMarkdownSection(text: unknown, heading: unknown, content: unknown): string {
  const lines = splitMarkdownLines(text)
  const name = textOf(heading)
  if (name === '') return lines.join('\n')
  const body = String(content ?? '')
    .replaceAll('\r', '')
    .trim()
  const bodyLines = body === '' ? [] : body.split('\n')
  const replaced = replaceStretch(
    lines,
    (line) => isHeadingOf(line, name),
    (line) => isHeadingLine(line) || isRuleLine(line),
    (old) => [old[0]!, '', ...bodyLines, ''],
  )
  if (replaced !== undefined) return replaced
  const section = [`## ${name}`, '', ...bodyLines].join('\n').trimEnd()
  const before = lines.join('\n').trimEnd()
  return before === '' ? section : `${before}\n\n${section}`
}
