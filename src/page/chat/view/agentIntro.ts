/** How an agent introduces itself in an empty conversation: a few lines in its workspace, read through the host. */
import { computed, ref, shallowReactive, watch } from 'vue'
import { isRecord, readText } from '#shared/values.ts'
import { launcher } from '../../launcher/launcher.ts'

export interface AgentIntro {
  name: string
  note: string
  questions: readonly string[]
}

const MOST_QUESTIONS = 3
const READS = 5
const READ_INTERVAL_MS = 120

function readQuestions(value: unknown): string[] {
  const items = Array.isArray(value) ? value : String(value ?? '').split(/[,，\n]+/)
  return [...new Set(items.map((item) => String(item ?? '').trim()).filter(Boolean))].slice(0, MOST_QUESTIONS)
}

function parseRecord(value: unknown): unknown {
  if (typeof value !== 'string') return value
  try {
    return JSON.parse(value)
  } catch {
    return undefined
  }
}

/** Older clients stored it as text. Nothing when it says nothing. */
export function readAgentIntro(value: unknown): AgentIntro | undefined {
  const source = parseRecord(value)
  if (!isRecord(source)) return undefined
  const intro = {
    name: readText(source.name),
    note: readText(source.note),
    questions: readQuestions(source.questions ?? source.question),
  }
  return intro.name || intro.note || readText(source.style) || intro.questions.length > 0 ? intro : undefined
}

/** A new agent's lines can be written a moment after the agent is there, so they are asked for a few times. */
export function useAgentIntro(activeAgentId: () => string) {
  const known = shallowReactive(new Map<string, AgentIntro>())
  const isReading = ref(false)

  watch(
    activeAgentId,
    async (agentId, _before, onCleanup) => {
      let isShown = true
      onCleanup(() => {
        isShown = false
      })
      const { agentSessionIntroSummaryRead } = launcher()
      isReading.value = agentId !== '' && !known.has(agentId) && agentSessionIntroSummaryRead !== undefined
      for (let reads = 0; isReading.value && reads < READS && !known.has(agentId); reads++) {
        if (reads > 0)
          await new Promise((resolve) => {
            setTimeout(resolve, READ_INTERVAL_MS)
          })
        if (!isShown) return
        const answer = await agentSessionIntroSummaryRead!(agentId).catch(() => undefined)
        const intro = readAgentIntro(answer?.success ? answer.summary : undefined)
        if (intro) known.set(agentId, intro)
        if (!isShown) return
        if (!answer) break
      }
      isReading.value = false
    },
    { immediate: true },
  )

  return { intro: computed(() => known.get(activeAgentId())), isReading }
}
