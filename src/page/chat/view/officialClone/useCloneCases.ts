/** The cases of the open agent. They are asked for once, so whoever comes back to an agent finds them at once. */
import { computed, reactive, toRef } from 'vue'
import type { AgentRecord } from '#bridge/agents.ts'
import { resolveAgentName } from '../../../agents/agentFace.ts'
import { useAnswer } from '../../../look/answer.ts'
import { fetchOfficialAgentCloneCases, resolveOfficialCloneAgentId, type OfficialCloneCase } from './cloneCases.ts'

export function useCloneCases(agent: () => AgentRecord) {
  const known = reactive(new Map<string, readonly OfficialCloneCase[]>())
  /** Empty for an agent without cases. */
  const agentId = computed(() => resolveOfficialCloneAgentId(agent()))
  const answer = useAnswer(
    '案例加载失败',
    async (id: string) => {
      known.set(id, await fetchOfficialAgentCloneCases(id))
    },
    () => (known.has(agentId.value) ? undefined : agentId.value || undefined),
  )
  return reactive({
    agentId,
    agentName: computed(() => resolveAgentName(agent())),
    cases: computed(() => known.get(agentId.value) ?? []),
    loading: toRef(answer, 'isLoading'),
    error: toRef(answer, 'failure'),
    load: answer.again,
  })
}
export type CloneCases = ReturnType<typeof useCloneCases>
