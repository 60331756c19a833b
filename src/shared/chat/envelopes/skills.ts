import { isRecord, readList, readText } from '../../values.ts'
import type { EnvelopeFinding, PreferredSkill } from '../record.ts'
import { buildEnvelope, PREFERRED_SKILLS, prependToTurn, stripEnvelopes } from './frame.ts'
import { mergePreferredSkillLists, normalizePreferredSkill, type SkillLike } from './inlineSentinels.ts'

const OPENING = '（本次请优先使用以下技能：'
const CLOSING = '。若任务匹配，请先用 read 工具读取对应技能的 SKILL.md 再执行；如确实不适用可忽略。）'
/** Older turns carry the sentence alone. */
const LEGACY_PREFERRED_SKILLS_RE = new RegExp(`${OPENING}([^）]*?)${CLOSING.replace('.', String.raw`\.`)}\\s*`)

export function buildPreferredSkillsInstruction(skills: readonly SkillLike[]): string {
  const items = skills.map(normalizePreferredSkill).filter(({ title }) => title)
    .map(({ slug, title }) => (slug && slug !== title ? `「${title}」(${slug})` : `「${title}」`))
  return items.length > 0 ? `${OPENING}${items.join('、')}${CLOSING}` : ''
}

export function prependPreferredSkillsInstruction(text: string, skills: readonly SkillLike[]): string {
  const instruction = buildPreferredSkillsInstruction(skills)
  if (!instruction) return text
  return prependToTurn(buildEnvelope(PREFERRED_SKILLS, { skills: mergePreferredSkillLists(skills) }, [instruction]), text)
}

function parseLegacyPreferredSkillNames(list: string): PreferredSkill[] {
  return list.split(/[、,，]/).map((piece) => {
    const [, title = piece, slug = ''] = /「([^」]*)」(?:\(([^)]*)\))?/.exec(piece) ?? []
    return { slug: slug.trim(), title: title.trim() }
  }).filter(({ slug, title }) => slug || title)
}

export interface PreferredSkillFinding extends EnvelopeFinding {
  text: string
  skills: PreferredSkill[]
}

/** The text comes back unchanged when it names no preferred skills. */
export function extractInjectedPreferredSkillsPayload(text: string): PreferredSkillFinding {
  const found = stripEnvelopes(text, PREFERRED_SKILLS, '')
  const sentence = found.text.includes(OPENING) ? LEGACY_PREFERRED_SKILLS_RE.exec(found.text) : null
  if (!found.hasEnvelope && !sentence) return { hasEnvelope: false, text, skills: [] }

  const skills = found.metadata
    .flatMap((metadata) => readList(metadata.skills).filter(isRecord))
    .map((item) => ({ slug: readText(item.slug), title: readText(item.title) || readText(item.slug) }))
    .filter(({ title }) => title)
  return {
    hasEnvelope: true,
    text: (sentence ? found.text.replace(sentence[0], '') : found.text).trimStart(),
    skills: skills.length > 0 || !sentence ? skills : parseLegacyPreferredSkillNames(sentence[1]!),
  }
}
