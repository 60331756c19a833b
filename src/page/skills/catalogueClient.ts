/** The maker's catalogue of skills: pages of it, its capabilities, and which of its skills lie on this machine already. */
import {
  isRecord,
  readExactId,
  readList,
  readNumber,
  readRecord,
  readText,
  type UnknownRecord,
} from '#shared/values.ts'
import { RequestError, unwrapResult } from '../service/envelope.ts'
import { hasApiBaseUrl, request } from '../service/request.ts'
import { listBuiltInSkills, queryBuiltInSkills } from './builtInCatalogue.ts'
import { normalizeCapabilitySummary, normalizeSkillItem, type CapabilitySummary } from './catalogueRecords.ts'
import type { CatalogueSkill, SkillType } from './slices.ts'

/**
 * One shape for both sources. `pageNum` and `pageSize` are those the service reports, or else the
 * requested ones.
 */
export interface SkillPage {
  records: CatalogueSkill[]
  total: number
  pageNum: number
  pageSize: number
  hasMore: boolean
  capabilitySummary: CapabilitySummary | null
}
export interface SkillQuery {
  keyword?: string
  typeName?: string
  capabilityCode?: string
  unclassified?: boolean
  pageNum?: number
  pageSize?: number
  installedIds?: readonly unknown[]
}
type Cancelling = { signal?: AbortSignal }

/**
 * Ids are read before duplicates are removed, so '3' and 3 count as one: ['3', 3, 0, -1, 'x', 7]
 * gives [3, 7]. The order of first appearance stays.
 */
export const normalizeSkillIdList = (ids: unknown): (number | string)[] =>
  [...new Set(readList(ids).map(readExactId))].filter((id) => id !== undefined)
/**
 * Drops blank fields altogether, so the service sees an absent filter instead of an empty one.
 */
const withoutEmpty = (fields: Record<string, string>) =>
  Object.fromEntries(
    Object.entries(fields)
      .map(([name, text]) => [name, text.trim()])
      .filter(([, text]) => text),
  )

/**
 * Cleans the query once and then hands it either to the built-in list or to the service, so both
 * see the same defaults and ids.
 */
export async function fetchOfficialSkills(query: SkillQuery = {}, { signal }: Cancelling = {}): Promise<SkillPage> {
  const [keyword = '', typeName = '', capabilityCode = ''] = [query.keyword, query.typeName, query.capabilityCode].map(
    (text) => text?.trim(),
  )
  const unclassified = query.unclassified === true
  // Checked before a source is chosen, so the contradiction is refused with and without a service.
  if (capabilityCode && unclassified) throw new Error('能力分类与未归类筛选不能同时使用')
  // `||` replaces 0 as well as a missing value, so page 0 becomes page 1.
  const [pageNum, pageSize, installedIds] = [
    query.pageNum || 1,
    query.pageSize || 24,
    normalizeSkillIdList(query.installedIds),
  ]
  if (!hasApiBaseUrl())
    return queryBuiltInSkills({ keyword, typeName, capabilityCode, unclassified, pageNum, pageSize, installedIds })
  const body = {
    pageNum,
    pageSize,
    installedIds,
    ...withoutEmpty({ keyword, typeName, capabilityCode }),
    ...(unclassified && { unclassified }),
  }
  const answer = readRecord(
    unwrapResult(await request.post('/api/skills', body, signal ? { signal } : {}), '读取技能市场失败'),
  )
  const page = readRecord(answer.page)
  // A field the service leaves out, or reports as 0, falls back to the page asked for; the
  // `hasMore` calculation below depends on these two numbers.
  const shown = {
    total: readNumber(page.total),
    pageNum: readNumber(page.pageNum) || pageNum,
    pageSize: readNumber(page.pageSize) || pageSize,
  }
  // The page count is accepted under either name, and 0 means it was not told. Then the totals
  // decide: page 2 of 24 with a total of 49 has more, since 48 < 49.
  const pages = readNumber(page.totalPages) || readNumber(page.pages)
  return {
    ...shown,
    records: readList(page.records).map(normalizeSkillItem),
    hasMore: pages > 0 ? shown.pageNum < pages : shown.pageNum * shown.pageSize < shown.total,
    capabilitySummary: normalizeCapabilitySummary(answer.capabilitySummary),
  }
}

/** A service without that question answers it beside a page of skills. */
export async function fetchSkillCapabilities(
  { keyword = '', typeName = '' }: Pick<SkillQuery, 'keyword' | 'typeName'> = {},
  { signal }: Cancelling = {},
): Promise<CapabilitySummary | null> {
  if (!hasApiBaseUrl()) return null
  try {
    const answer = await request.get('/api/skills/capabilities', {
      params: withoutEmpty({ keyword, typeName }),
      ...(signal && { signal }),
    })
    // A 404 inside the answer skips the return and goes on to the fallback, just as a thrown 404
    // does. Other codes are left to `unwrapResult`.
    if (readNumber(readRecord(answer).code) !== 404)
      return normalizeCapabilitySummary(unwrapResult(answer, '读取创作技能分类失败'))
  } catch (error) {
    if (!(error instanceof RequestError) || error.status !== 404) throw error
  }
  // Only the summary is used, so the smallest page is requested. The search terms go along so that
  // the summary belongs to the same query.
  return (await fetchOfficialSkills({ keyword, typeName, pageSize: 1 }, signal ? { signal } : {})).capabilitySummary
}

/** The categories, in the service's order. */
export async function fetchOfficialSkillTypes(): Promise<SkillType[]> {
  // Gives one category per skill without removing duplicates, which holds because the three
  // built-in skills have three different types.
  if (!hasApiBaseUrl())
    return listBuiltInSkills().map(({ typeId = '', typeName = '' }) => ({
      id: typeId,
      name: typeName,
      description: '',
    }))
  const types = readList(unwrapResult(await request.get('/api/skills/types'), '读取技能分类失败')).filter(isRecord)
  // An entry without an id is identified by its name, and one without a name is dropped because
  // there would be nothing to show.
  return types
    .map(({ id, name, description }) => ({
      id: (id ?? name ?? '') as string | number,
      name: readText(name),
      description: readText(description),
    }))
    .filter(({ name }) => name)
}

/**
 * The id is checked before it becomes part of the request path. An unreadable id and an unknown
 * built-in skill reject with different messages.
 */
export async function fetchOfficialSkillDetail(skillId: unknown): Promise<CatalogueSkill> {
  const id = readExactId(skillId)
  if (id === undefined) throw new Error('技能 ID 无效')
  if (hasApiBaseUrl())
    return normalizeSkillItem(unwrapResult(await request.get(`/api/skills/${id}`), '读取技能详情失败'))
  const skill = listBuiltInSkills().find((known) => known.id === id)
  if (!skill) throw new Error('未找到技能详情')
  return skill
}

/**
 * Unreadable ids are dropped silently, and if none remain the service is not asked. The order of
 * the result is the source's, so callers should match by id rather than by position.
 */
export async function fetchOfficialSkillsByIds(skillIds: unknown): Promise<CatalogueSkill[]> {
  const ids = normalizeSkillIdList(skillIds)
  if (ids.length === 0) return []
  if (!hasApiBaseUrl()) return listBuiltInSkills().filter(({ id }) => ids.includes(Number(id)))
  return readList(unwrapResult(await request.post('/api/skills/ids', { ids }), '读取默认技能失败')).map(
    normalizeSkillItem,
  )
}

/** Counts a download. Nobody waits for it, and nobody misses it. */
export async function recordSkillDownload(skillId: unknown): Promise<void> {
  const id = readExactId(skillId)
  // Without a usable id or a service this does nothing. A rejected request is swallowed, so a
  // caller that does not await it causes no unhandled rejection.
  if (id !== undefined && hasApiBaseUrl()) await request.post(`/api/skills/${id}/download`).catch(() => undefined)
}

// ---- what lies on this machine

export interface InstalledSkillLookup<Skill> {
  /**
   * Both maps point to the caller's own skill objects. The keys of `bySlug` are in lower case and
   * include installable slugs and names, so a lookup has to lower its text first.
   */
  byId: ReadonlyMap<number, Skill>
  bySlug: ReadonlyMap<string, Skill>
  ids: number[]
}

const toName = (value: unknown) => readText(value).toLowerCase()

/** The first skill of an id or a name wins. */
export function buildInstalledSkillIndex<Skill extends object>(skills: readonly Skill[]): InstalledSkillLookup<Skill> {
  const byId = new Map<number, Skill>()
  const bySlug = new Map<string, Skill>()
  for (const skill of skills) {
    const { id, slug, installableSlug, name, installed } = skill as UnknownRecord
    // Only an explicit false excludes a skill; a record that lacks the field counts as installed.
    if (installed === false) continue
    const number = readNumber(id)
    // Ids given as text count too, so '3' is stored under 3. Zero, fractions and unsafe integers
    // are not stored, but such a skill can still be found by name.
    if (Number.isSafeInteger(number) && number > 0 && !byId.has(number)) byId.set(number, skill)
    // One skill may take up to three keys. A key already taken stays with the earlier skill, while
    // the remaining keys are still added.
    for (const key of [slug, installableSlug, name].map(toName)) if (key && !bySlug.has(key)) bySlug.set(key, skill)
  }
  // The comparison makes the order numeric; a plain sort compares as text and would put 12 before
  // 3.
  return { byId, bySlug, ids: [...byId.keys()].sort((one, other) => one - other) }
}

/**
 * Tries the id first and then a single name: the slug, or the installable slug when the slug is
 * blank. The sought skill's `name` is not consulted, although installed skills are indexed by
 * theirs.
 */
export function findInstalledSkill<Skill>({ byId, bySlug }: InstalledSkillLookup<Skill>, skill: object): Skill | null {
  const { id, slug, installableSlug } = skill as UnknownRecord
  return byId.get(readNumber(id)) ?? bySlug.get(toName(slug) || toName(installableSlug)) ?? null
}

/** A skill that comes again takes its old place. */
export function mergeCapabilitySkills(
  previous: readonly CatalogueSkill[],
  incoming: readonly CatalogueSkill[],
): CatalogueSkill[] {
  // Setting an existing key in a Map changes the value but keeps its position, so a list being
  // paged does not jump when a skill comes again.
  const byKey = new Map<string, CatalogueSkill>()
  for (const skill of [...previous, ...incoming]) {
    const slug = readText(skill.slug)
    // The id is the preferred key, so a renamed slug still replaces its old copy: id 1 with 'a'
    // and later 'a2' leaves only 'a2'. Skills without a slug are left out.
    if (slug) byKey.set(readText(skill.id) || slug, skill)
  }
  return [...byKey.values()]
}
