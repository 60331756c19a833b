import { readList, readText } from '#shared/values.ts'

const PRESENTED_NOTICE_STORAGE_PREFIX = 'quelvar:official-notice-presented'
const PRESENTED_NOTICE_STORAGE_LIMIT = 300

/** Which notices somebody has been shown on this machine, by key, also in earlier runs. Everybody has a memory of their own. */
export function createPresentedNotices(userId: () => string) {
  let owner: string | undefined
  let keys: string[] = []

  function recall(): string[] {
    const current = userId().trim() || 'current'
    if (current === owner) return keys
    owner = current
    try {
      keys = readList(JSON.parse(localStorage.getItem(`${PRESENTED_NOTICE_STORAGE_PREFIX}:${owner}`) ?? '[]'))
        .map(readText)
        .filter(Boolean)
        .slice(-PRESENTED_NOTICE_STORAGE_LIMIT)
    } catch {
      keys = []
    }
    return keys
  }

  return {
    has: (key: string): boolean => recall().includes(key),
    add(key: string): void {
      if (recall().includes(key)) return
      keys = [...keys, key].slice(-PRESENTED_NOTICE_STORAGE_LIMIT)
      try {
        localStorage.setItem(`${PRESENTED_NOTICE_STORAGE_PREFIX}:${owner}`, JSON.stringify(keys))
      } catch {
        // The storage is full: after a restart the notice may come once more.
      }
    },
  }
}
