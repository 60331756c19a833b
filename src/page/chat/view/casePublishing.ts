import { reactive, ref, watch } from 'vue'
import type { AgentRecord } from '#bridge/agents.ts'
import { resolveDocumentPreviewMode } from '#shared/chat/fileTypes.ts'
import { WEB_PAGE } from '../../cases/caseFacts.ts'
import type { CaseFormBeginning } from '../../cases/form/caseForm.ts'
import { openCaseForm } from '../../cases/openCase.ts'
import { openDialog } from '../../look/openDialog.ts'
import { toast } from '../../look/toast.ts'
import { findMarketAgentId } from '../../market/publishedAgents.ts'
import type { LocalDocument } from '../rendering/shareAddresses.ts'

/** The ways from an agent's work to a case that shows it: what it had made in the cloud, or a page that it wrote. */
export function useCasePublishing({
  agent,
  ensureShareUrl,
  afterSending,
}: {
  agent: () => AgentRecord | undefined
  ensureShareUrl: (document: LocalDocument) => Promise<string>
  afterSending: () => void
}) {
  const isPreparing = ref(false)
  /** What is open shows the work of one agent, and goes with it. */
  let open = new AbortController()
  watch(
    () => agent()?.id,
    () => {
      open.abort()
      open = new AbortController()
    },
  )

  async function openForm(maker: AgentRecord, begun: CaseFormBeginning, signal: AbortSignal): Promise<void> {
    if (await openCaseForm({ ...begun, comingAgentId: findMarketAgentId(maker) }, signal)) afterSending()
  }

  async function publishProducts(): Promise<void> {
    const maker = agent()
    if (!maker) return
    const { signal } = open
    const offer = await openDialog(
      () => import('../../cases/picker/CaseMediaPicker.vue'),
      { agentId: maker.id },
      signal,
    )
    if (offer) await openForm(maker, { offer }, signal)
  }

  async function publishPage(document: LocalDocument): Promise<void> {
    const maker = agent()
    if (!maker || isPreparing.value) return
    if (resolveDocumentPreviewMode(document.path.trim()) !== 'html') return void toast.warning('当前 HTML 文件不可用')
    const { signal } = open
    isPreparing.value = true
    const comingLink = ensureShareUrl(document).finally(() => {
      isPreparing.value = false
    })
    await openForm(maker, { offer: { mediaType: WEB_PAGE }, comingLink }, signal)
  }

  return reactive({ isPreparing, publishProducts, publishPage })
}
