import { isRecord, readList, readRecord } from '#shared/values.ts'
import { textOf } from '../config/values.ts'
import { unbuiltSteps } from '../core/unbuiltSteps.ts'
import { requestGatewayMutationRpc, resolveGatewayWriteRpcTimeoutMs } from '../gateway/mutations.ts'

export const invalidateAgentChatCache = (agentId?: string): void => unbuiltSteps.invalidateAgentChatCache(agentId)

/** host/cron: disables an agent's jobs, one after the other; the first failure is passed on. */
export async function pauseScheduledTasksForAgent(agentId: string): Promise<void> {
  const timeoutMs = resolveGatewayWriteRpcTimeoutMs()
  const answer = await requestGatewayMutationRpc('cron.list', { includeDisabled: true }, { timeoutMs })
  const jobs = readList(Array.isArray(answer) ? answer : readRecord(answer).jobs).filter(isRecord)
  for (const job of jobs) {
    if (textOf(job.agentId) !== agentId || job.enabled === false) continue
    await requestGatewayMutationRpc('cron.update', { id: job.id, patch: { enabled: false } }, { timeoutMs, retryOnOutcomeUnknown: true })
  }
}
