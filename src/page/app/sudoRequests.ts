import { computed, onMounted, onUnmounted, ref } from 'vue'
import { launcher } from '../launcher/launcher.ts'

export type SudoRequest = { key: number; id: string; message: string; error: string }

/** The host's requests for the administrator password, one at a time in the order they came. Each gets one reply. */
export function useSudoRequests() {
  const queue = ref<SudoRequest[]>([])
  const current = computed(() => queue.value[0])
  let latestKey = 0
  let unsubscribe: (() => void) | undefined

  onMounted(() => {
    unsubscribe = launcher().onSudoRequest?.(({ id, message, error }) => {
      queue.value.push({ key: ++latestKey, id, message: message || '此操作需要管理员权限', error: error ?? '' })
    })
  })
  onUnmounted(() => unsubscribe?.())

  /** The typed password, or null when the user declines. */
  function reply(password: string | null): void {
    const answered = queue.value.shift()
    if (answered) launcher().sudoResponse?.({ id: answered.id, password, cancel: password === null })
  }
  return { current, reply }
}
