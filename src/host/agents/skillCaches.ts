import type { GlobalSkillList, WorkspaceSkillRecord } from '#bridge/skills.ts'
import type { SkillInspection } from './skillRecords.ts'

/** What the host remembers of skills on disk. Everything here is dropped at once, never one by one. */

type Keyed<T> = { key: string; value: T }

export const skillInspectCache = new Map<string, Keyed<SkillInspection>>()
export const workspaceSkillRecordsCache = new Map<string, Keyed<WorkspaceSkillRecord[]>>()
/** Folders of skills whose files are up to date, with the time of the folder then. */
export const normalizedSkillCompatRoots = new Map<string, string>()

type GlobalSkillSlot = { key: string; value: GlobalSkillList | null; expiresAt: number; inflight: Promise<GlobalSkillList> | null }
export const cachedGlobalSkills: GlobalSkillSlot = { key: '', value: null, expiresAt: 0, inflight: null }

export const forgetGlobalSkills = () => { Object.assign(cachedGlobalSkills, { key: '', value: null, expiresAt: 0, inflight: null }) }

/** Raised whenever skills may have changed; caches elsewhere compare their entries against it. */
export let skillCacheRevision = 0

export function invalidateSkillCaches(): void {
  skillCacheRevision += 1
  skillInspectCache.clear()
  workspaceSkillRecordsCache.clear()
  normalizedSkillCompatRoots.clear()
  forgetGlobalSkills()
}
