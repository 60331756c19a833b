import path from 'node:path'
import type { AgentCoreMemory } from '#bridge/agents.ts'
import { textOf } from '../config/values.ts'
import {
  isFieldLine,
  isHeadingLine,
  isHeadingOf,
  isRuleLine,
  readFieldLine,
  splitMarkdownLines,
} from './markdownLines.ts'
import { normalizeMemoryText } from '../core/memoryText.ts'
import { readWholeText } from '../core/textFiles.ts'
import { findAgentOrThrow } from './registry.ts'

/** Phrases of the texts that a new workspace starts with: they tell nothing of this agent or its user. */
const MEMORY_TEMPLATE_PATTERNS = [
  /pick something you like/i,
  /ai\?\s*robot\?/i,
  /how do you come across/i,
  /your signature/i,
  /workspace-relative path/i,
  /learn about the person you're helping/i,
  /what do they care about/i,
  /fill this in during your first conversation/i,
  /you'?re not a chatbot/i,
  /be genuinely helpful/i,
  /have opinions/i,
  /be resourceful before asking/i,
  /earn trust through competence/i,
  /remember you'?re a guest/i,
  /be the assistant you'?d actually want to talk to/i,
  /each session, you wake up fresh/i,
  /if you change this file, tell the user/i,
  /the more you know, the better you can help/i,
  /this file is yours to evolve/i,
  /this isn'?t just metadata/i,
  /save this file at the workspace root/i,
]
const TEMPLATE_NOTES = [
  "this isn't just metadata",
  'notes:',
  'save this file at the workspace root',
  'for avatars, use a workspace-relative path',
]
const TEMPLATE_QUESTIONS = ['what do they care about', 'build this over time']
const startsWithAny = (text: string, openings: string[]) =>
  openings.some((opening) => text.toLowerCase().startsWith(opening))

/** Never fails: what cannot be read is empty. */
export function readWorkspaceMemoryFile(workspace: unknown, fileName: unknown): string {
  const [folder, name] = [textOf(workspace), textOf(fileName)]
  if (folder === '' || name === '') return ''
  try {
    return readWholeText(path.join(folder, name)).text
  } catch {
    return ''
  }
}

type CoreMemoryFiles = Pick<AgentCoreMemory, 'userMarkdown' | 'soulMarkdown' | 'identityMarkdown' | 'memoryMarkdown'>

export const readAgentCoreMemoryFiles = (workspace: unknown): CoreMemoryFiles => ({
  userMarkdown: readWorkspaceMemoryFile(workspace, 'USER.md'),
  soulMarkdown: readWorkspaceMemoryFile(workspace, 'SOUL.md'),
  identityMarkdown: readWorkspaceMemoryFile(workspace, 'IDENTITY.md'),
  memoryMarkdown: readWorkspaceMemoryFile(workspace, 'MEMORY.md'),
})

const buildAgentCoreMemoryContent = (files: CoreMemoryFiles): string =>
  [files.userMarkdown, files.soulMarkdown, files.identityMarkdown, files.memoryMarkdown]
    .map((text) => text.trim())
    .filter((text) => text !== '')
    .join('\n\n')

export async function loadAgentCoreMemory(agentId: unknown): Promise<AgentCoreMemory> {
  const { id, workspace } = await findAgentOrThrow(agentId)
  const files = readAgentCoreMemoryFiles(workspace)
  return { agentId: id, workspace, content: buildAgentCoreMemoryContent(files), ...files }
}

// ── What the files say ─────────────────────────────────────────────────────

function isLikelyMemoryTemplateText(text: unknown): boolean {
  const value = normalizeMemoryText(text)
  return value === '' || MEMORY_TEMPLATE_PATTERNS.some((pattern) => pattern.test(value))
}

const isMeaningfulMemoryValue = (text: unknown): boolean =>
  !isLikelyMemoryTemplateText(text) && normalizeMemoryText(text).toLowerCase() !== 'optional'

/** Template text, or English where a reader of Chinese should find a text of ours instead. */
export function looksLikeEnglishFallbackText(text: unknown): boolean {
  const value = normalizeMemoryText(text)
  return (
    isLikelyMemoryTemplateText(value) ||
    (!/[\u3400-\u9fff]/.test(value) && (value.match(/[A-Za-z]/g)?.length ?? 0) >= 12)
  )
}

const meaningful = (lines: string[]): string => {
  const value = normalizeMemoryText(lines.join(' '))
  return isMeaningfulMemoryValue(value) ? value : ''
}

/** The lines after the given one, up to the first that ends the stretch. */
const linesUntil = (lines: string[], isEnd: (line: string) => boolean) => {
  const end = lines.findIndex(isEnd)
  return end < 0 ? lines : lines.slice(0, end)
}

/** The value of "- **Label:** value", which may run on over the next lines. */
export function extractMemoryField(markdown: unknown, label: unknown): string {
  const name = textOf(label)
  const lines = splitMarkdownLines(markdown)
  const at = name === '' ? -1 : lines.findIndex((line) => readFieldLine(line, name) !== undefined)
  if (at < 0) return ''
  const following = linesUntil(
    lines.slice(at + 1),
    (line) => isFieldLine(line) || isHeadingLine(line) || isRuleLine(line),
  )
  const value = [readFieldLine(lines[at]!, name)!, ...following]
  const begun = value.slice(value.findIndex((line) => line.trim() !== ''))
  return meaningful(linesUntil(begun, (line) => line.trim() === ''))
}

/** What stands under "## Heading". */
export function extractMemorySection(markdown: unknown, heading: unknown): string {
  const name = textOf(heading)
  const lines = splitMarkdownLines(markdown)
  const at = name === '' ? -1 : lines.findIndex((line) => isHeadingOf(line, name))
  return at < 0 ? '' : meaningful(linesUntil(lines.slice(at + 1), (line) => isHeadingLine(line) || isRuleLine(line)))
}

/** What an agent tells of itself below its fields. */
export function extractMemoryTailNarrative(markdown: unknown): string {
  const lines = splitMarkdownLines(markdown)
  const narrative = normalizeMemoryText(
    lines
      .slice(lines.findLastIndex(isRuleLine) + 1)
      .filter((line) => line.trim() !== '')
      .join(' '),
  )
  return startsWithAny(narrative, TEMPLATE_NOTES) ? '' : narrative
}

/** The parts "label: text" of the user's context. */
export const extractLabeledContextItems = (markdown: unknown): string[] =>
  extractMemorySection(markdown, 'Context')
    .split(/(?<=^|\s)(?=\S+[:：])/)
    .map(normalizeMemoryText)
    .filter((item) => item !== '' && !startsWithAny(item, TEMPLATE_QUESTIONS))
