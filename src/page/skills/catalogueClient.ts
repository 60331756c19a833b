/** The maker's catalogue of skills: pages of it, its capabilities, and which of its skills lie on this machine already. */
import { isRecord, readFirstText, readList, readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { unwrapResult } from '../service/envelope.ts'
import { hasApiBaseUrl, request, RequestError } from '../service/request.ts'
import type { CatalogueSkill } from './slices.ts'

export interface SkillCapability { code: string; name: string; label: string; icon: string; sortOrder: number; clientVisible: true; skillCount: number }
export interface CapabilitySummary { allCount: number; unclassifiedCount: number; items: SkillCapability[] }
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

/** The short words for the capabilities that the client knows, as long as the service calls them by the same name. */
const DEFAULT_CAPABILITY_ACTIONS: ReadonlyMap<string, { name: string; label: string; icon: string }> = new Map([
  ['image_generation', { name: '图片生成', label: '做图片', icon: 'icon-tupian' }],
  ['video_generation', { name: '视频生成', label: '做视频', icon: 'icon-shipin' }],
  ['music_generation', { name: '音乐生成', label: '做音乐', icon: 'icon-mofa' }],
])

const countOf = (value: unknown) => Math.max(0, readNumber(value))
/** Zero stands for "none" in the catalogue. */
const firstOf = (...values: unknown[]) => readFirstText(...values.filter((value) => value !== 0))
const withoutEmpty = (fields: Record<string, string>) => Object.fromEntries(Object.entries(fields).map(([name, text]) => [name, text.trim()]).filter(([, text]) => text))

export function normalizeSkillItem(value: unknown): CatalogueSkill {
  const raw = readRecord(value)
  const slug = firstOf(raw.slug, raw.id)
  const title = firstOf(raw.title, raw.name)
  const summary = firstOf(raw.description, raw.summary)
  return {
    id: (raw.id ?? '') as string | number, key: firstOf(raw.id, raw.key, slug), slug, title, summary, description: summary,
    logo: firstOf(raw.logo, raw.logoUrl, raw.iconUrl), icon: firstOf(raw.icon, [...title][0], '技'),
    iconBg: firstOf(raw.iconBg, 'rgba(37, 99, 235, 0.14)'), iconColor: firstOf(raw.iconColor, '#60a5fa'),
    packageUrl: firstOf(raw.packageUrl, raw.ossUrl, raw.downloadUrl), badge: firstOf(raw.badge, '三方技能'), intro: firstOf(raw.intro, raw.description, raw.summary),
    points: readList(raw.points).filter(Boolean).map(String), prompt: firstOf(raw.prompt),
    previewImage: firstOf(raw.previewImage), previewLabel: firstOf(raw.previewLabel, raw.previewImage),
    typeId: (raw.typeId ?? '') as string | number, typeName: firstOf(raw.typeName), version: firstOf(raw.version),
    capabilityCodes: [...new Set(readList(raw.capabilityCodes).map(readText).filter(Boolean))],
  }
}

/** Null when there is none. The service's order stays. */
export function normalizeCapabilitySummary(value: unknown): CapabilitySummary | null {
  const summary = readRecord(value)
  if (!Array.isArray(summary.items)) return null
  const byCode = new Map<string, SkillCapability>()
  for (const item of summary.items.filter(isRecord)) {
    const [code, name] = [readText(item.code), readText(item.name)]
    if (!code || !name || item.clientVisible === false || byCode.has(code)) continue
    const known = DEFAULT_CAPABILITY_ACTIONS.get(code)
    byCode.set(code, {
      code, name, label: known?.name === name ? known.label : name, icon: known?.icon ?? 'icon-mofa',
      sortOrder: readNumber(item.sortOrder), clientVisible: true, skillCount: countOf(item.skillCount),
    })
  }
  return { allCount: countOf(summary.allCount), unclassifiedCount: countOf(summary.unclassifiedCount), items: [...byCode.values()] }
}

export async function fetchOfficialSkills(query: SkillQuery = {}, { signal }: Cancelling = {}): Promise<SkillPage> {
  const { keyword = '', typeName = '', capabilityCode = '', unclassified } = query
  if (capabilityCode.trim() && unclassified === true) throw new Error('能力分类与未归类筛选不能同时使用')
  const [pageNum, pageSize] = [query.pageNum || 1, query.pageSize || 24]
  const body = {
    pageNum, pageSize, installedIds: [...new Set(readList(query.installedIds).map(readNumber))].filter((id) => id > 0),
    ...withoutEmpty({ keyword, typeName, capabilityCode }), ...(unclassified === true && { unclassified }),
  }
  const answer = readRecord(unwrapResult(await request.post('/api/skills', body, signal ? { signal } : {}), '读取技能市场失败'))
  const page = readRecord(answer.page)
  const shown = { total: readNumber(page.total), pageNum: readNumber(page.pageNum) || pageNum, pageSize: readNumber(page.pageSize) || pageSize }
  const pages = readNumber(page.totalPages) || readNumber(page.pages)
  return {
    ...shown, records: readList(page.records).map(normalizeSkillItem),
    hasMore: pages > 0 ? shown.pageNum < pages : shown.pageNum * shown.pageSize < shown.total,
    capabilitySummary: normalizeCapabilitySummary(answer.capabilitySummary),
  }
}

/** A service without that question answers it beside a page of skills. */
export async function fetchSkillCapabilities({ keyword = '', typeName = '' }: Pick<SkillQuery, 'keyword' | 'typeName'> = {}, { signal }: Cancelling = {}): Promise<CapabilitySummary | null> {
  if (!hasApiBaseUrl()) return null
  try {
    const answer = await request.get('/api/skills/capabilities', { params: withoutEmpty({ keyword, typeName }), ...(signal && { signal }) })
    if (readNumber(readRecord(answer).code) !== 404) return normalizeCapabilitySummary(unwrapResult(answer, '读取创作技能分类失败'))
  } catch (error) {
    if (!(error instanceof RequestError) || error.status !== 404) throw error
  }
  return (await fetchOfficialSkills({ keyword, typeName, pageSize: 1 }, signal ? { signal } : {})).capabilitySummary
}

// ---- what lies on this machine

export interface InstalledSkillLookup<Skill> { byId: ReadonlyMap<number, Skill>; bySlug: ReadonlyMap<string, Skill>; ids: number[] }

const toName = (value: unknown) => readText(value).toLowerCase()

/** The first skill of an id or a name wins. */
export function buildInstalledSkillIndex<Skill extends object>(skills: readonly Skill[]): InstalledSkillLookup<Skill> {
  const byId = new Map<number, Skill>()
  const bySlug = new Map<string, Skill>()
  for (const skill of skills) {
    const { id, slug, installableSlug, name, installed } = skill as UnknownRecord
    if (installed === false) continue
    const number = readNumber(id)
    if (Number.isSafeInteger(number) && number > 0 && !byId.has(number)) byId.set(number, skill)
    for (const key of [slug, installableSlug, name].map(toName)) if (key && !bySlug.has(key)) bySlug.set(key, skill)
  }
  return { byId, bySlug, ids: [...byId.keys()].sort((one, other) => one - other) }
}

export function findInstalledSkill<Skill>({ byId, bySlug }: InstalledSkillLookup<Skill>, skill: object): Skill | null {
  const { id, slug, installableSlug } = skill as UnknownRecord
  return byId.get(readNumber(id)) ?? bySlug.get(toName(slug) || toName(installableSlug)) ?? null
}

/** A skill that comes again takes its old place. */
export function mergeCapabilitySkills(previous: readonly CatalogueSkill[], incoming: readonly CatalogueSkill[]): CatalogueSkill[] {
  const byKey = new Map<string, CatalogueSkill>()
  for (const skill of [...previous, ...incoming]) {
    const slug = readText(skill.slug)
    if (slug) byKey.set(readText(skill.id) || slug, skill)
  }
  return [...byKey.values()]
}
