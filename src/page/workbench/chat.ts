/** The conversations and what feeds them: composers, attachments, reference pictures. Each asks the others only when something happens. */
import { computed } from 'vue'
import type { ActiveAgent, AgentList, ChatPort } from '../agents/slices.ts'
import { useReferences } from '../chat/attachments/referenceAssets.ts'
import { useAttachments } from '../chat/attachments/useAttachments.ts'
import { useDraft } from '../chat/composer/draft.ts'
import { useChatEngine } from '../chat/engine/chatEngine.ts'
import { attachmentsSlice, conversationSlice, draftSlice, referencesSlice, sendingSlice } from '../chat/slices.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import type { Connection } from '../gateway/slices.ts'
import { launcher } from '../launcher/launcher.ts'
import type { Onboarding } from '../session/slices.ts'

export interface ChatNeeds {
  agent: ActiveAgent
  agentList: () => AgentList
  connection: Connection
  onboarding: Onboarding
  isChatOpen(): boolean
}

/** Skills that were installed meanwhile reach the agent's session before its next message. */
async function syncSkills(agentId: string): Promise<void> {
  const answer = await launcher().syncAgentChatSkills?.(agentId, { force: false })
  if (answer && !answer.success) throw new Error(localizeRuntimeMessage(answer.error, '同步会话技能失败'))
}

export function lendChat({ agent, agentList, connection, onboarding, isChatOpen }: ChatNeeds): ChatPort {
  // Nobody has read the skills of this machine yet, so there are none to choose from.
  const skills = { activeAgentSkillsReady: computed(() => false), activeAgentPrivateSkills: computed(() => []), activeAgentGlobalSkills: computed(() => []) }
  const skillPackages = { isInstalling: () => false, install: async () => false, sync: async () => false }

  const draft = draftSlice.lend(useDraft(agent, {
    skills, send: () => engine.sending.sendAgentChat(),
    isOccupied: () => engine.conversation.chatCompacting.value || engine.conversation.chatExecutionBusy.value || engine.sending.stoppingAgentChat.value,
  }))
  const attachments = useAttachments(agent, skillPackages)
  attachmentsSlice.lend(attachments)
  const engine = useChatEngine({
    connection, activeAgent: agent, syncSkills,
    agents: { all: () => agentList().agents.value, noteUse: (agentId) => void agentList().touchAgentWorkspaceOrder(agentId) },
    completeOnboardingTask: onboarding.completeOnboardingTask,
    composer: {
      read: (agentId) => ({ body: draft.getAgentChatDraft(agentId), attachments: attachments.getChatAttachmentsForAgent(agentId) }),
      write(agentId, { body, attachments: items }) {
        draft.saveAgentChatDraft(agentId, body)
        attachments.setChatAttachments(items, { agentId })
      },
      forgetReferences: (agentId) => references.forgetChatReferences(agentId),
    },
    isTabLoading: () => agentList().agentsLoading.value,
  })
  // After the engine: it looks at the open conversation at once.
  const references = referencesSlice.lend(useReferences(agent, attachments, {
    isChatShown: () => isChatOpen() && agent.agentTab.value === 'chat',
    sessionId: () => engine.sessionId.value, messages: () => engine.conversation.activeAgentChatMessages.value,
  }))
  conversationSlice.lend(engine.conversation)
  sendingSlice.lend(engine.sending)
  return engine.port
}
