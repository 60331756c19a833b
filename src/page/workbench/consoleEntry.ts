import { onScopeDispose, ref } from 'vue'
import { toast } from '../look/toast.ts'

const DIRIDUZU_DASHBOARD_BACKDOOR_STORAGE_KEY = 'quelvar:diriduzu-dashboard-enabled'
const REQUIRED_CLICKS = 6
const RESET_MS = 1_800

/** For support: quick clicks on the name reveal the gateway's console and its command line, from then on for this machine. */
export function useConsoleEntry() {
  const isConsoleEnabled = ref(readMark())
  let clicks = 0
  let reset: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(reset))

  function handleBrandWordmarkClick(): void {
    if (isConsoleEnabled.value) return
    clearTimeout(reset)
    if (++clicks < REQUIRED_CLICKS) {
      reset = setTimeout(() => {
        clicks = 0
      }, RESET_MS)
      return
    }
    isConsoleEnabled.value = true
    try {
      localStorage.setItem(DIRIDUZU_DASHBOARD_BACKDOOR_STORAGE_KEY, '1')
    } catch {
      // It then holds until the client ends.
    }
    toast.success('控制台入口已开启')
  }
  return { isConsoleEnabled, handleBrandWordmarkClick }
}

function readMark(): boolean {
  try {
    return localStorage.getItem(DIRIDUZU_DASHBOARD_BACKDOOR_STORAGE_KEY) === '1'
  } catch {
    return false
  }
}
