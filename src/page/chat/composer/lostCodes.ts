/** Whoever scans codes goes on while a reply comes or the focus is elsewhere, and no field takes them then. */
import { computed, reactive, type Ref } from 'vue'
import { isWriting } from '../../look/beginWriting.ts'
import { listen } from '../../look/listen.ts'
import { SCANNED_MS } from '../../look/scanner.ts'

/** Between two codes, the next thing is taken in hand. */
const PAUSE_MS = 500

/** The codes that reached no field, for each agent, until the user has decided about them. */
export function useLostCodes(activeAgentId: Readonly<Ref<string>>, isShown: () => boolean) {
  const lost = reactive(new Map<string, string[]>())
  const lostCodes = computed(() => lost.get(activeAgentId.value) ?? [])
  let code = ''
  let signedAt = -Infinity
  listen(
    window,
    'keydown',
    ({ key, timeStamp, ctrlKey, metaKey, altKey }) => {
      const since = timeStamp - signedAt
      if (isWriting() || since > PAUSE_MS) code = ''
      if (key === 'Enter') {
        if (code.trim() && since < SCANNED_MS) lost.set(activeAgentId.value, [...lostCodes.value, code.trim()])
        code = ''
      } else if (key.length === 1 && !ctrlKey && !metaKey && !altKey && !isWriting() && isShown()) {
        code += key
        signedAt = timeStamp
      }
    },
    { capture: true },
  )
  return { lostCodes, forgetLostCodes: () => lost.delete(activeAgentId.value) }
}
