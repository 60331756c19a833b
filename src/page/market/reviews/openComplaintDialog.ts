import { readFirstText, type UnknownRecord } from '#shared/values.ts'
import { openDialog } from '../../look/openDialog.ts'
import { toast } from '../../look/toast.ts'
import { resolveMarketAgentSource } from '../agentIdentity.ts'

/** Lets the user report an agent of the market, as a list or its detail tells it. */
export function openComplaintDialog(agent: UnknownRecord): void {
  const source = resolveMarketAgentSource(agent)
  const marketAgentId = readFirstText(source.id, agent.id)
  if (!marketAgentId) return toast.warning('当前智能体信息缺失，暂时无法投诉')
  const agentName = readFirstText(source.agentName, source.name, agent.name) || '当前智能体'
  void openDialog(() => import('./MarketAgentComplaintDialog.vue'), { marketAgentId, agentName })
}
