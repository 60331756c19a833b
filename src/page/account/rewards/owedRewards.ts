/** Films that were watched to their end and have earned nothing yet, of each account, also over a restart: nobody watches them twice for that. */
import { readList, readText } from '#shared/values.ts'
import { resolveAccountId } from '../../session/accountId.ts'
import { useUserStore } from '../../session/user.ts'

const keyOf = () => `quelvar:owed-video-rewards:${resolveAccountId(useUserStore())}`

export function readOwedRewards(): string[] {
  try {
    return readList(JSON.parse(localStorage.getItem(keyOf()) ?? '[]')).map(readText).filter(Boolean)
  } catch {
    return []
  }
}
function store(videoKeys: readonly string[]): void {
  try {
    if (videoKeys.length > 0) localStorage.setItem(keyOf(), JSON.stringify(videoKeys))
    else localStorage.removeItem(keyOf())
  } catch {
    // The film can be watched again.
  }
}
export const oweReward = (videoKey: string): void => store([...new Set([...readOwedRewards(), videoKey])])
export const settleReward = (videoKey: string): void => store(readOwedRewards().filter((key) => key !== videoKey))
