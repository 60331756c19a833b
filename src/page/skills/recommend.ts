/** Skills for what the user wants, as an outside workflow suggests them. Its words are hints: what is installed is the catalogue's own record. */
import { isRecord, parseExactJson, readFirstText, readRecord, readText } from '#shared/values.ts'
import { fetchOfficialSkillDetail, fetchOfficialSkills } from './catalogueClient.ts'
import { normalizeSkillItem } from './catalogueRecords.ts'
import { officialIdOf } from './identity.ts'
import type { CatalogueSkill } from './slices.ts'

const DEEPEST = 6
/** Where workflows put their lists, before all other fields. */
const LIST_FIELDS = [
  'records',
  'skills',
  'recommended_skills',
  'recommendedSkills',
  'recommendations',
  'items',
  'result',
  'results',
  'output',
  'outputs',
  'data',
]

function parseMaybeJson(value: unknown): unknown {
  const text = typeof value === 'string' ? value.trim() : ''
  if (!/^(?:\{[^]*\}|\[[^]*\])$/.test(text)) return value
  try {
    return parseExactJson(text)
  } catch {
    return value
  }
}

const looksLikeSkill = (value: unknown): boolean => {
  const { slug, title, name, packageUrl, ossUrl, downloadUrl } = readRecord(value)
  return readFirstText(slug, title, name, packageUrl, ossUrl, downloadUrl) !== ''
}

function findSkillArray(value: unknown, depth = 0): unknown[] {
  if (depth > DEEPEST) return []
  const parsed = parseMaybeJson(value)
  if (Array.isArray(parsed)) return parsed.some(looksLikeSkill) ? parsed : []
  if (!isRecord(parsed)) return []
  for (const next of new Set([...LIST_FIELDS.map((field) => parsed[field]), ...Object.values(parsed)])) {
    const found = findSkillArray(next, depth + 1)
    if (found.length > 0) return found
  }
  return []
}

/** The workflow's order stays. An answer whose outputs are empty holds nothing. */
export function extractRecommendedSkills(answer: unknown): CatalogueSkill[] {
  const body = readRecord(answer)
  return findSkillArray(readRecord(body.data).outputs ?? body.outputs ?? answer)
    .filter(isRecord)
    .map(normalizeSkillItem)
    .filter(({ slug, title }) => slug || title)
}

export const collectInstalledSkillTitles = (
  ...groups: readonly (readonly { title?: string; slug: string }[])[]
): string =>
  [
    ...new Set(
      groups
        .flat()
        .map(({ title, slug }) => readText(title) || readText(slug))
        .filter(Boolean),
    ),
  ].join(',')

/** The catalogue's record of a suggested skill; fails when it has none, or another one under that number. */
export async function findInCatalogue({ slug, title, ...hint }: CatalogueSkill): Promise<CatalogueSkill> {
  const id = officialIdOf(hint)
  const isMeant = (skill: CatalogueSkill) =>
    skill.slug !== '' && (skill.slug.toLowerCase() === slug.toLowerCase() || (id !== 0 && slug === String(id)))
  const byId = id ? await fetchOfficialSkillDetail(id).catch(() => undefined) : undefined
  if (byId && isMeant(byId)) return byId
  const found = slug ? (await fetchOfficialSkills({ keyword: slug })).records.find(isMeant) : undefined
  if (!found) throw new Error(`技能市场中没有“${title || slug}”，未安装`)
  return found
}
