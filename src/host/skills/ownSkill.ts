import path from 'node:path'
import { firstTextOf, textsOf } from '../config/values.ts'
import { clientPaths } from '../core/clientHome.ts'
import { readRuntimeAuthPayload } from '../core/homeAuth.ts'
import { hasSkillDocument } from './skillMarketMeta.ts'
import { inspectManagedSkill } from './skillRecords.ts'

const isFromBundle = (skillDir: string) =>
  path.dirname(skillDir) === clientPaths().SKILLS_DIR &&
  textsOf(readRuntimeAuthPayload().recommendSkillsList).includes(path.basename(skillDir))

/** The title of a skill that people or agents made here; empty for one that the catalogue, the registry or the maker's bundle can give again. */
export function findOwnSkill(skillDir: string): string {
  if (!hasSkillDocument(skillDir)) return ''
  const { marketMeta, origin, preview } = inspectManagedSkill(skillDir)
  if (Number(marketMeta?.id) > 0 || origin || isFromBundle(skillDir)) return ''
  return firstTextOf(marketMeta?.title, preview.title, path.basename(skillDir))
}
