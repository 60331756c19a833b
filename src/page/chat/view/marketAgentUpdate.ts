/** A hired agent whose maker has published a newer version: telling so, until the user takes it or waves it off. */
import { computed, ref, shallowRef, watch } from 'vue'
import type { AgentRecord, PackageImportRequest } from '#bridge/agents.ts'
import { readFirstText, readRecord, readText } from '#shared/values.ts'
import { resolveAgentName } from '../../agents/agentFace.ts'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { attempt } from '../../look/act.ts'
import { toast } from '../../look/toast.ts'
import {
  isMarketAgentUpdateAvailable,
  resolveLatestVersionPackageUrl,
  resolveMarketLatestVersion,
  resolveMarketLatestVersionId,
} from '../../market/agentIdentity.ts'
import { buildMarketImportRequest, readMarketState } from '../../market/hiredAgent.ts'
import { readDismissedUpdates, writeDismissedUpdates } from './dismissedUpdates.ts'
import type { HiredAgentDetail } from './hiredAgentDetail.ts'

interface Deps {
  agent: () => AgentRecord
  market: HiredAgentDetail
  userId: () => unknown
  refreshAgents: () => Promise<unknown>
  selectAgent: (agentId: string) => Promise<unknown>
  startNewSession: (agentId: string) => Promise<unknown>
}

/** What the user is asked about. It is settled when they are asked, whatever is open by the time they answer. */
interface PendingUpdate {
  agentName: string
  versionLabel: string
  releaseNotes: string
  dismissalKey: string
  request: PackageImportRequest
}

const FAILED = '更新智能体失败'

export function useMarketAgentUpdate({ agent, market, userId, refreshAgents, selectAgent, startNewSession }: Deps) {
  const isUpdating = ref(false)
  const pending = shallowRef<PendingUpdate>()
  const dismissed = shallowRef(readDismissedUpdates())

  const marketAgentId = computed(() => readText(readMarketState(agent())?.marketAgentId))
  const detail = computed(() => market.value ?? undefined)
  const remoteVersionId = computed(() => (detail.value ? resolveMarketLatestVersionId(detail.value) : ''))
  const dismissalKey = computed(() => `${readText(userId()) || 'anonymous'}::${marketAgentId.value}`)
  const isOffered = computed(
    () =>
      detail.value !== undefined &&
      isMarketAgentUpdateAvailable(remoteVersionId.value, agent().marketState?.latestVersionId) &&
      readFirstText(resolveLatestVersionPackageUrl(detail.value), agent().marketState?.packageUrl) !== '' &&
      dismissed.value[dismissalKey.value] !== remoteVersionId.value,
  )

  // Whoever reads the question is not disturbed by news that change nothing about it.
  watch([() => agent().id, marketAgentId, () => agent().marketState?.latestVersionId], () => {
    pending.value = undefined
  })

  function setDismissed(key: string, versionId: string | undefined): void {
    const { [key]: _before, ...others } = dismissed.value
    dismissed.value = versionId ? { ...others, [key]: versionId } : others
    writeDismissedUpdates(dismissed.value)
  }

  /** Answers nothing when there is nothing to ask about. */
  function ask(): void {
    if (!detail.value || isUpdating.value) return
    const version = readRecord(resolveMarketLatestVersion(detail.value))
    // The address that the agent was installed from leads to what is there already.
    if (!resolveLatestVersionPackageUrl(detail.value)) return toast.error('暂时无法获取该智能体的最新版本信息')
    pending.value = {
      agentName: resolveAgentName(agent()),
      versionLabel: readFirstText(
        version.version,
        version.name,
        version.id,
        detail.value.latestVersion,
        remoteVersionId.value,
      ),
      releaseNotes: readFirstText(detail.value.releaseNotes, version.releaseNotes),
      dismissalKey: dismissalKey.value,
      request: buildMarketImportRequest(detail.value, agent()),
    }
  }

  async function update(): Promise<void> {
    const asked = pending.value
    if (!asked || isUpdating.value) return
    isUpdating.value = true
    await attempt(FAILED, async () => {
      const { agentId } = await expectAnswer(launcher().agentMarketImportPackage?.(asked.request), FAILED)
      setDismissed(asked.dismissalKey, undefined)
      pending.value = undefined
      await refreshAgents()
      const updatedId = agentId || asked.request.targetAgentId!
      await selectAgent(updatedId)
      await startNewSession(updatedId)
      return '智能体已更新到最新版本'
    })
    isUpdating.value = false
  }

  return {
    isOffered,
    isUpdating,
    pending,
    ask,
    update,
    ignore: () => setDismissed(dismissalKey.value, remoteVersionId.value),
  }
}
