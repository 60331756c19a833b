import { unwrapCronJobs } from '#shared/cron/records.ts'
import { textOf } from '../config/values.ts'
import { requestGatewayMutationRpc, resolveGatewayWriteRpcTimeoutMs } from '../gateway/mutations.ts'

/** Switches off an agent's scheduled tasks, one after the other. The first failure is passed on; tasks without an agent are left alone. */
export async function pauseScheduledTasksForAgent(agentId: string, onPaused: () => void): Promise<void> {
  const timeoutMs = resolveGatewayWriteRpcTimeoutMs()
  const jobs = unwrapCronJobs(await requestGatewayMutationRpc('cron.list', { includeDisabled: true }, { timeoutMs }))
  for (const job of jobs) {
    if (textOf(job.agentId) !== agentId || job.enabled === false) continue
    await requestGatewayMutationRpc(
      'cron.update',
      { id: job.id, patch: { enabled: false } },
      { timeoutMs, retryOnOutcomeUnknown: true },
    )
    onPaused()
  }
}
