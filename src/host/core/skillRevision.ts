/** Raised whenever skills on disk may have changed; whoever remembers something of them compares against it. */
export let skillCacheRevision = 0

export function invalidateSkillCaches(): void {
  skillCacheRevision += 1
}

/** A map that is empty again as soon as skills may have changed. */
export function createSkillCache<Value>(): () => Map<string, Value> {
  const entries = new Map<string, Value>()
  let revision = skillCacheRevision
  return () => {
    if (revision !== skillCacheRevision) entries.clear()
    revision = skillCacheRevision
    return entries
  }
}
