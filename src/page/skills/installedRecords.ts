/** Rules for what is installed on this machine. */
import type {
  InstalledSkillIndex,
  InstalledSkillIndexEntry,
  PrivateSkillSummary,
  SkillRecord,
  WorkspaceSkillRecord,
} from '#bridge/skills.ts'
import { isRecord, readExactId, readFirstText, readList, readNumber, readRecord, readText } from '#shared/values.ts'
import { officialIdOf, slugOf, type SkillNames } from './identity.ts'
import type { InstalledSkill, SkillDetail, SkillInstallState, SkillScope } from './slices.ts'

/**
 * Anything but 'agent' counts as global, a missing scope included.
 */
export const readScope = (value: unknown): SkillScope => (readText(value) === 'agent' ? 'agent' : 'global')
export const formatSkillScopeLabel = (scope?: unknown): string => (readScope(scope) === 'agent' ? '私有' : '全局')

/** A private skill that several agents share carries no agent's id. */
export const buildInstalledSkillKey = (skill: SkillNames & { scope?: unknown; agentId?: unknown }): string =>
  [readScope(skill.scope), readText(skill.agentId) || 'shared', slugOf(skill)].join(':')

/**
 * The shapes in which an installed skill can arrive. An entry that has been through
 * normalizeInstalledSkillEntry may go through it again.
 */
type Source = SkillRecord | WorkspaceSkillRecord | PrivateSkillSummary | InstalledSkill | SkillDetail

/**
 * Gives each kind of record the same fields for the list. A private summary with slug 'notes', no
 * agentId and two agents gets the key 'agent:shared:notes' and a usageCount of 2.
 */
export function normalizeInstalledSkillEntry(
  skill: Source,
  defaults: { scope?: SkillScope; agentId?: string } = {},
): InstalledSkill {
  const given: Partial<InstalledSkill & Pick<PrivateSkillSummary, 'agents'>> = { ...skill }
  // The caller's scope outranks the record's own, since the caller knows which list the record
  // came from.
  const scope = readScope(defaults.scope ?? given.scope)
  const agentId = readFirstText(defaults.agentId, given.agentId)
  const slug = slugOf(given)
  // Summaries name their users in agents and finished entries in agentsUsing. The spread makes a
  // new array, so the record's own list is not shared.
  const agentsUsing = [...(given.agentsUsing ?? given.agents ?? [])]
  const description = readText(given.description)
  // The record is spread first, so that the worked-out fields below replace its raw ones. A
  // usageCount of 0 counts as unknown: then the number of agents stands in, or 1 for a private
  // skill with an agent's id, or else 0.
  return {
    ...given,
    scope,
    agentId,
    slug,
    agentsUsing,
    description,
    installableSlug: given.installableSlug || slug,
    title: given.title || slug,
    intro: given.intro || description,
    version: readText(given.version),
    usageCount: given.usageCount || agentsUsing.length || (scope === 'agent' && agentId ? 1 : 0),
    scopeLabel: formatSkillScopeLabel(scope),
    itemKey: buildInstalledSkillKey({ scope, agentId, slug }),
  }
}

/**
 * One object shared by all who start without an index, so it must be replaced and never changed in
 * place.
 */
export const EMPTY_INDEX: InstalledSkillIndex = { schemaVersion: 1, updatedAt: 0, list: [] }

/**
 * Builds a new index at each call, which loadIndex relies on when it compares objects. A
 * schemaVersion of 0 becomes 1.
 */
export function normalizeSkillVersionIndexPayload(value: unknown): InstalledSkillIndex {
  const { schemaVersion, updatedAt, list } = readRecord(value)
  // An entry needs a slug or an id to be kept, as nothing could be matched with it otherwise: {
  // id: 0, slug: '' } is dropped, { id: 0, slug: 'notes' } stays.
  return {
    schemaVersion: readNumber(schemaVersion) || 1,
    updatedAt: readNumber(updatedAt),
    list: readList(list)
      .filter(isRecord)
      .map(
        ({ id, slug, title, version, path, installedPath, scope, agentId, packageUrl }): InstalledSkillIndexEntry => ({
          id: (id ?? '') as InstalledSkillIndexEntry['id'],
          slug: readText(slug),
          title: readText(title),
          version: readText(version),
          path: readFirstText(path, installedPath),
          scope: readScope(scope),
          agentId: readText(agentId),
          packageUrl: readText(packageUrl),
        }),
      )
      .filter(({ id, slug }) => slug || id),
  }
}

/** Every place where the skill is installed. */
export function localSkillEntriesForOfficialSkill(
  { list }: InstalledSkillIndex,
  skill: SkillNames,
): InstalledSkillIndexEntry[] {
  // Here 0 and '' mean that the sign is unknown. Both are ruled out below, or a skill without a
  // slug would match each entry that has none either.
  const [id, slug] = [officialIdOf(skill), slugOf(skill)]
  // Either sign is enough. Slugs are compared in their exact case.
  return list.filter((entry) => (id !== 0 && readExactId(entry.id) === id) || (slug !== '' && entry.slug === slug))
}

/**
 * The index and the two lists come from the host separately, so a skill may be found in one and
 * not in the other.
 */
export interface InstalledPlaces {
  index: InstalledSkillIndex
  globalSlugs: ReadonlySet<string>
  privateSlugs: ReadonlySet<string>
}

export function buildRecommendedSkillInstallState(
  { index, globalSlugs, privateSlugs }: InstalledPlaces,
  skill: SkillNames,
): SkillInstallState {
  const [scopes, slug] = [localSkillEntriesForOfficialSkill(index, skill).map(({ scope }) => scope), slugOf(skill)]
  // Index and list complete each other. If the index has the skill for an agent and globalSlugs
  // holds its slug, both flags are true and the label is '全局 + 私有'.
  const hasGlobal = scopes.includes('global') || globalSlugs.has(slug)
  const hasAgent = scopes.includes('agent') || privateSlugs.has(slug)
  return {
    hasGlobal,
    hasAgent,
    label: hasGlobal && hasAgent ? '全局 + 私有' : hasGlobal ? '已全局安装' : hasAgent ? '已私有安装' : '',
  }
}
