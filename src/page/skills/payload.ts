/** What the client tells the host of a skill that it wants installed. */
import type { SkillMarketFields, SkillPackageRequest } from '#bridge/skills.ts'
import { readFirstText, readText } from '#shared/values.ts'
import { readScope } from './installedRecords.ts'
import type { CatalogueSkill, SkillTarget } from './slices.ts'

export type InstallPayload = SkillMarketFields & { slug: string; installableSlug: string }
type Given = Partial<CatalogueSkill> & { name?: unknown; ossUrl?: unknown; downloadUrl?: unknown }

const listPoints = (points: unknown): string[] => (Array.isArray(points) ? points.filter(Boolean).map(String) : [])

/** The catalogue's record goes before what the caller knows; gaps are filled from the other fields. */
export function mergeSkillInstallPayload(base: Given, catalogue: Given = {}): InstallPayload {
  const either = (field: keyof Given, ...further: unknown[]) => readFirstText(catalogue[field], base[field], ...further)
  const slug = readFirstText(catalogue.slug, base.installableSlug, base.slug)
  const description = readFirstText(catalogue.description, catalogue.summary, base.description, base.summary)
  const summary = either('summary', description)
  const points = listPoints(catalogue.points)
  return {
    slug,
    installableSlug: slug,
    id: catalogue.id ?? base.id ?? '',
    key: either('key', catalogue.id, base.id, slug),
    title: readFirstText(catalogue.title, base.title, catalogue.name, base.name, slug),
    description,
    summary,
    intro: either('intro', summary, description),
    logo: either('logo'),
    icon: either('icon'),
    badge: either('badge'),
    prompt: either('prompt'),
    previewImage: either('previewImage'),
    previewText: either('previewText'),
    previewLabel: either('previewLabel'),
    iconBg: either('iconBg', 'rgba(37, 99, 235, 0.14)'),
    iconColor: either('iconColor', '#60a5fa'),
    packageUrl: either('packageUrl', base.ossUrl, base.downloadUrl),
    points: points.length > 0 ? points : listPoints(base.points),
    typeId: catalogue.typeId ?? base.typeId ?? '',
    typeName: either('typeName'),
    version: either('version'),
  }
}

/** Stored in the skill's folder, so that later lists know its place and version in the catalogue. */
function buildClonableSkillMarketMeta(payload: InstallPayload): SkillMarketFields & { slug: string } {
  const { installableSlug, id, typeId, points, ...texts } = payload
  const slug = readFirstText(installableSlug, payload.slug)
  const trimmed = Object.fromEntries(
    Object.entries(texts).map(([field, text]) => [field, readText(text)]),
  ) as typeof texts
  return {
    ...trimmed,
    id,
    typeId,
    slug,
    key: readFirstText(payload.key, id, slug),
    summary: trimmed.summary || trimmed.description,
    description: trimmed.description || trimmed.summary,
    intro: trimmed.intro || trimmed.summary || trimmed.description,
    points: points.map((point) => point.trim()).filter(Boolean),
  }
}

/** Replaces what is installed under the same name. */
export function buildInstallRequest(
  payload: InstallPayload,
  { scope, agentId = '' }: SkillTarget,
  llmApiKey: string,
): SkillPackageRequest {
  const { installableSlug: slug, title, intro, summary, description, packageUrl } = payload
  return {
    slug,
    title,
    intro,
    description: summary || description,
    packageUrl,
    marketMeta: buildClonableSkillMarketMeta(payload),
    llmApiKey,
    force: true,
    scope: readScope(scope),
    agentId: scope === 'agent' ? agentId : '',
  }
}
