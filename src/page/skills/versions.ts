/** Which version is newer, and where an older one is installed. */
import type { InstalledSkillIndex } from '#bridge/skills.ts'
import { readText } from '#shared/values.ts'
import { localSkillEntriesForOfficialSkill } from './installedRecords.ts'
import type { CatalogueSkill, SkillUpdateCandidate, SkillUpdateState } from './slices.ts'

/** The same on every machine, whatever its language. */
const natural = new Intl.Collator('en', { numeric: true, sensitivity: 'base' })

const splitSkillVersion = (version: unknown): string[] =>
  readText(version)
    .replace(/^v/i, '')
    .split(/[.+_-]/)
    .map((part) => part.trim())
    .filter(Boolean)

/** Negative when the left one is older. Nothing is older than any version; a missing part counts as 0. */
export function compareSkillVersions(left: unknown, right: unknown): number {
  const [one, other] = [readText(left), readText(right)]
  if (one === other) return 0
  if (!one || !other) return one ? 1 : -1
  const [parts, others] = [splitSkillVersion(one), splitSkillVersion(other)]
  for (let at = 0; at < Math.max(parts.length, others.length); at++) {
    const difference = natural.compare(parts[at] ?? '0', others[at] ?? '0')
    if (difference !== 0) return difference
  }
  return Math.sign(natural.compare(one, other))
}

export function buildOfficialSkillUpdateState(index: InstalledSkillIndex, skill: CatalogueSkill): SkillUpdateState {
  const entries = localSkillEntriesForOfficialSkill(index, skill)
  const remoteVersion = readText(skill.version)
  const outdatedEntries =
    remoteVersion && readText(skill.packageUrl)
      ? entries.filter(({ version }) => compareSkillVersions(version, remoteVersion) < 0)
      : []
  return {
    hasUpdate: outdatedEntries.length > 0,
    entries,
    outdatedEntries,
    remoteVersion,
    localVersion: (outdatedEntries[0] ?? entries[0])?.version ?? '',
    label: outdatedEntries.length > 1 ? `${outdatedEntries.length} 处可更新` : '可更新',
  }
}

const getOutdatedLocalVersions = ({ updateState }: Pick<SkillUpdateCandidate, 'updateState'>): string[] => [
  ...new Set(updateState.outdatedEntries.map(({ version }) => version.trim()).filter(Boolean)),
]

/** The same for the same skills in the same old and new versions, whatever their order. */
export const buildSkillUpdatePromptSignature = (candidates: readonly SkillUpdateCandidate[]): string =>
  candidates
    .map((skill) =>
      [
        skill.updateKey,
        getOutdatedLocalVersions(skill).join(','),
        skill.updateState.remoteVersion || readText(skill.version),
      ].join(':'),
    )
    .sort()
    .join('|')

export function formatSkillUpdateVersion(skill: SkillUpdateCandidate): string {
  const versions = getOutdatedLocalVersions(skill)
  const local =
    versions.length > 1 ? `${versions.length} 个版本` : versions[0] || skill.updateState.localVersion || '当前版本'
  return `${local} → ${skill.updateState.remoteVersion || readText(skill.version) || '最新版本'}`
}
