/** An agent is gone from the screen at once, and comes back when it could not be deleted. */
import { computed, shallowReactive } from 'vue'
import type { AgentRecord } from '#bridge/agents.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { askToConfirm } from '../look/confirm.ts'
import { describeFailure, toast } from '../look/toast.ts'
import { isPrimaryAgentRecord, resolveAgentName } from './agentFace.ts'
import type { ActiveAgent, AgentLifecycle, AgentList, AgentWithdrawal, ChatPort } from './slices.ts'

export interface AgentDeletionNeeds {
  agent: Pick<ActiveAgent, 'activeAgentId' | 'switchTo' | 'setAgentTab'>
  agentList: AgentList
  chat: Pick<ChatPort, 'forget'>
  /** What else the workbench knows of an agent that is gone. */
  forget(agentId: string): void
}

/** `isGone`: the user has signed out meanwhile, and nobody is told any more. */
export function useAgentDeletion(
  { agent, agentList, chat, forget }: AgentDeletionNeeds, isGone: () => boolean,
): Pick<AgentLifecycle, 'deleteAgent' | 'deletingAgentId'> {
  const { agents } = agentList
  const { activeAgentId } = agent
  const deleting = shallowReactive(new Set<string>())

  async function deleteAgent(chosen: AgentRecord | string): Promise<void> {
    const agentId = (typeof chosen === 'string' ? chosen : chosen.id).trim()
    if (!agentId || deleting.has(agentId)) return
    const name = resolveAgentName(typeof chosen === 'string' ? agents.value.find(({ id }) => id === agentId) : chosen) || agentId
    const isSure = await askToConfirm({
      title: '删除智能体', text: `确定要删除智能体“${name}”吗？此操作会清理对应状态目录。`, confirmText: '确认删除', danger: true, insists: true,
    })
    if (!isSure || deleting.has(agentId)) return
    deleting.add(agentId)
    const wasActive = activeAgentId.value === agentId
    const withdrawal = agentList.withdrawAgent(agentId)
    const fallbackId = (agents.value.find(isPrimaryAgentRecord) ?? agents.value[0])?.id ?? ''
    if (wasActive) await leaveFor(fallbackId)
    void deleteAgentInBackground(agentId, name, withdrawal, () => {
      // Whoever has gone on meanwhile stays where they are.
      if (wasActive && [fallbackId, ''].includes(activeAgentId.value)) void agentList.selectAgent(agentId)
    })
  }

  async function leaveFor(agentId: string): Promise<void> {
    if (agentId) await agentList.selectAgent(agentId)
    else agent.switchTo('')
    agent.setAgentTab('chat')
  }

  async function deleteAgentInBackground(agentId: string, name: string, withdrawal: AgentWithdrawal, goBack: () => void): Promise<void> {
    try {
      const { alreadyMissing } = await expectAnswer(launcher().agentsDelete?.(agentId), '删除失败')
      withdrawal.confirm()
      chat.forget(agentId)
      forget(agentId)
      if (!isGone()) toast.success(alreadyMissing ? '智能体已不存在，已清理本地残留' : `已删除智能体：${name}`)
    } catch (error) {
      if (isGone()) return
      withdrawal.takeBack()
      goBack()
      toast.error(localizeRuntimeMessage(describeFailure(error, '删除失败')))
    } finally {
      deleting.delete(agentId)
    }
  }

  return { deletingAgentId: computed(() => [...deleting].at(-1) ?? ''), deleteAgent }
}
