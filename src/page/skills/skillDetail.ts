/** What the detail dialog shows of a skill. Gaps are filled from the catalogue. */
import { readFirstText, readText } from '#shared/values.ts'
import { slugOf } from './identity.ts'
import { buildInstalledSkillKey, formatSkillScopeLabel, readScope } from './installedRecords.ts'
import type { CatalogueSkill, InstalledSkill, SkillDetail, SkillInstallState } from './slices.ts'

type Shown = Partial<InstalledSkill> & { agents?: InstalledSkill['agentsUsing'] }
export interface DetailSources {
  officialSkills: readonly CatalogueSkill[]
  installStateOf(skill: { slug: string }): SkillInstallState
}

function findPresetBySkill(skills: readonly CatalogueSkill[], skill: Shown): CatalogueSkill | undefined {
  const [slug, title] = [slugOf(skill), readText(skill.title)]
  return (
    (slug && skills.find((known) => known.slug === slug)) ||
    (title ? skills.find((known) => known.title === title) : undefined)
  )
}

export function buildSkillDetail(
  skill: Shown,
  source: SkillDetail['source'],
  { officialSkills, installStateOf }: DetailSources,
): SkillDetail {
  const preset: Partial<CatalogueSkill> = findPresetBySkill(officialSkills, skill) ?? {}
  const either = (field: keyof CatalogueSkill & keyof Shown, ...further: unknown[]) =>
    readFirstText(skill[field], preset[field], ...further)
  const slug = readFirstText(skill.installableSlug, skill.slug, preset.slug)
  const title = either('title', slug, '技能详情')
  const description = readFirstText(
    skill.description,
    skill.summary,
    preset.description,
    preset.summary,
    '这是一个可提升效率的全局技能。',
  )
  const [scope, agentId] = [readScope(skill.scope), readText(skill.agentId)]
  const agentsUsing = [...(skill.agentsUsing ?? skill.agents ?? [])]
  const itemKey = skill.itemKey || (source === 'installed' ? buildInstalledSkillKey({ scope, agentId, slug }) : '')
  const points = skill.points?.length ? skill.points : source === 'recommended' ? (preset.points ?? []) : []
  return {
    source,
    slug,
    installableSlug: slug,
    id: skill.id ?? preset.id ?? '',
    key: either('key', slug),
    itemKey,
    title,
    description,
    summary: either('summary', description),
    intro: either('intro', description),
    scope,
    agentId,
    agentsUsing,
    usageCount: skill.usageCount || agentsUsing.length || (scope === 'agent' && agentId ? 1 : 0),
    logo: either('logo'),
    icon: either('icon', '技'),
    iconBg: either('iconBg', 'rgba(37, 99, 235, 0.14)'),
    iconColor: either('iconColor', '#60a5fa'),
    badge: either('badge', source === 'installed' ? `${formatSkillScopeLabel(scope)}技能` : '三方技能'),
    points,
    prompt: either('prompt', `请使用“${title}”帮我处理当前任务，并输出清晰结果。`),
    previewImage: either('previewImage'),
    previewText: either('previewText'),
    previewLabel: either('previewLabel', `${title}效果预览`),
    typeId: skill.typeId ?? preset.typeId ?? '',
    typeName: either('typeName'),
    version: either('version'),
    packageUrl: either('packageUrl'),
    installStateLabel: installStateOf({ slug }).label,
  }
}
