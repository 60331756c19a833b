/** What the catalogue tells, as the client reads it. */
import { isRecord, readFirstText, readList, readNumber, readRecord, readText } from '#shared/values.ts'
import type { CatalogueSkill } from './slices.ts'

/**
 * One group of skills in the catalogue, built by normalizeCapabilitySummary. clientVisible can be
 * typed as plain true because items that the service marks false are dropped before one of these
 * is made.
 */
export interface SkillCapability {
  code: string
  name: string
  label: string
  icon: string
  sortOrder: number
  clientVisible: true
  skillCount: number
}
export interface CapabilitySummary {
  allCount: number
  unclassifiedCount: number
  items: SkillCapability[]
}

/** The short words for the capabilities that the client knows, as long as the service calls them by the same name. */
const DEFAULT_CAPABILITY_ACTIONS: ReadonlyMap<string, { name: string; label: string; icon: string }> = new Map([
  ['image_generation', { name: '图片生成', label: '做图片', icon: 'icon-tupian' }],
  ['video_generation', { name: '视频生成', label: '做视频', icon: 'icon-shipin' }],
  ['music_generation', { name: '音乐生成', label: '做音乐', icon: 'icon-mofa' }],
])

/**
 * A count below zero becomes 0: -3 gives 0, 7 stays 7.
 */
const countOf = (value: unknown) => Math.max(0, readNumber(value))
/** Zero stands for "none" in the catalogue. */
export const firstOf = (...values: unknown[]) => readFirstText(...values.filter((value) => value !== 0))

/**
 * Accepts several names for one fact and takes the first that holds text, where the number 0
 * counts as missing. For { id: 0, slug: 'a' } the key becomes 'a', while id itself stays 0 because
 * it only gives way to null or undefined.
 */
export function normalizeSkillItem(value: unknown): CatalogueSkill {
  const raw = readRecord(value)
  const slug = firstOf(raw.slug, raw.id)
  const title = firstOf(raw.title, raw.name)
  const summary = firstOf(raw.description, raw.summary)
  // The title is spread before its first character is taken, so that an emoji is not cut in half.
  // An empty title leads on to the fixed sign.
  return {
    id: (raw.id ?? '') as string | number,
    key: firstOf(raw.id, raw.key, slug),
    slug,
    title,
    summary,
    description: summary,
    logo: firstOf(raw.logo, raw.logoUrl, raw.iconUrl),
    icon: firstOf(raw.icon, [...title][0], '技'),
    iconBg: firstOf(raw.iconBg, 'rgba(37, 99, 235, 0.14)'),
    iconColor: firstOf(raw.iconColor, '#60a5fa'),
    packageUrl: firstOf(raw.packageUrl, raw.ossUrl, raw.downloadUrl),
    badge: firstOf(raw.badge, '三方技能'),
    intro: firstOf(raw.intro, raw.description, raw.summary),
    points: readList(raw.points).filter(Boolean).map(String),
    prompt: firstOf(raw.prompt),
    previewImage: firstOf(raw.previewImage),
    previewLabel: firstOf(raw.previewLabel, raw.previewImage),
    typeId: (raw.typeId ?? '') as string | number,
    typeName: firstOf(raw.typeName),
    version: firstOf(raw.version),
    capabilityCodes: [...new Set(readList(raw.capabilityCodes).map(readText).filter(Boolean))],
  }
}

/** Null when there is none. The service's order stays. */
export function normalizeCapabilitySummary(value: unknown): CapabilitySummary | null {
  const summary = readRecord(value)
  // Without a list there is no summary. An empty list still gives one, with its counts and no
  // items.
  if (!Array.isArray(summary.items)) return null
  const byCode = new Map<string, SkillCapability>()
  for (const item of summary.items.filter(isRecord)) {
    const [code, name] = [readText(item.code), readText(item.name)]
    // The first item with a code wins and later ones are skipped. An item that says nothing of
    // clientVisible is shown.
    if (!code || !name || item.clientVisible === false || byCode.has(code)) continue
    const known = DEFAULT_CAPABILITY_ACTIONS.get(code)
    // For image_generation named '图片生成' the label is '做图片'. Under another name the service's own
    // name becomes the label, but the known icon stays.
    byCode.set(code, {
      code,
      name,
      label: known?.name === name ? known.label : name,
      icon: known?.icon ?? 'icon-mofa',
      sortOrder: readNumber(item.sortOrder),
      clientVisible: true,
      skillCount: countOf(item.skillCount),
    })
  }
  // The counts are the service's own and not the sum of the items kept here. A Map gives its
  // values in the order they were put in, and sortOrder is passed on without being applied.
  return {
    allCount: countOf(summary.allCount),
    unclassifiedCount: countOf(summary.unclassifiedCount),
    items: [...byCode.values()],
  }
}
