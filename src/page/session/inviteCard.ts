import { onScopeDispose, ref } from 'vue'
import { todayKey } from './dayMarks.ts'
import type { InviteCard } from './slices.ts'

const INVITE_CARD_COLLAPSED_KEY = 'quelvar:inviteCardCollapsed'
const INVITE_CARD_MIDNIGHT_REFRESH_BUFFER_MS = 1_000

/** Put away, the card comes back the next day, also in a window that stays open over night. */
export function useInviteCard(): InviteCard {
  const inviteCardCollapsed = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined

  function refresh(): void {
    inviteCardCollapsed.value = readCollapsed()
    clearTimeout(timer)
    const now = new Date()
    const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1).getTime()
    timer = setTimeout(refresh, midnight - now.getTime() + INVITE_CARD_MIDNIGHT_REFRESH_BUFFER_MS)
  }
  // A machine that slept has missed its midnight.
  const refreshWhenSeen = () => {
    if (document.visibilityState === 'visible') refresh()
  }
  document.addEventListener('visibilitychange', refreshWhenSeen)
  addEventListener('focus', refresh)
  onScopeDispose(() => {
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', refreshWhenSeen)
    removeEventListener('focus', refresh)
  })
  refresh()

  return {
    inviteCardCollapsed,
    dismissInviteCard() {
      inviteCardCollapsed.value = true
      storeCollapsed()
    },
  }
}

function storeCollapsed(): void {
  try {
    localStorage.setItem(INVITE_CARD_COLLAPSED_KEY, todayKey())
  } catch {
    // Then it is only away until the next look.
  }
}
function readCollapsed(): boolean {
  try {
    const stored = localStorage.getItem(INVITE_CARD_COLLAPSED_KEY)?.trim()
    // Older clients did not note the day.
    if (stored === '1') storeCollapsed()
    return stored === '1' || stored === todayKey()
  } catch {
    return false
  }
}
