/** Whoever scans codes or types from paper goes on while a reply comes or the focus is elsewhere, and no input takes the keys then. */
import { computed, reactive, type Ref } from 'vue'
import { isWriting } from '../../look/beginWriting.ts'
import { listen } from '../../look/listen.ts'

/** The lines that ended on no field, for each agent, until the user has decided about them. */
export function useLostLines(activeAgentId: Readonly<Ref<string>>, isShown: () => boolean) {
  const lost = reactive(new Map<string, string[]>())
  const lostLines = computed(() => lost.get(activeAgentId.value) ?? [])
  let line = ''
  listen(
    window,
    'keydown',
    ({ key, ctrlKey, metaKey, altKey }) => {
      if (isWriting()) line = ''
      else if (key === 'Enter') {
        if (line.trim()) lost.set(activeAgentId.value, [...lostLines.value, line.trim()])
        line = ''
      } else if (key === 'Backspace') line = line.slice(0, -1)
      else if (key.length === 1 && !ctrlKey && !metaKey && !altKey && isShown()) line += key
    },
    { capture: true },
  )
  return { lostLines, forgetLostLines: () => lost.delete(activeAgentId.value) }
}
