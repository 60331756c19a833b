import { readFirstText } from '../../values.ts'
import type { AgentMention, PreferredSkill } from '../record.ts'

/**
 * Pills of the composer, as they stand inside its text: "[[SKILL_INLINE:slug|title]]", "[[AGENT_INLINE:id|name]]".
 * No name is nearly that long, but without a limit a long text full of beginnings would hold everything up.
 */
const SENTINEL = /\[\[(SKILL|AGENT)_INLINE:([^|\]]{0,500})\|([^\]]{0,500})\]\]/y

export type ComposerSegment =
  | { type: 'text'; text: string }
  | { type: 'agent'; agentId: string; name: string }
  | { type: 'skill'; slug: string; title: string }

/** What has the fields of an agent record, a mention or an agent pill. */
export interface AgentLike {
  agentId?: unknown
  id?: unknown
  name?: unknown
  displayName?: unknown
  title?: unknown
}

/** What has the fields of a skill record, a preferred skill or a skill pill. */
export interface SkillLike {
  slug?: unknown
  installableSlug?: unknown
  title?: unknown
  name?: unknown
}

const sanitizeInlineField = (text: string) =>
  text
    .replace(/[\r\n]+/g, ' ')
    .replace(/[|\]]/g, '')
    .trim()

function normalizeAgentMention(agent: AgentLike): AgentMention | undefined {
  const agentId = sanitizeInlineField(readFirstText(agent.agentId, agent.id))
  const name = sanitizeInlineField(readFirstText(agent.name, agent.displayName, agent.title, agentId))
  return agentId && name ? { agentId, name } : undefined
}

export function normalizePreferredSkill(skill: SkillLike): PreferredSkill {
  const slug = readFirstText(skill.slug, skill.installableSlug)
  return { slug, title: readFirstText(skill.title, skill.name, slug) }
}

// The composer counts a pill as long as its sentinel, so the same pill must always give the same one.
export function buildInlineAgentSentinel(agent: AgentLike): string {
  const mention = normalizeAgentMention(agent)
  return mention ? `[[AGENT_INLINE:${mention.agentId}|${mention.name}]]` : ''
}

export function buildInlineSkillSentinel(skill: SkillLike): string {
  const { slug, title } = normalizePreferredSkill(skill)
  const fields = [sanitizeInlineField(slug), sanitizeInlineField(title)]
  return fields.some(Boolean) ? `[[SKILL_INLINE:${fields.join('|')}]]` : ''
}

export function splitInlineComposerSegments(text: string): ComposerSegment[] {
  const segments: ComposerSegment[] = []
  let position = 0
  const pushText = (end: number) => {
    if (end > position) segments.push({ type: 'text', text: text.slice(position, end) })
  }
  // The composer looks for pills at each key, and searching a long text for two plain signs is many times faster.
  for (let start = text.indexOf('[['); start >= 0; start = text.indexOf('[[', Math.max(start + 1, position))) {
    SENTINEL.lastIndex = start
    const match = SENTINEL.exec(text)
    if (!match) continue
    const [sentinel, kind, first = '', second] = match
    const key = first.trim()
    const label = (second || first).trim()
    pushText(match.index)
    segments.push(
      kind === 'AGENT' ? { type: 'agent', agentId: key, name: label } : { type: 'skill', slug: key, title: label },
    )
    position = match.index + sentinel.length
  }
  pushText(text.length)
  return segments
}

/** What stands on a pill. */
export const readPillLabel = (pill: Exclude<ComposerSegment, { type: 'text' }>): string =>
  pill.type === 'agent' ? `@${pill.name}` : pill.title

/** The text as people read it, with names in place of markers. */
export const toReadableText = (text: string): string =>
  text.includes('_INLINE:')
    ? splitInlineComposerSegments(text)
        .map((segment) => (segment.type === 'text' ? segment.text : readPillLabel(segment)))
        .join('')
    : text

export function hasInlineSkillSentinel(text: string): boolean {
  return (
    text.includes('[[SKILL_INLINE:') && splitInlineComposerSegments(text).some((segment) => segment.type === 'skill')
  )
}

export function collectInlineAgentMentions(text: string): AgentMention[] {
  return mergeAgentMentions(splitInlineComposerSegments(text).filter((segment) => segment.type === 'agent'))
}

export function collectInlineSkills(text: string): PreferredSkill[] {
  return mergePreferredSkillLists(splitInlineComposerSegments(text).filter((segment) => segment.type === 'skill'))
}

/** One mention for each agent; the first one wins, with its name. */
export function mergeAgentMentions(...lists: (readonly AgentLike[])[]): AgentMention[] {
  const mentions = new Map<string, AgentMention>()
  for (const agent of lists.flat()) {
    const mention = normalizeAgentMention(agent)
    if (mention && !mentions.has(mention.agentId)) mentions.set(mention.agentId, mention)
  }
  return [...mentions.values()]
}

/** One entry for each skill, by its slug, else its title; the first one wins. */
export function mergePreferredSkillLists(...lists: (readonly SkillLike[])[]): PreferredSkill[] {
  const skills = new Map<string, PreferredSkill>()
  for (const item of lists.flat()) {
    const skill = normalizePreferredSkill(item)
    const key = skill.slug || skill.title
    if (key && !skills.has(key)) skills.set(key, skill)
  }
  return [...skills.values()]
}
