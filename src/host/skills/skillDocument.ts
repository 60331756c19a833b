import fs from 'node:fs'
import path from 'node:path'
import JSON5 from 'json5'
import { isPlainObject } from '../core/stateFiles.ts'
import { readAnyText } from '../core/textFiles.ts'
import { takeShortSentence } from '../core/memoryText.ts'
import {
  composeSkillTextWithinLimit,
  firstSkillStringArray,
  humanizeSkillIdentifier,
  inferSkillPromptText,
  normalizeSkillHeadingKey,
  normalizeSkillMarkdownText,
  normalizeSkillTextArray,
  readSkillMetaString,
  slugifySkillIdentifier,
} from './skillText.ts'

/** Reads what a skill's author wrote, and makes short texts for cards of it: most skills bring none of their own. */
export const SKILL_DOCUMENT_FILE = 'SKILL.md'
const MOST_POINTS = 6

export type SkillDocumentMeta = {
  slug: string
  /** What it is called by whoever made it, with all signs that its folder's name can't have. */
  name: string
  title: string
  summary: string
  intro: string
  description: string
  logo: string
  points: string[]
  prompt: string
  previewText: string
  previewLabel: string
  badge: string
  typeId: string
  typeName: string
  version: string
  packageUrl: string
}

// ── Front matter ───────────────────────────────────────────────────────────
// Authors write it by hand, and half of them not as YAML: it is read line by line, and every line gives something.

type Frontmatter = Map<string, unknown>

function trimWrappedQuotes(text: string): string {
  const value = text.trim()
  const isWrapped = value.length > 1 && (value[0] === '"' || value[0] === "'") && value.at(-1) === value[0]
  return isWrapped ? value.slice(1, -1).trim() : value
}

function parseSkillFrontmatterValue(text: string): unknown {
  const value = text.trim()
  if (/^(?:\[[^]*\]|\{[^]*\})$/.test(value)) {
    try {
      return JSON5.parse(value)
    } catch {
      // Bare words between brackets are a text.
    }
  }
  return trimWrappedQuotes(value)
}

function splitSkillMarkdownFrontmatter(source: string): { frontmatter: string; body: string } {
  const text = source.replaceAll('\r', '')
  const end = text.startsWith('---\n') && !text.startsWith('---\n---') ? text.indexOf('\n---', 4) : -1
  if (end < 0) return { frontmatter: '', body: text }
  return { frontmatter: text.slice(4, end).trim(), body: text.slice(end + 4).replace(/^\n/, '') }
}

export function parseSkillMarkdownFrontmatter(source: string): { frontmatter: Frontmatter; body: string } {
  const { frontmatter: text, body } = splitSkillMarkdownFrontmatter(source)
  const fields: Frontmatter = new Map()
  let activeKey: string | undefined
  for (const line of text.replaceAll('\t', '  ').split('\n')) {
    if (/^\s*(?:#|$)/.test(line)) continue
    const [, key, value] = /^([\w.-]+):(.*)$/.exec(line) ?? []
    if (key !== undefined) {
      fields.set(key, parseSkillFrontmatterValue(value!))
      activeKey = key
    } else if (activeKey !== undefined && !continueField(fields, activeKey, line)) activeKey = undefined
  }
  return { frontmatter: fields, body }
}

/** Adds a line below a key to its value, in a time that does not grow with the value. False when the line does not belong to it. */
function continueField(fields: Frontmatter, key: string, line: string): boolean {
  const known = fields.get(key)
  const item = /^\s*-\s+(.*)$/.exec(line)?.[1]
  if (item !== undefined) {
    const list = Array.isArray(known) ? known : []
    const value = parseSkillFrontmatterValue(item)
    if (value !== '') list.push(value)
    fields.set(key, list)
    return true
  }
  if (!line.startsWith(' ')) return false
  const more = trimWrappedQuotes(line)
  if (more === '') return true
  if (Array.isArray(known)) known.push(more)
  else if (!isPlainObject(known)) fields.set(key, known ? `${known as string} ${more}` : more)
  return true
}

// ── Lines of the body ──────────────────────────────────────────────────────

const isFence = (line: string) => line.startsWith('```')
const isHeading = (line: string) => /^#{1,6}\s/.test(line)
const LIST_MARK = /^(?:[-*+]|\d+\.)\s+/
/** The name of a code block's language that lost its fence, or a command: never something to show. */
const isCodeLeftover = (line: string) =>
  /^(?:bash|sh|zsh|shell|json|yaml|yml|toml|xml|javascript|js|typescript|ts|python|py|sql)$/i.test(line) ||
  /^(?:curl|wget|npm|pnpm|yarn|python|node)\b/.test(line)

/** The trimmed lines, each with whether it stands between the fences of a code block. */
function* readLines(markdown: string): Generator<{ line: string; isCode: boolean; isFence: boolean }> {
  let isCode = false
  for (const raw of markdown.replaceAll('\r', '').split('\n')) {
    const line = raw.trim()
    if (isFence(line)) isCode = !isCode
    yield { line, isCode, isFence: isFence(line) }
  }
}

const ROOT = '__root__'
type SkillSections = { title: string; root: string; topSections: Map<string, string> }

export function parseSkillMarkdownSections(body: string): SkillSections {
  const sections = new Map<string, string[]>([[ROOT, []]])
  let title = ''
  let current = ROOT
  let isCode = false
  for (const line of body.replaceAll('\r', '').split('\n')) {
    const text = line.trim()
    if (isFence(text)) isCode = !isCode
    const [, marks, heading = ''] = (isCode ? null : /^(#{1,2})\s+(.+)$/.exec(text)) ?? []
    if (marks === '#') title ||= normalizeSkillMarkdownText(heading)
    else if (marks === '##') {
      current = normalizeSkillHeadingKey(normalizeSkillMarkdownText(heading)) || ROOT
      if (!sections.has(current)) sections.set(current, [])
    } else sections.get(current)!.push(line)
  }
  const topSections = new Map([...sections].map(([key, lines]) => [key, lines.join('\n')]))
  return { title, root: topSections.get(ROOT)!, topSections }
}

const getSkillMarkdownSectionText = (sections: Map<string, string>, aliases: string[]): string =>
  aliases.map((alias) => sections.get(alias) ?? '').find((text) => text.trim() !== '') ?? ''

function extractSkillMarkdownParagraphs(markdown: string): string[] {
  const paragraphs: string[][] = [[]]
  for (const { line, isCode, isFence: fence } of readLines(markdown)) {
    const isText =
      !isCode &&
      !fence &&
      line !== '' &&
      !isHeading(line) &&
      !LIST_MARK.test(line) &&
      !line.startsWith('|') &&
      !isCodeLeftover(line)
    if (isText) paragraphs.at(-1)!.push(line)
    else if (paragraphs.at(-1)!.length > 0) paragraphs.push([])
  }
  return normalizeSkillTextArray(paragraphs.map((lines) => lines.join(' ')))
}

/** With the heading context, an item below a smaller heading begins with that heading. */
function extractSkillMarkdownListItems(markdown: string, options: { includeHeadingContext?: boolean } = {}): string[] {
  const items: string[] = []
  let context = ''
  for (const { line, isCode, isFence: fence } of readLines(markdown)) {
    if (isCode || fence) continue
    if (/^#{3,6}\s/.test(line)) context = normalizeSkillMarkdownText(line)
    if (!LIST_MARK.test(line)) continue
    const item = normalizeSkillMarkdownText(line.replace(LIST_MARK, ''))
    if (item === '' || /^(?:https?:\/\/|(?:curl|wget)\b)/i.test(item)) continue
    items.push(options.includeHeadingContext && context !== '' ? `${context}: ${item}` : item)
  }
  return normalizeSkillTextArray(items)
}

function extractSkillMarkdownPreviewText(
  markdown: string,
  options: { maxLines?: number; maxLength?: number } = {},
): string {
  const maxLines = Math.max(1, options.maxLines || 8)
  const maxLength = Math.max(40, options.maxLength || 360)
  const shown: string[] = []
  let count = 0
  for (const { line, isCode, isFence: fence } of readLines(markdown)) {
    if (fence || (!isCode && isHeading(line)) || isCodeLeftover(line)) continue
    if (line === '') {
      if (shown.length > 0 && shown.at(-1) !== '') shown.push('')
      continue
    }
    shown.push(line.replace(LIST_MARK, '- '))
    if (++count === maxLines) break
  }
  const text = shown.join('\n').trim()
  return text.length <= maxLength ? text : `${text.slice(0, maxLength).trim()}...`
}

// ── The whole document ─────────────────────────────────────────────────────

const SECTION_ALIASES = {
  overview: ['overview', 'summary', '简介', '概述'],
  workflow: [
    'workflow',
    'usage',
    'how to use',
    'instructions',
    'execution',
    'execution flow',
    'workflow steps',
    '步骤',
    '用法',
    '使用方法',
    '执行方式',
    '执行流程',
    '操作步骤',
    '调用方式',
  ],
  scenario: ['use cases', 'use case', 'scenarios', '适用场景', '场景', '触发条件', '触发方式'],
  bestPractice: ['best practices', 'best practice', 'tips', 'notes', '最佳实践', '注意事项'],
  exampleOutput: [
    'example output format',
    'example output',
    'output format',
    'output example',
    'examples',
    '示例输出',
    '输出示例',
    '输出格式',
    '示例回复',
    '回复示例',
    '示例结果',
  ],
  prompt: ['prompts', 'prompt', 'example prompt', 'example prompts', 'usage example', '示例提示词', '使用示例'],
}

function findLogo(text: string): string {
  const image = /!\[[^\][]*\]\((https?:\/\/[^\s)]+)\)/i.exec(text)?.[1]
  if (image) return image
  for (const [address] of text.matchAll(/https?:\/\/\S+/gi)) {
    const picture = /^.+\.(?:png|jpe?g|gif|webp|svg)/i.exec(address)?.[0]
    if (picture) return picture
  }
  return ''
}

const firstText = (...texts: Array<string | undefined>) => texts.find((text) => text) ?? ''
/** Names and addresses, whose underscores count. */
const readRawText = (value: unknown) => (typeof value === 'string' ? value.trim() : readSkillMetaString(value))

export function describeSkillDocument(source: string, folderName: string): SkillDocumentMeta {
  const text = source.replace(/^\uFEFF/, '').replaceAll('\r', '')
  const { frontmatter, body } = parseSkillMarkdownFrontmatter(text)
  const field = (key: string) => readSkillMetaString(frontmatter.get(key))
  const { title: heading, root, topSections } = parseSkillMarkdownSections(body)
  const section = (role: keyof typeof SECTION_ALIASES) =>
    getSkillMarkdownSectionText(topSections, SECTION_ALIASES[role])
  const rootParagraphs = extractSkillMarkdownParagraphs(root)
  const overview = extractSkillMarkdownParagraphs(section('overview'))
  const scenario = extractSkillMarkdownParagraphs(section('scenario'))
  const bestPractice = extractSkillMarkdownParagraphs(section('bestPractice'))

  const name = readRawText(frontmatter.get('name'))
  const title = firstText(heading, field('title'), humanizeSkillIdentifier(name), humanizeSkillIdentifier(folderName))
  const description = composeSkillTextWithinLimit([
    field('description'),
    ...overview,
    ...scenario,
    ...rootParagraphs,
    ...bestPractice.slice(0, 1),
  ])
  const summary = firstText(field('summary'), field('description'), overview[0], rootParagraphs[0], description)
  const points = firstSkillStringArray(
    frontmatter.get('points'),
    extractSkillMarkdownListItems(section('workflow'), { includeHeadingContext: true }),
    extractSkillMarkdownListItems(section('scenario')),
    extractSkillMarkdownListItems(section('bestPractice')),
    [...overview.slice(1, 4), ...rootParagraphs.slice(1, 4)],
  )
  const [prompt] = firstSkillStringArray(
    frontmatter.get('prompts'),
    frontmatter.get('examples'),
    extractSkillMarkdownListItems(section('prompt')),
    extractSkillMarkdownParagraphs(section('prompt')),
  )
  const previewText = firstText(field('previewText'), extractSkillMarkdownPreviewText(section('exampleOutput')))
  return {
    slug: slugifySkillIdentifier(firstText(name, folderName)),
    name: firstText(name, heading),
    title,
    summary: takeShortSentence(summary, 120),
    intro: takeShortSentence(firstText(field('intro'), summary), 88),
    description,
    logo: findLogo(text),
    points: points.slice(0, MOST_POINTS).map((point) => takeShortSentence(point, 96)),
    prompt: firstText(
      prompt,
      field('prompt'),
      inferSkillPromptText(firstText(heading, humanizeSkillIdentifier(name)), summary),
    ),
    previewText,
    previewLabel: firstText(field('previewLabel'), previewText === '' ? '' : `${title} 输出示例`),
    badge: field('badge'),
    typeId: field('typeId'),
    typeName: firstText(field('typeName'), field('category')),
    version: field('version'),
    packageUrl: firstText(readRawText(frontmatter.get('packageUrl')), readRawText(frontmatter.get('homepage'))),
  }
}

const emptyDocumentMeta = (): SkillDocumentMeta => ({
  slug: '',
  name: '',
  title: '',
  summary: '',
  intro: '',
  description: '',
  logo: '',
  points: [],
  prompt: '',
  previewText: '',
  previewLabel: '',
  badge: '',
  typeId: '',
  typeName: '',
  version: '',
  packageUrl: '',
})

/** Reading a document costs more than anything else about a skill. A changed one has another key, so nothing here grows old. */
const parsedDocuments = new Map<string, { key: string; meta: SkillDocumentMeta }>()
const MOST_PARSED_DOCUMENTS = 20_000

/** Every field is empty when there is no document. */
export function parseSkillMarkdownMarketMeta(skillDir: string): SkillDocumentMeta {
  const file = path.join(skillDir, SKILL_DOCUMENT_FILE)
  try {
    const { ino, size, mtimeMs, ctimeMs } = fs.statSync(file)
    const key = [ino, size, mtimeMs, ctimeMs].join(':')
    const known = parsedDocuments.get(file)
    if (known?.key === key) return known.meta
    const meta = describeSkillDocument(readAnyText(file), path.basename(skillDir))
    if (parsedDocuments.size >= MOST_PARSED_DOCUMENTS) parsedDocuments.clear()
    parsedDocuments.set(file, { key, meta })
    return meta
  } catch {
    return emptyDocumentMeta()
  }
}
