import { createHash } from 'node:crypto'
import { isPlainObject } from '../core/stateFiles.ts'
import { normalizeMemoryText, takeShortSentence } from '../core/memoryText.ts'

/** How texts of skills become one plain line each. */

/** A target in parentheses, which may hold one pair of its own. */
const TARGET = String.raw`\(([^()]*(?:\([^()]*\)[^()]*)*)\)`
const IMAGE = new RegExp(String.raw`!\[[^\][]*\]${TARGET}`, 'g')
const LINK = new RegExp(String.raw`\[([^\][]+)\]${TARGET}`, 'g')
const HAN = /[\u3400-\u9fff]/

export const normalizeSkillMarkdownText = (text: unknown): string =>
  normalizeMemoryText(
    String(text ?? '')
      .replace(IMAGE, ' $1 ')
      .replace(LINK, '$1')
      .replace(/\[[xX ]\]/g, ' ')
      .replace(/<\/?[a-z!][^<>]*>/gi, ' ')
      .replaceAll('|', ' ')
      .trimEnd()
      .replace(/[:：]$/, ''),
  )

/** One line of whatever stands in a metadata field. */
export function readSkillMetaString(value: unknown): string {
  if (Array.isArray(value)) return normalizeSkillMarkdownText(value.map(readSkillMetaString).join(' '))
  return normalizeSkillMarkdownText(isPlainObject(value) ? JSON.stringify(value) : value)
}

/** Plain texts without blanks and repetitions; empty for anything but a list. */
export function normalizeSkillTextArray(value: unknown): string[] {
  const seen = new Set<string>()
  return (Array.isArray(value) ? value : []).map(readSkillMetaString).filter((text) => {
    const known = text.toLowerCase()
    if (text === '' || seen.has(known)) return false
    seen.add(known)
    return true
  })
}

export function firstSkillStringArray(...candidates: unknown[]): string[] {
  for (const candidate of candidates) {
    const texts = normalizeSkillTextArray(candidate)
    if (texts.length > 0) return texts
  }
  return []
}

/** As many whole texts as fit; the first one is cut when even that does not. */
export function composeSkillTextWithinLimit(texts: unknown, limit = 260): string {
  const [first = '', ...rest] = normalizeSkillTextArray(texts)
  if (first.length > limit) return takeShortSentence(first, limit)
  let joined = first
  for (const text of rest) {
    if (joined.length + 1 + text.length > limit) break
    joined += ` ${text}`
  }
  return joined
}

/** What a heading is found by: "How to Use" and "how-to-use" are one. */
export const normalizeSkillHeadingKey = (heading: string): string =>
  heading
    .toLowerCase()
    .replace(/[`*_]/g, '')
    .replace(/[^a-z0-9\u3400-\u9fff]+/g, ' ')
    .trim()

/** "web-search_pro" is "Web Search Pro"; what people wrote for people stays. */
export function humanizeSkillIdentifier(identifier: string): string {
  const text = identifier.trim()
  if (HAN.test(text) || /\s/.test(text)) return text
  return text
    .split(/[-_]+/)
    .filter((part) => part !== '')
    .map((part) => part[0]!.toUpperCase() + part.slice(1))
    .join(' ')
}

/** A number of six digits, always the same for a text: installed twice, a skill must not stand there twice. */
export const numberOf = (text: string) =>
  String(createHash('sha256').update(text).digest().readUInt32BE() % 1e6).padStart(6, '0')

/** The name of a skill's folder. A name without a Latin letter gets a number. */
export const slugifySkillIdentifier = (identifier: string): string =>
  identifier
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '') || `skill-${numberOf(identifier.trim())}`

/** A request that the skill could answer, guessed from how its description says when to use it. */
export function inferSkillPromptText(title: string, description: string): string {
  const text = normalizeSkillMarkdownText(description)
  const english = /when (?:the )?user asks for\s+(.+?)(?:[.?!]|$)/i.exec(text)?.[1]?.trim()
  if (english) return `Can you help with ${english}?`
  const chinese = /用户(?:需要|想要|希望|提出)\s*(.+?)(?:时|，|。|$)/.exec(text)?.[1]?.trim()
  if (chinese) return `请帮我处理：${chinese}`
  return title === '' ? '请帮我处理当前任务，并输出清晰结果。' : `请使用“${title}”帮我处理当前任务，并输出清晰结果。`
}
