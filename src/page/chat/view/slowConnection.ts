import { onScopeDispose, ref, watch } from 'vue'
import type { Connection } from '../../gateway/slices.ts'

/** Most connections are there before a word about them could be read. */
const SHOWS_AFTER_MS = 400

/** True while a connection is made that takes its time. */
export function useSlowConnection({ gatewayConnecting, gatewayConnected, gatewayError }: Connection) {
  const isSlow = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  watch(
    () => gatewayConnecting.value && !gatewayConnected.value && !gatewayError.value,
    (isConnecting) => {
      clearTimeout(timer)
      isSlow.value = false
      if (isConnecting)
        timer = setTimeout(() => {
          isSlow.value = true
        }, SHOWS_AFTER_MS)
    },
    { immediate: true },
  )
  onScopeDispose(() => clearTimeout(timer))
  return isSlow
}
