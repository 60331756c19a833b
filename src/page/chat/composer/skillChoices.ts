import type { PreferredSkill } from '#shared/chat/record.ts'
import type { SkillLike } from '#shared/chat/envelopes/inlineSentinels.ts'
import { normalizePreferredSkill } from '#shared/chat/envelopes/inlineSentinels.ts'
import type { SelectableSkill } from '../slices.ts'

const QUICK_SKILL_ACTIONS = [{ slugs: ['ppt-master'], label: '做ppt', icon: 'icon-wendang' }]

const GROUPS = [
  ['agent', '当前智能体私有技能'],
  ['global', '全局技能'],
] as const

/** Skills that fit the typed words, in their groups. */
export function groupSkills(skills: readonly SelectableSkill[], keyword: string) {
  const words = keyword.trim().toLowerCase()
  const fitting = skills.filter(({ title, slug, intro }) =>
    [title, slug, intro].filter(Boolean).join(' ').toLowerCase().includes(words),
  )
  return GROUPS.map(([scope, label]) => ({
    scope,
    label,
    skills: fitting.filter((skill) => skill.scope === scope),
  })).filter((group) => group.skills.length > 0)
}

const toMatchKey = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[._\s]+/g, '-')
    .replace(/-+/g, '-')

/** Shortcuts to skills that most people want. One whose skill is not installed is not there. */
export function resolveQuickActions(skills: readonly SelectableSkill[]) {
  const byKey = new Map(skills.map((skill) => [toMatchKey(skill.slug), skill]))
  return QUICK_SKILL_ACTIONS.flatMap(({ slugs, label, icon }) => {
    const skill = slugs.map((slug) => byKey.get(toMatchKey(slug))).find(Boolean)
    return skill ? { label, icon, skill } : []
  })
}

/** What a pick says about a skill; nothing when it has neither slug nor title. */
export function toSkillPick(skill: SkillLike): PreferredSkill | undefined {
  const pick = normalizePreferredSkill(skill)
  return pick.slug || pick.title ? pick : undefined
}
