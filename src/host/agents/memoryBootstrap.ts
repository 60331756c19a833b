/*
 * Fills an agent's memory files with their first text and later renames the agent in them. The
 * bootstrap turns its options into edits, groups them by file, reads each file once, runs the
 * edits over its text in turn and writes the result if it differs. Renaming works line by line on
 * two files. Both paths read through readExisting, whose null keeps a file that could not be read
 * from being overwritten.
 */
import path from 'node:path'
import { firstTextOf, textOf } from '../config/values.ts'
import { logLine } from '../core/launcherLog.ts'
import { messageOf } from '../core/failures.ts'
import { normalizeMemoryText } from '../core/memoryText.ts'
import { readWholeText } from '../core/textFiles.ts'
import { buildDefaultAgentWorkspaceInjections, type InjectionEntry } from '../config/ruleBlocks.ts'
import { applyMarkdownInjectionEntriesToContent } from '../config/ruleInjection.ts'
import { replaceMarkdownListField, replaceMarkdownSection, writeWorkspaceTextFile } from './workspaceMarkdown.ts'

type MemoryBootstrapOptions = {
  /**
   * Left out, it has the effect of 'agent-create': the texts for a newly created agent are used.
   */
  mode?: 'main-agent-init' | 'agent-create'
  /** How the user wants to be called. */
  nickname?: string
  /** What the user wants of the agent, and finds again in its files. */
  presetPrompt?: string
  /**
   * Wins over displayName when both are given.
   */
  assistantName?: string
  displayName?: string
}

/**
 * Keeps a value on one line, since a break would end the list item it stands in: 'a\n\nb' goes on
 * as 'a b'. Renaming compares whole lines and has to build them through this same function.
 */
const lineOf = (text: unknown) => normalizeMemoryText(textOf(text).replace(/\r|\n+/g, ' '))
/**
 * Collapses each run of white space to a single space, so a request of several paragraphs fits
 * into one line.
 */
const wordsOf = (text: unknown) => textOf(text).replace(/\s+/g, ' ')
const isMainInit = ({ mode }: MemoryBootstrapOptions) => mode === 'main-agent-init'
const agentNameOf = ({ assistantName, displayName }: MemoryBootstrapOptions) => firstTextOf(assistantName, displayName)

/**
 * Empty values drop their line altogether, whereas the memory text below puts a placeholder in
 * their place.
 */
function buildAgentUserContextSectionMarkdown(options: MemoryBootstrapOptions = {}): string {
  const nickname = lineOf(options.nickname)
  const presetPrompt = wordsOf(options.presetPrompt)
  return [
    ...(nickname === '' ? [] : [`当前称呼：${nickname}`]),
    ...(presetPrompt === '' ? [] : [`预设需求：${presetPrompt}`]),
    ...(isMainInit(options)
      ? ['协作重点：后续对话优先围绕这些长期需求提供支持，并持续补充新的偏好、边界限制和工作习惯']
      : [
          '当前阶段：这是一个新创建的智能体，需要先通过对话确认用户目标、工作场景和长期偏好',
          '待确认信息：角色定位、能力范围、边界限制、语气偏好、重点事项和 SOP',
        ]),
  ].join('\n')
}

const buildAgentSoulVibeSectionMarkdown = (options: MemoryBootstrapOptions = {}): string =>
  isMainInit(options)
    ? '保持主动、可靠、务实的协作风格。优先围绕用户的长期目标推进，信息不足时先补齐上下文，再给出建议和落地动作。'
    : '保持主动、清晰、可靠的协作风格。初期先帮助用户把角色定位、能力边界和沟通习惯讲清楚，再逐步沉淀成稳定规则。'

const buildAgentSoulBootstrapMarkdown = (): string => `## 当前协作准则

- 长期参考 USER.md 里的用户称呼、预设需求和上下文
- 重点事项、边界限制、流程约定和 SOP 要及时沉淀到 MEMORY.md
- 当角色定位、风格和长期偏好稳定后，要同步更新 SOUL.md、USER.md、IDENTITY.md，避免只停留在聊天记录里`

/**
 * Shared by the text below and by renameInWorkspaceMemory, which finds the line by this exact
 * prefix. If it changes, lines already written with the old wording are no longer found.
 */
const AGENT_NAME_LINE = '- 当前智能体名称：'
const buildAgentMemoryBootstrapMarkdown = (options: MemoryBootstrapOptions = {}): string =>
  isMainInit(options)
    ? `## 重点事项

- 用户称呼：${lineOf(options.nickname) || '待继续确认'}
- 用户预设需求：${wordsOf(options.presetPrompt) || '待继续补充'}
- 记忆要求：后续协作持续参考这些设定，避免在新会话中丢失

## 协作 SOP

- 先确认目标、边界、输出格式和完成标准，再开始执行
- 对长期有效的重点事项、流程约定和边界限制及时写入 MEMORY.md
- 用户称呼、长期偏好、角色期待或风格变化时，同步更新 USER.md、SOUL.md、IDENTITY.md`
    : `## 当前重点

${AGENT_NAME_LINE}${lineOf(agentNameOf(options)) || '待确认'}
- 这是新创建的智能体，前几轮对话要先明确角色定位、能力范围、边界限制和语气偏好
- 对长期有效的重点事项、流程约定和 SOP 及时沉淀，不要只依赖临时聊天记录

## 建联 SOP

- 先问清用户希望这个智能体长期负责什么事情
- 再确认输出形式、禁区、优先级和沟通风格
- 形成稳定规则后，同步更新 USER.md、SOUL.md、IDENTITY.md 和 MEMORY.md`

/**
 * Each edit maps the whole text of a file to a new text, so several edits of one file can be
 * chained without reading it again.
 */
type Edit = { fileName: string; apply: (text: string) => string }

/** In the order in which each file takes them: fields, sections, rule blocks. */
function planEdits(workspace: string, options: MemoryBootstrapOptions): Edit[] {
  // No value means no edit, so a name that already stands in the file is not blanked.
  const field = (fileName: string, label: string, value: string): Edit[] =>
    value === '' ? [] : [{ fileName, apply: (text) => replaceMarkdownListField(text, label, value) }]
  const section = (fileName: string, heading: string, content: string): Edit => ({
    fileName,
    apply: (text) => replaceMarkdownSection(text, heading, content),
  })
  // Blocks for the same file are gathered below into a single edit and applied together, the
  // default ones before the two added here.
  const blocks: InjectionEntry[] = [
    ...buildDefaultAgentWorkspaceInjections(workspace),
    { fileName: 'SOUL.md', blockId: 'agent-collaboration-rules', markdown: buildAgentSoulBootstrapMarkdown() },
    { fileName: 'MEMORY.md', blockId: 'agent-long-term-memory', markdown: buildAgentMemoryBootstrapMarkdown(options) },
  ]
  return [
    ...field('USER.md', 'What to call them', textOf(options.nickname)),
    ...field('IDENTITY.md', 'Name', agentNameOf(options)),
    section('USER.md', 'Context', buildAgentUserContextSectionMarkdown(options)),
    section('SOUL.md', 'Vibe', buildAgentSoulVibeSectionMarkdown(options)),
    ...[...Map.groupBy(blocks, ({ fileName }) => fileName)].map(([fileName, entries]): Edit => ({
      fileName,
      apply: (text) => applyMarkdownInjectionEntriesToContent(text, entries),
    })),
  ]
}

/** Null for a file that is there and cannot be read: what is in it must not be replaced. */
function readExisting(workspace: string, fileName: string): string | undefined | null {
  try {
    // Carriage returns go, so that edits and comparisons see plain '\n' lines.
    return readWholeText(path.join(workspace, fileName)).text.replaceAll('\r', '')
  } catch (error) {
    // A missing file gives undefined and may be created. Any other error gives null.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    logLine(`工作区文档无法读取，已跳过：${fileName}（${messageOf(error)}）`, 'stderr')
    return null
  }
}

/** Gives an agent's memory its first content: who the user is, who the agent is, and the rules that both keep. Answers what it wrote. */
export function applyWorkspaceMemoryBootstrap(workspace: unknown, options: MemoryBootstrapOptions = {}): string[] {
  const folder = textOf(workspace)
  if (folder === '') return []
  // Map.groupBy keeps the order in which items arrive, so the edits of a file run in the order
  // planned.
  return [...Map.groupBy(planEdits(folder, options), ({ fileName }) => fileName)].flatMap(([fileName, edits]) => {
    const current = readExisting(folder, fileName)
    if (current === null) return []
    // A missing file starts from empty text.
    const next = edits.reduce((text, edit) => edit.apply(text), current ?? '')
    // Blank space at the end does not count as a change. A file that was missing is written in any
    // case.
    return current !== undefined && next.trimEnd() === current.trimEnd()
      ? []
      : [writeWorkspaceTextFile(folder, fileName, next)]
  })
}

/** An agent that was renamed would go on calling itself by the name in its memory. What it or the user wrote there stays. */
export function renameInWorkspaceMemory(workspace: unknown, before: string, name: string): void {
  const folder = textOf(workspace)
  if (folder === '' || before === '' || before === name) return
  for (const [fileName, label] of [
    ['IDENTITY.md', '- **Name:** '],
    ['MEMORY.md', AGENT_NAME_LINE],
  ] as const) {
    const current = readExisting(folder, fileName)
    // Only a line that is exactly label plus old name is replaced, apart from blanks at its end.
    // With 'Echo' as the old name, '- **Name:** Echo' changes and '- **Name:** Echo, my helper'
    // stays. A missing or unreadable file gives undefined and is skipped.
    const next = current
      ?.split('\n')
      .map((line) => (line.trimEnd() === label + lineOf(before) ? label + lineOf(name) : line))
      .join('\n')
    if (next === undefined || next === current) continue
    // Caught for each file, so a failed write to the first does not keep the second from being
    // tried.
    try {
      writeWorkspaceTextFile(folder, fileName, next)
    } catch (error) {
      logLine(`智能体的新名称没有写进 ${fileName}：${messageOf(error)}`, 'stderr')
    }
  }
}
