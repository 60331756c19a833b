/** Which records tell of the same skill. They come from the catalogue, from this machine, and from services that name things their own way. */
import { readExactId, readFirstText } from '#shared/values.ts'
import { firstOf } from './catalogueRecords.ts'

export interface SkillNames {
  id?: unknown
  key?: unknown
  slug?: unknown
  installableSlug?: unknown
  title?: unknown
  name?: unknown
  packageUrl?: unknown
  ossUrl?: unknown
  downloadUrl?: unknown
}

/** Its number in the catalogue, as digits when it is longer than a number holds; 0 when it has none. */
export const officialIdOf = ({ id, key }: SkillNames): number | string => readExactId(id) ?? readExactId(key) ?? 0
export const slugOf = ({ slug, installableSlug }: SkillNames): string => readFirstText(slug, installableSlug)
/** Under which the screens know the skill that is being updated. */
export const resolveSkillUpdateKey = ({ key, id, slug, installableSlug }: SkillNames): string =>
  firstOf(key, id, slug, installableSlug)

const SIGNS: readonly ((skill: SkillNames) => string | number)[] = [
  officialIdOf,
  (skill) => slugOf(skill).toLowerCase(),
  ({ packageUrl, ossUrl, downloadUrl }) => readFirstText(packageUrl, ossUrl, downloadUrl),
]
const titleOf = ({ title, name }: SkillNames) => readFirstText(title, name).toLowerCase()

/** By the strongest sign that leads to one. Two skills may share a title, so it only counts when nothing else is known. */
export function findOfficialSkill<Skill extends SkillNames>(
  skills: readonly Skill[],
  wanted: SkillNames,
): Skill | undefined {
  const signs = SIGNS.filter((read) => read(wanted))
  return (signs.length > 0 ? signs : [titleOf])
    .map((read) => skills.find((skill) => read(skill) && read(skill) === read(wanted)))
    .find(Boolean)
}
