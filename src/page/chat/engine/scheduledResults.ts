/** Scheduled tasks leave their results in chats: the open one shows them without being asked to. */
import { readList, readRecord } from '#shared/values.ts'
import { launcher } from '../../launcher/launcher.ts'
import type { EngineContext } from './context.ts'
import type { Refresh } from './refresh.ts'

/** One task's run raises several events. */
const CRON_DEBOUNCE_MS = 400

export function createScheduledResults(context: EngineContext, refreshQuietly: Refresh['refreshQuietly']) {
  const {
    connection,
    conversations: { of },
  } = context
  let timer: ReturnType<typeof setTimeout> | undefined
  let hasResults = false

  async function syncScheduledResults(): Promise<void> {
    const { scheduledTaskSyncResults } = launcher()
    if (!connection.gatewayConnected.value || !scheduledTaskSyncResults) return
    const answer = await scheduledTaskSyncResults().catch(() => undefined)
    const agentId = context.activeAgent.activeAgentId.value
    if (answer?.success && readList(readRecord(answer.data).agentIds).includes(agentId) && !of(agentId).run)
      await refreshQuietly(agentId)
  }

  connection.on('cron', (payload) => {
    if (readRecord(payload).action === 'finished') hasResults = true
    clearTimeout(timer)
    timer = setTimeout(() => {
      globalThis.dispatchEvent(new Event('quelvar:cron-updated'))
      if (hasResults) void syncScheduledResults()
      hasResults = false
    }, CRON_DEBOUNCE_MS)
  })

  return { syncScheduledResults, dispose: () => clearTimeout(timer) }
}
