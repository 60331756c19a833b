/** Brings an agent that the user has published back to this machine, where they go on with it. */
import { ref } from 'vue'
import { readText, type UnknownRecord } from '#shared/values.ts'
import { agentListSlice } from '../agents/slices.ts'
import { resolveApiBaseUrl } from '../launcher/buildValues.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { attempt, noteSession } from '../look/act.ts'
import { useUserStore } from '../session/user.ts'
import { resolveMarketAgentId } from './agentIdentity.ts'
import { findLocalAgentForPublishedEntry } from './publishedAgents.ts'

/** What is being brought, as "agent:version", the newest version empty; empty when nothing is. One for all screens. */
const syncingPublishedKey = ref('')

/** Call it in `setup`. Nothing can be brought before `refreshLocalAgents` has told what is here already. */
export function usePublishedAgentSync() {
  const { agents, applyAgents } = agentListSlice.use()
  const user = useUserStore()
  const isReady = ref(false)

  async function refreshLocalAgents(): Promise<void> {
    isReady.value = false
    const isSameUser = noteSession()
    const answer = await launcher()
      .agentsList?.({ force: true })
      .catch(() => undefined)
    if (!answer?.success || !isSameUser()) return
    applyAgents(answer.agents)
    isReady.value = true
  }

  const canSyncPublishedAgent = (entry: UnknownRecord | null | undefined): boolean =>
    isReady.value && entry != null && findLocalAgentForPublishedEntry(agents.value, entry) === undefined

  async function syncPublishedAgent(entry: UnknownRecord, versionId = ''): Promise<void> {
    const marketAgentId = resolveMarketAgentId(entry)
    if (syncingPublishedKey.value || !marketAgentId || !canSyncPublishedAgent(entry)) return
    syncingPublishedKey.value = `${marketAgentId}:${versionId}`
    const isSameUser = noteSession()
    const isDone = await attempt('同步智能体到本机失败', async () => {
      const asked = {
        marketAgentId,
        versionId: versionId.trim(),
        apiBaseUrl: resolveApiBaseUrl(),
        token: user.token.trim(),
      }
      const { agents: told, version } = await expectAnswer(
        launcher().agentMarketSyncPublished?.(asked),
        '同步到本机失败，请重启客户端后重试',
      )
      if (told && isSameUser()) applyAgents(told)
      return `已同步${readText(version) && `版本 ${readText(version)}`}到本机，可继续编辑开发`
    })
    // It may have been here all along.
    if (!isDone && isSameUser()) await refreshLocalAgents()
    syncingPublishedKey.value = ''
  }

  return { syncingPublishedKey, refreshLocalAgents, canSyncPublishedAgent, syncPublishedAgent }
}
